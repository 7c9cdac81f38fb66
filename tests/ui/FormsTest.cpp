/*
 * Opens real windows and checks where they appear, what they remember and how they answer keys and
 * the desktop. TMainForm stands for a main window: it fills a TFormSizePos owned by the test,
 * which a second form can then start from. TNyCustomForm is used directly where a dialog is
 * enough. Showing, moving and resizing take effect through events, so many tests let Settle run
 * before they read a state or a stored place.
 */
#include <QApplication>
#include <QLineEdit>
#include <QPushButton>
#include <QScreen>
#include <QTest>
#include <QThread>
#include <QTimer>
#include <QVBoxLayout>
#include <QWindow>

#include "UiInstallation.h"
#include "core/Logger.h"
#include "ui/NyForm.h"

namespace {

struct Forms : UiInstallation {
    // The screen without panels and task bars, which is the room that windows may use.
    QRect Area() const { return QApplication::primaryScreen()->availableGeometry(); }
};

// A minimal main window that reads and writes its position in place. The caller owns place, which
// must outlive the form; a null pointer means that no position is kept. With fails set, one step
// of the creation throws.
class TMainForm : public TNyForm {
public:
    explicit TMainForm(TFormSizePos* place, bool fails = false) : m_place(place), m_fails(fails) {
        // Both calls are made here and not in a base constructor, where virtual calls would not
        // yet reach the overrides below. The two members are already set at this point.
        UpdateLanguage();
        FormCreate();
    }
    void Save() { SaveFormSizePos(); }

protected:
    void InitializeVariables() override { FFormSizePos = m_place; }
    void InitializeControls() override {
        if (m_fails) throw std::runtime_error("no table");
    }

private:
    TFormSizePos* m_place;
    bool m_fails;
};

}  // namespace

TEST_F(Forms, CentringKeepsTheWindowOnItsScreen) {
    const QRect area = Area();
    struct Case {
        const char* what;
        QRect around;
        QSize size;
        QRect expected;
    };
    // The place of a 200 x 100 window in the middle of the screen. The last case uses just its x,
    // since its window is higher.
    const QPoint middle(area.x() + (area.width() - 200) / 2, area.y() + (area.height() - 100) / 2);
    // First case: the middle of the other window is at 100 + 400 / 2 = 300, less half of 200 gives
    // 200. Second case: the same sum gives -300 and is moved to the left edge. In the third the
    // window would end exactly at the right edge, and in the fourth it does not fit in height;
    // there the middle of the screen is used instead, and the height is cut to the screen.
    const Case cases[] = {
        {"inside another window",
         {area.x() + 100, area.y() + 100, 400, 300},
         {200, 100},
         {area.x() + 200, area.y() + 200, 200, 100}},
        {"over the left edge",
         {area.x() - 300, area.y() + 100, 200, 300},
         {200, 100},
         {area.x(), area.y() + 200, 200, 100}},
        {"touching the right edge",
         {area.x() + area.width() - 200, area.y() + 100, 200, 300},
         {200, 100},
         {middle, QSize(200, 100)}},
        {"higher than the screen",
         {area.x() + 100, area.y(), 400, 300},
         {200, area.height() + 50},
         {QPoint(middle.x(), area.y()), QSize(200, area.height())}},
    };
    for (const Case& test : cases) {
        TNyCustomForm form;
        form.resize(test.size);
        form.CenterInRect(test.around);
        EXPECT_EQ(QRect(form.pos(), form.size()), test.expected) << test.what;
    }
}

TEST_F(Forms, AMainWindowComesBackWhereItWas) {
    TFormSizePos place;
    {
        TMainForm form(&place);
        form.show();
        form.move(60, 70);
        form.resize(420, 310);
        Settle(400);
    }
    // Read after the form has been destroyed, so what it stored must be complete by then.
    EXPECT_EQ(QRect(place.Left, place.Top, place.Width, place.Height), QRect(60, 70, 420, 310));
    EXPECT_EQ(place.State, 0);

    TMainForm again(&place);
    // The place is applied during construction, before the window is shown.
    EXPECT_EQ(QRect(again.pos(), again.size()), QRect(60, 70, 420, 310));
    again.show();
    again.showMaximized();
    Settle(400);
    again.hide();
    // State is 0 for a normal window and 2 for a maximized one.
    EXPECT_EQ(place.State, 2);
    EXPECT_EQ(place.Width, 420) << "the size to come back to is that of the normal state";
}

TEST_F(Forms, AMaximizedWindowThatTheDesktopOpensSmallAsksAgain) {
    // msleep blocks the thread and handles no events, so 1100 ms pass before the form hears of its
    // state. The time since show() alone must therefore not decide whether the change came from
    // the desktop or from the user.
    for (const int wait : {0, 1100}) {
        TFormSizePos place;
        place.State = 2;
        TMainForm form(&place);
        form.show();
        QThread::msleep(wait);                                    // a busy desktop shows the window later
        form.windowHandle()->setWindowStates(Qt::WindowNoState);  // tells the form as a desktop does
        Settle(100);
        EXPECT_TRUE(form.isMaximized()) << wait;
        // The form insists only against the desktop's first answer; when the program asks for the
        // normal size, it gets it.
        form.showNormal();
        Settle(100);
        EXPECT_FALSE(form.isMaximized()) << wait;
    }
}

TEST_F(Forms, AWindowThatTheUserMakesSmallStaysSmall) {
    TFormSizePos place;
    place.State = 2;
    TMainForm form(&place);
    form.show();
    // The same 1100 ms as above, but here the form can handle its events meanwhile. A change after
    // that counts as the user's wish.
    Settle(1100);
    // Coming back from the minimized state must not maximize the window either.
    for (const Qt::WindowState state : {Qt::WindowNoState, Qt::WindowMinimized, Qt::WindowNoState}) {
        form.windowHandle()->setWindowStates(state);
        Settle(100);
        EXPECT_FALSE(form.isMaximized()) << state;
    }
}

TEST_F(Forms, AWindowFromAMonitorThatIsGoneIsShownAndKeepsItsPlace) {
    TFormSizePos place;
    place.Left = 5000, place.Top = 200, place.Width = 300, place.Height = 200;
    TMainForm form(&place);
    form.show();
    EXPECT_TRUE(Area().contains(QRect(form.pos(), form.size())));
    Settle(400);
    // The window was moved onto the screen, but the stored place stays, so it can return there
    // once the monitor is back.
    EXPECT_EQ(place.Left, 5000);
}

TEST_F(Forms, NoWindowComesBackLargerThanTheScreens) {
    TFormSizePos place;
    place.Left = place.Top = 0, place.Width = 32767, place.Height = 300;
    const TMainForm form(&place);
    // Only the side that is too long is cut: 32767 becomes the width of the screen, 300 stays.
    EXPECT_EQ(form.size(), QSize(Area().width(), 300));
}

TEST_F(Forms, AFailedStepIsLoggedAndTheFormOpens) {
    QString logged;
    TLogger::getInstance()->SetLogDestination(TLogger::ToCallback);
    TLogger::getInstance()->SetOnLogNotify([&](const TLogRecord& record) { logged = record.LogMessage; });
    TMainForm form(nullptr, true);
    // The callback refers to the local variable logged and the logger lives on after this test, so
    // the callback must be taken out before the test ends.
    TLogger::getInstance()->SetOnLogNotify({});
    EXPECT_TRUE(logged.contains("Errors during the form creation of"));
    EXPECT_TRUE(logged.contains("no table"));
    form.Save();  // does nothing, since the form has no place for its position
    form.show();
    EXPECT_TRUE(form.isVisible());
}

TEST_F(Forms, OnlyTheListedControlsCanBeUsed) {
    TNyCustomForm form;
    auto* group = new QWidget(&form);
    // This button sits inside a group. A child of a disabled widget is disabled too, so the group
    // itself has to stay enabled while its other button is switched off.
    auto* stop = new QPushButton("Stop", group);
    auto* other = new QPushButton("Other", group);
    auto* search = new QPushButton("Search", &form);
    auto* off = new QPushButton("Off", &form);
    off->setEnabled(false);

    form.DisableControlsExcept({stop});
    EXPECT_TRUE(stop->isEnabled());
    EXPECT_FALSE(other->isEnabled());
    EXPECT_FALSE(search->isEnabled());
    form.EnableControls();
    EXPECT_TRUE(other->isEnabled());
    EXPECT_TRUE(search->isEnabled());
    // EnableControls gives back only what DisableControlsExcept took, so a control that was off
    // beforehand stays off.
    EXPECT_FALSE(off->isEnabled()) << "it was off before";
}

TEST_F(Forms, EnterPressesTheFocusedOrTheMarkedButtonOnly) {
    TNyCustomForm form;
    auto* field = new QLineEdit;
    auto* remove = new QPushButton("Delete");
    auto* save = new QPushButton("Save");
    auto* layout = new QVBoxLayout(&form);
    // The delete button comes first. In a QDialog, Enter in a field normally presses the first
    // button that can be a default, which here would delete something.
    for (QWidget* widget : std::initializer_list<QWidget*>{field, remove, save}) layout->addWidget(widget);
    QStringList pressed;
    for (QPushButton* button : {remove, save})
        QObject::connect(button, &QPushButton::clicked, &form,
                         [&pressed, button] { pressed << button->text(); });
    form.show();

    QTest::keyClick(field, Qt::Key_Return);
    EXPECT_TRUE(pressed.isEmpty());
    save->setDefault(true);
    QTest::keyClick(field, Qt::Key_Return);
    // The focused button wins over the marked one, so the second Enter presses "Delete" although
    // "Save" is still the default.
    remove->setFocus();
    QTest::keyClick(remove, Qt::Key_Return);
    EXPECT_EQ(pressed, (QStringList{"Save", "Delete"}));
}

TEST_F(Forms, EscapeClosesDialogsButNoMainWindow) {
    TNyCustomForm dialog;
    dialog.show();
    QTest::keyClick(&dialog, Qt::Key_Escape);
    EXPECT_FALSE(dialog.isVisible());
    TMainForm window(nullptr);
    window.show();
    QTest::keyClick(&window, Qt::Key_Escape);
    EXPECT_TRUE(window.isVisible());
    // Escape leaves the main window open, but an ordinary close must still work.
    window.close();
    EXPECT_FALSE(window.isVisible());
}

TEST_F(Forms, AWindowOnTopGivesWayToTheDialogThatLocksIt) {
    TFormSizePos place;
    TMainForm log(&place);
    log.setWindowFlag(Qt::WindowStaysOnTopHint);
    log.show();
    // Asks the native window and not the widget, since it is the window's flag that the desktop
    // goes by.
    const auto isOnTop = [&log] { return log.windowHandle()->flags().testFlag(Qt::WindowStaysOnTopHint); };
    EXPECT_TRUE(isOnTop());
    TNyCustomForm dialog;
    // ShowModal returns only when the dialog ends. The timer fires inside its event loop, checks
    // the flag there and ends the dialog; without reject() the test would hang.
    QTimer::singleShot(0, &dialog, [&] {
        EXPECT_FALSE(isOnTop());
        dialog.reject();
    });
    dialog.ShowModal();
    EXPECT_TRUE(isOnTop()) << "again";
}

TEST_F(Forms, ADialogIsHiddenWhenTheProgramEndsBeforeIt) {
    TNyCustomForm dialog;
    // exit() ends the dialog's event loop from outside, without an answer from the user. That must
    // count as rejected and must not leave the dialog on the screen.
    QTimer::singleShot(0, &dialog, [] { QCoreApplication::exit(); });
    EXPECT_EQ(dialog.ShowModal(), QDialog::Rejected);
    EXPECT_TRUE(dialog.isHidden());
}
