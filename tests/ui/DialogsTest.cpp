/*
 * Opens messages, password and progress forms and file dialogs, and plays the user who answers
 * them. A modal message blocks its caller, so the user's part is queued on a timer beforehand and
 * runs inside the message's event loop. Where the answer matters more than the window, a
 * PreparedAnswers object supplies it and records what was asked. Many checks concern keys that
 * were meant for something else: typed words, a second Enter, or Enter on a dangerous question.
 */
#include <QAbstractScrollArea>
#include <QElapsedTimer>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QScreen>
#include <QScrollBar>
#include <QTest>
#include <QTimer>

#include "UiInstallation.h"
#include "platform/Folders.h"
#include "ui/Busy.h"
#include "ui/Desktop.h"
#include "ui/FileDialogs.h"
#include "ui/MessageDialog.h"
#include "ui/PreparedAnswers.h"
#include "ui/SystemCheck.h"
#include "ui/dialogs/EnterPwdDialog.h"
#include "ui/dialogs/ExportDialog.h"
#include "ui/dialogs/LightBoxForm.h"
#include "ui/dialogs/WorkProgressForm.h"
#include "ui/language/Language.h"

namespace {

struct Dialogs : UiInstallation {
    // Opens the message and calls `act`, which plays the user.
    static QMessageBox::StandardButton Answer(const Message& message,
                                              const std::function<void(QWidget*)>& act) {
        // The timer must be set before ShowMessage, which returns only after the answer. It fires
        // as soon as events are handled, so the message has to be open by then, or `act` would get
        // null.
        QTimer::singleShot(0, [act] { act(QApplication::activeModalWidget()); });
        return ShowMessage(nullptr, message);
    }
};

}  // namespace

TEST_F(Dialogs, AMessageThatComesByItselfTakesNoTypedWords) {
    WatchTyping();
    QLineEdit report;
    report.show();
    report.activateWindow();
    report.setFocus();
    // The long limit is for slow machines; the wait ends as soon as the condition holds.
    ASSERT_TRUE(QTest::qWaitFor([&] { return QApplication::focusWidget() == &report; }, 60000));
    const QString words = "a nodule, 4 mm, right lung";
    QTimer typing;
    QElapsedTimer sinceLast;
    // Each tick does one of two things: it closes a message that has come up, or it types the next
    // letter. The 26 letters take about 1.3 seconds. After the last one the ticks just wait for
    // the message, which must keep away for more than a second after the last key.
    QObject::connect(&typing, &QTimer::timeout, [&] {
        if (QWidget* box = QApplication::activeModalWidget()) {
            EXPECT_GT(sinceLast.elapsed(), 1000) << "the next word would have gone there";
            box->close();
        } else if (report.text().size() < words.size()) {
            QTest::keyClick(&report, words[report.text().size()].toLatin1());
            sinceLast.start();
        }
    });
    typing.start(50);
    // The typing must have begun before the message is asked for, or there would be nothing to
    // hold it back.
    ASSERT_TRUE(QTest::qWaitFor([&] { return !report.text().isEmpty(); }, 60000));
    ShowMessage(nullptr, {.text = "An archive is silent."});

    // A message that the Enter key has caused appears at once.
    typing.stop();
    // The timer is stopped first, so that it cannot type on or close this second message itself.
    QTest::keyClick(&report, Qt::Key_Return);
    QTimer::singleShot(0, [&] {
        ASSERT_TRUE(QApplication::activeModalWidget());
        QApplication::activeModalWidget()->close();
    });
    ShowMessage(nullptr, {.text = "There is no such patient."});
}

TEST_F(Dialogs, AMessageIsAnsweredByKeyAndButton) {
    // No default button is given. For a Yes and No question the answer that changes nothing is
    // then taken for Enter, Escape and the closed window alike.
    const Message deletes{
        .text = "Delete?", .type = QMessageBox::Warning, .buttons = QMessageBox::Yes | QMessageBox::No};
    EXPECT_EQ(Answer(deletes, [](QWidget* box) { QTest::keyClick(box->focusWidget(), Qt::Key_Return); }),
              QMessageBox::No)
        << "Enter must not delete";
    EXPECT_EQ(Answer(deletes, [](QWidget* box) { QTest::keyClick(box, Qt::Key_Escape); }), QMessageBox::No);
    EXPECT_EQ(Answer(deletes, [](QWidget* box) { box->close(); }), QMessageBox::No);
    EXPECT_EQ(Answer(deletes,
                     [](QWidget* box) {
                         // The buttons are found in the order of their creation, No before Yes, so
                         // the last one below is Yes.
                         QStringList captions;
                         for (auto* button : box->findChildren<QPushButton*>()) captions << button->text();
                         EXPECT_EQ(captions, (QStringList{"&No", "&Yes"}));
                         box->findChildren<QPushButton*>().last()->click();
                     }),
              QMessageBox::Yes);
}

TEST_F(Dialogs, TypedWordsAnswerNoMessage) {
    // Yes is made the default here, so any key that wrongly counts as an answer shows as Yes or as
    // a message that has vanished.
    const Message question{.text = "Which one?",
                           .buttons = QMessageBox::Yes | QMessageBox::No | QMessageBox::Cancel,
                           .defaultButton = QMessageBox::Yes};
    const auto type = [](QWidget* box, const char* text) {
        // The focus is asked anew for each key, because a key may move it.
        for (const char* key = text; *key; ++key) QTest::keyClick(box->focusWidget(), *key);
    };
    const auto answer = [&](const QList<QKeyCombination>& keys) {
        return Answer(question, [&](QWidget* box) {
            EXPECT_TRUE(QTest::qWaitForWindowActive(box));
            // The text holds an N, the letter of a button, and ends with a space, which would
            // press a button that has the focus. Neither these nor the Enter keys after them may
            // answer while the user seems to be writing.
            type(box, "No infiltrate. ");
            for (const Qt::Key enter : {Qt::Key_Return, Qt::Key_Enter})
                QTest::keyClick(box->focusWidget(), enter);
            ASSERT_TRUE(box->isVisible());
            for (const QKeyCombination key : keys)
                QTest::keyClick(box->focusWidget(), key.key(), key.keyboardModifiers());
            // The message should close by its own means after the deliberate keys. If it does not,
            // this check fails, and the close() below ends the message so that the test cannot
            // hang.
            EXPECT_TRUE(QTest::qWaitFor([&] { return !box->isVisible(); }, 60000));
            box->close();
        });
    };
    EXPECT_EQ(answer({Qt::Key_Escape}), QMessageBox::Cancel);
    EXPECT_EQ(answer({Qt::ALT | Qt::Key_N}), QMessageBox::No);
    // Moving to a button with Tab shows that the user has seen the message, so the Return after it
    // counts again.
    EXPECT_EQ(answer({Qt::Key_Tab, Qt::Key_Tab, Qt::Key_Return}), QMessageBox::No);
    EXPECT_EQ(Answer(question,
                     [](QWidget* box) {
                         QTest::keyClick(box->focusWidget(), Qt::Key_C, Qt::ControlModifier);
                         QTest::keyClick(box->focusWidget(), Qt::Key_Return);
                     }),
              QMessageBox::Yes)
        << "to copy the text is no word";
    Message choice = question;
    // Now even a first Space or Return is no answer, though a default button is set. Escape still
    // cancels.
    choice.needsChoice = true;
    EXPECT_EQ(Answer(choice,
                     [](QWidget* box) {
                         for (const Qt::Key key : {Qt::Key_Space, Qt::Key_Return, Qt::Key_Escape})
                             QTest::keyClick(box->focusWidget(), key);
                     }),
              QMessageBox::Cancel);
}

TEST_F(Dialogs, ASecondEnterStopsNoWork) {
    TWorkProgressForm progress("Save image", "Writing pictures...", nullptr);
    bool isCancelled = false;
    QObject::connect(&progress, &TWorkProgressForm::Cancelled, [&] { isCancelled = true; });
    progress.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&progress));
    // Return goes to whatever has the focus in the form and must not count as pressing the cancel
    // button, while a click on it does.
    QTest::keyClick(progress.focusWidget(), Qt::Key_Return);
    EXPECT_FALSE(isCancelled);
    progress.findChild<QPushButton*>()->click();
    EXPECT_TRUE(isCancelled);

    isCancelled = false;
    TNyCustomForm form(nullptr);
    // The buttons are declared after their parent form, so they are destroyed first and the form
    // does not delete them a second time.
    QPushButton send("Send", &form), cancel("Cancel", &form);
    QObject::connect(&send, &QPushButton::clicked, [&] { form.DisableControlsExcept({&cancel}); });
    QObject::connect(&cancel, &QPushButton::clicked, [&] { isCancelled = true; });
    form.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&form));
    send.setFocus();
    // The first Return presses Send, which disables itself. Qt then looks for another place for
    // the focus, and Cancel is the button still enabled. The second Return is sent to wherever the
    // focus is now and must not cancel the work just begun.
    for (int enter = 0; enter < 2; ++enter) QTest::keyClick(form.focusWidget(), Qt::Key_Return);
    EXPECT_FALSE(send.isEnabled());
    EXPECT_FALSE(isCancelled);
}

TEST_F(Dialogs, ALongListLeavesTheButtonsOnTheScreen) {
    QStringList studies;
    for (int i = 1; i <= 300; ++i) studies << QStringLiteral("Doe, John: CT Head %1").arg(i);
    const Message failures{.text = "Not deleted:", .details = studies.join('\n')};
    EXPECT_EQ(Answer(failures,
                     [](QWidget* box) {
                         EXPECT_LT(box->height(), QApplication::primaryScreen()->size().height());
                         const auto* list = box->findChild<QAbstractScrollArea*>();
                         ASSERT_TRUE(list);
                         // The 300 lines must be scrolled and not cut off. They need no sideways
                         // scrolling, and Return still reaches the button.
                         EXPECT_GT(list->verticalScrollBar()->maximum(), 1000) << "all of it can be read";
                         EXPECT_EQ(list->horizontalScrollBar()->maximum(), 0);
                         QTest::keyClick(box->focusWidget(), Qt::Key_Return);
                     }),
              QMessageBox::Ok);
}

TEST_F(Dialogs, ButtonsGetWordsInTheOrderOfTheirKinds) {
    // The captions are matched by position: Save stands for Yes, Discard for No and "Go on" for
    // Cancel. The caller still gets the standard button, whatever its caption says.
    const Message question{.text = "Changed",
                           .buttons = QMessageBox::Yes | QMessageBox::No | QMessageBox::Cancel,
                           .captions = {"Save", "Discard", "Go on"}};
    EXPECT_EQ(Answer(question,
                     [](QWidget* box) {
                         for (auto* button : box->findChildren<QPushButton*>())
                             if (button->text() == "Discard") button->click();
                     }),
              QMessageBox::No);
}

TEST_F(Dialogs, AWindowThatGoesTakesItsQuestionAlong) {
    // The QPointer becomes null when the window dies, which is what the last line checks.
    const QPointer<QWidget> window = new QWidget;
    // The window is deleted from within the event loop of its own message. ShowMessage must then
    // return, and NoButton tells the caller that neither Yes nor No was chosen.
    QTimer::singleShot(0, window, [&] { window->deleteLater(); });
    EXPECT_EQ(ShowMessage(window, {.text = "Cancel?", .buttons = QMessageBox::Yes | QMessageBox::No}),
              QMessageBox::NoButton);
    EXPECT_FALSE(window);
}

TEST_F(Dialogs, PreparedAnswersTakeThePlaceOfThePerson) {
    PreparedAnswers answers;
    // Answers to messages and choices of files do not get in each other's way: the second message
    // finds no press left and gets its default, No, while both choices still wait for the file
    // dialogs.
    answers.Press(QMessageBox::Yes).Choose({"/tmp/a.dcm", "/tmp/b.dcm"}).Choose({Path("")});
    EXPECT_EQ(ShowMessage(nullptr, {.text = "First", .buttons = QMessageBox::Yes | QMessageBox::No}),
              QMessageBox::Yes);
    EXPECT_EQ(ShowMessage(nullptr, {.text = "Second", .buttons = QMessageBox::Yes | QMessageBox::No}),
              QMessageBox::No);
    EXPECT_EQ(OpenFileNames(nullptr, "Import").size(), 2);
    QString folder;
    EXPECT_TRUE(SelectFolder("Target", {}, folder));
    EXPECT_EQ(folder, Path(""));
    // Nothing is prepared any more, so the dialog gives an empty name, as when the user cancels.
    EXPECT_EQ(SaveFileName(nullptr, "Save"), "");
    EXPECT_EQ(answers.Asked(), (QStringList{"First", "Second", "Import", "Target", "Save"}));
}

TEST_F(Dialogs, AFolderOutsideTheRootIsRefused) {
    PreparedAnswers answers;
    answers.Choose({"/etc"});
    QString folder = "/home";
    // The second argument is the folder that the choice must lie in. A refusal leaves the caller's
    // variable untouched.
    EXPECT_FALSE(SelectFolder("Target", Path(""), folder));
    EXPECT_EQ(folder, "/home");
}

TEST_F(Dialogs, TheAdministratorIsAskedUntilRightAndThenNeverAgain) {
    TEnterPwdDialog dialog;
    // Nothing is prepared here, and nothing needs to be: without a password the dialog is not
    // asked at all.
    EXPECT_TRUE(dialog.UserAccessIsGranted(nullptr)) << "no password is set";

    Info()->GetCustomSettings()->AdminPassword = "Secret";
    // Builds one round at the dialog: it checks whether the complaint about the previous round
    // shows, then types a password and accepts. The values are captured by copy, as the round is
    // played after this call has returned.
    const auto enter = [](const QString& password, bool complains) {
        return [=](QDialog& form) {
            bool shown = false;
            // isHidden() tells whether the label itself was hidden. isVisible() would be false as
            // well for a label in a dialog that is not on the screen.
            for (const QLabel* label : form.findChildren<QLabel*>())
                shown |= label->text() == "Wrong password!" && !label->isHidden();
            EXPECT_EQ(shown, complains);
            form.findChild<QLineEdit*>()->setText(password);
            return int(QDialog::Accepted);
        };
    };
    {
        PreparedAnswers answers;
        // The comparison respects case, so "secret" is wrong. The dialog comes up a second time,
        // finds no prepared answer and counts as cancelled, which makes two questions.
        answers.Use(enter("secret", false));
        EXPECT_FALSE(dialog.UserAccessIsGranted(nullptr)) << "wrong, then cancelled";
        EXPECT_EQ(answers.Asked().size(), 2);
    }
    PreparedAnswers answers;
    // The first round expects no complaint: the one from the earlier call must be gone. The wrong
    // entry then brings it back for the second round.
    answers.Use(enter("", false)).Use(enter("Secret", true));
    EXPECT_TRUE(dialog.UserAccessIsGranted(nullptr));
    // The typed password is not kept in the dialog after success. The grant itself is remembered,
    // so the next call adds no question to the two.
    EXPECT_EQ(dialog.Password(), "");
    EXPECT_TRUE(dialog.UserAccessIsGranted(nullptr));
    EXPECT_EQ(answers.Asked().size(), 2);
}

TEST_F(Dialogs, ALightBoxTogglesItsFrameAndClosesByRightClick) {
    Info()->GetApplicationsForms()->LightBoxForm.State = 0;
    TLightBoxForm box(nullptr);
    box.show();
    // geometry() leaves out the window frame, so the picture must stay in the same place when the
    // frame comes or goes.
    const QRect place = box.geometry();
    EXPECT_TRUE(box.windowFlags() & Qt::FramelessWindowHint);
    QTest::mouseClick(box.Contents(), Qt::LeftButton);
    Settle();
    EXPECT_FALSE(box.windowFlags() & Qt::FramelessWindowHint);
    // Qt hides a window when its flags are changed, so it has to be shown again after the toggle.
    EXPECT_TRUE(box.isVisible());
    EXPECT_EQ(box.geometry(), place);
    QTest::mouseClick(box.Contents(), Qt::RightButton);
    Settle();
    EXPECT_FALSE(box.isVisible());
}

TEST_F(Dialogs, ASmallScreenIsAskedAboutOnce) {
    const QSize screen = QApplication::primaryScreen()->size();
    ASSERT_LT(screen.width(), 1024) << "the test needs the small screen of the platform without display";
    {
        PreparedAnswers answers;
        EXPECT_FALSE(TSystemCheck::Complies(*Info())) << "No is the default";
        ASSERT_EQ(answers.Asked().size(), 1);
        EXPECT_TRUE(answers.Asked()[0].contains(QStringLiteral("resolution is %1 x").arg(screen.width())));
    }
    PreparedAnswers answers;
    answers.Press(QMessageBox::Yes);
    // The result is not checked, because the other checks depend on the machine. What counts is
    // that after the Yes any further message is about something else, so the first entry is
    // skipped below.
    TSystemCheck::Complies(*Info());
    for (const QString& asked : answers.Asked().mid(1))
        EXPECT_TRUE(asked.contains("Aborting startup") || asked.contains("must at least be"))
            << asked.toStdString();
}

TEST_F(Dialogs, CompressionOfMails) {
    TMailSettings settings;
    settings.UseJpegCompression = true;
    for (const auto& [type, text] :
         {std::pair("1", "Light (lossless)"), std::pair("5", "J2k Medium (lossy)"), std::pair("7", "")}) {
        // The type is kept as text, and one without a description, like "7", gives an empty
        // string.
        settings.CompressionType = type;
        EXPECT_EQ(GetCompressionString(settings), text);
    }
    settings.CompressionType = "2";
    ASSERT_TRUE(ReadLanguageIni(Folders::languages() + "Deutsch.ini"));
    EXPECT_EQ(GetCompressionString(settings), "Mittel (verlustbehaftet)");
    // The language applies beyond this settings object, so it is dropped again before other texts
    // are compared.
    ForgetLanguage();
    settings.UseJpegCompression = false;
    settings.CompressionType = "1";
    EXPECT_EQ(GetCompressionString(settings), "");
}

TEST_F(Dialogs, AFailureBesideTheWorkIsToldOnceAndNotOverADialog) {
    // Finds the notices on the screen: visible windows named as a message but not modal. The modal
    // message that the test opens itself is thus not counted.
    const auto notices = [] {
        QWidgetList shown = QApplication::topLevelWidgets();
        shown.removeIf([](const QWidget* window) {
            return !window->isVisible() || window->isModal() || window->objectName() != "MessageDialog";
        });
        return shown;
    };
    EXPECT_EQ(Answer({.text = "Wait"},
                     [&](QWidget* box) {
                         // The same failure is reported three times while a dialog is open. It
                         // must wait until the dialog has closed and then appear as one notice.
                         for (int time = 0; time < 3; ++time) ShowWorkFailure("The disc is full.");
                         Settle(100);
                         EXPECT_TRUE(notices().isEmpty());
                         box->close();
                     }),
              QMessageBox::Ok);
    ASSERT_TRUE(QTest::qWaitFor([&] { return !notices().isEmpty(); }, 60000));
    // A second notice would need a moment to appear, so the count is taken after a pause.
    Settle(100);
    ASSERT_EQ(notices().size(), 1);
    // The notice is not modal and nobody else closes it, so it would remain open for the tests
    // that follow.
    notices().first()->close();
}
