// The windows around the study browser, used as a person would.
#include <gtest/gtest.h>

#include <QCheckBox>
#include <QComboBox>
#include <QFile>
#include <QLineEdit>
#include <QPushButton>
#include <QScrollBar>
#include <QSlider>
#include <QSpinBox>
#include <QTableView>
#include <QTcpServer>
#include <QTest>
#include <thread>

#include "browser/dialogs/FirstStartDialog.h"
#include "browser/dialogs/ImageBoxDeletion.h"
#include "browser/dialogs/JobHistory.h"
#include "browser/dialogs/LocalSettingsForm.h"
#include "browser/dialogs/LogForm.h"
#include "browser/dialogs/LogView.h"
#include "browser/dialogs/Questions.h"
#include "browser/studies/StudySearch.h"
#include "browser/studies/StudyTableModel.h"
#include "core/Config.h"
#include "database/Archive.h"
#include "database/ImportFileToDatabase.h"
#include "network/SendFiles.h"
#include "platform/Installation.h"
#include "support/AnsweringPeer.h"
#include "support/FreePort.h"
#include "support/Phantom.h"
#include "support/TestInstallation.h"
#include "ui/CommandTable.h"
#include "ui/PreparedAnswers.h"
#include "ui/language/Language.h"

namespace {

// Gives each test a freshly started program on its own test installation. The members are declared
// last but constructed before the constructor body runs, so the installation exists when prepare()
// and StartProgram() need it.
class Dialogs : public testing::Test {
protected:
    Dialogs() {
        // Drops whatever an earlier test left in the singletons, before anything reads the new
        // installation.
        FreeAllSingletons();
        EXPECT_TRUE(Installation::prepare());
        StartProgram();
    }
    // The body runs before the members are destroyed, so the singletons are released while the
    // installation still exists.
    ~Dialogs() override {
        ForgetLanguage();
        FreeAllSingletons();
    }
    // Kept apart from the constructor so that a test can free the singletons and call it again,
    // which amounts to a restart. InitializeObject comes first because the later steps read from
    // Info().
    static void StartProgram() {
        Info().InitializeObject();
        Info().GetServerSettings()->ReadServerConfig();
        ApplyVCLStyle();
        ReadLanguageIni(Info().GetCustomIniPath());
    }

    // Looks the object up at each call instead of keeping a reference, which would dangle once a
    // test frees the singletons.
    static TNyInfo& Info() { return *TConfig::GetInstance()->GetInfo(); }
    template <class Widget>
    static Widget* Find(const QWidget& form, const char* name) {
        auto* widget = form.findChild<Widget*>(name);
        // A wrong name or widget type is reported here by name, but the null pointer is still
        // returned: ASSERT_TRUE cannot be used in a function that returns a value.
        EXPECT_TRUE(widget) << name;
        return widget;
    }
    static void Click(const QWidget& form, const char* name) {
        QTest::mouseClick(Find<QPushButton>(form, name), Qt::LeftButton);
    }
    // Chooses an entry of a list by its text, with the keyboard.
    static void Choose(const QWidget& form, const char* name, const QString& text) {
        auto* box = Find<QComboBox>(form, name);
        // The sign gives the direction: from entry 3 to entry 1 it is -2, so Up is pressed twice.
        // Key presses also emit the signals that Qt reserves for choices by the user, which
        // setCurrentIndex would not.
        const int steps = box->findText(text) - box->currentIndex();
        // Leaves only this helper, not the calling test, when the text is not in the list.
        ASSERT_GE(box->findText(text), 0) << text.toStdString();
        for (int i = 0; i < qAbs(steps); ++i) QTest::keyClick(box, steps > 0 ? Qt::Key_Down : Qt::Key_Up);
    }

    const TestInstallation installation;
    PreparedAnswers answers;
};

}  // namespace

// ------------------------------------------------------------------------------------------------------- log

TEST_F(Dialogs, LinesOfAllThreadsArriveInTheirColours) {
    TLogger* log = TLogger::getInstance();
    // Must be set before the threads start, so that their lines go to the view.
    log->SetLogDestination(TLogger::ToCallback);
    LogView view;
    constexpr int threads = 4, lines = 500;
    std::vector<std::thread> loggers;
    for (int i = 0; i < threads; ++i)
        loggers.emplace_back([log] {
            for (int line = 0; line < lines; ++line) log->LogError("refused");
        });
    // The main thread handles no events while it joins. The wait below then runs the event loop
    // until 4 x 500 = 2000 lines stand in the view.
    for (std::thread& logger : loggers) logger.join();
    EXPECT_TRUE(QTest::qWaitFor([&] { return view.blockCount() == threads * lines; }, 60000));
    EXPECT_TRUE(view.toPlainText().contains("[ERROR] refused"));

    // The level decides the colour, and for LOG_BASIC the text does too: "Successful" turns green,
    // but "unsuccessful", which contains nearly the same word, must stay black. A debug line keeps
    // its own colour whatever it says.
    const std::pair<TLogMessage, QColor> cases[] = {{{LOG_ERROR, "x"}, {255, 0, 0}},
                                                    {{LOG_WARNING, "x"}, {128, 128, 0}},
                                                    {{LOG_BASIC, "x"}, Qt::black},
                                                    {{LOG_BASIC, "C-ECHO Successful."}, {0, 128, 0}},
                                                    {{LOG_BASIC, "C-ECHO unsuccessful."}, Qt::black},
                                                    {{LOG_DICOM, "x"}, {0, 0, 255}},
                                                    {{LOG_DEBUG, "successful"}, {128, 0, 128}}};
    for (const auto& [message, color] : cases)
        EXPECT_EQ(message.Color(), color) << message.LogLine.toStdString();
}

TEST_F(Dialogs, TheLogStandsStillWhileItIsRead) {
    TLogger* log = TLogger::getInstance();
    log->SetLogDestination(TLogger::ToCallback);
    TLogForm form;
    form.ActivateLogTab();
    form.show();
    auto* view = Find<LogView>(form, "TheLog");
    const auto write = [&](int lines) {
        const int before = view->blockCount();
        for (int i = 0; i < lines; ++i) log->LogError("line");
        // At least, not exactly, this many, since the program may log lines of its own meanwhile.
        ASSERT_TRUE(QTest::qWaitFor([&] { return view->blockCount() >= before + lines; }, 60000));
    };
    // Enough lines to make the view scroll; otherwise the bar would have no range and the checks
    // on its position would prove nothing.
    write(200);
    QScrollBar* bar = view->verticalScrollBar();
    // Switches following on: the view jumps to the end and stays there as lines arrive. The second
    // trigger below switches it off, and position 20 must then survive ten new lines.
    form.Commands()->Find("btnScroll")->trigger();
    EXPECT_EQ(bar->value(), bar->maximum());
    write(10);
    EXPECT_EQ(bar->value(), bar->maximum());
    form.Commands()->Find("btnScroll")->trigger();
    bar->setValue(20);
    write(10);
    EXPECT_EQ(bar->value(), 20);

    // The file name has to be prepared before the command runs, because the command asks for it
    // while it is being triggered.
    answers.Choose({installation.path("saved.log")});
    form.Commands()->Find("btnSaveLog")->trigger();
    QFile saved(installation.path("saved.log"));
    ASSERT_TRUE(saved.open(QFile::ReadOnly));
    EXPECT_TRUE(saved.readAll().contains("Session started"));
    form.Commands()->Find("btnClear")->trigger();
    EXPECT_EQ(view->toPlainText(), "");
}

TEST_F(Dialogs, TheLogWindowDoesNotKeepTheProgramFromEnding) {
    TLogForm form;
    form.show();
    // close() returns false if the window refuses the close event, and such a refusal can also
    // stop the application from quitting.
    EXPECT_TRUE(form.close());
    EXPECT_FALSE(form.isVisible());
}

TEST_F(Dialogs, ASearchNamesTheArchivesThatItWaitsForAndThoseThatFailed) {
    AnsweringPeer slow;
    slow.setAnswers({{"PatientID=12"}});
    // Keeps this archive waiting long enough for the other one to fail first.
    slow.setPause(5000);
    // A port on which nobody listens, so the connection to "Gone" is refused.
    const FreePort nobody;
    for (const auto& [name, port] : {std::pair(QString("Slow"), slow.port()), {"Gone", int(nobody)}}) {
        auto node = std::make_unique<TDNode>();
        node->Name = name;
        node->AETitle = "ARCHIVE";
        node->IP = "127.0.0.1";
        node->Port = QString::number(port);
        Info().GetDicomSettings()->DicomNodes.push_back(std::move(node));
    }
    StudyTableModel list;
    StudySearch search(&list);
    // Counts the signals and hides the fixture's member of the same name. A failed archive counts
    // as answered too, so the first signal comes from "Gone".
    int answers = 0;
    QObject::connect(&search, &StudySearch::Answered, [&] { ++answers; });
    search.SearchArchives({"Slow", "Gone"}, {}, false);
    EXPECT_EQ(search.Waiting(), QStringList({"Slow", "Gone"}));
    ASSERT_TRUE(QTest::qWaitFor([&] { return answers == 1; }, 60000));
    EXPECT_EQ(search.Waiting(), QStringList("Slow"));
    EXPECT_EQ(search.Failed(), QStringList("Gone"));
    // "Slow" is still outstanding here, so this checks that a search can be ended without its
    // answer.
    search.Cancel();
    EXPECT_FALSE(search.IsRunning());
}

TEST_F(Dialogs, JobsAreSeenWhileTheyRunAndWhatBecameOfThem) {
    Info().GetAdditionalSettings()->LogStayOnTop = false;
    TLogForm form;
    form.ActivateJobTab();
    form.show();
    auto* running = Find<QTableView>(form, "ActiveThreads");
    auto* history = Find<QTableView>(form, "JobHistory");
    auto* terminate = Find<QPushButton>(form, "btnTerminate");
    EXPECT_EQ(running->model()->rowCount(), 1) << "the server";
    // Row 0 is the server, which must not be terminated from this window; only the job added later
    // may be.
    running->selectRow(0);
    EXPECT_FALSE(terminate->isEnabled());

    const FreePort nobody;
    auto node = std::make_unique<TDNode>();
    node->Name = "Reading";
    node->AETitle = "READING";
    node->IP = "127.0.0.1";
    node->Port = QString::number(nobody);
    Info().GetDicomSettings()->DicomNodes.push_back(std::move(node));
    // Nobody listens on the node's port, so the job starts properly but is bound to fail, which
    // gives the history an error to show.
    ASSERT_TRUE(SendFiles(Phantom(Phantom::CT).write(installation.path("ct")), "Reading"));
    // No events are handled between the call and this check, so the job must already be listed
    // when SendFiles returns.
    EXPECT_EQ(running->model()->rowCount(), 2);
    running->selectRow(1);
    EXPECT_TRUE(terminate->isEnabled());

    ASSERT_TRUE(QTest::qWaitFor([&] { return history->model()->rowCount() == 1; }, 60000));
    const auto cell = [history](int column) { return history->model()->index(0, column).data().toString(); };
    EXPECT_EQ(cell(JobHistoryModel::colProcessType), "SEND");
    EXPECT_EQ(cell(JobHistoryModel::colNode), "Reading");
    // The phantom consists of five files, and none got through.
    EXPECT_EQ(cell(JobHistoryModel::colProcessed), "0 of 5");
    EXPECT_EQ(cell(JobHistoryModel::colStatus), "Errors: Connection refused");
    const QString details = history->model()->index(0, 0).data(Qt::ToolTipRole).toString();
    EXPECT_TRUE(details.contains("refused")) << details.toStdString();
    // Waited for separately, as the job may enter the history before it leaves the running list.
    // With its row the selection goes, and the button must follow.
    EXPECT_TRUE(QTest::qWaitFor([&] { return running->model()->rowCount() == 1; }, 60000));
    EXPECT_FALSE(terminate->isEnabled());

    auto* repeat = Find<QPushButton>(form, "btnRepeat");
    EXPECT_FALSE(repeat->isEnabled());
    history->selectRow(0);
    ASSERT_TRUE(repeat->isEnabled());
    repeat->click();
    // Checked right after the click, so that a second click cannot send the same job twice.
    EXPECT_FALSE(repeat->isEnabled());
    ASSERT_TRUE(QTest::qWaitFor([&] { return history->model()->rowCount() == 2; }, 60000));
    // The repeated job meets the same closed port, so its row must equal the first from
    // colProcessType onwards; the columns before that are not compared.
    for (int column = JobHistoryModel::colProcessType; column < JobHistoryModel::Columns; ++column)
        EXPECT_EQ(history->model()->index(1, column).data(), history->model()->index(0, column).data());
}

// -------------------------------------------------------------------------------------------------- settings

TEST_F(Dialogs, CancelledSettingsBringTheOldLookBack) {
    const QString style = TStyleHandler::ActiveStyle();
    // Both ways of cancelling run in turn, and the second pass also needs the first to have
    // restored everything, since it opens a new form on the same settings.
    for (const bool byKey : {true, false}) {
        TLocaleSettingsForm form;
        form.show();
        Choose(form, "cbStyles", "Tessaro Light");
        Choose(form, "cbLanguage", "Deutsch");
        Find<QSlider>(form, "tbDimFactor")->setValue(30);
        Find<QSpinBox>(form, "seGenSize")->setValue(12);
        EXPECT_EQ(TStyleHandler::ActiveStyle(), "Tessaro Light");
        EXPECT_EQ(form.windowTitle(), "Lokale Einstellungen") << "the window itself changes, too";
        // The preview writes into the live colour settings, so cancelling has to put the old value
        // back, not merely skip saving.
        EXPECT_EQ(Info().GetColorSettings()->TableDimFactor(), 30);
        if (byKey)
            QTest::keyClick(&form, Qt::Key_Escape);
        else
            Click(form, "btnCancel");
        EXPECT_FALSE(form.isVisible());
        EXPECT_EQ(TStyleHandler::ActiveStyle(), style);
        EXPECT_EQ(form.windowTitle(), "Local settings");
        EXPECT_EQ(Info().GetColorSettings()->TableDimFactor(), 0);
        EXPECT_NE(Info().GetLocalSettings()->GeneralFontSize, 12);
    }
}

TEST_F(Dialogs, ALanguageThatWasOnlyTriedGoesWithTheSettingsAtALogOut) {
    {
        // The form is neither saved nor cancelled, only destroyed at the end of this block; that
        // alone must take the tried language back.
        TLocaleSettingsForm form;
        form.show();
        Choose(form, "cbLanguage", "Deutsch");
        EXPECT_EQ(TNyLocalize::Localize("NoFinishedJobs", ""), "Noch nichts");
    }
    EXPECT_NE(TNyLocalize::Localize("NoFinishedJobs", ""), "Noch nichts");
}

TEST_F(Dialogs, TheLargestTextSizeLeavesTheSmallestWhileItIsTyped) {
    TLocaleSettingsForm form;
    form.show();
    auto* least = Find<QSpinBox>(form, "seMinOverlay");
    least->setValue(8);
    auto* most = Find<QSpinBox>(form, "seMaxOverlay");
    most->setFocus();
    most->selectAll();
    // Typing "40" passes through 4, which is below the smallest size of 8. If the form adjusted
    // the smallest size at each key, it would be left at 4.
    QTest::keyClicks(most, "40");
    QTest::keyClick(most, Qt::Key_Return);  // saves
    EXPECT_EQ(Info().GetLocalSettings()->OverlayMaxTextSize, 40);
    EXPECT_EQ(Info().GetLocalSettings()->OverlayMinTextSize, 8);
}

TEST_F(Dialogs, SavedSettingsActAtOnceAndAfterARestart) {
    {
        TLocaleSettingsForm form;
        form.show();
        Choose(form, "cbStyles", "Tessaro Light");
        Choose(form, "cbLanguage", "Deutsch");
        auto* presets = Find<QComboBox>(form, "cbPresets");
        presets->setFocus();
        // Three presses lead to index 2 because the box starts with nothing chosen, at -1.
        QTest::keyClick(presets, Qt::Key_Down);
        QTest::keyClick(presets, Qt::Key_Down);
        QTest::keyClick(presets, Qt::Key_Down);
        EXPECT_EQ(presets->currentIndex(), 2);
        EXPECT_EQ(Find<QSpinBox>(form, "seButtonSize")->value(), 60);
        // Differs from the preset's value, so the box falls back to -1, and that is also what is
        // saved as DisplayResolutionIndex.
        Find<QSpinBox>(form, "seGenSize")->setValue(12);
        EXPECT_EQ(presets->currentIndex(), -1) << "no longer that preset";
        Choose(form, "cbDefaultCharacterSet", "ISO_IR 144");
        Click(form, "btnSaveSettings");
    }
    // Checked before the restart: saving alone must already have changed the application's font.
    EXPECT_EQ(QApplication::font().pointSize(), 12);
    // Throws away the settings held in memory, so that the values below can only come from what
    // was saved.
    FreeAllSingletons();
    StartProgram();
    const TLocalSettings& settings = *Info().GetLocalSettings();
    EXPECT_EQ(settings.VisualStyle, "Tessaro Light");
    EXPECT_EQ(settings.Language, "Deutsch");
    EXPECT_EQ(TNyLocalize::Localize("NoFinishedJobs", ""), "Noch nichts");
    EXPECT_EQ(settings.GeneralFontSize, 12);
    EXPECT_EQ(settings.ToolCursorSize, "64");
    EXPECT_EQ(settings.DisplayResolutionIndex, -1);
    EXPECT_EQ(settings.DefaultCharacterSet, "ISO_IR 144");
}

TEST_F(Dialogs, TheFirstConfigurationRefusesWhatWouldLeaveTheServerDeaf) {
    TFirstStartDialog dialog;
    dialog.show();
    auto* port = Find<QLineEdit>(dialog, "edPort");
    auto* title = Find<QLineEdit>(dialog, "edAET");
    const FreePort taken;
    // Really occupies the port, so the dialog has to notice that a number in the valid range is in
    // use.
    QTcpServer somebody;
    ASSERT_TRUE(somebody.listen(QHostAddress::AnyIPv4, quint16(int(taken))));
    // Empty, zero, too large and occupied. 70104 is above 65535; cut to 16 bits it would become
    // 4568 and look like a good port.
    for (const QString& wrong : {QString(), QString("0"), QString("70104"), QString::number(taken)}) {
        port->setText(wrong);
        Click(dialog, "btnAccept");
        EXPECT_TRUE(dialog.isVisible()) << wrong.toStdString();
    }
    const FreePort other;
    const QString free = QString::number(other);
    port->setText(free);
    // The port is good now, so only the blank title can be the reason for the refusal.
    title->setText(" ");
    Click(dialog, "btnAccept");
    EXPECT_TRUE(dialog.isVisible());
    title->setText("READING1");
    // Both entries are valid by now, yet Escape must not get past the dialog.
    QTest::keyClick(&dialog, Qt::Key_Escape);
    EXPECT_TRUE(dialog.isVisible());
}

TEST_F(Dialogs, QuestionsForManyAreAnsweredOnce) {
    const std::tuple<bool, const char*, QMessageBox::StandardButton> cases[] = {
        {false, "btnYes", QMessageBox::Yes},
        {false, "btnNo", QMessageBox::No},
        {true, "btnYes", QMessageBox::YesToAll},
        {true, "btnNo", QMessageBox::NoToAll}};
    for (const auto& [forAll, button, expected] : cases) {
        TMultipleConfirmationDlg dialog;
        dialog.show();
        // The box does not answer anything itself; it only turns Yes into YesToAll and No into
        // NoToAll.
        Find<QCheckBox>(dialog, "chkForAll")->setChecked(forAll);
        Click(dialog, button);
        EXPECT_EQ(dialog.result(), expected) << button;
    }
    TMultipleConfirmationDlg dialog;
    dialog.show();
    Find<QCheckBox>(dialog, "chkForAll")->setChecked(true);
    QTest::keyClick(&dialog, Qt::Key_Escape);
    // Escape stays a plain Cancel even with the box ticked, and must not be taken for NoToAll.
    EXPECT_EQ(dialog.result(), QMessageBox::Cancel);
}

TEST_F(Dialogs, TheImageboxIsDeletedButForStudiesInUse) {
    Archive& archive = Archive::Instance();
    ASSERT_EQ(archive.Open(), "");
    QStringList studies;
    for (int i = 0; i < 3; ++i) {
        // A new phantom in each turn, as the test relies on three different study UIDs.
        const Phantom phantom(Phantom::CT);
        for (const QString& file : phantom.write(installation.path(QString("ct%1").arg(i))))
            ASSERT_FALSE(ImportFileToDatabase(file, false).isEmpty());
        studies << phantom.studyUid;
    }
    const QString folder = Info().GetServerSettings()->ImageBoxDir;
    const QString used = studies.first();
    // Held in a variable until the end of the test, so that the study stays in use during the
    // whole deletion.
    const auto use = archive.Use(used, "shown");
    ImageBoxDeletion deletion;
    deletion.show();
    // Nobody presses a button: the window starts the deletion and closes by itself when it is
    // through.
    ASSERT_TRUE(QTest::qWaitFor([&] { return !deletion.isVisible(); }, 60000));
    // An empty TStudyInfo sets no condition, so this finds all studies left: one of the three.
    const SharedStudies left = archive.Find(TStudyInfo());
    ASSERT_EQ(left.size(), 1);
    EXPECT_EQ(left.first()->StudyInstanceUID, used);
    // The names are simply joined, so ImageBoxDir has to end with a separator.
    EXPECT_TRUE(QFile::exists(folder + used));
    EXPECT_FALSE(QFile::exists(folder + studies.last()));
    // The database lies in the same folder as the studies and must survive the deletion.
    EXPECT_TRUE(QFile::exists(folder + "Tessaro_Database.db"));
    EXPECT_EQ(answers.Asked().size(), 1) << "what was left is named";
}
