/*
 * Turns mouse signals of the views into paging, zooming, menus and movement of the magnifier. A
 * press decides what a drag will do and records it in m_stacking or m_right; moves act on that
 * state, and the release ends it. Signals may come from a tile, so handlers use the tile for zoom
 * and magnifier but its outer view for paging and menus. Wheel turns over a view and over its
 * scroll bar meet in turned.
 */
#include "viewer/reading/ViewMouse.h"

#include <QMenu>
#include <QScrollBar>
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "core/Config.h"
#include "imageview/DocumentPanel.h"
#include "imageview/View.h"
#include "imageview/tools/ToolGesture.h"
#include "ui/language/Language.h"
#include "viewer/ViewPool.h"
#include "viewer/display/PictureCommands.h"
#include "viewer/reading/Cursor3D.h"
#include "viewer/reading/ImageSteps.h"
#include "viewer/reading/LupeForm.h"
#include "viewer/reading/Navigation.h"
#include "viewer/reading/SliceSync.h"
#include "viewer/reading/ToolSet.h"

namespace {

constexpr int smallestStep = 2;   // pixels that the mouse moves for one image
constexpr int wholeSeries = 200;  // pixels for all images, with the setting StackSkipImages
// Sum of the horizontal and vertical way in pixels: a right press moved by (2, 1) is still a
// click, by (2, 2) a drag.
constexpr int dragBegins = 4;
// The factor is compounded for each pixel, so about 70 pixels upwards double the zoom.
constexpr double zoomPerPixel = 1.01;

TdView* outer(TdView* part) {
    return part->isTileView() ? part->ParentView() : part;
}

QPoint devicePoint(const TdView* view, QPointF position) {
    // Qt reports positions in logical pixels. With a ratio of 1.5 the point (100, 40) becomes
    // (150, 60).
    return (position * view->devicePixelRatioF()).toPoint();
}

void copyText(TdView* view, QPoint position) {
    QMenu menu;
    menu.addAction(TNyLocalize::Localize("CopyText", "Copy Text to Clipboard"), view->Document(),
                   &DocumentPanel::CopyText);
    // The menu is a local object, so exec must block until it is closed; popup would return at
    // once and the menu would be gone.
    menu.exec(position);
}

}  // namespace

ViewMouse::ViewMouse(const Parts& parts) : m_parts(parts) {
    for (TdView* view : parts.views.Views()) connectTo(view);
}

void ViewMouse::connectTo(TdView* view) {
    connect(view, &TdView::OnMouseDown, this, &ViewMouse::pressed);
    connect(view, &TdView::OnMouseMove, this, &ViewMouse::moved);
    connect(view, &TdView::OnMouseUp, this, &ViewMouse::released);
    connect(view, &TdView::OnMouseEnter, this, [this, view] { m_parts.navigation.PointerHasEntered(view); });
    connect(view, &TdView::OnMouseWheel, this,
            [this, view](TdView*, QWheelEvent* event) { turned(view, event); });
    // Activates the view before the jump, as a press in the picture would.
    connect(view, &TdView::OnScrollbarChange, this, [this](TdView* scrolled) {
        activate(scrolled);
        m_parts.steps.Jump(scrolled, scrolled->LoadedImageNumber());
    });
    connect(view, &TdView::OndViewMouseUp, this,
            [this](TdView* changed) { RefreshOtherViews(m_parts.views, *changed->GetActiveView()); });
    // The filter finds the view as the scroll bar's parent.
    view->ScrollBar->installEventFilter(this);
}

// Handles the wheel over a scroll bar as over the view itself: one notch for one image.
bool ViewMouse::eventFilter(QObject* watched, QEvent* event) {
    if (event->type() != QEvent::Wheel) return QObject::eventFilter(watched, event);
    turned(qobject_cast<TdView*>(watched->parent()), static_cast<QWheelEvent*>(event));
    // Keeps the event from the scroll bar, which would otherwise scroll by itself as well.
    return true;
}

// --- presses

void ViewMouse::activate(TdView* part) {
    m_parts.navigation.PointerHasClicked();
    m_parts.views.SetActiveView(part);
    emit Activated();
}

bool ViewMouse::leadsMagnifier(Qt::MouseButtons buttons) const {
    // The left drag belongs to the magnifier only under the Stack tool; other tools keep their own
    // drag.
    return m_parts.magnifier.isVisible() && buttons.testFlag(Qt::LeftButton) &&
           m_parts.tools.Current() == MouseTool::Stack;
}

void ViewMouse::pressed(TdView* part, QMouseEvent* event) {
    TdView* view = outer(part);
    // Cleared first, so that the early returns below leave no drag that pages.
    m_stacking = false;
    m_parts.steps.Drop();  // a press stops steps that still wait
    // Ctrl with the left button only couples or uncouples the view; it does not activate it.
    if (event->button() == Qt::LeftButton && event->modifiers() & Qt::ControlModifier) {
        m_parts.sync.Toggle(view);
        return;
    }
    if (event->button() == Qt::LeftButton) m_parts.tools.Pressed(view);
    activate(part);
    // Whether this is a click or a drag is not known yet, so the menu waits for the release. A
    // report has no zoom by drag and shows its menu at once.
    if (event->button() == Qt::RightButton) {
        if (view->IsReportActive())
            copyText(view, event->globalPosition().toPoint());
        else
            m_right = {true, false, event->globalPosition().toPoint(), event->globalPosition().toPoint()};
        return;
    }
    // Returns with m_stacking off, so moving the magnifier does not page.
    if (leadsMagnifier(event->buttons())) {
        m_parts.magnifier.Follow(part, devicePoint(part, event->position()));
        return;
    }
    m_stacking = event->button() == Qt::LeftButton && m_parts.tools.Current() == MouseTool::Stack;
    m_stackY = event->globalPosition().toPoint().y();
}

void ViewMouse::released(TdView* part, QMouseEvent* event) {
    if (event->button() == Qt::LeftButton) m_stacking = false;
    // Without a recorded right press, as after the menu of a report, there is nothing to finish.
    if (event->button() != Qt::RightButton || !m_right.down) return;
    m_right.down = false;
    // The area is stored once at the end of the drag, before the other views are refreshed.
    if (m_right.dragged) {
        part->Display().StorePRDisplayedArea();
        RefreshOtherViews(m_parts.views, *part);
    } else if (!(event->buttons() & Qt::LeftButton))
        openMenu(outer(part), event->globalPosition().toPoint());
}

void ViewMouse::openMenu(TdView* view, QPoint position) {
    if (view->Filename().isEmpty() || view->IsPDFViewerActive()) return;
    const int tool = m_parts.tools.Current();
    // The magnifier tool gets no menu at all.
    if (tool == MouseTool::ZoomPan)
        m_parts.zoomMenu.popup(position);
    else if (tool != MouseTool::Magnifier)
        m_parts.contextMenu.popup(position);
}

// --- moves

void ViewMouse::moved(TdView* part, QMouseEvent* event) {
    TdView* view = outer(part);
    m_parts.navigation.PointerIsOver(part);
    const QPoint position = event->globalPosition().toPoint();
    m_parts.cursor.PointerMoved(part, position);
    // Without a button the magnifier follows under any tool; with the left button held, the next
    // condition decides.
    if (m_parts.magnifier.isVisible() && event->buttons() == Qt::NoButton)
        m_parts.magnifier.Follow(part, devicePoint(part, event->position()));
    if (leadsMagnifier(event->buttons())) {
        m_parts.magnifier.Follow(part, devicePoint(part, event->position()));
    } else if (m_right.down && event->buttons() == Qt::RightButton) {
        zoom(part, position);
    } else if (m_stacking && event->buttons() & Qt::LeftButton) {
        stack(view, position.y());
    }
}

void ViewMouse::zoom(TdView* part, QPoint position) {
    // Once the drag has begun, the threshold no longer counts, so the mouse may return to its
    // start and still zoom.
    if (!m_right.dragged && (position - m_right.start).manhattanLength() < dragBegins) return;
    m_right.dragged = true;
    // Measured from the last zoom that took effect, so small moves add up. At 20 percent, 2 pixels
    // upwards give 20.4 and wait; a third gives 20.6, which rounds to 21.
    const int way = position.y() - m_right.last.y();
    const double percent = part->Display().ImageZoomPct() * std::pow(zoomPerPixel, -way);
    // The zoom changes by whole percents, so smaller steps wait for the next move.
    if (!part->HasImage() || int(std::nearbyint(percent)) == part->Display().ImageZoomPct()) return;
    // Passes the point of the press, not the present one, so the zoom refers to one place during
    // the whole drag.
    part->Display().ZoomTo(percent, devicePoint(part, part->mapFromGlobal(m_right.start)));
    m_right.last = position;
}

// Steps through the images by a drag. With the setting StackSkipImages a fast drag goes further for each
// pixel, and late pictures are left out.
void ViewMouse::stack(TdView* view, int y) {
    const int way = y - m_stackY;
    // m_stackY stays unchanged here, so slow moves add up to a step.
    if (std::abs(way) < smallestStep) return;
    m_stackY = y;
    const int last = view->ScrollBar->maximum();
    // Without the setting each move event gives one image, however long the way. This branch also
    // keeps the division below from a maximum of 0.
    if (!TConfig::GetInstance()->GetInfo()->GetCustomSettings()->StackSkipImages || last <= 0)
        return m_parts.steps.Step(view, way > 0 ? 1 : -1);
    // With a maximum of 50 this gives 4 pixels for one image, so a move of 10 pixels goes 2 images
    // on. With 400 the result is held at 2 pixels.
    const int pixels = std::max(smallestStep, int(std::nearbyint(double(wholeSeries) / last)));
    const int images = std::max(1, std::abs(way) / pixels);
    m_parts.steps.Follow(view, way > 0 ? images : -images);
}

// --- wheel

void ViewMouse::turned(TdView* view, QWheelEvent* event) {
    // Accepted even when the turn is ignored below, so that it does not pass on to a parent
    // widget.
    event->accept();
    if (!view || event->buttons() & (Qt::LeftButton | Qt::RightButton)) return;
    const int notches = ToolGesture::WheelNotches(event->angleDelta().y(), m_wheelRest);
    if (notches == 0) return;
    // Asked only after a full notch, and before the zoom test, since the wheel may be meant for
    // another view.
    view = m_parts.navigation.TakeMeantView(view);
    // The tool must be tested, too: FUseScrollZoom keeps its value when another tool is chosen.
    const bool zooms = m_parts.tools.Current() == MouseTool::ZoomPan && view->FUseScrollZoom;
    if (!zooms) {
        // Positive notches go back through the images, so the sign is turned round.
        m_parts.steps.Step(view, -notches);
        return;
    }
    for (int i = 0; i < std::abs(notches); ++i) notches > 0 ? view->dcmZoomIn() : view->dcmZoomOut();
}
