// Studies by mail, as a person sends and receives them: both windows, a server, a database.
#include <gtest/gtest.h>

#include <QComboBox>
#include <QDir>
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QTest>
#include <QThread>
#include <QTreeView>

#include "MailPeer.h"
#include "core/Background.h"
#include "core/Config.h"
#include "core/Files.h"
#include "core/FolderContents.h"
#include "core/Workers.h"
#include "database/Archive.h"
#include "database/ImportFileToDatabase.h"
#include "exchange/ScrambledFiles.h"
#include "exchange/hosts.h"
#include "exchange/mail/EMailInterface.h"
#include "exchange/mail/MailList.h"
#include "exchange/mail/MailMessage.h"
#include "exchange/mail/MailRun.h"
#include "exchange/mail/MailServerDialog.h"
#include "exchange/mail/MailText.h"
#include "exchange/mail/SendMailForm.h"
#include "platform/Installation.h"
#include "support/FileContent.h"
#include "support/Phantom.h"
#include "support/TestInstallation.h"
#include "ui/CommandTable.h"
#include "ui/PreparedAnswers.h"

namespace {

// Events are processed while waiting, so windows and queued signals keep working. The result is
// false if the fact has not come true within 60 seconds.
bool until(const std::function<bool()>& fact) {
    return QTest::qWaitFor(fact, 60000);
}

/// Notes when it is asked to list the files that came by mail.
class Receiver : public IReceivedFiles {
public:
    QString NewFolder() override {
        // Each call gives another numbered folder, so the files of two retrievals do not mix.
        return TConfig::GetInstance()->GetInfo()->AttachDir() + QString::number(++folders) + '/';
    }
    void ScanReceivedFiles(const QString& folder, std::function<void(bool)> then) override {
        files.clear();
        // Looks for plain and for scrambled images. The list is emptied first, so it describes the
        // latest scan alone, and the answer is given before the function returns.
        for (const char* kind : {"*.dcm", "*.enc"}) ScanSubFolder(folder, kind, files);
        then(!files.isEmpty());
    }
    void KeepReceivedStudies(std::function<void(bool)> then) override {
        // The first request is answered with no and all later ones with yes. A test can thus see
        // what the window does when the studies were not kept, and then try again.
        then(isKeeping);
        isKeeping = true;
    }
    bool isKeeping = false;
    int folders = 0;
    QStringList files;
};

// Runs the real windows against a MailPeer and a database in a folder of its own. The settings
// demand pseudonyms, encryption and a ZIP password, so a test that wants less has to switch it
// off.
class MailWindows : public testing::Test {
protected:
    MailWindows() {
        // Singletons of an earlier test would still refer to its folder. They are freed before the
        // configuration is read and the archive is opened.
        FreeAllSingletons();
        EXPECT_TRUE(Installation::prepare());
        Info().InitializeObject();
        Info().GetServerSettings()->ReadServerConfig();
        EXPECT_EQ(Archive::Instance().Open(), "");
        TMailSettings& settings = *Info().GetMailSettings();
        settings.SMTP = {.Account = "reading2",
                         .LoginType = "Simple Login",
                         .Password = "secret",
                         .ServerName = peer.smtp().host,
                         .ServerPort = peer.smtp().port,
                         .UseSSLTLS = false};
        settings.POP3 = {.Account = "reading2",
                         .EMail = "me@north.example",
                         .Password = "secret",
                         .ServerName = peer.pop3().host,
                         .ServerPort = peer.pop3().port,
                         .UseSSLTLS = false};
        settings.UseInternalMailClient = true;
        // With this value the mails of a study stay below 1 MiB each, which makes several slices
        // leave in parts.
        settings.AttachmentSplitValue = 1;
        settings.UseAnonymization = settings.UseEncryption = settings.UseZIPPassword = true;
        settings.EncryptionPassword = "open";
        settings.ZIPPassword = "sesame";
    }
    ~MailWindows() override {
        // The order matters: first the windows go, then running work is awaited, and only then are
        // the singletons freed which both may still use.
        send.reset();
        receive.reset();
        Workers().waitForDone();
        FreeAllSingletons();
    }

    static TNyInfo& Info() { return *TConfig::GetInstance()->GetInfo(); }

    // Stores a study and returns it ticked. The paths of its files are added to `stored`.
    TStudyInfo Import(int slices, const QString& patient = "Phantom^Anna") {
        Phantom phantom(Phantom::CT);
        // Name and ID are the same, so looking for the name in a file also finds an ID that was
        // left behind.
        phantom.patientName = phantom.patientId = patient;
        // With two bytes per pixel each slice has 512 * 512 * 2 = 524,288 bytes of pixels.
        phantom.columns = phantom.rows = 512;
        phantom.slices = slices;
        for (const QString& file : phantom.write(installation.path("new")))
            stored << ImportFileToDatabase(file, false);
        // An empty path stands for a file that could not be imported.
        EXPECT_FALSE(stored.contains(QString()));
        TStudyInfo study = Archive::Instance().Row(phantom.studyUid).value_or(TStudyInfo());
        study.Checked = TriStateCheck::Checked;
        return study;
    }
    void Write(const TStudyInfo& study) {
        // Replaces the window of an earlier call. The letter is filled in but not sent, so a test
        // can still change settings or fields before it clicks.
        send = std::make_unique<TSendMailForm>();
        send->SetStudies({study});
        send->show();
        send->findChild<QComboBox*>("ComboBox1")->setEditText("\"Berg, T\" <t@b.example>");
        send->findChild<QLineEdit*>("Edit1")->setText("Knee");
        send->findChild<QPlainTextEdit*>("Memo1")->setPlainText("Dear colleague");
    }
    // Whether no mail has left files in the temporary folder.
    static bool IsTidy() { return QDir(Info().TempDir()).entryList({"Mail*"}, QDir::Dirs).isEmpty(); }
    bool Shows(const QString& text) const {
        // Labels that are hidden do not count, since a message in them would not reach the user.
        for (const QLabel* label : send->findChildren<QLabel*>())
            if (label->isVisible() && label->text().contains(text)) return true;
        return false;
    }

    const TestInstallation installation;
    MailPeer peer;
    QStringList stored;
    std::unique_ptr<TSendMailForm> send;
    std::unique_ptr<TEMailInterface> receive;
};

}  // namespace

TEST_F(MailWindows, AStudyLeavesInPartsAndComesBack) {
    // An ordinary mail stands first, so the parts of the study take the rows 1 to 3 and the
    // selection has something to leave out.
    peer.put("Subject: Appointment\r\n\r\nFriday\r\n");
    // Four slices have 4 * 524,288 = 2,097,152 bytes of pixels, which is too much for one mail.
    // The study leaves in three, so four mails are expected below.
    const TStudyInfo sent = Import(4);
    Write(sent);
    EXPECT_TRUE(Shows(sent.PatientName)) << "one sees whose images leave";
    send->findChild<QPushButton*>("Button1")->click();
    ASSERT_TRUE(until([this] { return !send->isVisible(); }));
    EXPECT_EQ(send->result(), QDialog::Accepted);
    ASSERT_EQ(peer.mails().size(), 4);
    EXPECT_TRUE(until(IsTidy));
    for (const QByteArray& mail : peer.mails()) EXPECT_LT(mail.size(), 1 << 20);

    Receiver browser;
    receive = std::make_unique<TEMailInterface>();
    receive->SetHost(&browser);
    receive->show();
    auto* list = receive->findChild<QTreeView*>("lvHeaders");
    CommandTable& commands = *receive->Commands();
    commands.Find("CheckMail")->trigger();
    ASSERT_TRUE(until([&] { return commands.Find("CheckMail")->isEnabled(); }));
    ASSERT_EQ(list->model()->rowCount(), 4);
    EXPECT_EQ(list->currentIndex().row(), 3) << "the newest";
    // A click on one part has to select its siblings as well: the rows 1 to 3, but not the
    // appointment in row 0.
    QTest::mouseClick(list->viewport(), Qt::LeftButton, {},
                      list->visualRect(list->model()->index(1, 0)).center());
    EXPECT_EQ(list->selectionModel()->selectedRows().size(), 3) << "all parts of the mail";

    peer.remove(0);  // another program has deleted a mail from the mailbox
    // The mailbox again has four mails, but the parts have moved from the numbers 2 to 4 to 1 to
    // 3. Whoever fetched by the old numbers would miss the first part and get the new mail
    // instead.
    peer.put("Subject: New\r\n\r\nnew\r\n");
    commands.Find("Retrieve")->trigger();
    auto* cancel = receive->findChild<QPushButton*>("CancelButton");
    // Cancelled right after the start. The button disappears when the run has ended, and a second
    // retrieval has to work as if nothing had happened.
    cancel->click();
    ASSERT_TRUE(until([&] { return !cancel->isVisible(); }));
    commands.Find("Retrieve")->trigger();
    auto* import = receive->findChild<QPushButton*>("BitBtn1");
    ASSERT_TRUE(until([&] { return import->isVisible() && import->isEnabled(); }));

    PreparedAnswers answers;
    // The first password is wrong, so the window has to ask again instead of giving up.
    for (const char* password : {"wrong", "sesame"})
        answers.Use([password](QDialog& dialog) {
            dialog.findChild<QLineEdit*>("edPassword")->setText(password);
            return int(QDialog::Accepted);
        });
    import->click();
    // The receiver sets this flag when it is first asked to keep the studies, and that first time
    // it refuses. The window must therefore stay open and offer no deletion.
    ASSERT_TRUE(until([&] { return browser.isKeeping; })) << "asked to keep them first";
    EXPECT_TRUE(receive->isVisible());
    EXPECT_FALSE(answers.Asked().contains("Delete message from server?")) << "not all were kept";
    EXPECT_EQ(peer.mails().size(), 4) << "the only copy";

    // The second import asks for the ZIP password anew, this time answered correctly at once. The
    // next question is whether to delete the mails, now that the receiver keeps the studies.
    answers.Use([](QDialog& dialog) {
        dialog.findChild<QLineEdit*>("edPassword")->setText("sesame");
        return int(QDialog::Accepted);
    });
    answers.Press(QMessageBox::Yes);
    import->click();
    ASSERT_TRUE(until([this] { return !receive->isVisible(); }));
    EXPECT_EQ(answers.Asked().last(), "Delete message from server?");
    // The three parts are gone, and the mail that arrived in between is still there.
    ASSERT_EQ(peer.mails().size(), 1);
    EXPECT_TRUE(peer.mails()[0].startsWith("Subject: New"));

    // The files still carry the inner protection, whose password is "open". "sesame" merely opened
    // the ZIP file around them.
    const QString key = ScrambledFiles::KeysIn(browser.files).value(0);
    EXPECT_EQ(ScrambledFiles::PasswordOf(key), "open");
    const QStringList plain = ScrambledFiles::Unscramble(browser.files, key, installation.path("plain/"));
    ASSERT_EQ(plain.size(), 4);
    for (const QString& file : plain) {
        const QByteArray content = contentOf(file);
        EXPECT_FALSE(content.contains("Phantom^Anna"));
        // The headers differ because of the pseudonyms, so only the last 524,288 bytes, the
        // pixels, are compared. The order of the files is not known, hence the search through all
        // originals.
        const bool isSamePicture = std::any_of(stored.begin(), stored.end(), [&](const QString& original) {
            return content.endsWith(contentOf(original).right(512 * 512 * 2));
        });
        EXPECT_TRUE(isSamePicture) << file.toStdString();
    }
}

// Otherwise somebody deletes the highlighted mail unread, since the letter below it looked unimportant.
TEST_F(MailWindows, TheLetterIsThatOfTheHighlightedMail) {
    for (const char* name : {"Appointment", "Offer", "Request"})
        peer.put(QByteArray("Subject: ") + name + "\r\n\r\nText of " + name + "\r\n");
    Receiver browser;
    receive = std::make_unique<TEMailInterface>();
    receive->SetHost(&browser);
    receive->show();
    auto* list = receive->findChild<QTreeView*>("lvHeaders");
    const auto letter = [this] { return receive->findChild<MailText*>()->toPlainText().trimmed(); };
    const auto click = [list](int row) {
        QTest::mouseClick(list->viewport(), Qt::LeftButton, {},
                          list->visualRect(list->model()->index(row, 0)).center());
    };
    // Starts the command at once and returns a function that waits for its end. The test can thus
    // do something while the command runs, or wait immediately by calling the result:
    // run("Delete")().
    const auto run = [this](const char* command) {
        receive->Commands()->Find(command)->trigger();
        return
            [this] { return until([this] { return receive->Commands()->Find("CheckMail")->isEnabled(); }); };
    };
    ASSERT_TRUE(run("CheckMail")());
    click(1);
    ASSERT_TRUE(run("Retrieve")());
    EXPECT_EQ(letter(), "Text of Offer");
    click(2);
    // This mail has not been fetched yet. The letter of the former one must vanish instead of
    // staying below the wrong line.
    EXPECT_EQ(letter(), "");

    const auto isFetched = run("Retrieve");
    // The click falls into the running retrieval of row 2. In the end highlight and letter must
    // agree, so row 2 is still selected.
    click(0);
    ASSERT_TRUE(isFetched());
    EXPECT_EQ(letter(), "Text of Request");
    EXPECT_EQ(list->selectionModel()->selectedRows(), QModelIndexList{list->model()->index(2, 0)});

    PreparedAnswers answers;
    answers.Press(QMessageBox::Yes);
    ASSERT_TRUE(run("Delete")());
    EXPECT_EQ(peer.mails().size(), 2);
    // After the deletion another mail may be highlighted, but its letter was not fetched, so none
    // is shown.
    EXPECT_EQ(letter(), "");
    click(0);
    ASSERT_TRUE(run("Retrieve")());
    EXPECT_EQ(letter(), "Text of Appointment");
    ASSERT_TRUE(run("CheckMail")());
    // Checking the mailbox again clears the letter, too.
    EXPECT_EQ(letter(), "");
}

TEST_F(MailWindows, AMissingAddressIsTypedIntoItsField) {
    TMailServerDialog dialog;
    dialog.SelectOwnAddress();
    dialog.show();
    ASSERT_TRUE(until([&] { return dialog.focusWidget() != nullptr; }));
    // The field already holds an address from the fixture. The typed one must replace it and not
    // be appended, so the old text has to be selected when the dialog opens.
    QTest::keyClicks(dialog.focusWidget(), "ward@north.example");
    dialog.findChild<QPushButton*>("Button1")->click();
    const TPOP3Settings& settings = Info().GetMailSettings()->POP3;
    EXPECT_EQ(settings.EMail, "ward@north.example");
    // Saving the address must leave the other settings as they were.
    EXPECT_EQ(settings.ServerName, peer.pop3().host);
}

// With each of these pages Qt itself would be busy for minutes, or forever.
TEST(MailText, NoMailHoldsUpTheWindow) {
    const TestInstallation installation;
    MailText text;
    text.resize(600, 400);
    text.show();
    const auto shows = [&](const QString& page) {
        ReceivedMail mail;
        mail.letter = ReadPage(page);
        text.ShowMail(mail);
        // Painting into a picture forces the layout to be completed, so a page that is slow to lay
        // out or draw is noticed here and not after the test.
        text.grab();
        return text.toPlainText().trimmed();
    };
    // The pages refer to devices, one of which never ends, use the largest int as a padding, pile
    // about a million or 170,000 accents on one letter, nest 60,000 tables or leave 300,000 tags
    // unclosed. The letter x must still come first each time.
    for (const QString& page :
         {QString("<img src=/dev/ptmx>x"), QString("<body background='file:///dev/zero'>x"),
          QString("<table cellpadding=2147483647><tr><td>x"),
          QString("<p>x") + QString(1 << 20, QChar(0x301)), "<p>x" + QString("&#769;").repeated(170'000),
          QString("<table><tr><td>").repeated(60'000) + 'x', QString("<i ").repeated(300'000) + ">x"})
        EXPECT_TRUE(shows(page).startsWith('x')) << page.left(60).toStdString();
    for (const QString& page : {QString("<b>x</b>x"), QString("x<br>"), QString("<p>x"), QString("x"),
                                QString("&lt;"), QString("<ul><li>x")})
        EXPECT_TRUE(shows(page.repeated((1 << 20) / page.size())).endsWith("Only its beginning is shown."))
            << page.toStdString();
}

TEST(MailText, TextBeforeALargePictureStandsDirectlyAboveIt) {
    QImage picture(850, 600, QImage::Format_RGB32);
    picture.fill(Qt::gray);
    MailText text;
    text.resize(900, 300);
    text.show();
    // Four usual ways to end the line before a picture. None may leave an empty line between the
    // two.
    for (const char* before : {"Axial:", "Axial: ", "Axial:<br>", "<p>Axial:</p>"}) {
        ReceivedMail mail;
        mail.letter = ReadPage(QString(before) + "<img src='cid:1'>");
        mail.inside["1"] = picture;
        text.ShowMail(mail);
        // The picture is 600 pixels high, so 70 remain for the line of text and all margins.
        EXPECT_LT(text.document()->size().height(), picture.height() + 70) << before;
    }
}

TEST_F(MailWindows, AFailureKeepsTheLetterAndTellsTheReason) {
    Write(Import(1));
    // Changed after the window was filled in, so this also shows that the account is read when
    // sending begins.
    Info().GetMailSettings()->SMTP.Password = "wrong";
    send->findChild<QPushButton*>("Button1")->click();
    // The fields are locked while the mail is under way. Their release marks the end of the
    // attempt, which the next line waits for.
    EXPECT_FALSE(send->findChild<QLineEdit*>("Edit1")->isEnabled());
    ASSERT_TRUE(until([this] { return send->findChild<QLineEdit*>("Edit1")->isEnabled(); }));
    EXPECT_TRUE(send->isVisible());
    EXPECT_TRUE(Shows("Sending to " + peer.smtp().Title() + " failed"));
    EXPECT_TRUE(Shows("The server refused account or password."));
    EXPECT_EQ(send->findChild<QPlainTextEdit*>("Memo1")->toPlainText(), "Dear colleague");
    // The temporary files have to go after a failure as well.
    EXPECT_TRUE(until(IsTidy));
}

TEST_F(MailWindows, WhoClosesTheWindowTooLateLearnsThatTheMailHasGone) {
    QString told;
    // Registers a function that refers to a local variable, so it is taken back at the end of the
    // test.
    TellForgottenFailures([&told](const QString& problem) { told = problem; });
    Write(Import(1));
    send->findChild<QPushButton*>("Button1")->click();
    // The connection is queued, so this runs after the sending has begun and before the window learns of its
    // end.
    QObject::connect(
        send->findChild<MailRun*>(), &MailRun::Progress, send.get(),
        [this](MailRun::Step step) {
            // The step may be reported more than once. After the window has been closed nothing is
            // left to do.
            if (step != MailRun::Sending || !send->isVisible()) return;
            // Blocks the window's own thread on purpose: the mail reaches the peer, but the window
            // cannot process the news of it before it is closed. Waiting through the event loop
            // would let the success through.
            for (int ms = 0; peer.mails().isEmpty() && ms < 60000; ++ms) QThread::msleep(1);
            send->close();
        },
        Qt::QueuedConnection);
    EXPECT_TRUE(until([&] { return told.contains("It may have arrived."); }));
    TellForgottenFailures({});
}

TEST_F(MailWindows, NothingLeavesLessCompleteOrProtectedThanTheUserKnows) {
    const TStudyInfo study = Import(2);
    // Clicks "send" with the given answers at hand and returns the questions that came up. The
    // attempt is over when the window has closed or its fields can be edited again. The answers
    // end with the call, so unused ones do not leak into the next attempt.
    const auto press = [this](const QList<QMessageBox::StandardButton>& buttons) {
        PreparedAnswers answers;
        for (const auto button : buttons) answers.Press(button);
        send->findChild<QPushButton*>("Button1")->click();
        EXPECT_TRUE(until(
            [this] { return !send->isVisible() || send->findChild<QLineEdit*>("Edit1")->isEnabled(); }));
        return answers.Asked();
    };
    TMailSettings& settings = *Info().GetMailSettings();
    // Both protections are off, so the user must be warned, and after "No" nothing may leave.
    settings.UseEncryption = settings.UseZIPPassword = false;
    Write(study);
    EXPECT_TRUE(press({QMessageBox::No}).value(0).startsWith("WARNING: The email encryption"));
    EXPECT_TRUE(peer.mails().isEmpty());

    // A ZIP password encrypts the mail, too, so the warning does not come, whatever names the images have.
    settings.UseZIPPassword = true;
    settings.UseAnonymization = false;
    // One of the two files is missing now. The user decides whether the rest is sent: first no,
    // then yes, after which exactly one mail has arrived.
    QFile::remove(stored[0]);
    EXPECT_EQ(press({QMessageBox::No}),
              QStringList("Not everything can be sent. Do you want to send the rest?"));
    EXPECT_TRUE(peer.mails().isEmpty());
    press({QMessageBox::Yes});
    EXPECT_FALSE(send->isVisible());
    EXPECT_EQ(peer.mails().size(), 1);

    // The damaged file cannot take pseudonyms.
    settings.UseAnonymization = true;
    QFile damaged(stored[1]);
    // The file is no longer an image but contains the patient's name in clear. Leaving it
    // unchanged in the mail would reveal the name, so the whole mail has to fail.
    ASSERT_TRUE(damaged.open(QIODevice::WriteOnly) && damaged.write("Phantom^Anna") > 0);
    damaged.close();
    // A new window is needed, as the former one closed after its success.
    Write(study);
    EXPECT_EQ(press({}), QStringList("The mail could not be made. Nothing was sent."));
    EXPECT_EQ(peer.mails().size(), 1);
}

TEST_F(MailWindows, ImagesThatWereGivenToAnotherPatientDoNotLeaveAsTheFormersOnes) {
    TStudyInfo study = Import(1);
    // The window knows the study under the new name, while the stored image still carries
    // "Phantom^Anna". Such a mismatch must stop the mail, and the message names the patient in
    // readable form: "Holm, Ida".
    study.PatientName = "Holm^Ida";
    study.PatientID = "PH-0002";
    Write(study);
    PreparedAnswers answers;
    send->findChild<QPushButton*>("Button1")->click();
    ASSERT_TRUE(until([&] { return !answers.Asked().isEmpty(); }));
    EXPECT_EQ(answers.Asked()[0], "The mail could not be made. Nothing was sent.");
    EXPECT_TRUE(answers.Details()[0].contains("Please choose them again:\nHolm, Ida"))
        << answers.Details()[0].toStdString();
    EXPECT_TRUE(peer.mails().isEmpty());
}

TEST_F(MailWindows, TheMailProgramIsThereAndGetsNoEmptyTexts) {
    const QString desktop = installation.path("desktop/");
    // Writes an executable shell script. An older one of the same name is removed first, so a test
    // can replace a program halfway.
    const auto put = [&](const QString& program, const QByteArray& script) {
        QFile::remove(desktop + program);
        WriteFile(desktop + program, "#!/bin/sh\n" + script);
        EXPECT_TRUE(QFile::setPermissions(desktop + program, QFile::ReadOwner | QFile::ExeOwner));
    };
    ASSERT_TRUE(QDir().mkpath(desktop));
    put("xdg-email", "for text; do [ -n \"$text\" ] || exit 1; done\n");
    // Printing nothing means that no program is registered for mail.
    put("xdg-mime", "");
    const QByteArray path = qgetenv("PATH");
    // The folder comes first in the path, so its scripts are found before the programs of the
    // system. The former value is restored at the end, since the environment belongs to the whole
    // process.
    qputenv("PATH", QFile::encodeName(desktop) + ':' + path);
    Info().GetMailSettings()->UseInternalMailClient = false;
    Write(Import(1));
    // Subject and text are emptied, as these are the arguments that must be left out and not be
    // passed as empty ones.
    send->findChild<QLineEdit*>("Edit1")->clear();
    send->findChild<QPlainTextEdit*>("Memo1")->clear();
    PreparedAnswers answers;
    // QDialog closes on Escape by default, which would lose the letter.
    QTest::keyClick(send.get(), Qt::Key_Escape);
    ASSERT_TRUE(send->isVisible()) << "a key throws no letter away";
    send->findChild<QPushButton*>("Button1")->click();
    EXPECT_TRUE(until([&] { return !answers.Asked().isEmpty(); }));
    EXPECT_TRUE(answers.Details().value(0).startsWith("No e-mail program")) << "a browser sends nothing";
    EXPECT_TRUE(send->isVisible());

    // Now a mail program is registered, and the same window can try again.
    put("xdg-mime", "echo mail.desktop\n");
    send->findChild<QPushButton*>("Button1")->click();
    EXPECT_TRUE(until([&] { return !send->isVisible() || answers.Asked().size() > 1; }));
    // The one question is that of the first attempt. A second one would mean that the script has
    // found an empty argument.
    EXPECT_EQ(answers.Asked().size(), 1) << answers.Details().join('\n').toStdString();
    qputenv("PATH", path);
}

TEST_F(MailWindows, EveryStudyThatIsMissingIsNamedOnce) {
    const TStudyInfo here = Import(1), ida = Import(1, "Holm^Ida"), ole = Import(1, "Berg^Ole");
    TStudyInfo away = Import(1, "Lund^Eva");
    // This study claims to lie on another server, at a port where nothing is expected to answer.
    // It is missing for another reason than the deleted ones.
    away.Server = "Archive";
    away.ServerIP = "127.0.0.1";
    away.ServerPort = "1";
    for (const TStudyInfo& study : {ida, ole, away})
        ASSERT_TRUE(Archive::Instance().Delete(study.StudyInstanceUID));
    away.Local = false;
    // The first pair is missing in the archive twice, the second mixes an unreachable server with
    // a deleted study. The study "here" can be sent in both cases and must not be named.
    for (const TArrStudyInfo& others : {TArrStudyInfo{ida, ole}, TArrStudyInfo{away, ole}}) {
        Write(here);
        send->SetStudies(TArrStudyInfo{here} + others);
        PreparedAnswers answers;
        send->findChild<QPushButton*>("Button1")->click();
        ASSERT_TRUE(until([&] { return !answers.Asked().isEmpty(); }));
        const QString told = answers.Details().first();
        // One line for each missing study: a second mention or an additional line would raise the
        // number above 2.
        EXPECT_EQ(told.split('\n').size(), 2) << told.toStdString();
        for (const TStudyInfo& study : others)
            EXPECT_TRUE(told.contains(study.PatientName.section('^', 0, 0))) << told.toStdString();
    }
}

TEST_F(MailWindows, AMissingPartIsTold) {
    // There are three mails and three parts, but part 2 came twice and part 3 not at all. Merely
    // counting the mails would take the study for complete.
    for (const char* part : {"1:3", "2:3", "2:3"})
        peer.put(QByteArray("Subject: DICOM-MAIL <PART") + part + "> MsgID abcde :Knee\r\n\r\nx\r\n");
    receive = std::make_unique<TEMailInterface>();
    receive->show();
    CommandTable& commands = *receive->Commands();
    commands.Find("CheckMail")->trigger();
    ASSERT_TRUE(until([&] { return commands.Find("Retrieve")->isEnabled(); }));
    PreparedAnswers answers;
    commands.Find("Retrieve")->trigger();
    // The question comes while the command is being triggered, so no waiting is needed.
    EXPECT_EQ(answers.Asked(),
              QStringList("This is a multi-part DICOM E-mail. There are still parts missing."));
    // The command is available again because no retrieval was started.
    EXPECT_TRUE(commands.Find("CheckMail")->isEnabled());
}
