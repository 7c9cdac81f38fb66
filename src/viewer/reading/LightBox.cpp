/*
 * Shows the image of the active view a second time in a window of its own, which is built at the
 * first call and used again. A change of the active view or its file loads the image anew through
 * showImage, while a change of state goes through showState, which reloads only if the image
 * differs. The wheel over this window steps the active view, not the copy.
 */
#include "viewer/reading/LightBox.h"

#include <QGuiApplication>
#include <QScreen>
#include <algorithm>

#include "imageview/View.h"
#include "imageview/tools/ToolGesture.h"
#include "ui/CommandTable.h"
#include "ui/dialogs/LightBoxForm.h"
#include "viewer/ActiveView.h"
#include "viewer/ViewerParts.h"
#include "viewer/reading/ImageSteps.h"

LightBox::LightBox(const ViewerParts& parts)
    : m_commands(parts.commands), m_active(parts.active), m_steps(parts.steps), m_window(parts.window) {
    m_commands.Add({.names = {"miLightBox", "actShowLightBox", "btnLightBox"},
                    .caption = "Light Box",
                    .icon = "fullscreen",
                    .key = Qt::Key_L,
                    .run = [this] { FLightBoxForm && FLightBoxForm->isVisible() ? close() : ShowLightBox(); },
                    .enabled = [this] { return !m_active.View()->Filename().isEmpty(); },
                    .checked = [this] { return FLightBoxForm && FLightBoxForm->isVisible(); },
                    .shortCaption = "LightBox"});
    connect(&m_active, &ActiveView::Changed, this, &LightBox::showImage);
    connect(&m_active, &ActiveView::FilenameChanged, this, &LightBox::showImage);
    connect(&m_active, &ActiveView::StateChanged, this, &LightBox::showState);
}

void LightBox::ShowLightBox() {
    if (!FLightBoxForm) {
        FLightBoxForm = new TLightBoxForm(&m_window);
        m_view = new TdView;
        m_view->Display().SetShowOverlay(true);
        FLightBoxForm->SetContents(m_view);
        // The remainder belongs to the connection and so lasts from one wheel event to the next.
        // The minus makes turning the wheel up go back.
        connect(m_view, &TdView::OnMouseWheel, this, [this, rest = 0](TdView*, QWheelEvent* event) mutable {
            m_steps.Step(m_active.View(), -ToolGesture::WheelNotches(event->angleDelta().y(), rest));
        });
        // The window can also be closed without the command, whose checked state must then be
        // renewed.
        connect(FLightBoxForm, &QDialog::finished, &m_commands, &CommandTable::Refresh);
    }
    // The window must be visible first, since showImage does nothing while it is hidden.
    FLightBoxForm->show();
    placeAtPicture();
    showImage();
}

// Moves the window to the monitor of the active view, to the same position as on the former monitor.
void LightBox::placeAtPicture() {
    const QWidget* picture = m_active.View();
    const QScreen *wanted = QGuiApplication::screenAt(picture->mapToGlobal(picture->rect().center())),
                  *present = QGuiApplication::screenAt(FLightBoxForm->geometry().center());
    if (!wanted || wanted == present) return;
    const bool isMaximized = FLightBoxForm->isMaximized();
    QRect place = isMaximized ? FLightBoxForm->normalGeometry() : FLightBoxForm->geometry();
    // The offset between the monitors is added: from one at x 0 to one at 1920, a left edge of 100
    // becomes 2020.
    if (present) place.translate(wanted->geometry().topLeft() - present->geometry().topLeft());
    const QRect room = wanted->availableGeometry();
    // The size is limited first, or the upper bound of the clamps below could fall under the lower
    // one.
    place.setSize(place.size().boundedTo(room.size()));
    // QRect's right edge is the last pixel inside, hence the 1. In a room from 1920 to 3839, a
    // window 800 wide begins at 3040 at the latest.
    place.moveLeft(std::clamp(place.left(), room.left(), room.right() + 1 - place.width()));
    place.moveTop(std::clamp(place.top(), room.top(), room.bottom() + 1 - place.height()));
    // A maximized window is made normal for the move and maximized again on the new monitor.
    FLightBoxForm->showNormal();
    FLightBoxForm->setGeometry(place);
    if (isMaximized) FLightBoxForm->showMaximized();
}

void LightBox::close() {
    FLightBoxForm->close();
}

// Shows the image of the active view. When this view is empty, the window closes, so that no image of a
// former patient stays.
void LightBox::showImage() {
    if (!FLightBoxForm || !FLightBoxForm->isVisible()) return;
    const TdView* source = m_active.View()->GetActiveView();
    if (source->Filename().isEmpty()) {
        m_view->SetFilename({});
        close();
        return;
    }
    // Assigns only the ViewSettings part of the source view; texts and file follow separately.
    static_cast<ViewSettings&>(*m_view) = *source;
    m_view->SetShowSelectBox(false);
    m_view->Display().SetOverlayFormats(source->State().texts ? *source->State().texts : TdcmOverlayArray{});
    m_view->SetFilename(source->getFilenameWithFRMSuffix());
}

void LightBox::showState() {
    if (!FLightBoxForm || !FLightBoxForm->isVisible()) return;
    const TdView* source = m_active.View()->GetActiveView();
    if (source->Key() != m_view->Key() || !m_view->HasImage()) {
        showImage();
        return;
    }
    // Window width and centre are passed on at each change; the view is updated only when angle,
    // flips, grey scheme or filters differ.
    m_view->Display().DragWindow(source->Display().WindowWidth(), source->Display().WindowCenter());
    const ViewState &shown = m_view->State(), &wanted = source->State();
    if (shown.angle != wanted.angle || shown.flipRight != wanted.flipRight ||
        shown.flipDown != wanted.flipDown || shown.grey.scheme != wanted.grey.scheme ||
        shown.filters != wanted.filters)
        m_view->UpdateView();
}
