#include "viewer/reading/ViewerKeys.h"

#include <QAbstractScrollArea>
#include <QApplication>
#include <QKeyEvent>
#include <QMenu>
#include <QMenuBar>
#include <QScrollBar>
#include <algorithm>
#include <utility>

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
#include "viewer/ReadersWork.h"
#include "viewer/ViewPool.h"
#include "viewer/display/MeasurementCommands.h"
#include "viewer/display/WindowLevels.h"
#include "viewer/reading/Cursor3D.h"
#include "viewer/reading/ImageSteps.h"
#include "viewer/reading/Navigation.h"

namespace {

// The first key of each pair does the same as the second one. "=" and "+" are one key of many keyboards.
constexpr std::pair<int, int> secondKeys[] = {
    {Qt::Key_PageUp, Qt::Key_Left}, {Qt::Key_PageDown, Qt::Key_Right}, {Qt::Key_Equal, Qt::Key_Plus}};

constexpr Qt::KeyboardModifiers meaningful = Qt::ShiftModifier | Qt::ControlModifier | Qt::AltModifier;

int firstKey(int code) {
    for (const auto& [second, first] : secondKeys)
        if (second == code) return first;
    return code;
}

// The key's code as commands name it. Most keyboards have "+" above another character.
int codeOf(const QKeyEvent& event) {
    const int code = int(event.modifiers() & meaningful) | event.key();
    return firstKey(code == (int(Qt::SHIFT) | Qt::Key_Plus) ? int(Qt::Key_Plus) : code);
}

// The number of the window preset that the key chooses; -1 for other keys.
int presetOf(int code) {
    const int digit = code & ~int(Qt::CTRL);
    return digit >= Qt::Key_1 && digit <= Qt::Key_9 ? digit - Qt::Key_1 : -1;
}

// The key without the mark of the numeric pad, so that its digits count as digits.
QKeyEvent withoutKeypad(const QKeyEvent& event) {
    const bool digit = event.key() >= Qt::Key_0 && event.key() <= Qt::Key_9;
    return {event.type(), event.key(), digit ? event.modifiers() & ~Qt::KeypadModifier : event.modifiers(),
            event.text(), event.isAutoRepeat()};
}

// Whether the key is meant for a report: letters, digits, signs and blanks, also Enter and Backspace, Ctrl+M,
// which leads to the text modules, and Ctrl+Enter, which approves the report.
bool isTyped(const QKeyEvent& event) {
    const bool isEnter = event.key() == Qt::Key_Return || event.key() == Qt::Key_Enter;
    if ((event.modifiers() & meaningful) == Qt::ControlModifier && (isEnter || event.key() == Qt::Key_M))
        return true;
    if (event.modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier)) return false;
    return isEnter || event.key() == Qt::Key_Backspace ||
           (!event.text().isEmpty() && event.text().at(0).isPrint());
}

bool isMenuOrDialog(const QObject* object) {
    const auto* widget = object->isWidgetType() ? static_cast<const QWidget*>(object) : nullptr;
    return widget && (widget->windowType() == Qt::Popup || widget->windowType() == Qt::Dialog);
}

}  // namespace

// A key whose action is no command, or more than one. The caption of `command` names the action.
struct ViewerKeys::OwnKey {
    int code;
    void (ViewerKeys::*run)();
    const char* command;
};

const ViewerKeys::OwnKey* ViewerKeys::ownKey(int code) {
    static constexpr OwnKey keys[] = {
        {Qt::Key_Escape, &ViewerKeys::stop, "BtnStopCine"},
        {Qt::Key_Delete, &ViewerKeys::erase, "Erase1"},
        {Qt::Key_S, &ViewerKeys::markImage, "Selectactiveimage1"},
        {int(Qt::CTRL) | Qt::Key_S, &ViewerKeys::markStudy, "SelectStudy"},
        {int(Qt::CTRL) | Qt::Key_C, &ViewerKeys::copy, "miCopyImageToClipboard"},
        {int(Qt::CTRL) | Qt::Key_Y, &ViewerKeys::redo, "OneStepBack1"}};
    const auto found =
        std::find_if(std::begin(keys), std::end(keys), [&](const OwnKey& key) { return key.code == code; });
    return found == std::end(keys) ? nullptr : found;
}

ViewerKeys::ViewerKeys(const Parts& parts) : m_parts(parts) {
    qApp->installEventFilter(this);
    parts.commands.OtherKeys = [this](const QKeySequence& key) { return useOf(key); };
}

QString ViewerKeys::useOf(const QKeySequence& key) const {
    const int code = key.isEmpty() ? 0 : firstKey(key[0].toCombined());
    if (presetOf(code) >= 0) return WithoutAccessKey(m_parts.commands.Menu("WindowLevelPopup")->title());
    const OwnKey* own = ownKey(code);
    const QAction* command = own ? m_parts.commands.Find(own->command) : m_parts.commands.WithKey(code);
    return command ? WithoutAccessKey(CommandTable::Caption(command)) : QString();
}

// Whether the light box is the active window. It passes its keys on to the viewer.
bool ViewerKeys::lightBoxIsActive() const {
    const auto* box = qobject_cast<TLightBoxForm*>(QApplication::activeWindow());
    return box && box->parentWidget() == &m_parts.window;
}

bool ViewerKeys::isActive() const {
    // Keys are left to text fields, menus and dialogs.
    const QWidget* focus = QApplication::focusWidget();
    return (m_parts.window.isActiveWindow() || lightBoxIsActive()) && !QApplication::activePopupWidget() &&
           !QApplication::activeModalWidget() && !TakesText(focus) && !qobject_cast<const QMenuBar*>(focus);
}

// Whether this class handles the key before any shortcut of the window. Alt with a letter is left to the
// menus, but not Alt alone, which would open the menu bar.
bool ViewerKeys::isOurs(const QKeyEvent& event) const {
    if (event.key() == Qt::Key_Alt) return !(event.modifiers() & Qt::ControlModifier);
    const int code = codeOf(event);
    return (ShortCuts && ShortCuts->FindShortCut(event)) || presetOf(code) >= 0 || ownKey(code) ||
           m_parts.commands.WithKey(code);
}

// Handles a key at the first widget that gets it. Qt offers it to the window first, then to one widget after
// the other.
bool ViewerKeys::eventFilter(QObject* watched, QEvent* event) {
    if ((event->type() == QEvent::Hide && isMenuOrDialog(watched)) ||
        (event->type() == QEvent::WindowActivate && watched == &m_parts.window))
        m_parts.navigation.WindowHasClosed();
    if (event->type() == QEvent::Hide && qobject_cast<QMenu*>(watched)) leaveMenuBar();
    if (event->type() == QEvent::InputMethod || event->type() == QEvent::InputMethodQuery)
        return compose(watched, event);
    const bool asked = event->type() == QEvent::ShortcutOverride;
    if (event->type() == QEvent::KeyPress) returnFrom(watched, static_cast<QKeyEvent*>(event)->key());
    if ((!asked && event->type() != QEvent::KeyPress) || !watched->isWidgetType() || !isActive())
        return false;
    const QKeyEvent key = withoutKeypad(*static_cast<QKeyEvent*>(event));
    QWidget* text = isTyped(key) ? textField() : nullptr;
    if (text ? static_cast<QWidget*>(watched)->window() == text->window() : !isOurs(key)) return false;
    if (asked) {
        event->accept();
        return true;
    }
    if (!text) return FormKeyDown(key);
    type(text, event);
    return true;
}

QWidget* ViewerKeys::textField() const {
    return m_parts.work.Unfinished ? m_parts.work.Unfinished->TextField() : nullptr;
}

void ViewerKeys::type(QWidget* text, QEvent* event) {
    text->setFocus();
    QApplication::sendEvent(text, event);
    text->window()->activateWindow();
}

// Passes accents on to the report. An accent and its letter are two keys, which the platform joins only for a
// widget that takes text. So the report answers the platform's questions in place of the views.
bool ViewerKeys::compose(QObject* watched, QEvent* event) {
    auto* widget = watched->isWidgetType() ? static_cast<QWidget*>(watched) : nullptr;
    if (!widget || widget->window() != &m_parts.window || TakesText(widget)) return false;
    QWidget* text = textField();
    if (!text) return false;
    if (event->type() == QEvent::InputMethod)
        type(text, event);
    else
        QApplication::sendEvent(text, event);
    return true;
}

// Moves the focus to the views when Escape has closed a menu. The menu bar would get the next keys, also
// words for a report.
void ViewerKeys::leaveMenuBar() {
    const auto leave = [this] {
        if (!QApplication::activePopupWidget() && qobject_cast<QMenuBar*>(m_parts.window.focusWidget()))
            m_parts.views.setFocus();
    };
    // Runs a moment later, when it is clear whether another menu opens.
    QMetaObject::invokeMethod(&m_parts.views, leave, Qt::QueuedConnection);
}

// Moves the focus back to the views after Enter or Escape in a field of the window.
void ViewerKeys::returnFrom(QObject* field, int key) {
    const bool ends = key == Qt::Key_Return || key == Qt::Key_Enter || key == Qt::Key_Escape;
    if (!ends || field != QApplication::focusWidget() || QApplication::activePopupWidget()) return;
    const auto* widget = static_cast<QWidget*>(field);
    if (!TakesText(widget) || widget->window() != &m_parts.window) return;
    QMetaObject::invokeMethod(
        &m_parts.views, [this] { m_parts.views.setFocus(); }, Qt::QueuedConnection);
}

bool ViewerKeys::FormKeyDown(const QKeyEvent& event) {
    if (event.key() == Qt::Key_Alt) {
        m_parts.cursor.Hold();
        return true;
    }
    m_parts.navigation.TakeMeantView();
    if (documentKey(event)) return true;
    m_parts.commands.Refresh();  // commands may have been enabled or disabled since
    const int code = codeOf(event);
    QAction* bound = ShortCuts ? ShortCuts->FindShortCut(event) : nullptr;
    if (bound) {
        bound->trigger();
    } else if (const int preset = presetOf(code); preset >= 0) {
        m_parts.windows.ApplyWindowPreset(preset);
    } else if (const OwnKey* own = ownKey(code)) {
        (this->*own->run)();
    } else if (event.isAutoRepeat() && (code == Qt::Key_Up || code == Qt::Key_Down) &&
               m_parts.steps.IsBusy()) {
        // A held key adds no steps while pictures are late, so that paging ends when it is released.
    } else {
        m_parts.commands.WithKey(code)->trigger();
    }
    return true;
}

// Handles keys for a document. A PDF document scrolls and turns its pages; a report is copied as text.
bool ViewerKeys::documentKey(const QKeyEvent& event) {
    TdView* view = m_parts.views.ActiveView();
    if (view->IsReportActive() && codeOf(event) == (int(Qt::CTRL) | Qt::Key_C)) {
        view->Document()->CopyText();
        return true;
    }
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

void ViewerKeys::run(const char* command) {
    if (QAction* action = m_parts.commands.Find(command)) action->trigger();
}

void ViewerKeys::stop() {
    if (lightBoxIsActive()) return run("actShowLightBox");
    run("BtnStopCine");
    m_parts.steps.Drop();
    for (TdView* view : m_parts.views.VisibleViews()) view->CancelTool();
}

void ViewerKeys::erase() {
    m_parts.measurements.DeleteGrabbed();
}

void ViewerKeys::redo() {
    m_parts.measurements.Redo();
}

void ViewerKeys::copy() {
    m_parts.measurements.CopyCurrent();
    run("miCopyImageToClipboard");
}

void ViewerKeys::markImage() {
    TdView* view = m_parts.views.ActiveView()->GetActiveView();
    if (!view->HasImage() || !view->FSelectedImages) return;
    if (view->FSelectedImages->Contains(view->Key()))
        emit view->OnDeselectImage(view, false);
    else
        emit view->OnSelectImage(view, false);
    view->update();
}

void ViewerKeys::markStudy() {
    const TdView* view = m_parts.views.ActiveView()->GetActiveView();
    const bool isMarked = view->FSelectedImages && view->FSelectedImages->Contains(view->Key());
    run(isMarked ? "GanzeStudieabwhlen1" : "SelectStudy");
}
