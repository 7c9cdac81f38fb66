/*
 * Provides the base of dialogs and the base of windows that remember their place. TNyCustomForm
 * runs modally, centres itself on a monitor, locks its controls during work and decides what Enter
 * and Escape do. TNyForm adds the place kept in FFormSizePos: FormCreate restores it, moves and
 * changes of size start a timer that ends in KeepPlace, and hiding saves what is still pending.
 * When monitors come or go, saving pauses and the form returns to its stored place, so that moves
 * made by the desktop do not overwrite it. Without FFormSizePos, restoring and saving do nothing.
 */
#include "ui/NyForm.h"

#include <QApplication>
#include <QKeyEvent>
#include <QPointer>
#include <QPushButton>
#include <QScreen>
#include <QWindow>
#include <algorithm>

#include "core/Config.h"
#include "core/Logger.h"
#include "ui/AnswerScript.h"
#include "ui/CommandTable.h"
#include "ui/MessageDialog.h"
#include "ui/language/Language.h"

TNyForm* LogWindowForm = nullptr;

namespace {

// The greatest height of a title bar; the real one is known only when the window is shown.
constexpr int titleBar = 32;
constexpr int placeDelay = 300;          // ms after the last move or change of size
constexpr int screensSettleDown = 2000;  // ms after a monitor came or went
constexpr int opening = 1000;            // ms in which a desktop may change the state of a new window
// SaveWindowState stores these in FFormSizePos. RestoreWindowState acts on Maximized alone, so a
// form that was minimized comes back in its normal state.
enum WindowState { Normal, Minimized, Maximized };

// Both corners must lie on the same screen; the right and lower edge count as outside.
bool liesWhollyOnOneScreen(const QRect& form) {
    const auto holds = [](const QRect& area, int x, int y) {
        return x >= area.x() && x < area.x() + area.width() && y >= area.y() && y < area.y() + area.height();
    };
    const auto screens = QApplication::screens();
    return std::any_of(screens.begin(), screens.end(), [&](const QScreen* screen) {
        const QRect area = screen->availableGeometry();
        // A form that fills an area of 1920 by 1080 at 0,0 has its far corner at 1920,1080 and
        // therefore counts as outside.
        return holds(area, form.x(), form.y()) &&
               holds(area, form.x() + form.width(), form.y() + form.height());
    });
}

QList<QRect> workAreas() {
    QList<QRect> areas;
    for (const QScreen* screen : QApplication::screens()) areas << screen->availableGeometry();
    return areas;
}

// The work area of a window's screen, or of all screens that it covers by a good part, since the viewer can
// cover two.
QRect areaOf(const QRect& window) {
    QRect whole, most;
    for (const QRect& area : workAreas()) {
        const QRect common = area & window;
        // A good part is a quarter of the window in both directions. On two monitors 1920 wide
        // side by side, a window 2000 wide at x = 1000 covers 920 and 1080, both over 500, and
        // gets both areas. One 800 wide at x = 1800 has just 120 on the left monitor and gets the
        // right one.
        if (common.width() >= window.width() / 4 && common.height() >= window.height() / 4) whole |= area;
        // The area with the largest common part, for a window that covers no area by a quarter.
        // When the window touches none, the first area stays.
        if (most.isNull() ||
            common.width() * common.height() > (most & window).width() * (most & window).height())
            most = area;
    }
    return whole.isNull() ? most : whole;
}

// Falls back to the screen with the shortest way to the point, which may lie in a gap or on a
// monitor that is gone. Null only when there are no screens.
QScreen* nearestScreen(const QPoint& point) {
    if (QScreen* screen = QApplication::screenAt(point)) return screen;
    const auto distance = [&point](const QRect& area) {
        // The point moved to the closest spot inside the area. For x = 2000 and a screen from 0 to
        // 1919 that is 1919, a distance of 81.
        const QPoint inside(qBound(area.left(), point.x(), area.right()),
                            qBound(area.top(), point.y(), area.bottom()));
        return (inside - point).manhattanLength();
    };
    const auto screens = QApplication::screens();
    const auto nearest =
        std::min_element(screens.begin(), screens.end(), [&](const QScreen* a, const QScreen* b) {
            return distance(a->geometry()) < distance(b->geometry());
        });
    return nearest == screens.end() ? nullptr : *nearest;
}

// A size larger than the area gives a corner to the left of it or above it.
QPoint centeredIn(const QRect& area, const QSize& size) {
    return {area.x() + (area.width() - size.width()) / 2, area.y() + (area.height() - size.height()) / 2};
}

bool isNormal(const QWidget& window) {
    return !(window.windowState() & (Qt::WindowMinimized | Qt::WindowMaximized | Qt::WindowFullScreen));
}

// Moves a dialog to its owner's monitor, since a question on another monitor is easily missed.
void joinOwner(TNyCustomForm& dialog) {
    const QWidget* owner = dialog.parentWidget() ? dialog.parentWidget()->window() : nullptr;
    // A dialog without a position of its own is left alone, as Qt places it over its parent.
    if (!owner || !owner->isVisible() || !dialog.testAttribute(Qt::WA_Moved)) return;
    const QRect place = owner->frameGeometry();
    const QScreen* screen = nearestScreen(place.center());
    // An owner spread over two monitors has no single one to join: of a window 2000 wide, more
    // than 1800 must be on the screen.
    const bool isOnOne = screen && screen->geometry().intersected(place).width() > place.width() * 9 / 10;
    if (isOnOne && nearestScreen(dialog.geometry().center()) != screen)
        dialog.CenterInRect(screen->availableGeometry());
}

}  // namespace

TNyCustomForm::TNyCustomForm(QWidget* AOwner, Qt::WindowFlags flags) : QDialog(AOwner, flags) {}

TNyCustomForm::~TNyCustomForm() = default;

// With a script, the next of `people` is called with the form and returns the result, and the form
// is not executed; without one, the form counts as rejected.
int TNyCustomForm::ShowModal() {
    if (auto* script = PreparedAnswers::Current()) {
        script->asked << objectName();
        return script->people.isEmpty() ? int(Rejected) : script->people.takeFirst()(*this);
    }
    joinOwner(*this);
    // The form can be deleted while exec runs, so its members may be used afterwards only if this
    // pointer is still set.
    const QPointer<TNyCustomForm> self(this);
    const int result = exec();
    // A log-out leaves the form open. Hidden only when it is destroyed, its field with the focus would call
    // it too late.
    if (self) hide();
    return result;
}

void TNyCustomForm::UpdateLanguage() {
    // A form without a name gets that of its class, less the namespace and a leading T: TNyForm
    // becomes NyForm. A name that is already set stays.
    if (objectName().isEmpty()) {
        QString name = QString::fromLatin1(metaObject()->className()).section("::", -1);
        if (name.startsWith('T')) name.remove(0, 1);
        setObjectName(name);
    }
    LocalizeComponents({this}, LanguageFile().get());
}

CommandTable* TNyCustomForm::Commands() {
    if (!m_commands) m_commands = new CommandTable(this);
    return m_commands;
}

void TNyCustomForm::CenterInRect(const QRect& WindowRect) {
    move(centeredIn(WindowRect, size()));
    if (const QScreen* screen = nearestScreen(WindowRect.topLeft()))
        EnsureVisibleDimensions(screen->availableGeometry());
    else
        HandleNilMonitorError();
}

void TNyCustomForm::CenterOnMonitorFromPoint(const QPoint& APoint) {
    if (!isVisible() && !testAttribute(Qt::WA_Resized)) adjustSize();  // the form has no size yet
    if (const QScreen* screen = nearestScreen(APoint)) {
        move(centeredIn(screen->availableGeometry(), size()));
        EnsureVisibleDimensions(screen->availableGeometry());
    } else {
        HandleNilMonitorError();
    }
}

void TNyCustomForm::CenterOnMonitorFromMousePosition() {
    CenterOnMonitorFromPoint(QCursor::pos());
}

// Works in steps that build on each other: the form is pushed in from the left and the top, its
// height is cut to the area, and if a corner is still outside, it is centred. In an area of 1920
// by 1040 at 0,0, a form of 800 by 600 at x = 1500 would end at 2300 and moves to 560,220.
void TNyCustomForm::EnsureVisibleDimensions(const QRect& MonitorWorkarea) {
    move(qMax(x(), MonitorWorkarea.x()), qMax(y(), MonitorWorkarea.y()));
    if (height() > MonitorWorkarea.height()) resize(width(), MonitorWorkarea.height());
    if (!liesWhollyOnOneScreen({pos(), size()})) move(centeredIn(MonitorWorkarea, size()));
}

void TNyCustomForm::HandleNilMonitorError() {
    GetLogger()->LogError(objectName() + ": Centering failed. Could not determine monitor.");
    move(0, 0);
}

QRect TNyCustomForm::GetAbsoluteClientRect() const {
    return {mapToGlobal(QPoint(0, 0)), size()};
}

// Sets the whole tree of children to one state, whatever they had before. DisableControlsExcept is
// the one that remembers. Child windows are skipped, such as dialogs that belong to the form.
void TNyCustomForm::ToggleControls(QWidget* Parent, bool Value) {
    for (QWidget* child : Parent->findChildren<QWidget*>(QString(), Qt::FindDirectChildrenOnly)) {
        if (child->isWindow()) continue;
        child->setEnabled(Value);
        ToggleControls(child, Value);
    }
}

// Enables just what DisableControlsExcept has disabled. The controls are held by QPointer because
// they can be deleted in the meantime.
void TNyCustomForm::EnableControls() {
    for (const QPointer<QWidget>& control : std::as_const(m_disabled))
        if (control) control->setEnabled(true);
    m_disabled.clear();
}

void TNyCustomForm::DisableControlsExcept(const QList<QWidget*>& ExcludedControls) {
    // Undoes an earlier call first; otherwise a control that was disabled then and is excluded now
    // would stay disabled.
    EnableControls();
    const auto holdsExcluded = [&](const QWidget* control) {
        return std::any_of(ExcludedControls.begin(), ExcludedControls.end(),
                           [control](const QWidget* excluded) { return control->isAncestorOf(excluded); });
    };
    const std::function<void(QWidget*)> disableIn = [&](QWidget* parent) {
        for (QWidget* child : parent->findChildren<QWidget*>(QString(), Qt::FindDirectChildrenOnly)) {
            if (child->isWindow() || ExcludedControls.contains(child)) continue;
            // In Qt a disabled parent disables all that it holds. A parent of an excluded control
            // therefore stays enabled, and its children are looked at one by one.
            if (holdsExcluded(child)) {
                disableIn(child);
            } else if (!child->testAttribute(Qt::WA_ForceDisabled)) {
                // Controls that the program had disabled itself do not get here, so EnableControls
                // will not switch them on by mistake.
                child->setEnabled(false);
                m_disabled << child;
            }
        }
    };
    disableIn(this);
    setFocus();  // otherwise a second Enter would press the button that stops the work
}

void TNyCustomForm::SetCursorBusy() {
    // Changing the cursor instead of adding another keeps repeated calls from piling up.
    if (QApplication::overrideCursor())
        QApplication::changeOverrideCursor(Qt::WaitCursor);
    else
        QApplication::setOverrideCursor(Qt::WaitCursor);
}

// Removes all override cursors, including those set elsewhere.
void TNyCustomForm::SetCursorDefault() {
    while (QApplication::overrideCursor()) QApplication::restoreOverrideCursor();
}

QMessageBox::StandardButton TNyCustomForm::ShowMessageDialog(const QString& Text, const QString& Caption,
                                                             QMessageBox::Icon DlgType,
                                                             QMessageBox::StandardButtons Buttons,
                                                             QMessageBox::StandardButton DefaultButton,
                                                             bool TopMost) {
    return ShowMessage(this, {.text = Text,
                              .caption = Caption,
                              .type = DlgType,
                              .buttons = Buttons,
                              .defaultButton = DefaultButton,
                              .topMost = TopMost});
}

TNyInfo* TNyCustomForm::GetInfo() const {
    return TConfig::GetInstance()->GetInfo();
}

TLogger* TNyCustomForm::GetLogger() const {
    return TLogger::getInstance();
}

void TNyCustomForm::keyPressEvent(QKeyEvent* event) {
    // Swallowed here, since QDialog would reject the form.
    if (event->key() == Qt::Key_Escape && !m_closeOnEscape) return;
    if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter) {
        // With auto-default switched off in showEvent, a push button that is not the default
        // ignores Enter, so the focused one is clicked here.
        if (auto* button = qobject_cast<QPushButton*>(focusWidget())) {
            button->click();
            return;
        }
    }
    QDialog::keyPressEvent(event);
}

void TNyCustomForm::showEvent(QShowEvent* event) {
    // Otherwise every push button would answer Enter in a field.
    for (QPushButton* button : findChildren<QPushButton*>())
        if (!button->isDefault()) button->setAutoDefault(false);
    QDialog::showEvent(event);
}

TNyForm::TNyForm(QWidget* AOwner)
    : TNyCustomForm(AOwner, Qt::Window | Qt::WindowMinMaxButtonsHint | Qt::WindowCloseButtonHint) {
    SetCloseOnEscape(false);
    // A new move restarts the timer, so dragging the window saves its place once, after it has
    // come to rest.
    m_placeTimer.setSingleShot(true);
    m_placeTimer.setInterval(placeDelay);
    connect(&m_placeTimer, &QTimer::timeout, this, &TNyForm::KeepPlace);

    const auto watch = [this](QScreen* screen) {
        connect(screen, &QScreen::availableGeometryChanged, this, &TNyForm::ScreensChanged);
    };
    // Covers the screens present now; those that are added later are watched from the handler
    // below.
    for (QScreen* screen : QApplication::screens()) watch(screen);
    connect(qApp, &QGuiApplication::screenAdded, this, [this, watch](QScreen* screen) {
        watch(screen);
        ScreensChanged();
    });
    connect(qApp, &QGuiApplication::screenRemoved, this, &TNyForm::ScreensChanged);
}

TNyForm::~TNyForm() = default;

// Reaches hidden forms too, as the list of top-level widgets contains them.
void TNyForm::SettingsChanged() {
    for (QWidget* widget : QApplication::topLevelWidgets())
        if (auto* form = qobject_cast<TNyForm*>(widget)) form->UpdateCompProperties();
}

// The order matters: the controls are there before the size is set, and the normal place is set
// before the form is maximized, so that it has a place to return to. An exception skips the
// remaining steps and is logged, and the form stays usable as far as it got.
void TNyForm::FormCreate() {
    try {
        InitializeVariables();
        InitializeControls();
        RestoreFormSizePos();
        RestoreWindowState();
        UpdateCompProperties();
    } catch (const std::exception& error) {
        GetLogger()->LogException("Errors during the form creation of " + objectName(), error);
    }
}

void TNyForm::RestoreFormSizePos() {
    if (!FFormSizePos) return;
    // A copy, so that the corrections below do not reach the stored place.
    TFormSizePos place = *FFormSizePos;
    const bool placed = place.Left != TFormSizePos::NotPlaced && place.Top != TFormSizePos::NotPlaced;
    if (placed && !place.IsOnDesktop(workAreas())) {
        // The form's monitor is gone. The stored place is kept until the monitor is back.
        place.CenterOnMainScreen(QApplication::primaryScreen()->availableGeometry());
        // Keeps KeepPlace from saving the substitute place when the move reports itself.
        m_screensChanged.start();
    }
    // A stored width or height of 0 means that no size is known, and the form keeps its own.
    const QSize size = place.Width > 0 && place.Height > 0 ? QSize(place.Width, place.Height) : this->size();
    const QRect area = areaOf({placed ? QPoint(place.Left, place.Top) : pos(), size});
    const QSize room = area.size() - QSize(0, titleBar);
    if (place.Width > 0 && place.Height > 0) resize(size.boundedTo(room));
    // Taken from the size after resizing, which a minimum size may have kept larger. With an area
    // of 1920 by 1040 at 0,0 the room is 1920 by 1008; a form of 1000 by 700 leaves 920 by 308, so
    // it may start anywhere from 0,0 to 920,308.
    const QSize free = room - this->size();
    if (placed)
        move(qBound(area.x(), place.Left, area.x() + qMax(0, free.width())),
             qBound(area.y(), place.Top, area.y() + qMax(0, free.height())));
}

bool TNyForm::HasPlace() const {
    return FFormSizePos && FFormSizePos->Width > 0 && FFormSizePos->IsOnDesktop(workAreas());
}

void TNyForm::RestoreWindowState() {
    if (!FFormSizePos) return;
    const Qt::WindowStates kept = windowState() & ~(Qt::WindowMinimized | Qt::WindowMaximized);
    setWindowState(FFormSizePos->State == Maximized ? kept | Qt::WindowMaximized : kept);
}

void TNyForm::SaveFormSizePos() {
    if (!FFormSizePos) return;
    if (isMaximized()) {  // keeps the size of the normal state, on the monitor of this one
        const QRect area = screen()->availableGeometry();
        // Moves the stored corner to the monitor on which the form is maximized, so that it opens
        // there next time. A place on a missing monitor fails HasPlace and is kept.
        if (HasPlace() && !area.contains(FFormSizePos->Left, FFormSizePos->Top))
            FFormSizePos->Left = area.x(), FFormSizePos->Top = area.y();
        return;
    }
    // The position includes the window frame and the size does not, just as move and resize expect
    // them in RestoreFormSizePos.
    FFormSizePos->Left = x();
    FFormSizePos->Top = y();
    FFormSizePos->Width = width();
    FFormSizePos->Height = height();
}

void TNyForm::SaveWindowState() {
    if (!FFormSizePos) return;
    FFormSizePos->State = isMaximized() ? Maximized : isMinimized() ? Minimized : Normal;
}

bool TNyForm::event(QEvent* event) {
    const bool changes = event->type() == QEvent::Show || event->type() == QEvent::WindowStateChange;
    // Events that are not spontaneous come from the program, so they tell which state was wanted.
    // The clock is reset, as its time counts from when the window is exposed.
    if (changes && !event->spontaneous()) {
        m_opensMaximized = isMaximized();
        m_onScreen.invalidate();
    }
    // GNOME shows some windows small that open maximized. They ask again once they are on the screen, which
    // can take seconds on a busy computer.
    if (m_opensMaximized && windowHandle() && windowHandle()->isExposed()) {
        if (!m_onScreen.isValid()) m_onScreen.start();
        // A normal state within the first second is put down to the desktop; later it is taken as
        // the user's wish and left alone.
        if (isNormal(*this) && !m_onScreen.hasExpired(opening)) {
            showMaximized();
            // Must come after showMaximized, whose own change of state passes through this method
            // and sets the flag again. Cleared here, it makes the form ask just once.
            m_opensMaximized = false;
        }
    }

    // A window stays on top only while no dialog blocks it, since it would cover the dialog and could not be
    // moved away.
    const bool isBlocked = event->type() == QEvent::WindowBlocked;
    // Changes the flag of the native window only. The widget's flags keep the wish, from which it
    // is restored when the block ends; changing those would hide the window.
    if ((isBlocked || event->type() == QEvent::WindowUnblocked) && windowHandle())
        windowHandle()->setFlag(Qt::WindowStaysOnTopHint,
                                !isBlocked && windowFlags().testFlag(Qt::WindowStaysOnTopHint));
    return TNyCustomForm::event(event);
}

void TNyForm::moveEvent(QMoveEvent* event) {
    TNyCustomForm::moveEvent(event);
    // Moves before the form is shown, such as those of RestoreFormSizePos, are not the user's and
    // need no saving.
    if (isVisible()) m_placeTimer.start();
}

void TNyForm::resizeEvent(QResizeEvent* event) {
    TNyCustomForm::resizeEvent(event);
    if (isVisible()) m_placeTimer.start();
}

void TNyForm::hideEvent(QHideEvent* event) {
    // A spontaneous event comes from the desktop, for instance on minimizing, and the form is not
    // really being closed.
    if (!event->spontaneous()) {
        // A move in the last 300 ms is still waiting for the timer and is saved now.
        if (m_placeTimer.isActive()) {
            m_placeTimer.stop();
            KeepPlace();
        }
        SaveWindowState();
    }
    TNyCustomForm::hideEvent(event);
}

void TNyForm::KeepPlace() {
    // An invalid clock means that no monitor has changed so far.
    const bool settled = !m_screensChanged.isValid() || m_screensChanged.hasExpired(screensSettleDown);
    if (!(windowState() & (Qt::WindowMinimized | Qt::WindowFullScreen)) && settled) SaveFormSizePos();
}

void TNyForm::ScreensChanged() {
    m_screensChanged.start();
    // Returns after 500 ms, well inside the 2000 ms in which KeepPlace does not save, so the moves
    // of the desktop and the return itself leave the stored place alone.
    QTimer::singleShot(screensSettleDown / 4, this, &TNyForm::ReturnToPlace);
}

void TNyForm::ReturnToPlace() {
    // While the monitor of the stored place is still missing, HasPlace is false and the form stays
    // where the desktop has put it.
    if (isVisible() && isNormal(*this) && HasPlace()) RestoreFormSizePos();
}
