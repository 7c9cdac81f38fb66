#include "viewer/reading/ViewerKeys.h"

#include <QAbstractScrollArea>
#include <QApplication>
#include <QKeyEvent>
#include <QMenu>
#include <QMenuBar>
#include <QScrollBar>
#include <span>

#include "imageview/DocumentPanel.h"
#include "imageview/PDFiumViewer.h"
#include "imageview/SelectedImages.h"
#include "imageview/View.h"
#include "ui/Busy.h"
#include "ui/CommandTable.h"
#include "ui/NyForm.h"
#include "ui/Shortcuts.h"
#include "ui/dialogs/LightBoxForm.h"
#include "ui/language/Texts.h"
#include "viewer/ViewPool.h"
#include "viewer/display/MeasurementCommands.h"
#include "viewer/display/WindowLevels.h"
#include "viewer/reading/Cursor3D.h"
#include "viewer/reading/ImageSteps.h"
#include "viewer/reading/Navigation.h"

namespace {

struct KeyCommand {
    int key;
    const char* command;
};
// Without any modifier. A command that a window does not have leaves its key alone. "=" and "+" are one key
// of many keyboards.
constexpr KeyCommand plainKeys[] = {
    {Qt::Key_Left, "PreviousSequence1"},   {Qt::Key_Right, "NextSeries1"},
    {Qt::Key_PageUp, "PreviousSequence1"}, {Qt::Key_PageDown, "NextSeries1"},
    {Qt::Key_Home, "FirstImageinseries1"}, {Qt::Key_End, "LastImageinseries1"},
    {Qt::Key_Plus, "NextPhase1"},          {Qt::Key_Equal, "NextPhase1"},
    {Qt::Key_Minus, "PreviousPhase1"},     {Qt::Key_B, "CloseBtn"},
    {Qt::Key_H, "DICOMHeaderDump1"},       {Qt::Key_L, "actShowLightBox"},
    {Qt::Key_M, "Storemeasurements1"},     {Qt::Key_P, "Druckvorschau1"}};
// What keys do that stand at no command, as the menus call it.
constexpr KeyCommand otherKeys[] = {
    {Qt::Key_Escape, "BtnStopCine"}, {Qt::Key_Delete, "Erase1"}, {int(Qt::CTRL) | Qt::Key_Y, "OneStepBack1"}};

constexpr Qt::KeyboardModifiers meaningful = Qt::ShiftModifier | Qt::ControlModifier | Qt::AltModifier;

// Most keyboards have "+" above another character.
bool isPlain(const QKeyEvent& event) {
    const Qt::KeyboardModifiers modifiers = event.modifiers() & meaningful;
    return modifiers == Qt::NoModifier || (modifiers == Qt::ShiftModifier && event.key() == Qt::Key_Plus);
}

// The same key without the mark of the numeric pad: its digits are digits.
QKeyEvent withoutKeypad(const QKeyEvent& event) {
    const bool digit = event.key() >= Qt::Key_0 && event.key() <= Qt::Key_9;
    return {event.type(), event.key(), digit ? event.modifiers() & ~Qt::KeypadModifier : event.modifiers(),
            event.text(), event.isAutoRepeat()};
}

}  // namespace

ViewerKeys::ViewerKeys(const Parts& parts) : m_parts(parts) {
    qApp->installEventFilter(this);
    parts.commands.OtherKeys = [this](const QKeySequence& key) { return useOf(key); };
}

QString ViewerKeys::useOf(const QKeySequence& key) const {
    const int code = key.isEmpty() ? 0 : key[0].toCombined();
    if (code >= Qt::Key_1 && code <= Qt::Key_9)
        return WithoutAccessKey(m_parts.commands.Menu("WindowLevelPopup")->title());
    for (const auto& keys : {std::span<const KeyCommand>(plainKeys), std::span<const KeyCommand>(otherKeys)})
        for (const KeyCommand& entry : keys)
            if (const QAction* command = entry.key == code ? m_parts.commands.Find(entry.command) : nullptr)
                return WithoutAccessKey(CommandTable::Caption(command));
    return {};
}

// It hands its keys on to the viewer.
bool ViewerKeys::lightBoxIsActive() const {
    const auto* box = qobject_cast<TLightBoxForm*>(QApplication::activeWindow());
    return box && box->parentWidget() == &m_parts.window;
}

bool ViewerKeys::isActive() const {
    // Where text is typed, and in an opened menu bar, keys mean something else.
    const QWidget* focus = QApplication::focusWidget();
    return (m_parts.window.isActiveWindow() || lightBoxIsActive()) && !QApplication::activePopupWidget() &&
           !QApplication::activeModalWidget() && !TakesText(focus) && !qobject_cast<const QMenuBar*>(focus);
}

// Whether the key is looked at here before any shortcut of the window. Alt with a letter opens a menu; Alt
// alone would lead into the menu bar.
bool ViewerKeys::isOurs(const QKeyEvent& event) const {
    if (ShortCuts && ShortCuts->FindShortCut(event)) return true;
    const Qt::KeyboardModifiers modifiers = event.modifiers() & meaningful;
    if (event.key() == Qt::Key_Alt) return !(modifiers & Qt::ControlModifier);
    if (event.key() == Qt::Key_Space) return modifiers != Qt::NoModifier;
    if (modifiers == Qt::ControlModifier)
        return event.key() == Qt::Key_Left || event.key() == Qt::Key_Right ||
               (event.key() < Qt::Key_Escape && QString("SCVZY").contains(QChar(event.key())));
    return isPlain(event) && (event.key() < Qt::Key_F1 || event.key() > Qt::Key_F35);
}

// Qt offers a key to the window first, then to one widget after the other: the first widget counts.
bool ViewerKeys::eventFilter(QObject* watched, QEvent* event) {
    const bool asked = event->type() == QEvent::ShortcutOverride;
    if (event->type() == QEvent::KeyPress) returnFrom(watched, static_cast<QKeyEvent*>(event)->key());
    if ((!asked && event->type() != QEvent::KeyPress) || !watched->isWidgetType() || !isActive())
        return false;
    const QKeyEvent key = withoutKeypad(*static_cast<QKeyEvent*>(event));
    if (!isOurs(key)) return false;
    if (!asked) return FormKeyDown(key);
    event->accept();
    return true;
}

// Whoever has typed goes on reading: once the field has taken the key, the next ones are the viewer's.
void ViewerKeys::returnFrom(QObject* field, int key) {
    const bool ends = key == Qt::Key_Return || key == Qt::Key_Enter || key == Qt::Key_Escape;
    if (!ends || field != QApplication::focusWidget() || QApplication::activePopupWidget()) return;
    const auto* widget = static_cast<QWidget*>(field);
    if (!TakesText(widget) || widget->window() != &m_parts.window) return;
    QMetaObject::invokeMethod(
        &m_parts.views, [this] { m_parts.views.setFocus(); }, Qt::QueuedConnection);
}

bool ViewerKeys::FormKeyDown(const QKeyEvent& event) {
    if (event.key() != Qt::Key_Alt) m_parts.navigation.TakeMeantView();
    if (documentKey(event) || boundKey(event)) return true;
    const Qt::KeyboardModifiers modifiers = event.modifiers() & meaningful;
    if (event.key() == Qt::Key_Alt && !(modifiers & Qt::ControlModifier)) {
        m_parts.cursor.Hold();
        return true;
    }
    if (event.key() == Qt::Key_Space && modifiers == Qt::ControlModifier)
        return trigger("AppendtoexistingSecCapseries1");
    if (event.key() == Qt::Key_Space && modifiers == Qt::ShiftModifier)
        return trigger("CreatenewSecCapseries1");
    if (modifiers == Qt::ControlModifier) return controlKey(event.key());
    return isPlain(event) && plainKey(event, event.key());
}

// A PDF document scrolls and turns its pages by itself.
bool ViewerKeys::documentKey(const QKeyEvent& event) {
    TdView* view = m_parts.views.ActiveView();
    if (!view->IsPDFViewerActive() || event.modifiers() & Qt::AltModifier) return false;
    TPDFiumViewer* pdf = view->Document()->PdfiumViewer();
    const auto scroll = [pdf](QAbstractSlider::SliderAction action) {
        if (const auto* area = pdf->findChild<QAbstractScrollArea*>())
            area->verticalScrollBar()->triggerAction(action);
    };
    switch (event.key()) {
        case Qt::Key_Up:
            scroll(QAbstractSlider::SliderSingleStepSub);
            return true;
        case Qt::Key_Down:
            scroll(QAbstractSlider::SliderSingleStepAdd);
            return true;
        case Qt::Key_PageUp:
            pdf->GotoPage(pdf->CurrentPage() - 1);
            return true;
        case Qt::Key_PageDown:
            pdf->GotoPage(pdf->CurrentPage() + 1);
            return true;
        case Qt::Key_Home:
            pdf->GotoPage(0);
            return true;
        case Qt::Key_End:
            pdf->GotoPage(pdf->PageCount() - 1);
            return true;
        case Qt::Key_C:
            if (!(event.modifiers() & Qt::ControlModifier)) return false;
            pdf->CopyToClipboard();
            return true;
        default:
            return false;
    }
}

bool ViewerKeys::boundKey(const QKeyEvent& event) {
    QAction* action = ShortCuts ? ShortCuts->FindShortCut(event) : nullptr;
    if (!action) return false;
    m_parts.commands.Refresh();  // what is enabled may be older than the facts
    action->trigger();
    return true;
}

bool ViewerKeys::trigger(const char* command) {
    QAction* action = m_parts.commands.Find(command);
    if (!action) return false;
    m_parts.commands.Refresh();
    action->trigger();
    return true;
}

bool ViewerKeys::controlKey(int key) {
    switch (key) {
        case Qt::Key_S: {
            const TdView* view = m_parts.views.ActiveView()->GetActiveView();
            const bool selected = view->FSelectedImages && view->FSelectedImages->Contains(view->Key());
            return trigger(selected ? "GanzeStudieabwhlen1" : "SelectStudy");
        }
        case Qt::Key_C:
            if (m_parts.views.ActiveView()->IsReportActive()) return false;  // its text
            m_parts.measurements.CopyCurrent();
            return trigger("miCopyImageToClipboard");
        case Qt::Key_V:
            m_parts.measurements.InsertFromClipboard();
            return true;
        case Qt::Key_Left:
            return trigger("PreviousPatientinList1");
        case Qt::Key_Right:
            return trigger("NextPatientinList1");
        case Qt::Key_Z:
            m_parts.measurements.Undo();
            return true;
        case Qt::Key_Y:
            m_parts.measurements.Redo();
            return true;
        default:
            return false;
    }
}

bool ViewerKeys::plainKey(const QKeyEvent& event, int key) {
    if (key == Qt::Key_Up || key == Qt::Key_Down) {
        // A key held down adds no steps while pictures lag behind: paging ends when it is let go.
        if (!event.isAutoRepeat() || !m_parts.steps.IsBusy())
            m_parts.steps.Step(m_parts.views.ActiveView(), key == Qt::Key_Down ? 1 : -1);
        return true;
    }
    if (key >= Qt::Key_1 && key <= Qt::Key_9) {
        m_parts.windows.ApplyWindowPreset(key - Qt::Key_1);
        return true;
    }
    if (key == Qt::Key_Escape && lightBoxIsActive()) return trigger("actShowLightBox");
    if (key == Qt::Key_Escape) {
        trigger("BtnStopCine");
        m_parts.steps.Drop();
        for (TdView* view : m_parts.views.VisibleViews()) view->CancelTool();
        return true;
    }
    if (key == Qt::Key_Delete) {
        m_parts.measurements.DeleteGrabbed();
        return true;
    }
    if (key == Qt::Key_S) {
        toggleSelection();
        return true;
    }
    for (const KeyCommand& entry : plainKeys)
        if (entry.key == key) return trigger(entry.command);
    return false;
}

void ViewerKeys::toggleSelection() {
    TdView* view = m_parts.views.ActiveView()->GetActiveView();
    if (!view->HasImage() || !view->FSelectedImages) return;
    if (view->FSelectedImages->Contains(view->Key()))
        emit view->OnDeselectImage(view, false);
    else
        emit view->OnSelectImage(view, false);
    view->update();
}
