// The study browser as a person uses it, with database, viewer and files, without a server.
#include <gtest/gtest.h>

#include <QCheckBox>
#include <QComboBox>
#include <QContextMenuEvent>
#include <QDir>
#include <QDirIterator>
#include <QDropEvent>
#include <QFile>
#include <QLineEdit>
#include <QListWidget>
#include <QMenu>
#include <QMimeData>
#include <QPlainTextEdit>
#include <QProcess>
#include <QPushButton>
#include <QStatusBar>
#include <QTest>
#include <QTimer>
#include <algorithm>

#include "browser/BrowserPages.h"
#include "browser/LocalStudies.h"
#include "browser/ProgressPanel.h"
#include "browser/ServerWatch.h"
#include "browser/StudyActions.h"
#include "browser/StudyBrowserForm.h"
#include "browser/StudyModification.h"
#include "browser/TransferMenu.h"
#include "browser/calls/OutsideCalls.h"
#include "browser/dialogs/DiscWindow.h"
#include "browser/dialogs/ImportWindow.h"
#include "browser/dialogs/KeptReports.h"
#include "browser/dialogs/MailWindows.h"
#include "browser/dialogs/ProvidedWindows.h"
#include "browser/dialogs/StudyResending.h"
#include "browser/files/FileScan.h"
#include "browser/studies/MissingImages.h"
#include "browser/studies/PatientTable.h"
#include "browser/studies/SearchMask.h"
#include "browser/studies/StudyTable.h"
#include "core/Config.h"
#include "core/Files.h"
#include "database/Archive.h"
#include "database/CorrectionNotes.h"
#include "database/DatabaseFile.h"
#include "database/DatabaseWatch.h"
#include "database/ImportFileToDatabase.h"
#include "database/PartialStudies.h"
#include "database/ReceivedStudies.h"
#include "database/Registration.h"
#include "database/ReportPages.h"
#include "database/ReportedStudy.h"
#include "database/SQLiteConnection.h"
#include "dicom/DcmDirObj.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/Tags.h"
#include "exchange/Pseudonyms.h"
#include "exchange/ScrambledFiles.h"
#include "exchange/ZipArchive.h"
#include "exchange/disc/BurnCDForm.h"
#include "exchange/hosts.h"
#include "exchange/mail/MailRun.h"
#include "imageview/ReadingData.h"
#include "imageview/View.h"
#include "import/Import2DcmForm.h"
#include "import/ModificationRun.h"
#include "import/ModifyDcmForm.h"
#include "network/DcmNetThreadHandler.h"
#include "network/ServerCtrl.h"
#include "picture/measuring/Measurement.h"
#include "platform/Folders.h"
#include "platform/Installation.h"
#include "platform/Messages.h"
#include "platform/SharedNames.h"
#include "printing/PrintPreviewForm.h"
#include "printing/report/ReportDraft.h"
#include "printing/report/ReportFile.h"
#include "support/AnsweringPeer.h"
#include "support/FreePort.h"
#include "support/PeerPrograms.h"
#include "support/Phantom.h"
#include "support/TestInstallation.h"
#include "ui/CommandTable.h"
#include "ui/MessageDialog.h"
#include "ui/PreparedAnswers.h"
#include "ui/Styles.h"
#include "ui/controls/FoldPanel.h"
#include "viewer/StudyModel.h"
#include "viewer/ViewPool.h"
#include "viewer/ViewerForm.h"
#include "viewer/ViewerParts.h"

namespace {

// Runs the event loop until fact() holds or 60 seconds have passed, and returns whether it held.
// Timers, results of workers and dialogs take effect during the call, so fact() is evaluated many
// times against a state that is still changing and should have no side effects that matter. A
// caller that ignores the result goes on after the time limit as if nothing had happened.
bool until(const std::function<bool()>& fact) {
    return QTest::qWaitFor(fact, 60000);
}

class Browser : public testing::Test {
protected:
    // The order counts: what an earlier test left in the singletons goes first, then the
    // installation is prepared, the configuration read and the style set, and the windows are made
    // last, since they read all of this. EXPECT is used because the ASSERT macros return from the
    // function, which GoogleTest does not allow in a constructor.
    Browser() {
        FreeAllSingletons();
        EXPECT_TRUE(Installation::prepare());
        Info().InitializeObject();
        ApplyVCLStyle();
        Start();
    }
    // The windows are destroyed first, since the configuration and other objects that they work
    // with belong to the singletons.
    ~Browser() override {
        End();
        FreeAllSingletons();
    }

    // Kept apart from the constructor so that a test can end the program and start it again on the
    // same installation, with close(), End() and Start(). Pointers to widgets from before are
    // invalid then and have to be looked up again. The form gets the viewer before the database
    // and the pages are opened.
    void Start() {
        form = std::make_unique<TStudyBrowserForm>();
        viewer = std::make_unique<TViewerForm>();
        form->SetViewer(viewer.get(), nullptr);
        form->resize(1600, 900);
        form->show();
        form->OpenDatabase();
        form->StartPages();
    }
    void End() {
        viewer.reset();
        form.reset();
    }

    static TNyInfo& Info() { return *TConfig::GetInstance()->GetInfo(); }
    StudyTableModel& List() { return *form->Parts().list; }
    // The names are sorted, so a comparison does not depend on the order of the table. Each study
    // adds one entry: a patient with two studies appears twice.
    QStringList Names() {
        QStringList names;
        for (const TStudyInfo& study : List().Studies()) names << study.PatientName;
        names.sort();
        return names;
    }
    // The studies that the viewer shows.
    QStringList Opened() {
        // Empty as long as the viewer is hidden, whatever its model still holds. The names keep
        // the viewer's order and are not sorted, so comparisons also check in which order studies
        // were opened.
        QStringList names;
        const StudyModel& studies = viewer->Parts().studies;
        for (int i = 0; viewer->isVisible() && i < studies.Count(); ++i)
            names << studies.Study(i).PatientName;
        return names;
    }
    // Compares the whole text, and just of labels that are visible inside the table. That is where
    // the list explains why it is empty.
    bool ListSays(const QString& text) const {
        for (const QLabel* label : form->Parts().table->findChildren<QLabel*>())
            if (label->isVisible() && label->text() == text) return true;
        return false;
    }
    // Replaces the text in one step and then presses Return, which starts the search. Setting the
    // text alone starts none, and some tests use this for a half typed name. The field has to
    // exist, because the result of findChild() is used unchecked.
    void Type(const char* field, const QString& text) {
        auto* edit = form->findChild<QLineEdit*>(field);
        edit->setText(text);
        QTest::keyClick(edit, Qt::Key_Return);
    }
    // Writes the files and returns their paths without registering them. Each call makes a new
    // phantom and with it a new study, so two calls with the same name and ID give one patient two
    // studies.
    QStringList Write(const QString& name, const QString& id, const QString& folder, int slices = 2) {
        Phantom phantom(Phantom::CT);
        phantom.patientName = name;
        phantom.patientId = id;
        phantom.slices = slices;
        return phantom.write(installation.path(folder));
    }
    // waitForFinished() blocks without running the event loop of this process, so the browser
    // reacts to what was sent only in a later until(). A failed ASSERT leaves just this function;
    // the test itself goes on and is marked as failed.
    static void Send(const QStringList& files, int port, const QString& title = "ARCHIVE") {
        QProcess storescu;
        storescu.start("storescu", QStringList{"-aec", title, "localhost", QString::number(port)} + files);
        ASSERT_TRUE(storescu.waitForFinished());
        ASSERT_EQ(storescu.exitCode(), 0);
    }
    // The node goes to the end of the list, and SendAll() relies on that when it picks the last
    // entry of the menu. The title equals the default title of Send(). The observers are told so
    // that windows which are open already take up the new node.
    static void AddNode(const QString& name, int port) {
        auto node = std::make_unique<TDNode>();
        node->Name = name;
        node->AETitle = "ARCHIVE";
        node->IP = "127.0.0.1";
        node->Port = QString::number(port);
        node->SetNodeType("Server");
        Info().GetDicomSettings()->DicomNodes.push_back(std::move(node));
        Info().Observers()->NotifyDicomSettingsObservers();
    }
    // Registers a new study in the database, as another window would.
    void Import(const QString& name, const QString& id) {
        // The files stay in the folder "import/" followed by the ID, where a test can fetch them
        // again. A study made here has two images, the default of Write().
        for (const QString& file : Write(name, id, "import/" + id))
            ASSERT_FALSE(ImportFileToDatabase(file, false).isEmpty());
    }

    // Registers a report of the phantom's study that was written here.
    void AddReport(const Phantom& phantom, const ReportText& text) {
        // The report refers to the phantom's first image, which is written again to have a file to
        // read. Name and ID in the report follow this image, so a caller can change them in the
        // phantom between the import and this call to get a report with other patient data in the
        // same study.
        const QString image = phantom.write(installation.path("reported"))[0],
                      file = installation.path("report.dcm");
        ReportFile::Write({text, image, 2, "ISO_IR 192", {"Technique", "Observation", "Summary"}}, file);
        ASSERT_FALSE(ImportFileToDatabase(file, false).isEmpty());
    }
    // Registers a study of Ida Holm. Its report was written when the device still called her Ole Berg.
    // Returns the study as it was then.
    Phantom ImportWithFormerReport() {
        Phantom phantom(Phantom::CT);
        phantom.patientName = "Holm^Ida";
        phantom.patientId = "7700";
        phantom.birthDate = "19500101";
        for (const QString& file : phantom.write(installation.path("ida"))) ImportFileToDatabase(file, false);
        // The images are already stored under the present name and ID, so this change reaches just
        // the report. The UIDs stay as they are, which keeps both in one study. The caller gets
        // the phantom with the former name and ID.
        phantom.patientName = "Berg^Ole";
        phantom.patientId = "77";
        AddReport(phantom, {"", "Fracture", "", "Berg, Thomas", "Berg, Thomas", "Northgate", true, true});
        return phantom;
    }
    // Sends all studies of the list, or the objects of the viewer, to the last node.
    void SendAll(TransferKind kind = TransferKind::CheckedStudies) {
        // Needs a node from AddNode(), because the last entry of the menu is triggered. The menu
        // is filled by ShowTransferPopup(), so its actions have to be read after that call. It is
        // hidden by hand, as no user clicks beside it.
        List().TickAll(true);
        form->ShowTransferPopup(kind);
        auto* menu = form->findChild<QMenu*>("TransferPopup");
        menu->actions().last()->trigger();
        menu->hide();
    }

    // Members are built before the constructor's body and destroyed after the destructor's body,
    // so the folders outlive the windows and the singletons that work in them.
    const TestInstallation installation;
    std::unique_ptr<TStudyBrowserForm> form;
    std::unique_ptr<TViewerForm> viewer;
};

}  // namespace

TEST_F(Browser, TickingAStudyByMouseFocusesItsRow) {
    for (const char* name : {"Adler^Anna", "Berger^Bernd"})
        for (const QString& file : Write(name, name, name)) ImportFileToDatabase(file, false);
    form->RefreshDatabaseView();
    ASSERT_TRUE(until([this] { return List().Count() == 2; }));
    StudyTable* table = form->Parts().table;
    // Row 1 comes first, so the second pass needs the focus to move back to row 0. A row that
    // happened to be current from the beginning could not satisfy both passes.
    for (int row : {1, 0}) {
        const QModelIndex box = List().index(row, 0);
        // The check box is no widget. The style paints it inside the cell, so the place to click
        // is asked of the style, with the cell's rectangle and the feature that announces a check
        // box. A click at the centre of the cell would miss the box.
        QStyleOptionViewItem option;
        option.initFrom(table);
        option.rect = table->visualRect(box);
        option.features = QStyleOptionViewItem::HasCheckIndicator;
        const QRect mark =
            table->style()->subElementRect(QStyle::SE_ItemViewItemCheckIndicator, &option, table);
        QTest::mouseClick(table->viewport(), Qt::LeftButton, {}, mark.center());
        EXPECT_EQ(box.data(Qt::CheckStateRole).toInt(), Qt::Checked) << row;
        EXPECT_EQ(table->currentIndex().row(), row);
    }
}

TEST_F(Browser, TheSeriesOfAnUnfoldedStudyStandInOneRowUntilSomeAreChosen) {
    Phantom first(Phantom::CT), second(Phantom::CT);
    first.slices = second.slices = 1;
    // The same study UID joins both phantoms in one study, while each keeps its own series UID.
    // That is why two imports give one row in the list.
    second.studyUid = first.studyUid;
    second.seriesNumber = 2;
    for (const QString& file : first.write(installation.path("1")) + second.write(installation.path("2")))
        ASSERT_FALSE(ImportFileToDatabase(file, false).isEmpty());
    form->RefreshDatabaseView();
    ASSERT_TRUE(until([this] { return List().Count() == 1; }));
    form->findChild<TFoldPanel*>("fpPreviews")->Expand();
    const QModelIndex study = List().index(0, 0);
    List().TickOnlyRow(study);
    StudyTable* table = form->Parts().table;
    table->setCurrentIndex(study);
    table->expand(study);
    const QAbstractItemModel* previews = form->findChild<QListView*>("lvPreviews")->model();
    ASSERT_TRUE(until([&] { return List().rowCount(study) == 3 && previews->rowCount() == 3; }))
        << "a heading and two series";
    // Below the study, row 0 is the heading and rows 1 and 2 are the series. Unticking row 2
    // therefore leaves one chosen series, and the previews shrink from three rows to two.
    List().setData(List().index(2, 0, study), Qt::Unchecked, Qt::CheckStateRole);
    EXPECT_TRUE(until([&] { return previews->rowCount() == 2; }));
}

TEST_F(Browser, ShowsWhatOtherViewersDoWhileImagesArrive) {
    Import("Holm^Ida", "1");
    ASSERT_TRUE(until([&] { return Names() == QStringList("Holm, Ida"); }));
    QProcess other;
    // Writes from another process, so the browser has no way to know before the watch tells it.
    // The statements lock the first study, then add one study with three images and 60 studies
    // without any. The lock comes first and so touches just the study that was there before.
    other.start("sqlite3",
                {Info().GetServerSettings()->DatabaseDir + "/Tessaro_Database.db",
                 "UPDATE study SET locked = 1;"
                 "INSERT INTO study (study_iuid, local_patient_id) VALUES ('1.2.3.4', 1);"
                 "INSERT INTO series (series_iuid, study_iuid) VALUES ('1.2.3.5', '1.2.3.4');"
                 "INSERT INTO image (sop_iuid, sop_cuid, series_iuid) VALUES "
                 "('1.2.3.6', '', '1.2.3.5'), ('1.2.3.7', '', '1.2.3.5'), ('1.2.3.8', '', '1.2.3.5');"
                 "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 60) "
                 "INSERT INTO study (study_iuid, local_patient_id) SELECT '1.2.4.' || i, 1 FROM "
                 "n"});
    ASSERT_TRUE(other.waitForFinished());
    ASSERT_EQ(other.exitCode(), 0);
    auto* watch = form->findChild<DatabaseWatch*>();
    QList<int> stored;
    QObject::connect(form.get(), &TStudyBrowserForm::ImagesStored, form.get(),
                     [&](int number) { stored << number; });
    // The notice names two of the three images that the series has in the database. So the signal
    // carries 2, the images of this notice, while the label counts all 3 that are here.
    watch->StudyRegistered(R"([{"study_iuid":"1.2.3.4","series_iuid":"1.2.3.5","sop_iuid":"1.2.3.6"},
                               {"study_iuid":"1.2.3.4","series_iuid":"1.2.3.5","sop_iuid":"1.2.3.7"}])");
    ASSERT_TRUE(until([&] { return Names().size() >= 2; }));
    EXPECT_EQ(stored, QList<int>{2}) << "one notice, two images";
    const auto labels = form->findChildren<QLabel*>();
    EXPECT_TRUE(std::any_of(labels.begin(), labels.end(), [](const QLabel* label) {
        return label->text().endsWith(" Holm, Ida: 3 images are here");
    })) << "whoever sends at the same time";
    EXPECT_FALSE(TSQLiteConnection::GetInstance()->GetImageBySopIUID("1.2.3.6"))
        << "what nobody has looked at fills no memory";
    // Beat() brings in what no notice has named: the first study, the announced one and the 60
    // others make 62. A single one of them may be locked.
    watch->Beat();
    const auto isLocked = [](const TStudyInfo& study) { return study.Locked; };
    EXPECT_TRUE(until([&] { return Names().size() == 62; }));
    const auto studies = List().Studies();
    EXPECT_EQ(std::count_if(studies.begin(), studies.end(), isLocked), 1);
}

TEST_F(Browser, ShowsThatAColleagueHasWrittenAReport) {
    Import("Holm^Ida", "1");
    ASSERT_TRUE(until([&] { return Names() == QStringList("Holm, Ida"); }));
    const QString study = List().Studies().first().StudyInstanceUID;
    const QString before = List().Studies().first().Modalities;
    QProcess other;
    // A report appears in the database as one more series of its study, with the modality SR. No
    // notice is sent, so the browser has to find the change through Beat().
    other.start("sqlite3", {Info().GetServerSettings()->DatabaseDir + "/Tessaro_Database.db",
                            "INSERT INTO series (series_iuid, study_iuid, modality) VALUES ('1.2.3.5', '" +
                                study + "', 'SR')"});
    ASSERT_TRUE(other.waitForFinished());
    ASSERT_EQ(other.exitCode(), 0);
    form->findChild<DatabaseWatch*>()->Beat();
    // Modalities are joined by a backslash, so "CT" becomes "CT\SR". The value from before is read
    // from the list to keep the test independent of the phantom's modality.
    EXPECT_TRUE(until([&] { return List().Studies().first().Modalities == before + "\\SR"; }))
        << List().Studies().first().Modalities.toStdString();
}

// Another viewer imports, corrects and deletes studies. What the user here has ticked, chosen and opened
// stays.
TEST_F(Browser, TicksFocusAndSearchStayWhileOthersWrite) {
    for (const char* name : {"Adler", "Berg", "Dorn", "Elm"}) Import(name, name);
    ASSERT_TRUE(until([&] { return List().Count() == 4; }));
    List().sort(colPatientName, Qt::AscendingOrder);
    StudyTable* table = form->Parts().table;
    const auto uidOf = [&](int row) { return List().PlaceOf(List().index(row, 0)).study->StudyInstanceUID; };
    // The UIDs are kept because row numbers change below: the ticked study moves from row 1 to row
    // 0 when the study before it is deleted.
    const QString berg = uidOf(1), dorn = uidOf(2);
    List().TickStudy(berg, true);
    table->setCurrentIndex(List().IndexOf(dorn));
    table->expand(List().IndexOf(dorn));

    DatabaseFile other(Info().GetServerSettings()->DatabaseDir);
    // Row 0 disappears and a new study sorts in at row 1, while each description changes. Patient
    // 78 gets no study yet and so must not appear. A model that simply reloaded would lose the
    // tick, the current row and the unfolded state that are checked next.
    other.execute(
        "INSERT INTO patient VALUES (77, 'C', 'Cox', ''), (78, 'B2', 'Berger', '');"
        "INSERT INTO study (study_iuid, local_patient_id) VALUES ('1.2.3', 77);"
        "DELETE FROM study WHERE local_patient_id = (SELECT local_patient_id FROM patient WHERE patient_id = "
        "'Adler');"
        "UPDATE study SET study_description = 'Corrected'");
    auto* watch = form->findChild<DatabaseWatch*>();
    watch->Beat();
    ASSERT_TRUE(until([&] { return Names() == QStringList({"Berg", "Cox", "Dorn", "Elm"}); }));
    EXPECT_EQ(uidOf(1), "1.2.3") << "sorted in";
    EXPECT_EQ(List().index(0, colDescription).data(), "Corrected");
    EXPECT_EQ(List().TickedStudies().value(0).StudyInstanceUID, berg);
    EXPECT_EQ(List().TickedCount(), 1);
    EXPECT_EQ(table->currentIndex(), List().IndexOf(dorn));
    EXPECT_TRUE(table->isExpanded(List().IndexOf(dorn)));

    // A search that begins while a worker reads still holds when the worker has finished.
    other.execute("INSERT INTO study (study_iuid, local_patient_id) VALUES ('1.2.4', 77), ('1.2.5', 78)");
    watch->Beat();
    Type("edPatientName", "Berg");
    EXPECT_TRUE(until([&] { return Names() == QStringList({"Berg", "Berger"}); }));
    // Gives the worker that Beat() started time to deliver its result late. If that result
    // replaced the search, the other patients would come back into the list. Both names begin with
    // the typed text, so both stay.
    QTest::qWait(500);
    EXPECT_EQ(Names(), QStringList({"Berg", "Berger"}));
}

TEST_F(Browser, ADateThatIsNoneFindsNobody) {
    Import("Holm^Ida", "1");
    ASSERT_TRUE(until([&] { return List().Count() == 1; }));
    form->findChild<QCheckBox*>("CheckBox2")->click();
    // Three ways to have no date: a day that the calendar lacks, an empty field and a text that is
    // too short.
    for (const char* date : {"31 Feb 2024", "", "2412"}) {
        Type("DateTimePicker2", date);
        EXPECT_EQ(List().Count(), 0) << date;
        EXPECT_TRUE(ListSays(form->Parts().mask->MissingDate())) << date;
        // Choosing the page again repeats the search. That must not fall back to a search without
        // a date, which would find the study.
        emit form->Parts().pages->PageChosen(BrowserPage::Database);
        EXPECT_EQ(List().Count(), 0) << date << ": the page was chosen again";
        // The counterpart of the empty results: eight digits are read as day, month and year, so
        // 31122024 turns into 31 Dec 2024, and the study is found again. This shows that the date
        // alone had hidden it.
        Type("DateTimePicker2", "31122024");
        EXPECT_EQ(List().Count(), 1);
        EXPECT_EQ(form->findChild<QLineEdit*>("DateTimePicker2")->text(), "31 Dec 2024");
    }
    Import("Berg^Ole", "2");
    // One study arrives before the date field is emptied and one after it. While the search has no
    // date neither may be lost for good, so clearing the fields has to bring all three.
    Type("DateTimePicker2", "");
    Import("Cox^Eve", "3");
    form->findChild<DatabaseWatch*>()->Beat();
    form->findChild<QPushButton*>("ClearFieldsBtn")->click();
    EXPECT_TRUE(until([&] { return List().Count() == 3; }));
}

// Somebody reads patient after patient, and types each name without looking where the cursor is.
TEST_F(Browser, ANameThatIsTypedInTheListBeginsTheNextSearch) {
    for (const char* name : {"Adler", "Berg", "Cox"}) Import(name, name);
    ASSERT_TRUE(until([&] { return List().Count() == 3; }));
    StudyTable* table = form->Parts().table;
    const auto* name = form->findChild<QLineEdit*>("edPatientName");
    const auto type = [&](const char* letters) {
        // The widget with the focus is asked anew for each letter, because the first letter that
        // is typed in the list moves the focus to the name field. Sending all letters to the table
        // would test something else.
        for (; *letters; ++letters) QTest::keyClick(form->focusWidget(), *letters);
    };
    const auto find = [&](const char* letters) {
        type(letters);
        QTest::keyClick(form->focusWidget(), Qt::Key_Return);
        return Names().join(' ');
    };

    Type("edPatientID", "Adler");
    QTest::mouseClick(table->viewport(), Qt::LeftButton, {},
                      table->visualRect(List().index(0, colPatientName)).center());
    EXPECT_EQ(List().TickedCount(), 1);
    type("C");
    EXPECT_EQ(List().TickedCount(), 0) << "\"Viewer\" would open the former patient";
    EXPECT_EQ(find("ox"), "Cox") << "the former number does not count";

    // Each button starts a search of its own. The name that is typed next has to find its patient
    // after any of the four, so neither the text of the search before nor the day of a button may
    // restrict it.
    for (const char* clicked : {"SearchTodayBtn", "SearchYesterdayBtn", "ClearFieldsBtn", "SearchAllBtn"}) {
        auto* button = form->findChild<QPushButton*>(clicked);
        QTest::mouseMove(button);
        QTest::mouseClick(button, Qt::LeftButton);
        EXPECT_EQ(find("Berg"), "Berg") << clicked << ": the former name or day counts, too";
    }

    table->setFocus();
    // A tick that is set with the space key counts as made by hand and has to outlast typing. The
    // tick above came from a mere click on the row and vanished with the first letter.
    QTest::keyClick(table, Qt::Key_Space);
    EXPECT_EQ(List().TickedCount(), 1);
    QInputMethodQueryEvent query(Qt::ImEnabled);
    QCoreApplication::sendEvent(table, &query);
    EXPECT_TRUE(query.value(Qt::ImEnabled).toBool()) << "else an accent that is typed first is lost";
    // An input method delivers a composed letter as a commit string and not as a key press, so the
    // table has to handle this event separately. The letters after it come as ordinary keys and
    // must be appended to it, not replace it.
    QInputMethodEvent composed;
    composed.setCommitString("É");
    QCoreApplication::sendEvent(table, &composed);
    type("mile");
    EXPECT_EQ(name->text(), "Émile");
    EXPECT_EQ(List().TickedCount(), 1) << "ticked by hand";

    // On the page of folders the letter must not reach the name field, which therefore keeps its
    // text.
    form->ActivateFilesystemTab();
    table->setFocus();
    type("B");
    EXPECT_EQ(name->text(), "Émile") << "the search does not look into folders";
}

TEST_F(Browser, ThePatientsBesideTheListAreThoseOfItsStudies) {
    for (const char* name : {"Adler", "Berg", "Cox"}) Import(name, name);
    ASSERT_TRUE(until([&] { return List().Count() == 3; }));
    auto* patients = form->findChild<PatientTable*>();
    const auto names = [&] {
        QStringList texts;
        for (int i = 0; i < patients->model()->rowCount(); ++i)
            texts << patients->model()->index(i, PatientTableModel::Name).data().toString();
        texts.sort();
        return texts.join(' ');
    };
    // Clicks each row whose name matches exactly. Without such a row nothing is clicked, and the
    // failure shows in the number of studies.
    const auto choose = [&](const QString& name, int studies) {
        for (int i = 0; i < patients->model()->rowCount(); ++i)
            if (const QModelIndex row = patients->model()->index(i, PatientTableModel::Name);
                row.data() == name)
                QTest::mouseClick(patients->viewport(), Qt::LeftButton, {},
                                  patients->visualRect(row).center());
        EXPECT_EQ(List().Count(), studies) << name.toStdString();
    };
    const auto change = [&](const char* sql) {
        // Opens the database a second time, as another program would. The temporary object is
        // destroyed at the end of the statement, so this connection is closed before Beat() reads.
        DatabaseFile(Info().GetServerSettings()->DatabaseDir).execute(sql);
        form->findChild<DatabaseWatch*>()->Beat();
    };

    // A patient whose name is written in two ways is listed once.
    Import("COX", "cox");
    // Four studies but three names: the two spellings differ in case and in the patient ID, yet
    // share one row. Choosing it has to show the studies of both.
    ASSERT_TRUE(until([&] { return List().Count() == 4; }));
    choose("Cox", 2);
    change(
        "DELETE FROM study WHERE local_patient_id = (SELECT local_patient_id FROM patient WHERE "
        "patient_id = 'cox')");
    EXPECT_TRUE(until([&] { return List().Count() == 1; }));
    EXPECT_EQ(names(), "Adler Berg Cox");

    // A device sends the chosen patient's study again, with the right name.
    choose("Berg", 1);
    // The chosen name no longer exists after this. The choice has to end with it: all three
    // studies are listed again and no row is current. A filter that stayed would leave the list
    // empty without a visible reason.
    change("UPDATE patient SET patient_name = 'Bergmann' WHERE patient_name = 'Berg'");
    EXPECT_TRUE(until([&] { return names() == "Adler Bergmann Cox"; })) << names().toStdString();
    EXPECT_EQ(List().Count(), 3);
    EXPECT_FALSE(patients->currentIndex().isValid());

    // The studies of a patient who is not chosen are deleted.
    choose("Adler", 1);
    // The counterpart of the case before: here somebody else's studies go, so the chosen patient
    // stays chosen and the list keeps its single study.
    change(
        "DELETE FROM study WHERE local_patient_id = (SELECT local_patient_id FROM patient WHERE "
        "patient_name = 'Cox')");
    EXPECT_TRUE(until([&] { return names() == "Adler Bergmann"; })) << names().toStdString();
    EXPECT_EQ(patients->currentIndex().siblingAtColumn(0).data(), "Adler");
    EXPECT_EQ(List().Count(), 1);
}

TEST_F(Browser, ShowsWhatArrivesWhenItFitsTheSearch) {
    auto* welcome = form->findChild<QWidget*>("WelcomeNote");
    EXPECT_TRUE(welcome->isVisible());
    Import("Holm^Ida", "1");
    ASSERT_TRUE(until([&] { return Names() == QStringList("Holm, Ida"); }));
    EXPECT_FALSE(welcome->isVisible());

    Type("edPatientName", "Berg");
    EXPECT_TRUE(Names().isEmpty());
    form->findChild<QLineEdit*>("edPatientName")->setText("Hol");  // half typed: no search yet
    // Both studies arrive while the field holds a text that was not searched for. The last search
    // that was carried out decides, so just the study that fits it is listed, and the patients
    // beside the list follow.
    Import("Holm^Olaf", "2");
    Import("Berg^Maja", "3");
    ASSERT_TRUE(until([&] { return Names() == QStringList("Berg, Maja"); }));
    EXPECT_EQ(form->Parts().patients->rowCount(), 1);
}

TEST_F(Browser, JoinedSearchesStayTogetherWhenTheDatabaseChanges) {
    Import("Holm^Ida", "1");
    Import("Berg^Maja", "2");
    Import("Cox^Tom", "3");
    ASSERT_TRUE(until([&] { return Names().size() == 3; }));
    Type("edPatientName", "Holm");
    form->findChild<QLineEdit*>("edPatientName")->setText("B");
    // With true as the second argument the result is added to the list instead of replacing it.
    // The list then rests on two searches at once, and a refresh has to repeat both, or half of
    // the studies and their ticks would be lost.
    form->PerformSearch(false, true);
    const QStringList both{"Berg, Maja", "Holm, Ida"};
    EXPECT_EQ(Names(), both);
    List().TickAll(true);
    form->RefreshDatabaseView();
    EXPECT_EQ(Names(), both);
    EXPECT_EQ(List().TickedCount(), 2);
    Import("Holmes^Eve", "4");
    EXPECT_TRUE(until([&] { return Names().size() == 3; })) << "it belongs to the first search";
}

TEST_F(Browser, TheSendMenuBeginsWithWhatGoes) {
    AddNode("Main", 104);
    Import("Holm^Ida", "1");
    // The same patient again, with a study of its own. The three imports therefore make three
    // studies of two patients.
    Import("Holm^Ida", "1");
    Import("Berg^Maja", "2");
    ASSERT_TRUE(until([&] { return List().Count() == 3; }));
    const auto heading = [&](const QStringList& studies) {
        List().TickOnly(studies);
        auto* menu = form->findChild<QMenu*>("TransferPopup");
        // The menu is filled anew by each call, so the heading is read afterwards. It is a
        // disabled action in first place, which cannot be triggered by mistake.
        form->ShowTransferPopup(TransferKind::CheckedStudies);
        menu->hide();
        const QAction* first = menu->actions().value(0);
        EXPECT_FALSE(first->isEnabled());
        return first->text();
    };
    QStringList ofIda, all;
    for (const TStudyInfo& study : List().Studies()) {
        all << study.StudyInstanceUID;
        if (study.PatientID == "1") ofIda << study.StudyInstanceUID;
    }
    // Three forms of the heading are checked: a single study is described, several studies of one
    // patient are counted under the name, and studies of several patients give just the two
    // numbers.
    EXPECT_TRUE(heading(ofIda.first(1)).startsWith("Holm, Ida: CT ")) << heading(ofIda).toStdString();
    EXPECT_EQ(heading(ofIda), "Holm, Ida: 2 studies");
    EXPECT_EQ(heading(all), "3 studies, 2 patients");

    // Whoever has looked at one series of a study may no longer see that only this one is ticked.
    Phantom second(Phantom::CT);
    second.studyUid = ofIda[0];
    second.patientName = "Holm^Ida";
    second.patientId = "1";
    second.seriesNumber = 2;
    for (const QString& file : second.write(installation.path("second"))) ImportFileToDatabase(file, false);
    const QModelIndex row = List().IndexOf(ofIda[0]);
    form->Parts().table->expand(row);
    ASSERT_TRUE(until([&] { return List().rowCount(row) == 3; })) << "a heading and two series";
    // Row 2 below the study is its second series. With it unticked the study is ticked in part, so
    // the menu gets a second line that ends with "1 of 2 series", and the separator moves to the
    // third place. The heading still counts the study as one of three.
    List().setData(List().index(2, 0, row), Qt::Unchecked, Qt::CheckStateRole);
    form->ShowTransferPopup(TransferKind::CheckedStudies);
    auto* menu = form->findChild<QMenu*>("TransferPopup");
    menu->hide();
    EXPECT_EQ(menu->actions().value(0)->text(), "3 studies, 2 patients");
    EXPECT_TRUE(menu->actions().value(1)->text().endsWith(", 1 of 2 series"))
        << menu->actions().value(1)->text().toStdString();
    EXPECT_TRUE(menu->actions().value(2)->isSeparator());
}

// Otherwise the disc of the next patient would hold them, too.
TEST_F(Browser, ACompleteDiscUnticksItsStudies) {
    ProvideDiscs(*form);
    Import("Holm^Ida", "1");
    Import("Berg^Maja", "2");
    ASSERT_TRUE(until([&] { return List().Count() == 2; }));
    List().sort(colPatientName, Qt::AscendingOrder);
    // The study in row 1 goes onto the disc. The one in row 0 is ticked later, while the disc is
    // being made.
    List().TickOnlyRow(List().index(1, 0));
    form->Commands()->Refresh();
    form->Commands()->Find("btnBurn")->trigger();
    // A QPointer becomes null when its object is destroyed. The test uses this further down: the
    // window closes itself once the disc is complete, and waiting for the null pointer means
    // waiting for the end of the work.
    QPointer<TBurnCDForm> window = form->findChild<TBurnCDForm*>();
    ASSERT_TRUE(until([&] { return window->isVisible(); }));
    window->findChild<QCheckBox*>("CheckBox1")->setChecked(false);
    window->findChild<QLineEdit*>("edProjectDirectory")->setText(installation.path("discs"));
    PreparedAnswers answers;
    // Stands for the window that asks for a name. The text becomes the folder below "discs" in
    // which the DICOMDIR is expected.
    answers.Use([](QDialog& dialog) {
        dialog.findChild<QLineEdit*>()->setText("Ida");
        return int(QDialog::Accepted);
    });
    window->findChild<QPushButton*>("btnProject")->click();
    // Happens after the start and before the end of the work. When the disc is complete the ticks
    // of its own studies go, and clearing them all would lose this one.
    List().ToggleTick(List().index(0, 0));
    ASSERT_TRUE(until([&] { return !window; })) << answers.Asked().join('\n').toStdString();
    EXPECT_TRUE(QFile::exists(installation.path("discs/Ida/DICOMDIR")));
    const TArrStudyInfo ticked = List().TickedStudies();
    ASSERT_EQ(ticked.size(), 1);
    EXPECT_EQ(ticked[0].PatientName, "Berg, Maja") << "ticked while the disc was made";
}

// A scanner can pause after the study was sent on.
TEST_F(Browser, WhoHasSentAStudyLearnsOnceThatMoreOfItArrives) {
    const FreePort port;
    const PeerProgram target("storescp", {"--fork", "PORT"}, installation.path("target"), port);
    AddNode("Colleague", port);
    QStringList rest;
    Phantom phantom(Phantom::CT);
    for (const char* name : {"Holm^Ida", "Berg^Maja"}) {
        phantom = Phantom(Phantom::CT);
        phantom.patientName = phantom.patientId = name;
        phantom.slices = 3;
        // Of the three files of each patient the last one is taken off the list and registered,
        // the others are kept for later. After both passes rest holds four files: 0 and 1 belong
        // to the first patient, 2 and 3 to the second.
        rest << phantom.write(installation.path(name));
        ASSERT_FALSE(ImportFileToDatabase(rest.takeLast(), false).isEmpty());
    }
    ASSERT_TRUE(until([&] { return List().Count() == 2; }));
    SendAll();
    // The ticks vanish once the studies have been handed over, and the empty queue then shows that
    // the transfer has ended. What arrives after this counts as later than the sending.
    ASSERT_TRUE(until([&] { return List().TickedCount() == 0; }));
    ASSERT_TRUE(until([] { return TDcmNetThreadHandler::Instance().Count() == 0; }));

    // Collects the texts of the message windows that are open now. Hidden ones are skipped, so an
    // empty result means that the user sees no warning.
    const auto warnings = [] {
        QStringList texts;
        for (const QWidget* window : QApplication::topLevelWidgets())
            if (window->isVisible() && window->objectName() == "MessageDialog")
                for (const QLabel* label : window->findChildren<QLabel*>()) texts << label->text();
        return texts.join('\n');
    };
    const auto receive = [this](const QString& file, const char* sender) {
        TdcmHdrObj header(file);
        // Element (0002,0016) holds the title of the program that sent the file. It belongs to the
        // file meta information, which is why the file is saved with its preamble.
        header.AddTag(0x0002, 0x0016, sender);
        header.SetWriteWithPreamble(true);
        if (!header.SaveAsDicom(file)) return false;
        const ImageBox::Uids uids = Archive::Instance().Box().uidsOf(ImportFileToDatabase(file, false));
        bool isNoticed = false;
        auto* watch = form->findChild<DatabaseWatch*>();
        // The connection lives as long as this object, which goes at the end of the function
        // together with isNoticed. Without it, later signals would write to a local variable that
        // no longer exists.
        const QObject once;
        QObject::connect(watch, &DatabaseWatch::ImagesReceived, &once, [&] { isNoticed = true; });
        watch->StudyRegistered(QString(R"({"study_iuid":"%1","series_iuid":"%2","sop_iuid":"%3"})")
                                   .arg(uids.study, uids.series, uids.sop));
        return until([&] { return isNoticed; });
    };
    // After the loop the phantom is still that of the second patient, so the report joins a study
    // that was sent. It carries no foreign sender and must not raise a warning.
    AddReport(phantom, {"", "Fracture", "", "Berg, Thomas", "", ""});
    QTest::qWait(500);
    EXPECT_EQ(warnings(), "") << "one's own report";
    ASSERT_TRUE(receive(rest[0], "ARCHIVE"));
    EXPECT_EQ(warnings(), "") << "the answer of the colleague";
    ASSERT_TRUE(receive(rest[1], "CT"));
    EXPECT_TRUE(warnings().contains("More images have arrived")) << warnings().toStdString();
    EXPECT_TRUE(warnings().contains("Holm, Ida"));
    EXPECT_FALSE(warnings().contains("Berg, Maja"));
    // The message from before is still open. The second study has to be added to it, so both names
    // can be read at the same time.
    ASSERT_TRUE(receive(rest[2], "CT"));
    EXPECT_TRUE(warnings().contains("Holm, Ida") && warnings().contains("Berg, Maja"));
    // Closes the message the way a user would. Both studies have been reported by then, so a
    // further image must not bring up a new message.
    for (QWidget* window : QApplication::topLevelWidgets())
        if (window->objectName() == "MessageDialog") delete window;
    ASSERT_TRUE(receive(rest[3], "CT"));
    EXPECT_EQ(warnings(), "");
}

TEST_F(Browser, AsksBeforeAReportThatCanStillChangeIsSent) {
    // The port is free and nobody listens on it, so no image leaves during the test. It looks just
    // at the questions and at the ticks.
    AddNode("Main", FreePort());
    Phantom phantom(Phantom::CT);
    phantom.patientName = "Holm^Ida";
    for (const QString& file : phantom.write(installation.path("ida"))) ImportFileToDatabase(file, false);
    AddReport(phantom, {"", "Fracture", "", "Berg, Thomas", "", ""});
    ASSERT_TRUE(until([&] { return List().Count() == 1; }));
    // Without a prepared answer a question gets its default, and here that keeps the study from
    // being sent. Its tick stays. The second attempt is answered with Yes and goes through.
    PreparedAnswers answers;
    SendAll();
    ASSERT_TRUE(until([&] { return answers.Asked().size() == 1; }));
    EXPECT_EQ(answers.Details(), QStringList("Holm, Ida"));
    EXPECT_EQ(List().TickedCount(), 1) << "the user can leave the report out";
    answers.Press(QMessageBox::Yes);
    SendAll();
    EXPECT_TRUE(until([&] { return List().TickedCount() == 0; }));
    EXPECT_EQ(answers.Asked().size(), 2);
    // The job for the port without a listener is not needed any more and is taken out of the
    // queue.
    TDcmNetThreadHandler::Instance().KillAllDCMNetThreadsInPipe();
}

TEST_F(Browser, AsksBeforeAReportLeavesForAnotherPatientThanItsStudy) {
    ProvideWork(*form);
    AddNode("Main", FreePort());
    const Phantom phantom = ImportWithFormerReport();
    ASSERT_TRUE(until([&] { return Names() == QStringList("Holm, Ida"); }));

    PreparedAnswers answers;
    // Ticks disappear when studies have been accepted for sending. A count of zero therefore
    // stands for "sent" in this test, and a remaining tick for "cancelled".
    const auto isSent = [&] { return List().TickedCount() == 0; };
    SendAll();
    ASSERT_TRUE(until([&] { return answers.Asked().size() == 1; }));
    EXPECT_TRUE(answers.Details()[0].startsWith("Berg, Ole, 77, ")) << answers.Details()[0].toStdString();
    EXPECT_TRUE(answers.Details()[0].contains("Holm, Ida, 7700, "));
    EXPECT_FALSE(isSent()) << "cancelled";
    // The report came after the images, so its series is the last one of the study. Its file is
    // offered to the viewer as an object that was made there, which leads to the second way of
    // sending.
    const QString series = Archive::Instance().SeriesOf(phantom.studyUid).last().SerInstUID;
    viewer->AddCreatedObject(Archive::Instance().ImagesOf(phantom.studyUid, series)[0].ImgFilename,
                             phantom.studyUid);
    SendAll(TransferKind::CreatedObjects);
    ASSERT_TRUE(until([&] { return answers.Asked().size() == 2; })) << "from the viewer, too";
    answers.Press(QMessageBox::No);
    SendAll();
    EXPECT_TRUE(until(isSent));
    TDcmNetThreadHandler::Instance().KillAllDCMNetThreadsInPipe();
    ASSERT_TRUE(until([] { return TDcmNetThreadHandler::Instance().Count() == 0; }));
    // Yes lets the report be corrected first. That work has a window of its own, for which the
    // second handler waits until it ends by itself as accepted.
    answers.Press(QMessageBox::Yes).Use([](QDialog& dialog) {
        EXPECT_TRUE(until([&] { return dialog.result() == QDialog::Accepted; }));
        return dialog.result();
    });
    const auto use = Archive::Instance().Use(phantom.studyUid, "shown");
    // Just the first pass may ask, since the report has the right name afterwards. That makes four
    // questions in all: one cancelled, one for the object of the viewer, one answered with No and
    // one with Yes.
    for (int time = 0; time < 2; ++time) {
        SendAll();
        EXPECT_TRUE(until(isSent));
        TDcmNetThreadHandler::Instance().KillAllDCMNetThreadsInPipe();
    }
    EXPECT_EQ(answers.Asked().filter("another patient").size(), 4) << "once is enough";
    for (const TSeriesInfo& series : Archive::Instance().SeriesOf(phantom.studyUid))
        for (const TImageInfo& image : Archive::Instance().ImagesOf(phantom.studyUid, series.SerInstUID))
            EXPECT_EQ(PatientIdentity::Of(TdcmHdrObj(image.ImgFilename)).name, "Holm^Ida");

    // The device takes its correction back.
    for (const QString& file : phantom.write(installation.path("again")))
        EnterRows(*PlaceFile(file, {Archive::Instance().Box().folder(), false, false, {phantom.studyUid}}));
    // The phantom still has the former name and ID, so storing its files again sets the row back
    // to ID 77. The report was corrected to the other patient before, and now it is the report
    // that differs from its study once more.
    const TStudyInfo row = Archive::Instance().Row(phantom.studyUid).value();
    EXPECT_EQ(row.PatientID, "77");
    EXPECT_TRUE(CorrectionNotes::Here().StoredAsOther(row, phantom.studyUid, true)) << "the report, again";
}

TEST_F(Browser, AsksBeforeAReportIsPrintedForAnotherPatientThanItsStudy) {
    ProvideWork(*form);
    const Phantom phantom = ImportWithFormerReport();
    viewer->ShowStudies({Archive::Instance().Row(phantom.studyUid).value()}, false);
    ASSERT_TRUE(until([&] { return viewer->GetActViewer()->HasImage(); }));
    const auto choose = [this](const char* command) {
        // The state of the commands depends on what the viewer shows now, so it is brought up to
        // date before one of them is triggered.
        viewer->Commands()->Refresh();
        viewer->Commands()->Find(command)->trigger();
    };
    // Null as long as nobody writes a report, which is how the test sees that the cancelled
    // command opened no editor.
    const auto writer = [this] { return viewer->findChild<QPlainTextEdit*>("memObservation"); };
    PreparedAnswers answers;
    const auto questions = [&] { return answers.Asked().filter("another patient").size(); };
    choose("Druckvorschau1");
    // Printing and writing each ask before they show anything. Both questions get the default
    // answer, and the count of two below proves that no preview window followed.
    ASSERT_TRUE(until([&] { return questions() == 1; }));
    choose("Report1");
    ASSERT_TRUE(until([&] { return questions() == 2; }));
    EXPECT_EQ(answers.Asked().size(), 2) << "cancelled, so there is no preview";
    EXPECT_FALSE(writer());
    answers.Press(QMessageBox::Yes);
    // The prepared handlers are used up one by one: this one serves the window that shows the
    // correction at work, the next one the preview that opens after it.
    answers.Use([](QDialog& dialog) {
        EXPECT_TRUE(until([&] { return dialog.result() == QDialog::Accepted; }));
        return dialog.result();
    });
    QString printed;
    // Runs while the preview is open. The page is made from the stored file, so the text shows
    // whether the file itself was corrected before it was shown.
    answers.Use([&](QDialog&) {
        const QString series = Archive::Instance().SeriesOf(phantom.studyUid).last().SerInstUID,
                      report = Archive::Instance().ImagesOf(phantom.studyUid, series)[0].ImgFilename;
        printed = QString::fromUtf8(ReportPage(report));
        return int(QDialog::Rejected);
    });
    choose("Druckvorschau1");
    ASSERT_TRUE(until([&] { return !printed.isEmpty(); }));
    EXPECT_TRUE(printed.contains("Holm")) << printed.toStdString();
    EXPECT_FALSE(printed.contains("Berg, Ole"));
    // The report has the right name by now, so the editor opens without a question and the count
    // stays at three.
    choose("Report1");
    ASSERT_TRUE(until([&] { return writer() && writer()->isVisible(); }));
    EXPECT_EQ(questions(), 3) << "nobody is asked again";
}

TEST_F(Browser, ACallByNumberIsSeenInItsFieldAndEndsWithClear) {
    Phantom phantom(Phantom::CT);
    phantom.slices = 1;
    phantom.accessionNumber = "A77";
    ASSERT_FALSE(ImportFileToDatabase(phantom.write(installation.path("a"))[0], false).isEmpty());
    Import("Berg^Maja", "2");
    ASSERT_TRUE(until([&] { return List().Count() == 2; }));
    // This search would hide the study that the call names. The call has to replace it, not to
    // narrow it down.
    Type("edPatientName", "Berg");
    TCommandLineParser line;
    // A command line from another program comes as one text whose parts are separated by the
    // character 0x7F. The empty last part adds a separator at the end.
    line.SetCommandLine(QStringList({" /acc", "A77", ""}).join(QChar(0x7F)));
    OutsideCalls(form.get()).RemoteOpenStudy(line, false);
    EXPECT_EQ(List().Count(), 1);
    EXPECT_EQ(form->findChild<QLineEdit*>("edAccNumber")->text(), "A77");
    form->findChild<QPushButton*>("ClearFieldsBtn")->click();
    EXPECT_EQ(List().Count(), 2);
    // From the name field the arrow key leads into the list, whose first row becomes the current
    // one.
    QTest::keyClick(form->findChild<QLineEdit*>("edPatientName"), Qt::Key_Down);
    EXPECT_EQ(form->Parts().table->currentIndex().row(), 0);
}

TEST_F(Browser, AfterACallATypedNameFindsItsPatient) {
    for (const char* name : {"Berg", "Holm"}) Import(name, name);
    ASSERT_TRUE(until([&] { return List().Count() == 2; }));
    auto* name = form->findChild<QLineEdit*>("edPatientName");
    for (const char* called : {"Holm", "Berg", "nobody"}) {
        // The typed letter goes either to the widget that has the focus after the call or to the
        // name field with its text selected. In both cases it has to replace what the call left
        // behind. The last call finds nobody, so it also covers an empty list.
        for (const bool inItsField : {false, true}) {
            name->setFocus();  // from the search before
            TCommandLineParser line;
            line.SetCommandLine(QStringList({" /pid", called, ""}).join(QChar(0x7F)));
            OutsideCalls(form.get()).RemoteOpenStudy(line, false);
            if (inItsField) name->setFocus(), name->selectAll();
            QTest::keyClick(form->focusWidget(), 'B');
            QTest::keyClick(form->focusWidget(), Qt::Key_Return);
            EXPECT_EQ(name->text(), "B") << called;
            EXPECT_EQ(Names(), QStringList("Berg")) << called << inItsField;
        }
    }
}

TEST_F(Browser, TheStatusBarCountsWhatTheFilterStatusHides) {
    // Two studies get the first name and the third one another, all of them unlocked. Locking one
    // of them then gives "1 study, 2 hidden".
    for (const char* id : {"1", "2", "3"}) Import(id[0] == '3' ? "Berg" : "Holm", id);
    ASSERT_TRUE(until([&] { return List().Count() == 3; }));
    const auto shows = [&](const QString& text) {
        const auto labels = form->findChild<QStatusBar*>("StatusBar1")->findChildren<QLabel*>();
        return std::any_of(labels.begin(), labels.end(),
                           [&](const QLabel* label) { return label->text() == text; });
    };
    Archive::Instance().SetLocked(List().Studies().first().StudyInstanceUID, true);
    form->RefreshDatabaseView();
    auto* status = form->findChild<QComboBox*>("StatusBox");
    status->setCurrentIndex(int(StatusFilter::Locked));
    EXPECT_TRUE(shows("1 study, 2 hidden by \"Status\""));
    Import("Holm", "4");
    EXPECT_TRUE(until([&] { return shows("1 study, 3 hidden by \"Status\""); }));
    // Passes just the study with ID 4, which is not locked and so falls to the status filter. The
    // bar counts 0 shown and 1 hidden: the hidden ones are counted among the studies that the
    // patient filter lets through, not among all four.
    List().SetPatientFilter([](const TStudyInfo& study) { return study.PatientID == "4"; });
    EXPECT_TRUE(shows("0 studies, 1 hidden by \"Status\"")) << "not those of other patients";
    List().SetPatientFilter({});
    status->setCurrentIndex(0);
    EXPECT_TRUE(shows("4 studies"));
}

TEST_F(Browser, ADoubleClickOpensTheStudyAndNextOnesFollow) {
    for (const char* id : {"1", "2", "3"}) Import(QString("Patient%1^X").arg(id), id);
    ASSERT_TRUE(until([&] { return List().Count() == 3; }));
    List().sort(colPatientName, Qt::AscendingOrder);
    StudyTable* table = form->Parts().table;
    const QRect cell = table->visualRect(List().index(0, colPatientName));
    QTest::mouseDClick(table->viewport(), Qt::LeftButton, {}, cell.center());
    QTest::mouseRelease(table->viewport(),
                        Qt::LeftButton);  // mouseDClick leaves the button down
    EXPECT_EQ(Opened(), QStringList("Patient1, X"));
    EXPECT_EQ(List().TickedCount(), 0);
    // Goes to the next study in the order of the list and returns whether there was one. From row
    // 1 the step back succeeds, and a further step back from row 0 returns false without changing
    // the viewer.
    EXPECT_TRUE(form->OpenNeighbour(1));
    EXPECT_EQ(Opened(), QStringList("Patient2, X"));
    EXPECT_EQ(table->currentIndex().row(), 1) << "the list marks whom the viewer shows";
    EXPECT_TRUE(form->OpenNeighbour(-1));
    EXPECT_FALSE(form->OpenNeighbour(-1));

    // Appending keeps the study that is open and puts the ticked one behind it, unlike a double
    // click, which replaces it.
    List().TickOnlyRow(List().index(2, 0));
    form->miAppendSelectionInViewerClick();
    EXPECT_EQ(Opened(), QStringList({"Patient1, X", "Patient3, X"}));
}

TEST_F(Browser, FoldersAreReadAndTheirStudiesTakenOver) {
    Write("Holm^Ida", "1", "disc/a");
    // A folder within a folder checks that the scan goes down, and the text file below checks that
    // a file without an image does not disturb it.
    Write("Berg^Maja", "2", "disc/a/deeper");
    QFile text(installation.path("disc/notes.txt"));
    ASSERT_TRUE(text.open(QFile::WriteOnly));
    text.write("no image");
    text.close();
    form->ScanFolder({installation.path("disc")});
    EXPECT_TRUE(form->ScanRuns());
    ASSERT_TRUE(until([&] { return !form->ScanRuns(); }));
    EXPECT_EQ(Names(), QStringList({"Berg, Maja", "Holm, Ida"}));
    EXPECT_EQ(List().index(0, colImages).data().toString(), "2");

    List().TickAll(true);
    form->ViewerButtonClick();
    ASSERT_TRUE(until([&] { return Opened().size() == 2; }));
    EXPECT_EQ(List().TickedCount(), 0);
    // Opening studies of a folder also takes them into the database. The search on this page would
    // find nothing if the viewer had just read the files where they lie.
    form->ShowDatabasePage();
    form->PerformSearch(false);
    EXPECT_EQ(Names(), QStringList({"Berg, Maja", "Holm, Ida"}));
    // The folder of the disc has no new files.
    EXPECT_EQ(QDir(installation.path("disc/a")).entryList(QDir::Files).size(), 2);
}

TEST_F(Browser, WhatIsTickedWhileStudiesAreCopiedStaysTicked) {
    Write("Berg^Maja", "1", "disc/a");
    Write("Holm^Ida", "2", "disc/b");
    form->ScanFolder({installation.path("disc")});
    ASSERT_TRUE(until([&] { return List().Count() == 2; }));
    List().sort(colPatientName, Qt::AscendingOrder);
    PreparedAnswers answers;
    answers.Choose({installation.path("disc")});
    // Taking studies over and copying them to a folder follow the same rule, so both run through
    // one check. The second study is ticked while the first is being copied. When the work ends,
    // the first must have lost its tick and the second must have kept it.
    for (const auto copy : {&TStudyBrowserForm::TakeOver, &TStudyBrowserForm::CopyToFolder}) {
        List().TickOnlyRow(List().index(0, 0));
        (form.get()->*copy)();
        List().ToggleTick(List().index(1, 0));
        ASSERT_TRUE(until([&] { return List().TickedCount() < 2 && !form->Parts().progress->IsActive(); }));
        ASSERT_EQ(List().TickedCount(), 1);
        EXPECT_EQ(List().TickedStudies().first().PatientName, "Holm, Ida");
    }
}

// Pseudonymised copies keep the UIDs of their original.
TEST_F(Browser, LookingAtAnAnonymousCopyLeavesTheOriginalsName) {
    Phantom phantom(Phantom::CT);
    phantom.slices = 2;
    for (const QString& file : phantom.write(installation.path("import"))) ImportFileToDatabase(file, false);
    const QString stored = Archive::Instance().Row(phantom.studyUid)->PatientName;
    // The phantom keeps its UIDs, so these files look like the stored study under another name.
    // The second study in the same folder is unrelated and shows that one conflict does not stop
    // the rest.
    phantom.patientName = "Anonymous^7";
    phantom.patientId = "ANON-7";
    phantom.write(installation.path("copy"));
    Write("Holm^Ida", "1", "copy/other");
    // Scans the folder, ticks what it holds and presses the button of the viewer. A failed ASSERT
    // inside a lambda leaves the lambda alone, so the expectations after each call still run.
    const auto open = [&] {
        form->ScanFolder({installation.path("copy")});
        ASSERT_TRUE(until([&] { return !form->ScanRuns(); }));
        List().TickAll(true);
        form->ViewerButtonClick();
    };
    PreparedAnswers answers;
    open();
    // The question gets its default answer, which leaves the copy out. The unrelated study opens,
    // and the stored name stays as it was.
    ASSERT_TRUE(until([&] { return Opened() == QStringList("Holm, Ida"); }));
    EXPECT_TRUE(until([&] { return !form->Parts().progress->IsActive(); }));
    EXPECT_EQ(answers.Asked().size(), 1);
    EXPECT_TRUE(answers.Details().first().contains("Stored here as " + stored + ", PH-0001"));
    EXPECT_EQ(Archive::Instance().Row(phantom.studyUid)->PatientName, stored);
    // Now the copy is all that is left in the folder. If it is declined there is nothing to open,
    // and the viewer has to keep the former study instead of becoming empty.
    QDir(installation.path("copy/other")).removeRecursively();
    open();
    EXPECT_EQ(answers.Asked().size(), 2);
    EXPECT_FALSE(form->Parts().progress->IsActive());
    EXPECT_EQ(Opened(), QStringList("Holm, Ida")) << "who cancels keeps what is shown";

    // With consent the copy takes the place of the stored study, in the viewer and in the
    // database, since one set of UIDs has room for one of them.
    answers.Press(QMessageBox::Yes);
    open();
    ASSERT_TRUE(until([&] { return Opened() == QStringList("Anonymous, 7"); }))
        << Opened().join('\n').toStdString();
    EXPECT_TRUE(until([&] { return !form->Parts().progress->IsActive(); }));
    EXPECT_EQ(Archive::Instance().Row(phantom.studyUid)->PatientName, "Anonymous, 7");
}

// When such a copy is sent, the stored original must not leave in its place, with name and date of birth.
TEST_F(Browser, ACopyWithoutANameDoesNotLeaveAsItsOriginal) {
    Phantom phantom(Phantom::CT);
    phantom.slices = 2;
    for (const QString& file : phantom.write(installation.path("import"))) ImportFileToDatabase(file, false);
    // Just the name goes; the UIDs and the patient ID stay. The files therefore still look much
    // like the stored original, and the missing name has to be enough to tell them apart.
    phantom.patientName.clear();
    phantom.write(installation.path("copy"));
    Write("Holm^Ida", "1", "copy/other");
    form->ScanFolder({installation.path("copy")});
    ASSERT_TRUE(until([&] { return !form->ScanRuns() && List().Count() == 2; }));
    List().TickAll(true);
    const PreparedAnswers answers;
    QStringList left;
    // MakeWhole() calls back with the studies that may leave this computer. The nameless copy has
    // to be missing among them, while the other study passes.
    form->Parts().local->MakeWhole(List().TickedStudies(), [&](const TArrStudyInfo& studies) {
        for (const TStudyInfo& study : studies) left << study.PatientName;
    });
    ASSERT_TRUE(until([&] { return !left.isEmpty(); }));
    EXPECT_EQ(left, QStringList("Holm, Ida"));
    ASSERT_EQ(answers.Asked().size(), 1);
    EXPECT_TRUE(answers.Details()[0].contains("PH-0001")) << answers.Details()[0].toStdString();
}

TEST_F(Browser, ADiscIsOpenedAgainThoughItsDirectoryLacksLettersOfTheName) {
    Phantom phantom(Phantom::CT);
    phantom.patientName = "Müller^Jürgen";
    phantom.slices = 1;
    const QString file = phantom.write(installation.path("disc")).first();
    TdcmHdrObj header(file);
    // Changes the data in memory and not the file. The directory is built from it, so it lacks two
    // letters that the image file still has.
    header.AddTag({0x0010, 0x0010}, "Mller^Jrgen");
    TdcmDirObj directory;
    ASSERT_TRUE(directory.AddDatasetToDir(header, QFileInfo(file).fileName()));
    ASSERT_TRUE(directory.WriteToFile(installation.path("disc/DICOMDIR")));
    const PreparedAnswers answers;
    // In the second pass the study is already stored under its full name. The shorter name of the
    // directory must not be taken for another patient then, so the window about the directory is
    // the one thing that asks, once in each pass.
    for (int time = 0; time < 2; ++time) {
        form->ScanFolder({installation.path("disc")});
        ASSERT_TRUE(until([&] { return !form->ScanRuns(); }));
        ASSERT_EQ(Names(), QStringList("Mller, Jrgen"));
        List().TickAll(true);
        form->ViewerButtonClick();
        ASSERT_TRUE(until([&] { return !Opened().isEmpty() && !form->Parts().progress->IsActive(); }));
    }
    EXPECT_EQ(answers.Asked(), QStringList(2, "DcmDirFoundDialog"));
    EXPECT_EQ(Archive::Instance().Row(phantom.studyUid)->PatientName, "Müller, Jürgen");
}

TEST_F(Browser, AStudyOfADiscOpensWithItsFirstImages) {
    Phantom phantom(Phantom::CT);
    phantom.slices = 150;
    QStringList files = phantom.write(installation.path("disc"));
    // A different series UID and the same study UID give the study a second, small series. Two
    // images are quickly read, while the 150 of the first take longer.
    phantom.seriesUid += ".2";
    phantom.slices = 2;
    files += phantom.write(installation.path("disc/second"));
    form->ScanFolder(files);
    ASSERT_TRUE(until([&] { return List().Count() == 1 && !form->ScanRuns(); }));
    List().TickAll(true);
    StudyModel& studies = viewer->Parts().studies;
    // Sorted numbers of images in each series of the first study, so the result does not depend on
    // which series is laid out first.
    const auto images = [&studies] {
        QList<int> counts;
        for (const SeriesDescription& series : studies.Series(0)) counts << series.images;
        std::sort(counts.begin(), counts.end());
        return counts;
    };
    QList<int> first;
    // Notes how many images each series has when the model reports the opening. Both series have
    // to be known then, while the large one is still being filled: its number must be below 150.
    QObject::connect(&studies, &StudyModel::Opened, viewer.get(), [&] {
        if (studies.Count() > 0) first = images();
    });
    form->ViewerButtonClick();
    ASSERT_TRUE(until([&] { return images() == QList<int>({2, 150}); }));
    ASSERT_EQ(first.size(), 2) << "all series are there to be laid out";
    EXPECT_LT(first.last(), 150);
    EXPECT_EQ(Opened().size(), 1);
}

TEST_F(Browser, PresentationStatesOfOtherMakersComeAlongFromADisc) {
    const QStringList files = Write("Holm^Ida", "1", "disc", 3);
    // Turns the third image into a presentation state: another SOP class, the modality PR and a
    // series of its own. The option -nb keeps dcmodify from leaving a backup file in the folder.
    ASSERT_EQ(QProcess::execute("dcmodify", {"-nb", "-q", "-m", "0008,0016=1.2.840.10008.5.1.4.1.1.11.1",
                                             "-m", "0008,0060=PR", "-m", "0020,000e=1.2.3.4", files[2]}),
              0);
    form->ScanFolder(files);
    ASSERT_TRUE(until([&] { return List().Count() == 1; }));
    List().TickAll(true);
    const PreparedAnswers answers;
    form->ViewerButtonClick();
    EXPECT_TRUE(until([&] { return Opened() == QStringList("Holm, Ida"); }));
    EXPECT_EQ(answers.Asked(), QStringList());
    EXPECT_TRUE(until([] { return Archive::Instance().ImagesOf("1.2.3", "1.2.3.4").size() == 1; }));
}

TEST_F(Browser, WhatADamagedDiscLacksIsToldAndRemembered) {
    const QStringList files = Write("Holm^Ida", "1", "disc", 3);
    // Cuts the last 1000 bytes off the third file, which leaves a file that begins correctly and
    // ends too early.
    ASSERT_TRUE(QFile::resize(files[2], QFileInfo(files[2]).size() - 1000));
    form->ScanFolder(files);
    ASSERT_TRUE(until([&] { return List().Count() == 1; }));
    List().TickAll(true);
    PreparedAnswers answers;
    form->ViewerButtonClick();
    ASSERT_TRUE(until([&] { return Opened() == QStringList("Holm, Ida") && answers.Asked().size() == 1; }));
    // The message begins with the number of images that could not be read, here one of three. The
    // other two open all the same.
    EXPECT_TRUE(answers.Asked()[0].startsWith("1 ")) << answers.Asked()[0].toStdString();

    form->ShowDatabasePage();
    form->PerformSearch(false);
    // The mark comes from the database now and no longer from the scan, so it is known on later
    // days, too. Whoever wants to pass the study on is asked first, and No makes mayGoOn() return
    // false.
    EXPECT_TRUE(List().Studies().first().Partial);
    answers.Press(QMessageBox::No);
    EXPECT_FALSE(MissingImages::mayGoOn(form.get(), List().Studies()));
    EXPECT_EQ(answers.Asked().size(), 2);
}

TEST_F(Browser, ATypedFolderIsSeenInTheTree) {
    for (int i = 0; i < 40; ++i) ASSERT_TRUE(QDir().mkpath(installation.path(QString("disc/%1/a").arg(i))));
    form->findChild<BrowserPages*>()->setCurrentIndex(int(BrowserPage::Filesystem));
    const auto* tree = form->findChild<QTreeView*>("ShellTree");
    // Looks up the first index again in each call, because the tree loads folders in the
    // background and changes its rows meanwhile.
    const auto foldersInRoot = [tree] { return tree->model()->rowCount(tree->model()->index(0, 0)); };
    // The tree has read these folders, but not their content.
    ASSERT_TRUE(until([&] { return foldersInRoot() > 3; }));
    auto* edit = form->findChild<QLineEdit*>("edFileSystemPath");
    edit->clear();
    // A delay between the letters lets the window handle events after each of them, as with a
    // person who types. The tree can so react to the unfinished path.
    QTest::keyClicks(edit, installation.path("disc/30"), {}, 5);
    QTest::keyClick(edit, Qt::Key_Return);
    // Three things have to come true: the typed folder is current, all 40 folders beside it are
    // loaded, and its row lies inside the visible part. The last one fails if the tree scrolls
    // before the other folders push the row away.
    EXPECT_TRUE(until([&] {
        const QModelIndex folder = tree->currentIndex();
        return folder.data().toString() == "30" && tree->model()->rowCount(folder.parent()) == 40 &&
               tree->viewport()->rect().contains(tree->visualRect(folder).center());
    }));

    ASSERT_TRUE(until([&] { return !form->ScanRuns(); }));
    const PreparedAnswers answers;
    // Makes the browser believe that files are being copied. It has to refuse the new folder with
    // one message, and then the field and the tree go back to the folder that the list still
    // shows.
    form->findChild<ProgressPanel*>()->Begin("Copying files...");
    edit->clear();
    QTest::keyClicks(edit, installation.path("disc/31/a"));
    QTest::keyClick(edit, Qt::Key_Return);
    EXPECT_EQ(answers.Asked().size(), 1);
    EXPECT_EQ(edit->text(), installation.path("disc/30")) << "whose studies are in the list";
    EXPECT_EQ(tree->currentIndex().data().toString(), "30");
    form->findChild<ProgressPanel*>()->End();
}

TEST_F(Browser, ADamagedDicomDirIsNoReasonToShowNothing) {
    Write("Holm^Ida", "1", "disc/IMAGES");
    QFile directory(installation.path("disc/DICOMDIR"));
    ASSERT_TRUE(directory.open(QFile::WriteOnly));
    // The file has the right name but is no DICOM directory. The scan asks once, and with Yes the
    // images themselves are read.
    directory.write("damaged");
    directory.close();
    const PreparedAnswers answers;  // answers with the default, Yes
    form->ScanFolder({installation.path("disc")});
    EXPECT_TRUE(form->ScanRuns() && !form->IsWorking()) << "the program can end meanwhile";
    ASSERT_TRUE(until([&] { return !form->ScanRuns(); }));
    EXPECT_EQ(answers.Asked().size(), 1);
    EXPECT_EQ(Names(), QStringList("Holm, Ida"));
}

TEST_F(Browser, ACallOpensExactlyTheNamedPatient) {
    // One ID is the beginning of the other. A search that compared just the first characters would
    // open both patients.
    for (const char* id : {"12", "123"}) Import(QString("Patient%1").arg(id), id);
    OutsideCalls calls(form.get());
    TRisStudyRecord record;
    record.PatientID = "12";
    // Zero rows with four columns still have to give a usable layout. The grid is expected to be 4
    // by 1, so the missing number counts as one row.
    record.Rows = 0;
    record.Columns = 4;
    calls.OpenRisStudy(record);
    EXPECT_EQ(Opened(), QStringList("Patient12"));
    EXPECT_TRUE(until([&] { return viewer->Parts().views.Grid(1) == QPoint(4, 1); }));
    // The layout of a call applies to its own images, not to studies that are opened later.
    EXPECT_NE(Info().GetCustomSettings()->CurrentMonitor1Split, QPoint(4, 1));

    TCommandLineParser line;
    // The text is split after \x7F because a hexadecimal escape takes in all hexadecimal digits
    // that follow. Written in one piece, the digits of the ID would become part of the character.
    line.SetCommandLine(
        " /pid\x7F"
        "123\x7F/app\x7F");
    // The second argument adds the patient to the one who is open. The next call has false there
    // and an ID that fits nobody exactly, so it has to empty the viewer.
    calls.RemoteOpenStudy(line, true);
    EXPECT_EQ(Opened(), QStringList({"Patient12", "Patient123"}));
    // A call for an unknown patient leaves no other patient on the screen.
    line.SetCommandLine(
        " /pid\x7F"
        "1\x7F");
    calls.RemoteOpenStudy(line, false);
    EXPECT_EQ(Opened(), QStringList());
}

TEST_F(Browser, FromACallTheReaderGoesOnInHisList) {
    for (const char* id : {"1", "2", "3"}) Import(QString("Patient%1").arg(id), id);
    ASSERT_TRUE(until([&] { return List().Count() == 3; }));
    List().sort(colPatientName, Qt::AscendingOrder);
    OutsideCalls calls(form.get());
    TCommandLineParser line;
    line.SetCommandLine(
        "/pid\x7F"
        "2");
    TRisStudyRecord record;
    record.PatientID = "2";
    for (const bool byRecord : {false, true}) {
        // The cast gives both branches the type void, since RemoteOpenStudy() returns a value and
        // a conditional expression needs matching types.
        byRecord ? calls.OpenRisStudy(record) : void(calls.RemoteOpenStudy(line, false));
        EXPECT_EQ(Opened(), QStringList("Patient2"));
        // The called patient is in the list already, so the list stays as it is. That is what
        // makes the step to the next patient possible.
        EXPECT_EQ(List().Count(), 3);
        viewer->Commands()->Find("NextPatientinList1")->trigger();
        EXPECT_EQ(Opened(), QStringList("Patient3"));
    }
    const auto* views = &viewer->Parts().views;
    EXPECT_FALSE(views->findChild<QLabel*>("QuietNotice"));
    // The third patient is the last one, so the command changes nothing and a notice appears
    // instead. The check before made sure that no such notice was left from an earlier step.
    viewer->Commands()->Find("NextPatientinList1")->trigger();
    EXPECT_EQ(Opened(), QStringList("Patient3"));
    EXPECT_TRUE(views->findChild<QLabel*>("QuietNotice")) << "why nothing happens";

    // After this search the list holds just the first patient. The call is for the second one, so
    // the list has to be replaced.
    Type("edPatientName", "Patient1");
    calls.RemoteOpenStudy(line, false);
    EXPECT_EQ(Names(), QStringList("Patient2")) << "a list without him gives way";
}

TEST_F(Browser, AnInformationSystemGetsThePictureAsItIsSeen) {
    Import("Holm^Ida", "1");
    ASSERT_TRUE(until([&] { return List().Count() == 1; }));
    List().TickAll(true);
    form->ViewerButtonClick();
    TdView* view = viewer->GetActViewer();
    ASSERT_TRUE(until([&] { return view->HasImage(); }));
    view->Display().SetWindow(2, 100000);  // makes the picture black
    MeasurementEntry line;
    line.sopUid = view->DicomData().SopInstUID;
    line.frame = 1;
    line.kind = Measurement::Distance;
    line.points = {{10, 10}, {40, 30}};
    viewer->Parts().data.measurements.Add(line);
    // The export works on the images that are selected in the viewer, so the key of the view has
    // to be added by hand.
    viewer->Parts().data.selected.Add(view->Key());
    OutsideCalls(form.get()).ExportSelectedImages(installation.path("out-"));
    const QImage picture(installation.path("out-Img0.JPG"));
    ASSERT_EQ(picture.height(), 75) << "all of it, round things round";
    // Counts the bright points. The image is black, so what is brighter than 60 was drawn on top.
    // More than 20 such points prove that the line is there, and less than a quarter of the area
    // shows that nothing large was drawn with it.
    int marked = 0;
    for (int y = 0; y < picture.height(); ++y)
        for (int x = 0; x < picture.width(); ++x) marked += qGray(picture.pixel(x, y)) > 60;
    EXPECT_GT(marked, 20) << "the line";
    EXPECT_LT(marked, picture.width() * picture.height() / 4) << "its window, without texts";
}

TEST_F(Browser, ACallThatNamesNobodyOpensNobody) {
    Import("Holm^Ida", "1");
    // The record is empty. Taken as a search without conditions it would fit each stored study, so
    // it has to be told apart from one.
    OutsideCalls(form.get()).OpenRisStudy({});
    EXPECT_EQ(Opened(), QStringList());
}

// The information system is often quicker than the images.
TEST_F(Browser, AfterACallTheListWaitsForThatPatient) {
    Import("Holm^Ida", "1");
    TCommandLineParser line;
    line.SetCommandLine(
        "/pid\x7F"
        "12");
    OutsideCalls(form.get()).RemoteOpenStudy(line, false);
    EXPECT_TRUE(Names().isEmpty());
    // This ID begins with the one that was asked for and arrives first. It must not fill the
    // waiting list, because the call means the exact number.
    Import("Berg^Maja", "123");
    Import("Lund^Per", "12");
    EXPECT_TRUE(until([&] { return Names() == QStringList("Lund, Per"); }));
    // A refresh repeats the search, and the restriction of the call has to hold for that one, too.
    form->RefreshDatabaseView();
    EXPECT_EQ(Names(), QStringList("Lund, Per"));
}

TEST_F(Browser, CallsThatFollowEachOtherQuicklyAreAllCarriedOut) {
    // The first study has 30 images, so it is still being read when the next calls come. Each
    // folder holds a study of its own, which is why the same name appears twice in the result.
    const QStringList first = Write("Holm^Ida", "1", "a", 30), second = Write("Holm^Ida", "1", "b", 2);
    Import("Berg^Maja", "2");
    TCommandLineParser line;
    line.SetCommandLine(
        "/pid\x7F"
        "2");
    OutsideCalls calls(form.get());
    // Three calls follow without the event loop running in between by the test's own doing. The
    // first one replaces what is open and the others are added, so they have to be queued in their
    // order and none may be dropped.
    calls.ImagesAsParameter(first, false);
    calls.ImagesAsParameter(second, true);
    calls.RemoteOpenStudy(line, true);
    EXPECT_TRUE(until([&] { return Opened() == QStringList({"Holm, Ida", "Holm, Ida", "Berg, Maja"}); }));
}

TEST_F(Browser, ACallWithAFolderOpensAllThatLiesInIt) {
    // Everything that could hide images is in place: the scan of deeper folders is off, one file
    // has a hidden name, and the status filter shows local studies. A call names its folder on
    // purpose, so both studies have to open all the same.
    Info().GetCustomSettings()->RecursiveFolderScan = false;
    Write("Holm^Ida", "1", "disc/a/deeper");
    QFile::rename(Write("Berg^Maja", "2", "disc", 1).first(), installation.path("disc/.hidden"));
    Import("Cox^Tim", "3");
    ASSERT_TRUE(until([&] { return List().Count() == 1; }));
    // Somebody is open before the call, so a result of two studies also shows that the earlier
    // patient was replaced.
    List().TickAll(true);
    form->ViewerButtonClick();
    form->findChild<QComboBox*>("StatusBox")->setCurrentIndex(int(StatusFilter::Local));
    OutsideCalls calls(form.get());
    calls.ImagesAsParameter({installation.path("disc")}, false);
    EXPECT_TRUE(until([&] { return Opened().size() == 2; })) << Opened().join('|').toStdString();
}

TEST_F(Browser, AScanEndsWithItsPage) {
    Import("Berg^Maja", "2");
    // With 30 files the scan is expected to be still running when the page is changed in the next
    // line.
    form->ScanFolder(Write("Holm^Ida", "1", "disc", 30));
    form->findChild<BrowserPages*>()->setCurrentIndex(int(BrowserPage::Database));
    ASSERT_TRUE(until([&] { return !form->ScanRuns(); }));
    // The list belongs to the database page now. Results of the former scan that arrive late must
    // not be mixed into it.
    EXPECT_EQ(Names(), QStringList("Berg, Maja"));
}

TEST_F(Browser, AnOpeningThatCannotBeginLeavesTheOneUnderWay) {
    form->ScanFolder(Write("Holm^Ida", "1", "disc/a", 30) + Write("Berg^Maja", "2", "disc/b", 30));
    ASSERT_TRUE(until([&] { return List().Count() == 2; }));
    List().sort(colPatientName, Qt::AscendingOrder);
    List().TickOnlyRow(List().index(0, 0));
    form->ViewerButtonClick();
    {
        const PreparedAnswers answers;
        List().TickOnlyRow(List().index(1, 0));
        // The first study is still being opened, so this attempt is turned down with one message.
        // It must not cancel the work that is under way, and in the end the first study is the one
        // that is shown.
        form->ViewerButtonClick();
        EXPECT_EQ(answers.Asked().size(), 1);
    }
    EXPECT_TRUE(until([&] { return Opened() == QStringList("Berg, Maja"); }));
}

TEST_F(Browser, WithoutADatabaseStudiesAreCopiedFromWhereTheyLie) {
    // This value takes the place of a folder and makes the browser work without a database of its
    // own. The form has to be told, because it has already opened the former one.
    Info().GetServerSettings()->DatabaseDir = "direct";
    form->ServerConfigurationChanged(true);
    const QStringList files = Write("Holm^Ida", "1", "disc", 3);
    // The sources can be read by their owner alone, as on some discs. The copies must not inherit
    // this, which is checked further down with the permission for others.
    for (const QString& file : files) QFile::setPermissions(file, QFile::ReadOwner);
    form->ScanFolder(files);
    ASSERT_TRUE(until([&] { return List().Count() == 1; }));
    const QString study = List().Studies().first().StudyInstanceUID, target = installation.path("copy");
    ASSERT_TRUE(QDir().mkpath(target));
    List().TickAll(true);
    PreparedAnswers answers;
    answers.Choose({target});
    form->CopyToFolder();
    ASSERT_TRUE(until([&] { return answers.Asked().size() == 2; }));
    EXPECT_EQ(answers.Asked().last(), "3 files were copied, 0 could not be copied.");
    EXPECT_EQ(QDir(target).entryList(QDir::Dirs | QDir::NoDotAndDotDot), QStringList(study));

    // A second copy: equal files count as copied, and one question covers all files that differ.
    QDirIterator copies(target, QDir::Files, QDirIterator::Subdirectories);
    QFile changed(copies.next());
    EXPECT_TRUE(changed.permissions() & QFile::ReadOther) << "a colleague fetches them";
    // The copy has to be writable for its owner before the test can damage it. Its new content has
    // just five bytes.
    changed.setPermissions(changed.permissions() | QFile::WriteOwner);
    ASSERT_TRUE(changed.open(QFile::WriteOnly) && changed.write("older") > 0);
    changed.close();
    answers.Choose({target}).Press(QMessageBox::Yes);
    List().TickAll(true);
    form->CopyToFolder();
    // Two messages belong to the first copy and three to the second. Entry 3 is the question
    // whether to replace, and the last one is the summary, in which equal files count as copied.
    ASSERT_TRUE(until([&] { return answers.Asked().size() == 5; }));
    EXPECT_EQ(answers.Asked()[3], "1 files are there with other content. Replace them?");
    EXPECT_EQ(answers.Asked().last(), "3 files were copied, 0 could not be copied.");
    // The five bytes have gone and a whole image is there again, so the file was really replaced
    // and not just counted.
    EXPECT_GT(QFileInfo(changed.fileName()).size(), 1000);
}

// Two archives, a disc and a text are dropped together. All are read, and those without images are named.
TEST_F(Browser, EverythingThatIsDroppedTogetherCounts) {
    const auto goOn = [](int) { return true; };
    const QString first = installation.path("first.zip"), second = installation.path("second.zip"),
                  text = installation.path("notes.txt");
    ASSERT_TRUE(ZipArchive::Pack(first, Write("Holm^Ida", "1", "a"), {}, goOn));
    ASSERT_TRUE(ZipArchive::Pack(second, Write("Berg^Maja", "2", "b"), {}, goOn));
    Write("Lind^Per", "3", "disc");
    WriteFile(text, "no image");
    QMimeData files;
    files.setUrls({QUrl::fromLocalFile(first), QUrl::fromLocalFile(second), QUrl::fromLocalFile(text),
                   QUrl::fromLocalFile(installation.path("disc"))});
    PreparedAnswers answers;
    // Qt delivers a drop to a window that has accepted the drag before, so the test sends the
    // entering event first.
    QDragEnterEvent enter({10, 10}, Qt::CopyAction, &files, Qt::LeftButton, {});
    QCoreApplication::sendEvent(form.get(), &enter);
    QDropEvent drop(QPointF(10, 10), Qt::CopyAction, &files, Qt::LeftButton, {});
    QCoreApplication::sendEvent(form.get(), &drop);
    ASSERT_TRUE(until([&] { return !answers.Asked().isEmpty(); }));
    EXPECT_EQ(answers.Details(), QStringList(text));
    EXPECT_EQ(Names(), QStringList({"Berg, Maja", "Holm, Ida", "Lind, Per"}));

    // With the next archive the unpacked files are deleted, except those that are in use.
    QStringList unpacked;
    std::shared_ptr<void> use;
    for (const TStudyInfo& study : List().Studies()) {
        // Collects one file from each of the two archives. The study with ID 3 came from a plain
        // folder, so nothing was unpacked for it. The study with ID 1 is kept in use through the
        // object that Use() returns.
        if (study.PatientID != "3") unpacked << study.Series[0].Images[0].ImgFilename;
        if (study.PatientID == "1") use = Archive::Instance().Use(study.StudyInstanceUID, "shown");
    }
    ASSERT_EQ(unpacked.size(), 2);
    // Each archive is unpacked into a folder of its own. This allows one of them to be deleted
    // while the other is still needed.
    EXPECT_NE(QFileInfo(unpacked[0]).path(), QFileInfo(unpacked[1]).path());
    form->ScanFolder({second});
    ASSERT_TRUE(until([&] { return !form->ScanRuns(); }));
    EXPECT_EQ(Names(), QStringList("Berg, Maja"));
    // The two truth values differ when exactly one file is left. The archive whose study is in use
    // keeps its files, the other loses them.
    EXPECT_TRUE(until([&] { return QFile::exists(unpacked[0]) != QFile::exists(unpacked[1]); }));
}

// A damaged text harms nobody. A damaged image is missing in its study until it comes from elsewhere.
TEST_F(Browser, AStudyOfADamagedArchiveIsHereInPart) {
    const QString archive = installation.path("sent.zip"), text = installation.path("notes.jpg"),
                  other = installation.path("other.dcm");
    const QStringList images = Write("Holm^Ida", "1", "a", 3);
    ASSERT_TRUE(QFile::rename(Write("Berg^Maja", "2", "b", 1).first(), other));
    WriteFile(text, "a text");
    // The archive has five entries in this order: three images of the first study, the text, and
    // the image of the second study.
    ASSERT_TRUE(ZipArchive::Pack(archive, images + QStringList{text, other}, {}, [](int) { return true; }));
    QFile file(archive);
    ASSERT_TRUE(file.open(QFile::ReadOnly));
    QByteArray bytes = file.readAll();
    qsizetype end = -1;
    for (int entry = 0; entry < 5; ++entry) {
        // The four bytes begin each entry of a ZIP archive. At entry 2 the test flips a byte three
        // places before the mark, which lies at the end of entry 1, the second image. At entry 4
        // it hits the end of entry 3, the text. The second study in entry 4 stays intact.
        end = bytes.indexOf("PK\x03\x04", end + 1);
        if (entry == 2 || entry == 4) bytes[end - 3] = char(~bytes[end - 3]);  // damages the entry before
    }
    WriteFile(archive, bytes);

    const auto isPartial = [this](const QString& name) {
        for (const TStudyInfo& study : List().Studies())
            if (study.PatientName == name) return study.Partial;
        return false;
    };
    const PreparedAnswers answers;
    form->ScanFolder({archive});
    ASSERT_TRUE(until([&] { return List().Count() == 2; }));
    // Just the image has to be named. The damaged text is no loss for any study, so the second
    // study must not be marked.
    EXPECT_TRUE(answers.Details().value(0).contains("IM0002.dcm"));
    EXPECT_TRUE(isPartial("Holm, Ida"));
    EXPECT_FALSE(isPartial("Berg, Maja"));

    List().TickAll(true);
    form->TakeOver();
    // An empty TStudyInfo sets no conditions, so Find() returns all studies of the database.
    ASSERT_TRUE(until([&] { return Archive::Instance().Find(TStudyInfo()).size() == 2; }));
    EXPECT_TRUE(until([&] { return form->findChild<QLabel*>("lblStatusEvent")->text().contains("here"); }));
    form->ShowDatabasePage();
    form->PerformSearch(false);
    EXPECT_TRUE(until([&] { return isPartial("Holm, Ida") && !isPartial("Berg, Maja"); }));
    // This is the image that was damaged in the archive. With it the study has all that the
    // archive should have brought, and the mark has to go without any action by the user.
    ASSERT_FALSE(ImportFileToDatabase(images[1], false).isEmpty());
    EXPECT_TRUE(until([&] { return List().Count() == 2 && !isPartial("Holm, Ida"); }));
}

TEST_F(Browser, FilesWithTooLongUidsAreRefusedWithTheReason) {
    Phantom phantom(Phantom::CT);
    phantom.slices = 1;
    // Four characters and 61 digits make 65, one more than DICOM allows.
    phantom.studyUid = "1.2." + QString(61, '3');
    phantom.write(installation.path("disc"));
    const PreparedAnswers answers;
    form->ScanFolder({installation.path("disc")});
    ASSERT_TRUE(until([&] { return List().Count() == 1; }));
    List().TickAll(true);
    form->TakeOver();
    ASSERT_TRUE(until([&] { return !answers.Details().isEmpty(); }));
    EXPECT_TRUE(answers.Details().first().startsWith("DICOM allows UIDs of up to 64 characters"));
}

// The server deletes the mail once its studies are kept, so none may be left out.
TEST_F(Browser, AMailsStudiesAreKeptWhateverTheListHides) {
    ProvideMail(*form);
    IReceivedFiles* received = nullptr;
    // Looks for the object by its interface among the direct children of the form, where
    // ProvideMail() has put it. The test needs neither its class nor its name.
    for (QObject* child : form->children())
        if (auto* host = dynamic_cast<IReceivedFiles*>(child)) received = host;
    ASSERT_TRUE(received);
    Import("Holm^Ida", "1");
    ASSERT_TRUE(until([&] { return List().Count() == 1; }));
    const QString folder = received->NewFolder();
    const QDir imported(installation.path("import/1"));
    // The mail holds a study that is in the database already and, with the next loop, one that is
    // new. The prefix "2-" keeps files with equal names from colliding in the one folder.
    for (const QString& file : imported.entryList(QDir::Files))
        ASSERT_TRUE(QFile::copy(imported.filePath(file), folder + file));
    for (const QString& file : Write("Berg^Maja", "2", "mail"))
        ASSERT_TRUE(QFile::copy(file, folder + "2-" + QFileInfo(file).fileName()));

    // This filter hides the study that is not in the database yet. The list therefore shows one
    // name, yet both studies have to be kept.
    List().SetStatusFilter(StatusFilter::Local);
    std::optional<bool> isFound, isKept;
    received->ScanReceivedFiles(folder, [&](bool found) { isFound = found; });
    ASSERT_TRUE(until([&] { return isFound.has_value(); }));
    EXPECT_EQ(Names(), QStringList("Holm, Ida"));
    received->KeepReceivedStudies([&](bool kept) { isKept = kept; });
    ASSERT_TRUE(until([&] { return isKept.has_value(); }));
    EXPECT_TRUE(*isKept);
    EXPECT_EQ(Archive::Instance().Find(TStudyInfo()).size(), 2);

    // One image of this mail names another patient than its study in the database. It is not copied there, so
    // the mail's studies do not count as kept.
    Phantom phantom(Phantom::CT);
    phantom.slices = 2;
    for (const QString& file : phantom.write(installation.path("mixed"))) ImportFileToDatabase(file, false);
    const QString mixed = received->NewFolder();
    ASSERT_TRUE(QFile::copy(phantom.write(installation.path("mixed"))[0], mixed + "1"));
    // The first image of the mail still has the name of the stored study. From here on the phantom
    // writes another name with the same UIDs, and the second image is taken from that.
    phantom.patientName = "Other^Name";
    ASSERT_TRUE(QFile::copy(phantom.write(installation.path("mixed"))[1], mixed + "2"));
    isFound.reset();
    received->ScanReceivedFiles(mixed, [&](bool found) { isFound = found; });
    ASSERT_TRUE(until([&] { return isFound.has_value(); }));
    PreparedAnswers answers;
    // The variable still holds the answer for the first mail. Without this, the wait below would
    // end at once and the test would judge the old result.
    isKept.reset();
    received->KeepReceivedStudies([&](bool kept) { isKept = kept; });
    ASSERT_TRUE(until([&] { return isKept.has_value(); }));
    EXPECT_FALSE(*isKept);
    EXPECT_EQ(answers.Asked().size(), 1) << answers.Asked().join('\n').toStdString();
}

TEST_F(Browser, ADamagedKeyLocksItsOwnFolderOnly) {
    for (const QString& folder : QStringList{"a", "b"}) {
        for (const QString& file : Write("Holm^" + folder, folder, "stick/" + folder))
            ScrambledFiles::Scramble(file);
        // Each folder has its own key file, protected with the same password. In the next step the
        // key of the first folder is overwritten.
        ScrambledFiles::WriteKey(installation.path("stick/" + folder) + '/', "secret");
    }
    WriteFile(installation.path("stick/a/key.enc"), "damaged");
    PreparedAnswers answers;
    answers.Use([](QDialog& dialog) {
        dialog.findChild<QLineEdit*>("edPassword")->setText("secret");
        return int(QDialog::Accepted);
    });
    form->ScanFolder({installation.path("stick")});
    ASSERT_TRUE(until([&] { return !form->ScanRuns(); }));
    // The folder with the unreadable key is named to the user, while the other one is opened with
    // the password and its study is listed.
    EXPECT_EQ(answers.Details(), QStringList(installation.path("stick/a")));
    EXPECT_EQ(Names(), QStringList("Holm, b"));
}

TEST_F(Browser, PanelsUnfoldWithTheFirstStudy) {
    const auto* patients = form->findChild<TFoldPanel*>("fpPatientList");
    const auto* previews = form->findChild<TFoldPanel*>("fpPreviews");
    // The panels fold with some delay, so the test waits until width and height have reached the
    // folded size. The message prints both values if they do not.
    EXPECT_TRUE(until([&] {
        return patients->width() == patients->CollapsedSize() &&
               previews->height() == previews->CollapsedSize();
    })) << patients->width()
        << ' ' << previews->height();
    // With the panel folded, the table begins close to the left edge of the window.
    EXPECT_LT(form->Parts().table->mapTo(form.get(), QPoint()).x(), 40);
    form->close();
    End();
    Start();  // the list is still empty, and the user has not folded the panels himself
    Import("Holm^Ida", "1");
    // End() destroyed the former panels, so the pointers from above must not be used any more.
    patients = form->findChild<TFoldPanel*>("fpPatientList");
    previews = form->findChild<TFoldPanel*>("fpPreviews");
    EXPECT_TRUE(until([&] { return patients->isExpanded() && previews->isExpanded(); }));
}

TEST_F(Browser, DeletesWhatIsTickedButNothingInUse) {
    for (const char* id : {"1", "2", "3"}) Import(QString("Patient%1").arg(id), id);
    ASSERT_TRUE(until([&] { return List().Count() == 3; }));
    List().sort(colPatientName, Qt::AscendingOrder);
    List().TickOnlyRow(List().index(0, 0));
    // The first study is open in the viewer from here on and so is in use. The other two are free
    // to be deleted.
    form->ViewerButtonClick();
    List().TickAll(true);
    {
        const PreparedAnswers no;
        form->DeleteSelection(form.get());
        EXPECT_EQ(no.Asked().size(), 2);  // a message, and a question whose default is No
    }
    PreparedAnswers yes;
    // The first answer is for the message about the study in use, the second for the question
    // itself. After that just the opened study may be left, in the list and among the patients.
    yes.Press(QMessageBox::Ok).Press(QMessageBox::Yes);
    form->DeleteSelection(form.get());
    EXPECT_TRUE(until([&] { return Names() == QStringList("Patient1"); }));
    EXPECT_EQ(form->Parts().patients->rowCount(), 1);
}

// Another program opens the first study while the question is on the screen. A device is still sending the
// second one.
TEST_F(Browser, DeletesNothingThatIsUsedOrReceivedMeanwhile) {
    for (const char* id : {"1", "2", "3"}) Import(QString("Patient%1").arg(id), id);
    ASSERT_TRUE(until([&] { return List().Count() == 3; }));
    List().TickAll(true);
    QMap<QString, QString> studies;
    for (const TStudyInfo& study : List().TickedStudies())
        studies[study.PatientName] = study.StudyInstanceUID;
    const QString opened = studies["Patient1"], arriving = studies["Patient2"];
    ReceivedStudies received(Archive::Instance().Box());
    // Notes an image of the second study as received just now. The deletion has to leave out a
    // study for which such a note is still fresh.
    ASSERT_TRUE(received.Note(Archive::Instance().Box().imageFile(arriving, "1.2.3", "1.2.4"), false));
    std::shared_ptr<void> use;
    PreparedAnswers answers;
    answers.Press(QMessageBox::Ok).Press(QMessageBox::Yes);
    // The timer fires when DeleteSelection() runs an event loop for its dialogs. The first study
    // is therefore taken into use after the selection was made and before anything is deleted, so
    // use has to be checked once more at the end.
    QTimer::singleShot(0, form.get(), [&] { use = Archive::Instance().Use(opened, "shown"); });
    form->DeleteSelection(form.get());
    EXPECT_TRUE(until([&] { return Names() == QStringList({"Patient1", "Patient2"}); }));
    // Three windows appear: one about the study that is still arriving, the question, and one
    // about the study that was opened meanwhile.
    EXPECT_TRUE(until([&] { return answers.Asked().size() == 3; }));
    EXPECT_TRUE(answers.Details().first().contains("received"));
    EXPECT_TRUE(answers.Details().last().contains("Patient1"));

    QFile note(Archive::Instance().Box().folder() + ".received/" + arriving);
    ASSERT_TRUE(note.open(QIODevice::ReadWrite));
    // Makes the note six seconds old instead of waiting. That is long enough for the device to
    // count as finished, and the deletion has nothing to wait for.
    note.setFileTime(QDateTime::currentDateTime().addSecs(-6), QFileDevice::FileModificationTime);
    EXPECT_EQ(Archive::Instance().DeletionWaitsFor(arriving), QStringList()) << "the device has sent all";
}

TEST_F(Browser, ImagesThatComeAfterTheQuestionAreNotDeleted) {
    Phantom phantom(Phantom::CT);
    // Each call writes the same study with the given number of images. The second call thus adds
    // five images to the two that are stored.
    const auto import = [&](int slices) {
        phantom.slices = slices;
        for (const QString& file : phantom.write(installation.path("import")))
            ImportFileToDatabase(file, false);
    };
    import(2);
    ASSERT_TRUE(until([&] { return List().Count() == 1; }));
    List().TickAll(true);
    PreparedAnswers answers;
    answers.Press(QMessageBox::Yes);
    // Runs while the question is open. The user then agrees to delete two images, but the study
    // has seven. The deletion has to notice the difference and stop, with all seven files still
    // there.
    QTimer::singleShot(0, form.get(), [&] { import(7); });
    form->DeleteSelection(form.get());
    ASSERT_TRUE(until([&] { return answers.Asked().size() == 2; }));
    EXPECT_TRUE(answers.Details().first().contains("(2 images)"));
    EXPECT_TRUE(answers.Details().last().contains("changed")) << "says why";
    EXPECT_EQ(Archive::Instance().NumberOfFiles(phantom.studyUid), 7);
}

TEST_F(Browser, AStudyIsHeldWhileItsCorrectionIsFilledIn) {
    Import("Holm^Ida", "1");
    ASSERT_TRUE(until([&] { return List().Count() == 1; }));
    List().TickAll(true);
    const QString study = List().TickedStudies().first().StudyInstanceUID;
    // The list of studies in use, as another user's viewer sees it.
    SharedNames other(Folders::run() + "StudiesInUse");
    // Each variable begins with the opposite of what is expected below. If the window does not
    // open and the handler does not run, the test fails.
    bool isHeld = false, mayModify = false, mayModifyWhatIsShown = true;
    PreparedAnswers answers;
    answers.Use([&](QDialog& window) {
        const auto& modify = dynamic_cast<TModifyDcmForm&>(window);
        isHeld = other.IsUsedByOthers(study);
        mayModify = modify.MayModify(false);
        // Plays another user who opens the study while the window is on the screen. MayModify()
        // has to say no then, though the browser's own hold did not disturb it before. The foreign
        // use is released again, so the last check sees just what the browser itself left behind.
        other.Use(study);
        mayModifyWhatIsShown = modify.MayModify(false);
        other.Release(study);
        return int(QDialog::Rejected);
    });
    StudyModification(form.get()).Modify();
    EXPECT_TRUE(isHeld);
    EXPECT_TRUE(mayModify) << "its own window is in nobody's way";
    EXPECT_FALSE(mayModifyWhatIsShown);
    EXPECT_FALSE(other.IsUsedByOthers(study));
}

TEST_F(Browser, ModifyOffersTheValuesOfAnOnlySeriesOnItsRow) {
    Import("Holm^Ida", "1");
    ASSERT_TRUE(until([&] { return List().Count() == 1; }));
    List().TickAll(true);
    StudyTable* table = form->Parts().table;
    const QModelIndex study = List().index(0, 0);
    table->expand(study);
    // The heading and the only series make two rows, and row 1 is the series.
    ASSERT_TRUE(until([&] { return List().rowCount(study) == 2; }));
    const auto offersSeries = [&](const QModelIndex& row) {
        table->setCurrentIndex(row);
        bool isOffered = false;
        PreparedAnswers answers;
        answers.Use([&](QDialog& window) {
            // isHidden() tells the state of the widget itself, whether or not its window is on the
            // screen at this moment.
            isOffered = !window.findChild<QWidget*>("ModifyGridSeries")->isHidden();
            return int(QDialog::Rejected);
        });
        StudyModification(form.get()).Modify();
        return isOffered;
    };
    // With the study's row current the values of the series are left out, and with the row of its
    // single series they are offered.
    EXPECT_FALSE(offersSeries(study));
    EXPECT_TRUE(offersSeries(List().index(1, 0, study)));
}

TEST_F(Browser, DeleteTakesWhatTheQuestionNames) {
    Phantom first(Phantom::CT), second(Phantom::CT);
    first.slices = 4;
    second.slices = 3;
    second.studyUid = first.studyUid;
    second.seriesNumber = 2;
    for (const Phantom& phantom : {first, second})
        for (const QString& file : phantom.write(installation.path("import/" + phantom.seriesUid)))
            ImportFileToDatabase(file, false);
    ASSERT_TRUE(until([&] { return List().Count() == 1; }));
    StudyTable* table = form->Parts().table;
    const auto study = [&] { return List().IndexOf(first.studyUid); };
    const auto imagesOf = [&](const Phantom& phantom) {
        return Archive::Instance().ImagesOf(phantom.studyUid, phantom.seriesUid).size();
    };
    const auto clickRight = [&](const QModelIndex& row) {
        // The row has to be scrolled into view first, as visualRect() gives no useful place for a
        // row outside the visible part. The menu is hidden at once, since the test needs just the
        // effect of the click on the ticks.
        table->scrollTo(row);
        const QPoint place = table->visualRect(row.siblingAtColumn(colPatientName)).center();
        QContextMenuEvent click(QContextMenuEvent::Mouse, place, table->viewport()->mapToGlobal(place));
        QCoreApplication::sendEvent(table->viewport(), &click);
        form->Actions()->StudyPopup()->hide();
    };
    const auto remove = [&] {
        PreparedAnswers yes;
        yes.Press(QMessageBox::Yes);
        QTest::keyClick(table, Qt::Key_Delete);
        until([&] { return !form->Parts().progress->IsActive(); });
        // Returns the part of the question after the last ": ", for example "image 4 of series 1".
        // The result is empty when no question was asked, and so it also tells that Delete did
        // nothing.
        return yes.Details().value(0).section(": ", -1);
    };

    // Deleting an image leaves its series and its study, also when they are ticked.
    table->expand(study());
    table->expand(List().IndexOf(first.studyUid, first.seriesUid));
    table->setCurrentIndex(study());
    EXPECT_EQ(remove(), "") << "nothing is ticked";
    // Row 0 below a series is the heading, so row 4 is its fourth image. After the deletion four
    // rows are left: the heading and three images.
    table->setCurrentIndex(List().index(4, 0, List().IndexOf(first.studyUid, first.seriesUid)));
    EXPECT_EQ(remove(), "image 4 of series 1");
    ASSERT_TRUE(until([&] { return List().rowCount(List().IndexOf(first.studyUid, first.seriesUid)) == 4; }));
    List().TickAll(true);
    // A click with the right button on an image makes that image the subject. The ticks on both
    // series are removed, else Delete would take far more than the image under the pointer.
    clickRight(List().index(2, 0, List().IndexOf(first.studyUid, first.seriesUid)));
    EXPECT_EQ(List().TickedCount(), 0);
    EXPECT_EQ(remove(), "image 2 of series 1");
    EXPECT_EQ(imagesOf(first), 2);
    EXPECT_EQ(imagesOf(second), 3);

    // After a series has been deleted nothing is ticked, so a second Delete does nothing.
    ASSERT_TRUE(until([&] { return List().IndexOf(first.studyUid, first.seriesUid).isValid(); }));
    // Two of four images were deleted above, so the question has to name the series with 2 images.
    clickRight(List().IndexOf(first.studyUid, first.seriesUid));
    EXPECT_EQ(remove(), "series 1 Phantom series (2 images)");
    ASSERT_TRUE(until([&] { return !List().IndexOf(first.studyUid, first.seriesUid).isValid(); }));
    EXPECT_EQ(List().TickedCount(), 0);
    EXPECT_FALSE(form->CanDelete());
    EXPECT_EQ(imagesOf(second), 3);

    // The first series has gone. The same study is now described by the three images of the second
    // one.
    clickRight(study());
    EXPECT_EQ(remove(), "the whole study (3 images)");
    EXPECT_TRUE(until([&] { return List().Count() == 0; }));
}

TEST_F(Browser, AsksAboutUnstoredFindingsBeforeTheirStudyChanges) {
    Phantom measured(Phantom::CT), other(Phantom::CT);
    measured.patientName = "Holm^Ida";
    const auto import = [&](const Phantom& phantom) {
        for (const QString& file : phantom.write(installation.path("import/" + phantom.seriesUid)))
            EXPECT_NE(ImportFileToDatabase(file, false), "");
    };
    import(measured);
    import(other);
    MeasurementStore& findings = viewer->Parts().data.measurements;
    const auto open = [&] {
        ASSERT_TRUE(until([&] { return List().IndexOf(measured.studyUid).isValid(); }));
        List().TickOnly({measured.studyUid});
        form->ViewerButtonClick();
        ASSERT_TRUE(until([&] { return viewer->GetActViewer()->HasImage(); }));
    };
    open();
    MeasurementEntry line;
    line.sopUid = measured.sopInstanceUid(0);
    line.frame = 1;
    line.kind = Measurement::Distance;
    line.points = {{10, 10}, {20, 20}};
    findings.Add(line);
    // Closes the viewer without storing the line. The finding lives on in memory, and the commands
    // below have to ask about it though no image is on the screen.
    viewer->close();

    StudyModification modification(form.get());
    // Both commands would change the measured study, so both have to ask first. The member
    // pointers let one loop check them.
    const struct {
        const char* why;
        QStringList ticked;
        void (StudyModification::*change)();
    } cases[] = {{"modify", {measured.studyUid}, &StudyModification::Modify},
                 {"merge", {measured.studyUid, other.studyUid}, &StudyModification::Merge}};
    for (const auto& one : cases) {
        List().TickOnly(one.ticked);
        PreparedAnswers answers;
        answers.Press(QMessageBox::Cancel);
        (modification.*one.change)();
        // A single question and no window after it shows that Cancel stops the whole command, not
        // just the handling of the findings.
        EXPECT_EQ(answers.Asked().size(), 1) << one.why << ": nothing follows";
        EXPECT_TRUE(answers.Details().value(0).contains("Holm")) << one.why;
    }
    {
        // The counterpart: a study without findings opens its window directly, even though
        // findings of another study wait to be stored.
        List().TickOnly({other.studyUid});
        const PreparedAnswers answers;
        modification.Modify();
        EXPECT_EQ(answers.Asked().size(), 1) << "its own window alone: the findings are of another study";
    }

    List().TickOnly({measured.studyUid});
    PreparedAnswers answers;
    // With Yes the study goes together with its finding. The same files are imported again later,
    // with the same UIDs, and the line must not reappear on them.
    answers.Press(QMessageBox::Yes);
    form->DeleteSelection(form.get());
    EXPECT_TRUE(answers.Details().value(0).contains("not been stored: 1"))
        << answers.Details().value(0).toStdString();
    ASSERT_TRUE(until([&] { return List().Count() == 1; }));
    import(measured);
    open();
    EXPECT_TRUE(findings.IsEmpty()) << "sent again: nothing is there";
}

TEST_F(Browser, DeleteNamesAStudyWithoutDescriptionWithoutGaps) {
    Phantom phantom(Phantom::CT);
    phantom.slices = 1;
    phantom.studyDescription.clear();
    for (const QString& file : phantom.write(installation.path("import/small")))
        ImportFileToDatabase(file, false);
    ASSERT_TRUE(until([&] { return List().Count() == 1; }));
    List().TickAll(true);
    const PreparedAnswers no;
    form->DeleteSelection(form.get());
    const QString named = no.Details().value(0);
    // The date is followed directly by the colon. An empty description must leave neither a double
    // blank nor a stray separator, and a single image is not counted in the plural.
    EXPECT_TRUE(named.endsWith("2024: the whole study (1 image)")) << named.toStdString();
}

TEST_F(Browser, AStudyThatWasTakenApartIsTickedWithoutWhatItHasLeft) {
    Phantom first(Phantom::CT), second(Phantom::CT);
    first.slices = second.slices = 1;
    second.studyUid = first.studyUid;
    for (const Phantom& phantom : {first, second})
        for (const QString& file : phantom.write(installation.path("import/" + phantom.seriesUid)))
            ImportFileToDatabase(file, false);
    ASSERT_TRUE(until([&] { return List().Count() == 1; }));
    form->Parts().table->expand(List().index(0, 0));
    ASSERT_TRUE(until([&] { return List().IndexOf(first.studyUid, first.seriesUid).isValid(); }));
    // Ticks one of the two series. The study is then chosen in part, which is the situation in
    // which a series can be split off.
    List().setData(List().IndexOf(first.studyUid, first.seriesUid), Qt::Checked, Qt::CheckStateRole);
    PreparedAnswers answers;
    answers
        .Use([&](QDialog& window) {
            // The first answer presses the button that splits and waits until the window has
            // closed itself, since the work runs on behind it. The Yes after it confirms a further
            // question.
            window.findChild<QPushButton*>("btnSplit")->click();
            until([&] { return window.result() == QDialog::Accepted; });
            return window.result();
        })
        .Press(QMessageBox::Yes);
    StudyModification(form.get()).Modify();
    EXPECT_EQ(List().Count(), 2);
    // Of the two studies that exist now just the new one is ticked. A UID that differs from the
    // original's shows that it is the part that was taken out.
    ASSERT_EQ(List().TickedCount(), 1);
    const QString parted = List().TickedStudies().first().StudyInstanceUID;
    EXPECT_NE(parted, first.studyUid);
    EXPECT_EQ(form->Parts().table->currentIndex(), List().IndexOf(parted)) << "highlights what is ticked";
}

TEST_F(Browser, MergingTwoPatientsIsNoCommonQuestion) {
    Phantom studies[3] = {Phantom(Phantom::CT), Phantom(Phantom::CT), Phantom(Phantom::CT)};
    // The first two studies belong to the phantom's default patient, the third to somebody else.
    studies[2].patientName = "Other^Olga";
    studies[2].patientId = "PH-0002";
    for (Phantom& phantom : studies) {
        phantom.slices = 1;
        for (const QString& file : phantom.write(installation.path("import/" + phantom.studyUid)))
            ImportFileToDatabase(file, false);
    }
    ASSERT_TRUE(until([&] { return List().Count() == 3; }));
    // Merges study 0 first with study 1 and then with study 2. Just the second pair joins two
    // patients, so the warning has to appear there and must be absent from the first.
    for (const int second : {1, 2}) {
        List().TickOnly({studies[0].studyUid, studies[second].studyUid});
        const PreparedAnswers cancel;
        StudyModification(form.get()).Merge();
        ASSERT_EQ(cancel.Asked().size(), 1);
        EXPECT_EQ(cancel.Details().first().contains("different patients"), second == 2)
            << cancel.Details().first().toStdString();
    }
}

TEST_F(Browser, AMergedStudyGoesWithTheSeriesThatArrivesMeanwhile) {
    Phantom moved(Phantom::CT), target(Phantom::CT);
    moved.slices = target.slices = 1;
    // A copy of the phantom keeps the study UID, and the next line gives it a series of its own.
    // It stands for images that the device sends after the user has begun the merge.
    Phantom late = moved;
    late.seriesUid += ".9";
    const auto import = [&](const Phantom& phantom) {
        for (const QString& file : phantom.write(installation.path("import/" + phantom.seriesUid)))
            EXPECT_NE(ImportFileToDatabase(file, false), "");
    };
    import(moved);
    import(target);
    ASSERT_TRUE(until([&] { return List().Count() == 2; }));
    List().TickAll(true);
    // The question is about one of the two ticked studies, and their order in the list is not
    // fixed. The answer is chosen by that order, so that the second phantom's study is the one
    // that remains.
    const bool isFirst = List().TickedStudies().value(0).StudyInstanceUID == moved.studyUid;
    PreparedAnswers answers;
    answers.Press(isFirst ? QMessageBox::Yes : QMessageBox::No).Use([&](QDialog& window) {
        import(late);
        window.findChild<QPushButton*>("btnAccept")->click();
        until([&] { return window.result() == QDialog::Accepted; });
        return window.result();
    });
    StudyModification(form.get()).Merge();
    EXPECT_FALSE(Archive::Instance().Row(moved.studyUid));
    // One series from each phantom and the late one make three.
    EXPECT_EQ(Archive::Instance().SeriesOf(target.studyUid).size(), 3);
}

TEST_F(Browser, TheMenuIsAboutTheRowUnderThePointer) {
    for (const char* id : {"1", "2"}) Import(QString("Patient%1").arg(id), id);
    ASSERT_TRUE(until([&] { return List().Count() == 2; }));
    List().sort(colPatientName, Qt::AscendingOrder);
    List().TickOnlyRow(List().index(0, 0));
    StudyTable* table = form->Parts().table;
    const auto tickedAfterMenuOn = [&](int row) {
        // The place is taken from the table itself, in the coordinates of its viewport, and is
        // passed to the menu both as a local and as a global position.
        const QPoint place = table->visualRect(List().index(row, colPatientName)).center();
        QContextMenuEvent click(QContextMenuEvent::Mouse, place, table->viewport()->mapToGlobal(place));
        QCoreApplication::sendEvent(table->viewport(), &click);
        form->Actions()->StudyPopup()->hide();
        QStringList names;
        for (const TStudyInfo& study : List().TickedStudies()) names << study.PatientName;
        return names;
    };
    // A click on a row without a tick moves the choice to that row. With ticks on both rows, a
    // click on one of them leaves both, so the menu applies to all.
    EXPECT_EQ(tickedAfterMenuOn(1), QStringList("Patient2"));
    List().TickAll(true);
    EXPECT_EQ(tickedAfterMenuOn(1), QStringList({"Patient1", "Patient2"})) << "ticked rows stay together";
}

TEST_F(Browser, NoRowMovesAwayUnderThePointer) {
    Import("Holm^Ida", "1");
    ASSERT_TRUE(until([&] { return List().Count() == 1; }));
    List().sort(colPatientName, Qt::AscendingOrder);
    StudyTable* table = form->Parts().table;
    const QPoint place = table->visualRect(List().index(0, colPatientName)).center();
    const auto nameUnderPointer = [&] {
        return table->indexAt(place).siblingAtColumn(colPatientName).data().toString();
    };
    // So long a rest is not reached within this test, so a change has to wait as long as the mouse
    // is over the table.
    table->PointerRest = 60'000;
    bool isThere = false;
    table->WhenPointerRests([&] { isThere = true; });  // the mouse is not over the table yet
    EXPECT_TRUE(isThere);
    QTest::mouseMove(table->viewport(), place);
    Import("Berg^Maja", "2");
    // Moves the pointer by up to two points, 30 times with 20 ms between. The new study has
    // arrived meanwhile and would sort in above, which would push the row away under the pointer.
    for (int move = 0; move < 30; ++move) {
        QTest::mouseMove(table->viewport(), place + QPoint(move % 3, 0));
        QTest::qWait(20);
        ASSERT_EQ(nameUnderPointer(), "Holm, Ida");
    }
    // Now any pause counts as rest, and the change that was held back is carried out. The new row
    // takes the place under the pointer.
    table->PointerRest = 0;
    EXPECT_TRUE(until([&] { return nameUnderPointer() == "Berg, Maja"; })) << "once the pointer rests";

    // A user who clicks right after a change has aimed at the former row.
    QEvent leave(QEvent::Leave);
    // Tells the table that the pointer has gone, so the next change is not held back. The test can
    // then click right after a change, as a user does who had already aimed.
    QCoreApplication::sendEvent(table->viewport(), &leave);
    TStudyInfo newcomer = List().Studies().first();
    newcomer.StudyInstanceUID = "1.2.3";
    newcomer.PatientName = "Aal, Udo";
    table->WhenPointerRests([&] { List().PutStudy(newcomer); });
    EXPECT_EQ(nameUnderPointer(), "Aal, Udo");
    // The new row is under the pointer, but the user aimed at the one that was there a moment ago.
    // The click has to count for that former row.
    QTest::mouseClick(table->viewport(), Qt::LeftButton, {}, place);
    EXPECT_EQ(table->currentIndex().siblingAtColumn(colPatientName).data().toString(), "Berg, Maja");
    List().TickAll(false);
    // The right button sends two events, the press and the request for a menu. Both have to lead
    // to the former row, so that its study gets the tick.
    QTest::mousePress(table->viewport(), Qt::RightButton, {}, place);
    QContextMenuEvent menu(QContextMenuEvent::Mouse, place, table->viewport()->mapToGlobal(place));
    QCoreApplication::sendEvent(table->viewport(), &menu);
    form->Actions()->StudyPopup()->hide();
    ASSERT_EQ(List().TickedCount(), 1);
    EXPECT_EQ(List().TickedStudies().first().PatientName, "Berg, Maja") << "the menu, too";
}

TEST_F(Browser, DroppedFilesAreCopiesWhateverIsProposed) {
    QMimeData files;
    files.setUrls({QUrl::fromLocalFile(Write("Holm^Ida", "1", "drop", 1)[0])});
    QDragEnterEvent enter({10, 10}, Qt::CopyAction | Qt::MoveAction, &files, Qt::LeftButton, {});
    QCoreApplication::sendEvent(form.get(), &enter);
    QDropEvent drop(QPointF(10, 10), Qt::CopyAction | Qt::MoveAction, &files, Qt::LeftButton, {});
    // The source proposes to move the files. A program that sees the drop end as a move may delete
    // its originals, so the window has to answer with a copy whatever was proposed.
    drop.setDropAction(Qt::MoveAction);
    QCoreApplication::sendEvent(form.get(), &drop);
    EXPECT_TRUE(drop.isAccepted());
    EXPECT_EQ(drop.dropAction(), Qt::CopyAction);
    EXPECT_TRUE(until([&] { return Names() == QStringList("Holm, Ida"); }));
}

// Pictures that are dropped on the window begin a new study. A practice program can name their patient.
TEST_F(Browser, PicturesGoToTheImport) {
    ProvideImport(*form);
    PreparedAnswers answers;
    QStringList patients;
    // Notes which window came and which patient ID it was given, then returns 0, the value of a
    // cancelled dialog. It is prepared three times, once for each import in this test.
    const auto note = [&patients](QDialog& dialog) {
        patients << dialog.objectName() + dialog.findChild<QLineEdit*>("edPatientID")->text();
        return 0;
    };
    answers.Use(note).Use(note).Use(note);
    QMimeData files;
    // The files need not exist: the window decides by the ending of the name, in small or in
    // capital letters. The dialog is cancelled before anything is read.
    files.setUrls({QUrl::fromLocalFile("/wound.jpg"), QUrl::fromLocalFile("/letter.PDF")});
    QDragEnterEvent enter({10, 10}, Qt::CopyAction, &files, Qt::LeftButton, {});
    QCoreApplication::sendEvent(form.get(), &enter);
    QDropEvent drop(QPointF(10, 10), Qt::CopyAction, &files, Qt::LeftButton, {});
    QCoreApplication::sendEvent(form.get(), &drop);
    ASSERT_TRUE(until([&] { return patients.size() == 1; }));

    QFile file(installation.path("patient.gdt"));
    // The line carries the patient's number K77, which has to appear in the field of the import
    // window.
    ASSERT_TRUE(file.open(QFile::WriteOnly) && file.write("0133000K77\r\n") > 0);
    file.close();
    TCommandLineParser line;
    line.SetCommandLine(QStringList({" /i", "/g", file.fileName(), ""}).join(QChar(0x7F)));
    OutsideCalls calls(form.get());
    // The call returns before the window opens, so the calling program does not wait for the user.
    // That is why the result is Begun and the dialog is awaited below.
    EXPECT_EQ(calls.RemoteOpenStudy(line, false), CallEnd::Begun);
    ASSERT_TRUE(until([&] { return patients.size() == 2; }));
    EXPECT_EQ(patients, QStringList({"Import2DcmForm", "Import2DcmFormK77"}));

    // For this call the picture is a real file, as a path that leads nowhere would end the call
    // without a window.
    WriteFile(installation.path("wound.jpg"), "picture");
    EXPECT_EQ(OutsideCalls(form.get()).ImagesAsParameter({installation.path("wound.jpg")}, false),
              CallEnd::Begun);
    EXPECT_TRUE(until([&] { return patients.size() == 3; }));
}

TEST_F(Browser, ACallThatOpensNothingLeavesNobodyOnTheScreen) {
    Import("Holm^Ida", "AB 12");
    for (int i = 0; i < 3; ++i) Import("Berg^Maja", "B");
    const auto write = [&](const char* name, const QByteArray& id) {
        QFile file(installation.path(name));
        EXPECT_TRUE(file.open(QFile::WriteOnly));
        file.write("0133000" + id + "\r\n");
        return file.fileName();
    };
    // Patient B has three studies, one more than may be opened by themselves. Such a call lists
    // them and leaves the choice to the user.
    Info().GetCustomSettings()->GDTMaxAutoOpenStudies = 2;
    QDir().mkpath(installation.path("empty"));
    TOrvHisRisInterface ris;
    OutsideCalls calls(form.get());
    ris.Open();
    ris.Start(&calls, {});
    // Sends the text through the mailbox, as another program does, and returns the answer that
    // this program would get. Each part is closed by the character 0x7F, the last one included.
    const auto call = [](const QStringList& parameters) {
        const QString text = ' ' + parameters.join(QChar(0x7F)) + QChar(0x7F);
        return Mailbox::send(Mailbox::find(Messages::risInterface),
                             MailMessage::withText(Messages::commandLine, text));
    };
    const auto* event = form->findChild<QLabel*>("lblStatusEvent");
    const QStringList cases[] = {{"/g", installation.path("missing.gdt")},
                                 {"/g", write("nobody.gdt", "")},
                                 {"/g", write("many.gdt", "B")},
                                 {"/g", write("another.gdt", "AB 12\r\n0133101Berg\r\n017310301011950")},
                                 {"/suid", "1.2.3.4"},
                                 {"/pid", "AB"},
                                 {"/load", "/no/such/share"},
                                 {"/no/such/share"},
                                 {installation.path("empty")},
                                 {"/nonsense"},
                                 {"tessarocall:" + QString(5000, 'A')}};
    // Taken before any call. One case below carries a text of 5000 letters, which the status line
    // may show but which must not make the window wider.
    const int width = form->minimumSizeHint().width();
    for (const QStringList& parameters : cases) {
        // Each case begins with a call that opens a patient. So there is somebody to be taken off
        // the screen, and the message of the case before has to be gone.
        ASSERT_EQ(call({"/pid", "AB 12"}), Messages::callHasOpened);
        ASSERT_EQ(Opened(), QStringList("Holm, Ida"));
        EXPECT_EQ(event->text(), "") << "of the call before";
        EXPECT_EQ(call(parameters), 0) << parameters.join(' ').toStdString();
        EXPECT_TRUE(until([&] { return Opened().isEmpty(); })) << parameters.join(' ').toStdString();
        // Takes the second parameter, or the first when there is just one: 1 % 2 is 1 and 1 % 1 is
        // 0.
        if (parameters[1 % parameters.size()].endsWith("many.gdt"))
            EXPECT_EQ(List().Count(), 3) << "to choose from";
        else if (parameters[1 % parameters.size()].endsWith("another.gdt"))
            EXPECT_TRUE(event->text().contains("is that of Holm, Ida")) << event->text().toStdString();
        else
            EXPECT_EQ(List().Count(), 0) << parameters.join(' ').toStdString();
        EXPECT_EQ(form->minimumSizeHint().width(), width) << "no text widens the window";
    }
    ASSERT_EQ(call({"/pid", "AB 12"}), Messages::callHasOpened);
    // Adding nobody to what is open is no reason to close it, unlike a call that should replace
    // it.
    EXPECT_EQ(call({"/app", "/pid", "nobody"}), 0);
    EXPECT_EQ(Opened(), QStringList("Holm, Ida")) << "nothing to add: what is read stays";
}

TEST_F(Browser, CallsWaitWhileAWindowAsksAndTheLastOneCounts) {
    const QStringList ids{"1", "2", "3"};
    for (const QString& id : ids) Import("Patient" + id, id);
    OutsideCalls calls(form.get());
    const auto call = [&](const QString& id, bool append) {
        TCommandLineParser line;
        line.SetCommandLine("/pid" + QString(QChar(0x7F)) + id);
        return calls.RemoteOpenStudy(line, append);
    };
    EXPECT_EQ(call("1", false), CallEnd::Opened);
    // A modal window is in the user's way, so calls may be accepted but not carried out yet.
    QDialog question(viewer.get());
    question.setModal(true);
    question.show();
    // These calls pile up behind the window. The one for patient 3 replaces that for patient 2,
    // the next adds patient 1 to it, and the refused call is to be added and so takes nothing
    // away. What is left is 3 followed by 1.
    EXPECT_EQ(call("2", false), CallEnd::Begun);
    EXPECT_EQ(call("3", false), CallEnd::Begun);
    EXPECT_EQ(call("1", true), CallEnd::Begun);
    calls.RefuseCall("nonsense", true);
    // The window itself tells that calls are waiting, through a label that is added to it while it
    // is open.
    const auto isTold = [&] {
        for (const QLabel* text : question.findChildren<QLabel*>())
            if (text->text().contains("Another program asks")) return true;
        return false;
    };
    EXPECT_TRUE(until(isTold));
    EXPECT_EQ(Opened(), QStringList("Patient1"));
    EXPECT_EQ(Names(), QStringList("Patient1")) << "what the question may be about";
    question.close();
    EXPECT_TRUE(until([&] {
        return Opened() == QStringList({"Patient3", "Patient1"});
    })) << Opened().join('|').toStdString();
}

TEST_F(Browser, ACallWithANumberThatTwoPatientsHaveOpensNeither) {
    for (const auto& [name, birth] : {std::pair("Holm^Ida", "19600229"), std::pair("Berg^Ole", "19800101")}) {
        Phantom phantom(Phantom::CT);
        phantom.patientName = name;
        phantom.patientId = "1003";
        phantom.birthDate = birth;
        phantom.slices = 1;
        ASSERT_NE(ImportFileToDatabase(phantom.write(installation.path(name)).first(), false), "");
    }
    OutsideCalls calls(form.get());
    TCommandLineParser line;
    line.SetCommandLine(
        "/pid\x7F"
        "1003");
    TCommandLineParser ofOnePatient;
    const QString file = installation.path("holm.gdt");
    // This file also names the patient and the date of birth, which would point to one of the two.
    // The shared number still has to lead to a choice by the user.
    WriteFile(file, "01330001003\r\n0133101Holm\r\n0123102Ida\r\n017310329021960\r\n");
    ofOnePatient.SetCommandLine("/g" + QString(QChar(0x7F)) + file);
    TRisStudyRecord record;
    record.PatientID = "1003";
    // A call can come in three ways, and each has to end alike: both patients are listed, nobody
    // is opened and nobody is ticked.
    const std::function<void()> ways[] = {[&] { calls.RemoteOpenStudy(line, false); },
                                          [&] { calls.RemoteOpenStudy(ofOnePatient, false); },
                                          [&] { calls.OpenRisStudy(record); }};
    for (size_t way = 0; way < std::size(ways); ++way) {
        // Clears the text of the way before, so the message that is checked below comes from this
        // call.
        form->ShowStatus({});
        ways[way]();
        EXPECT_TRUE(until([&] { return List().Count() == 2; })) << way;
        EXPECT_EQ(Opened(), QStringList()) << way;
        EXPECT_EQ(List().TickedCount(), 0) << way;
        EXPECT_EQ(form->findChild<QLabel*>("lblStatusEvent")->text(),
                  "Several patients have this number: choose")
            << way;
    }
}

TEST_F(Browser, ACallForSeveralAccessionNumbersOpensTheStudiesOfAllPatients) {
    for (const char* name : {"Holm^Ida", "Berg^Ole"}) {
        Phantom phantom(Phantom::CT);
        phantom.patientName = phantom.patientId = phantom.accessionNumber = name;
        phantom.slices = 1;
        ASSERT_NE(ImportFileToDatabase(phantom.write(installation.path(name)).first(), false), "");
    }
    TCommandLineParser line;
    // The break after \x7F is needed here, too: the next letter is a B, which would be read as a
    // further hexadecimal digit.
    line.SetCommandLine(
        "/acc\x7FHolm^Ida\x7F"
        "Berg^Ole");
    // Each number names a study of its own, so different patients are intended and both studies
    // open. This differs from one patient number that two persons share.
    EXPECT_EQ(OutsideCalls(form.get()).RemoteOpenStudy(line, false), CallEnd::Opened);
    EXPECT_EQ(Opened().size(), 2);
}

TEST_F(Browser, ACallMeansWhomItsFileNamedThen) {
    for (const char* id : {"1", "2", "3"}) Import(QString("Patient%1").arg(id), id);
    const QString file = installation.path("patient.gdt");
    TCommandLineParser line;
    line.SetCommandLine("/g" + QString(QChar(0x7F)) + file);
    OutsideCalls calls(form.get());
    WriteFile(file, "01030002\r\n");
    {
        QDialog question(form.get());
        question.setModal(true);
        question.show();
        // The call is accepted while the window blocks it. Its file has to be read at this moment,
        // because the calling program may use the same file for its next call.
        EXPECT_EQ(calls.RemoteOpenStudy(line, false), CallEnd::Begun);
        ASSERT_TRUE(until([&] {
            const auto texts = question.findChildren<QLabel*>();
            return std::any_of(texts.begin(), texts.end(),
                               [](const QLabel* text) { return text->text().contains("Another program"); });
        }));
        // Overwrites the file before the first call is carried out. Patient 2 in the result proves
        // that the earlier content was kept.
        WriteFile(file, "01030003\r\n");  // for the next call, which is on its way
    }
    EXPECT_TRUE(until([&] { return !Opened().isEmpty(); }));
    EXPECT_EQ(Opened(), QStringList("Patient2"));
}

TEST_F(Browser, WhatACallClosesIsCancelledBeforeItsStudiesCome) {
    for (const char* id : {"1", "2"}) Import(QString("Patient%1").arg(id), id);
    OutsideCalls calls(form.get());
    TRisStudyRecord record;
    record.PatientID = "1";
    calls.OpenRisStudy(record);
    // The same record is used again. The first call has been made by then, and the timer below
    // passes the record with the new ID.
    record.PatientID = "2";
    QEventLoop program;
    // The outer timer opens a message, which runs an event loop of its own. The inner timer fires
    // in that loop, closes the message and makes the next call, so the call comes while the code
    // behind the message has not run yet. Both timers depend on program and cannot fire after it
    // is gone.
    QTimer::singleShot(0, &program, [&] {
        QTimer::singleShot(50, &program, [&] {
            calls.CloseSecondaryWindows();
            calls.OpenRisStudy(record);
        });
        const auto answer =
            ShowMessage(viewer.get(), {.text = "?", .buttons = QMessageBox::Yes | QMessageBox::Cancel});
        // Closing from outside has to count as Cancel. The code after the question may still work
        // on the study it asked about, so the new one must not be there yet.
        EXPECT_EQ(answer, QMessageBox::Cancel);
        EXPECT_EQ(Opened(), QStringList("Patient1")) << "what the question was about";
        program.quit();
    });
    program.exec();
    EXPECT_TRUE(until([&] { return Opened() == QStringList("Patient2"); }));
}

TEST_F(Browser, AKeptReportIsOfferedForThePatientOfToday) {
    Import("Corrected^Cora", "1");
    ASSERT_TRUE(until([this] { return List().Count() == 1; }));
    // The draft was kept under the name that the patient had then. The study is found by its UID,
    // and the question has to show the name from the database.
    ReportDraft{List().Studies()[0].StudyInstanceUID, "Wrong, Wilma", {}, {}, {}}.Keep();
    PreparedAnswers answers;
    answers.Press(QMessageBox::Cancel);
    OfferKeptReports(*form, *viewer);
    EXPECT_TRUE(answers.Details().value(0).startsWith("Corrected, Cora"))
        << answers.Details().join('|').toStdString();
}

TEST_F(Browser, AKeptReportIsOfferedInFrontOfTheImages) {
    ReportDraft{"1.2.3", "Holm, Ida", {}, {}, {}}.Keep();
    for (const bool areImagesOpen : {false, true}) {
        viewer->setVisible(areImagesOpen);
        // OfferKeptReports() blocks with its question, so the timer is set before the call and
        // runs inside the question's event loop. It also closes the question, else the test would
        // not go on.
        QTimer::singleShot(0, [&] {
            QWidget* question = QApplication::activeModalWidget();
            ASSERT_TRUE(question);
            // The question belongs to the viewer when the viewer is visible, else to the browser.
            // With the wrong parent it could lie hidden behind the images.
            EXPECT_EQ(question->parentWidget() == viewer.get(), areImagesOpen);
            question->close();
        });
        OfferKeptReports(*form, *viewer);
    }
}

TEST_F(Browser, StudiesComeAfterTheReportThatIsBeingWritten) {
    for (const char* id : {"1", "2"}) Import(QString("Patient%1").arg(id), id);
    ASSERT_TRUE(until([&] { return List().Count() == 2; }));
    List().sort(colPatientName, Qt::AscendingOrder);
    OutsideCalls calls(form.get());
    TCommandLineParser line;
    const auto call = [&](const char* id) {
        line.SetCommandLine(QString("/pid\x7F") + id);
        return calls.RemoteOpenStudy(line, false);
    };
    ASSERT_EQ(call("1"), CallEnd::Opened);
    viewer->Commands()->Refresh();
    viewer->Commands()->Find("Report1")->trigger();
    QPlainTextEdit* text = nullptr;
    // The editor is made when it is first needed, so the pointer is looked up in each attempt
    // until it is there and visible.
    ASSERT_TRUE(until([&] {
        text = viewer->findChild<QPlainTextEdit*>("memObservation");
        return text && text->isVisible();
    }));
    text->setPlainText("half a sentence");
    {
        const PreparedAnswers answers;  // answers with the default, No
        const auto isTold = [&] {
            for (const QLabel* label : text->window()->findChildren<QLabel*>())
                if (label->text().contains("images of Patient2, ")) return true;  // the date of birth follows
            return false;
        };
        text->setFocus();
        ASSERT_TRUE(until([&] { return text->hasFocus(); })) << "its window becomes active later";
        // As long as the cursor is in the text the new study is announced in a label and nothing
        // asks. The call itself returns at once.
        EXPECT_EQ(call("2"), CallEnd::Begun);
        EXPECT_TRUE(until(isTold));
        EXPECT_EQ(answers.Asked().size(), 0) << "a question would take what he types for its answer";
        // The user has left the text field, so a question may appear now. It comes from the event
        // loop later, which is why the count is still zero right after the call.
        text->clearFocus();
        EXPECT_EQ(call("2"), CallEnd::Begun);
        EXPECT_EQ(answers.Asked().size(), 0) << "the caller does not wait for the reader";
        ASSERT_TRUE(until([&] { return answers.Asked().size() == 1; }));
        EXPECT_TRUE(answers.Details().first().contains("Patient2"))
            << answers.Details().first().toStdString();
        // The step to the next patient and the closing of the browser get the default answer No as
        // well. Both must leave the unfinished text and the first patient where they are. The
        // return value still says that there is a next study.
        EXPECT_TRUE(form->OpenNeighbour(1)) << "there is one";
        form->close();
        EXPECT_TRUE(form->isVisible());
        QTest::qWait(200);
        EXPECT_EQ(Opened(), QStringList("Patient1"));
        EXPECT_EQ(text->toPlainText(), "half a sentence");
    }
    // With the text gone there is nothing to lose, and the study that was waiting comes without a
    // further question. The editor closes with the change of patient.
    text->clear();
    EXPECT_TRUE(until([&] { return Opened() == QStringList("Patient2"); }));
    EXPECT_FALSE(text->isVisible());
}

TEST_F(Browser, StaysOpenWhileAnotherWindowWorks) {
    bool isWorking = true;
    // The condition is evaluated again at each attempt to close. The first one is refused with one
    // message, and after the change of the variable the second one succeeds.
    form->RefuseClosingWhile([&isWorking] { return isWorking; });
    const PreparedAnswers answers;
    form->close();
    EXPECT_TRUE(form->isVisible());
    EXPECT_EQ(answers.Asked().size(), 1);
    isWorking = false;
    form->close();
    EXPECT_FALSE(form->isVisible());
}

TEST_F(Browser, ColumnsFiltersAndPageComeBack) {
    Import("Holm^Ida", "1");
    ASSERT_TRUE(until([&] { return List().Count() == 1; }));
    QHeaderView* header = form->Parts().table->header();
    // Moves a column by its place on the screen, as dragging does. The logical number of the
    // column stays the same and is used to find it again after the restart.
    header->moveSection(header->visualIndex(colInstitution), 2);
    header->resizeSection(colPatientName, 333);
    form->Parts().table->sortByColumn(colPatientID, Qt::DescendingOrder);
    // The stored study is not locked, so this filter hides it. After the restart the empty list
    // therefore shows that the filter was kept.
    form->findChild<QComboBox*>("StatusBox")->setCurrentIndex(int(StatusFilter::Locked));
    EXPECT_EQ(List().Count(), 0);
    // The window is closed as by a user before it is destroyed, and then built again on the same
    // installation.
    form->close();
    End();
    Start();
    header = form->Parts().table->header();
    EXPECT_EQ(header->visualIndex(colInstitution), 2);
    EXPECT_EQ(header->sectionSize(colPatientName), 333);
    EXPECT_EQ(header->sortIndicatorSection(), colPatientID);
    EXPECT_EQ(header->sortIndicatorOrder(), Qt::DescendingOrder);
    EXPECT_EQ(List().Count(), 0);
    // The list has to say that a filter hides the studies. Otherwise the user would take the
    // database for empty after the start.
    EXPECT_TRUE(until([&] { return ListSays("The filter \"Status\" hides all studies"); }));
    form->findChild<QComboBox*>("StatusBox")->setCurrentIndex(0);
    EXPECT_EQ(List().Count(), 1);
}

// A user who sends one study after the other does not have to wait for the archive in between.
TEST_F(Browser, ASlowArchiveLosesNoStudyThatIsToLeave) {
    AnsweringPeer slow;
    slow.setPause(300);
    const FreePort off;
    AddNode("Slow", slow.port());
    AddNode("Off", off);
    for (const char* id : {"1", "2"}) Import(QString("Patient%1").arg(id), id);
    ASSERT_TRUE(until([&] { return List().Count() == 2; }));
    // Notes the given archive as the source of each study, so that MakeWhole() will look there for
    // missing images, and returns the list.
    const auto studies = [&](const QString& archive) {
        for (const TStudyInfo& study : List().Studies())
            ReportedStudy::SetArchive(study.StudyInstanceUID, archive);
        return List().Studies();
    };
    QStringList left;
    // The second request is made while the first still waits for the slow answer. Each has a
    // callback of its own, and both have to be called.
    for (const TStudyInfo& study : studies("Slow"))
        form->Parts().local->MakeWhole({study},
                                       [&](const TArrStudyInfo& whole) { left << whole[0].PatientName; });
    EXPECT_TRUE(until([&] { return left.size() == 2; })) << left.join(", ").toStdString();

    // No image of these studies is known to be missing. The program waits only once for an archive that
    // accepts and then says nothing.
    AnsweringPeer silent;
    silent.setAnswers({{"SeriesInstanceUID=1.2.3"}});
    // This pause is five times the limit of until(), so a study that had to wait for the answer
    // would make the test fail.
    silent.setPause(300'000);
    AddNode("Silent", silent.port());
    const PreparedAnswers answers;
    // Four requests, two for each archive. None of these studies is known to lack images, so an
    // archive that is switched off or silent must not keep them here, and nobody is asked.
    for (const char* archive : {"Off", "Silent"})
        for (const TStudyInfo& study : studies(archive)) {
            left.clear();
            form->Parts().local->MakeWhole({study},
                                           [&](const TArrStudyInfo& whole) { left << whole[0].PatientName; });
            EXPECT_TRUE(until([&] { return left == QStringList(study.PatientName); })) << archive;
        }
    EXPECT_EQ(answers.Asked(), QStringList());
    // The second study for the silent archive does without a request. The browser has to remember
    // that this archive did not answer.
    EXPECT_EQ(silent.requests(), 1);
}

// A study browser with an archive and the storage server of this installation.
class BrowserWithServer : public Browser {
protected:
    // Runs after the constructor of Browser, so the windows exist already. The server's settings
    // are read first, since the archive is started with the port to which it has to send images.
    // The test goes on when the server runs and the archive is ticked in the list, so a search
    // reaches it. A failed ASSERT here keeps the test's body from running.
    void SetUp() override {
        TServerSettings& server = *Info().GetServerSettings();
        server.ReadServerConfig();
        server.AETitle = "TARGET";  // the title to which the archive sends
        server.UpdateAETitleAndPortOnServerConfig();
        archive = std::make_unique<ArchiveProgram>(installation.path("archive"), server.ServerPort.toInt());
        AddNode("Main", archive->port());
        form->StartWatching();
        ASSERT_TRUE(until([&] { return form->Parts().server->IsRunning(); }));
        form->ActivateNetworkTab();
        form->findChild<QListWidget*>("CheckListBox1")->item(0)->setCheckState(Qt::Checked);
    }
    // Waits for running retrieves, as the program does, since they use objects that are deleted afterwards.
    void TearDown() override {
        EXPECT_TRUE(TDcmNetThreadHandler::Instance().WaitForEnd(std::chrono::minutes(1)));
        TServerCtrl("halvex.dll").Stop(nullptr, 0);
    }

    // Sends five images for each name to the archive and then searches it. The names have to begin
    // with P, and the archive may hold no other patient like that, or the count would not match.
    // Sorting gives each name a fixed row for Open().
    void Find(const QStringList& names) {
        for (const QString& name : names) Send(Write(name, name, name, 5), archive->port());
        Type("edPatientName", "P");
        ASSERT_TRUE(until([&] { return List().Count() == names.size(); }));
        List().sort(colPatientName, Qt::AscendingOrder);
    }
    // Does not wait for anything: the study may still be on its way from the archive when this
    // returns.
    void Open(int row) {
        List().TickOnlyRow(List().index(row, 0));
        form->ViewerButtonClick();
    }
    // Stores an emergency's study here and in the archive, where the patient has got a name. The study is
    // then alone in the list. Returns its UID.
    QString FindNamedEmergency() {
        Phantom named(Phantom::CT);
        named.patientName = "Holm^Ida";
        named.studyUid.clear();
        Import("Unbekannt", "1");
        const auto isStored = [&] {
            // Takes over the UID of the study that was just stored here. The archive's study gets
            // the same UID, which makes both one study under two names.
            for (const SharedStudy& study : Archive::Instance().Find({.PatientIDs = {"1"}}))
                named.studyUid = study->StudyInstanceUID;
            return !named.studyUid.isEmpty();
        };
        EXPECT_TRUE(until(isStored));
        Send(named.write(installation.path("named")), archive->port());
        Type("edPatientName", "Holm");
        EXPECT_TRUE(until([&] { return List().Count() == 1; }));
        return named.studyUid;
    }

    // The patient's name in each stored file of a study.
    static QStringList NamesHere(const QString& study) {
        // Reads the names from the files and not from the database, so it shows what would really
        // be passed on. There is one entry for each file.
        QStringList names;
        for (const TSeriesInfo& series : Archive::Instance().SeriesOf(study))
            for (const TImageInfo& image : Archive::Instance().ImagesOf(study, series.SerInstUID))
                names << TdcmHdrObj(image.ImgFilename).ReadTagValue(Tag::PatientName);
        return names;
    }

    // Corrects a study, as "Modify" does.
    static void Correct(const ModificationOrder& order) {
        ModificationRun run;
        bool isDone = false;
        // Connected before Start(), so that an early end is not missed. Any outcome other than
        // Done leaves the variable false, and the ASSERT reports it after the time limit.
        QObject::connect(&run, &ModificationRun::Finished, [&](ModificationRun::Outcome outcome) {
            isDone = outcome == ModificationRun::Done;
        });
        run.Start(order);
        ASSERT_TRUE(until([&] { return isDone; }));
    }

    std::unique_ptr<ArchiveProgram> archive;
};

// A retrieve ended after two of five images: the program was killed, the line broke, the archive refused the
// rest.
TEST_F(BrowserWithServer, WhatARetrieveHasNotBroughtIsFetchedWhenTheStudyIsOpened) {
    Find({"P1"});
    const TStudyInfo found = List().Studies().first();
    const auto parts = Archive::Instance().Parts();
    const auto images = [&] { return Archive::Instance().NumberOfFiles(found.StudyInstanceUID); };
    // Marks the study as one that is being fetched from the archive. With two of five files
    // imported and the mark never taken back, this is the state in which a broken retrieve leaves
    // the study.
    parts->Begin(found.StudyInstanceUID, {}, "Main");
    QStringList files = QDir(installation.path("P1")).entryList(QDir::Files);
    for (const QString& file : files.first(2)) ImportFileToDatabase(installation.path("P1/" + file), false);
    ASSERT_TRUE(until([&] { return List().Studies().first().Partial; }))
        << "also among the archive's studies";
    EXPECT_TRUE(PartialStudies(Archive::Instance().Box()).Load().contains(found.StudyInstanceUID))
        << "the next start knows it, too";

    form->ShowDatabasePage();
    form->PerformSearch(false);
    ASSERT_TRUE(List().Studies().first().Partial);
    Open(0);
    // The study opens with the two images that are here. The others are fetched behind it, and the
    // mark goes when all five have come.
    EXPECT_EQ(Opened(), QStringList("P1"));
    EXPECT_TRUE(until([&] { return images() == 5; }));
    EXPECT_TRUE(until([&] { return !List().Studies().first().Partial; }));
    EXPECT_TRUE(PartialStudies(Archive::Instance().Box()).Load().isEmpty());
}

TEST_F(BrowserWithServer, AStudyThatIsSentToTheServerAgainStaysRead) {
    Import("Holm^Ida", "1");
    const QString study = Archive::Instance().Find({.PatientIDs = {"1"}}).first()->StudyInstanceUID;
    const int images = Archive::Instance().NumberOfFiles(study);
    // The study counts as read before it is sent. The images come back through the server as any
    // others do and must not reset this.
    Archive::Instance().SetRead(study, true);
    StudyResending resending;
    bool isReady = false, isDone = false;
    resending.Prepare([&](bool ready, const QString&) { isReady = ready; });
    ASSERT_TRUE(until([&] { return isReady; }));
    resending.Send(study, [&] { isDone = true; });
    // The same images replace themselves, so their number has to stay what it was before.
    ASSERT_TRUE(until([&] { return isDone && Archive::Instance().NumberOfFiles(study) == images; }));
    DatabaseFile database(Info().GetServerSettings()->DatabaseDir);
    EXPECT_EQ(Query(database, "SELECT read FROM study").texts(), QStringList("1"));
}

// Research archives keep copies without names that have the UIDs of their originals.
TEST_F(BrowserWithServer, AnArchivesCopyWithoutNamesLeavesTheOriginalsAlone) {
    ProvideWork(*form);
    Phantom original(Phantom::CT);
    original.patientName = "Holm^Ida";
    original.patientId = "77";
    original.slices = 3;
    for (const QString& file : original.write(installation.path("original")))
        ASSERT_NE(ImportFileToDatabase(file, false), "");
    // The copy keeps all UIDs of the original and has two images more. To a program that compares
    // just UIDs and numbers it would look like the same study, incompletely stored.
    Phantom copy = original;
    copy.patientName = "RS-017";
    copy.patientId.clear();
    copy.slices = 5;
    Send(copy.write(installation.path("copy")), archive->port());
    Type("edPatientName", "RS");
    ASSERT_TRUE(until([&] { return List().Count() == 1; }));

    // Runs a command on the ticked study and returns whether the user was told about the copy. A
    // folder is prepared for the command that asks for one.
    const auto isTold = [&](const std::function<void()>& command) {
        PreparedAnswers answers;
        answers.Choose({installation.path("folder")});
        List().TickAll(true);
        command();
        return until([&] { return !answers.Asked().filter("anonymous copy").isEmpty(); });
    };
    const auto act = [&](const char* name) {
        // Returns a function, so the command is looked up when isTold() has set the ticks and not
        // when the list of names is built.
        return [this, name] {
            form->Commands()->Refresh();
            form->Commands()->Find(name)->trigger();
        };
    };
    QDir().mkpath(installation.path("folder"));
    // Opening, taking over, burning, mailing and copying would each fetch the study under the
    // original's UIDs or pass the original on in its place. All of them have to stop with the
    // message.
    for (const char* name : {"BitBtn1", "miTakeOver", "btnBurn", "btnMail", "miCopyToFolder"})
        EXPECT_TRUE(isTold(act(name))) << name;
    AddNode("Colleague", archive->port());
    EXPECT_TRUE(isTold([&] {
        auto* menu = form->findChild<TransferMenu*>("TransferPopup");
        menu->ShowTransferPopup(TransferKind::CheckedStudies, {});
        menu->actions().last()->trigger();
        menu->close();
    }));
    // Opening takes other paths with these settings, so the check is repeated for both.
    for (const TRetrievalOption option : {roShowAfterRetrieval, roJustRetrieve}) {
        Info().GetLocalSettings()->RetrievalOption = option;
        EXPECT_TRUE(isTold(act("BitBtn1"))) << option;
    }
    EXPECT_EQ(TDcmNetThreadHandler::Instance().Count(), 0) << "nothing comes or goes";
    EXPECT_FALSE(viewer->isVisible());

    // The original can come while the mail is being written.
    MailRun mail({.studies = List().Studies(), .to = {}, .subject = {}, .text = {}, .settings = {}},
                 std::make_shared<Pseudonyms>());
    mail.OnMissing = [](const QStringList&) { return true; };
    QString problem;
    QObject::connect(&mail, &MailRun::Finished,
                     [&](const MailResult&, const QString& reason) { problem = reason; });
    mail.Start();
    EXPECT_TRUE(until([&] { return problem.startsWith("There is nothing to send."); }));
    EXPECT_EQ(NamesHere(original.studyUid), QStringList({"Holm^Ida", "Holm^Ida", "Holm^Ida"}));
}

// The device sent the original while a copy was fetched from the archive, which the study's mark still names.
TEST_F(BrowserWithServer, WhatIsMissingOfAnOriginalDoesNotComeFromItsCopy) {
    Phantom original(Phantom::CT);
    original.patientName = "Holm^Ida";
    original.patientId = "77";
    original.slices = 3;
    // The mark names the archive as the source before the images arrive. The three images come
    // from the device, so the source is wrong for them.
    Archive::Instance().Parts()->Begin(original.studyUid, {}, "Main");
    for (const QString& file : original.write(installation.path("original")))
        ASSERT_NE(ImportFileToDatabase(file, false), "");
    Phantom copy = original;
    copy.patientName = "Pseudonym^1";
    copy.patientId = "R1";
    copy.accessionNumber.clear();
    // The archive has more images than are stored here, which would normally be a reason to fetch
    // the rest. Their other name and ID have to prevent it.
    copy.slices = 5;
    Send(copy.write(installation.path("copy")), archive->port());
    form->ShowDatabasePage();
    form->PerformSearch(false);
    ASSERT_TRUE(until([&] { return List().Count() == 1; }));
    PreparedAnswers answers;
    answers.Press(QMessageBox::No);
    List().TickAll(true);
    // No is prepared as the answer, so the study does not leave either. The details have to say
    // that the archive's images belong to somebody else.
    form->Parts().local->MakeWhole(List().TickedStudies(), [](const TArrStudyInfo&) {});
    ASSERT_TRUE(until([&] { return !answers.Asked().isEmpty(); })) << "images are missing";
    EXPECT_TRUE(answers.Details()[0].contains(storedAsOthers)) << answers.Details()[0].toStdString();
    EXPECT_EQ(NamesHere(original.studyUid), QStringList({"Holm^Ida", "Holm^Ida", "Holm^Ida"}));
    EXPECT_EQ(ReportedStudy::Archive(original.studyUid), "") << "its findings do not go there, either";
}

// The device has sent images of an emergency here and to the archive, where the patient has got a name since,
// and further images.
TEST_F(BrowserWithServer, AnEmergencyThatHasGotANameInTheArchiveGetsItHere) {
    ProvideWork(*form);
    // Corrections with this setting give new UIDs. Taking over the archive's name must not follow
    // it, as the images that are fetched afterwards have to find their study under the old UID.
    Info().GetCustomSettings()->ModifyAlwaysGenerateNewUIDs = true;  // for corrections that are made here
    Phantom study(Phantom::CT);
    study.patientName = "Unbekannt";
    study.patientId = "NF1";
    study.accessionNumber.clear();
    study.birthDate.clear();
    study.slices = 2;
    const QStringList unnamed = study.write(installation.path("unnamed"));
    for (const QString& file : unnamed) ASSERT_NE(ImportFileToDatabase(file, false), "");
    // The phantom keeps its UIDs, but from here on it has a name, an ID, an accession number and
    // three more images. This is the archive's view of the same study.
    study.patientName = "Holm^Ida";
    study.patientId = "7700";
    study.accessionNumber = "A7";
    study.slices = 5;
    Send(study.write(installation.path("named")), archive->port());
    Type("edPatientName", "Holm");
    ASSERT_TRUE(until([&] { return List().Count() == 1; }));
    const auto names = [&] { return NamesHere(study.studyUid); };

    PreparedAnswers answers;
    const auto isAsked = [&](int count) { return until([&] { return answers.Asked().size() == count; }); };
    List().TickAll(true);
    // The callback must not be reached, as the images stored here still have no proper name. It
    // makes the test fail if it is called.
    form->Parts().local->MakeWhole(List().TickedStudies(), [](const TArrStudyInfo&) { ADD_FAILURE(); });
    ASSERT_TRUE(isAsked(1)) << "it would leave as somebody else's";
    EXPECT_TRUE(answers.Asked()[0].contains("open the study first"));
    // The question gets its default answer, so nothing is renamed and nothing is fetched. The
    // queue and the names in the files show it.
    Open(0);
    ASSERT_TRUE(isAsked(2));
    EXPECT_TRUE(answers.Asked()[1].contains("Do you want to rename the stored images?"));
    EXPECT_EQ(answers.Details()[1], "Main, Holm, Ida, 7700: Phantom study\nStored here as Unbekannt, NF1");
    EXPECT_EQ(TDcmNetThreadHandler::Instance().Count(), 0) << "cancelled";
    EXPECT_EQ(names(), QStringList({"Unbekannt", "Unbekannt"}));

    // Yes starts the renaming, and the second handler waits for the window that shows it.
    answers.Press(QMessageBox::Yes).Use([](QDialog& dialog) {
        EXPECT_TRUE(until([&] { return dialog.result() == QDialog::Accepted; }));
        return dialog.result();
    });
    Open(0);
    const QStringList all(5, "Holm^Ida");
    // Five names: the two stored images were renamed, and the three that were missing came from
    // the archive.
    EXPECT_TRUE(until([&] { return names() == all; })) << names().join(", ").toStdString();
    EXPECT_EQ(Opened(), QStringList("Holm, Ida"));
    ASSERT_TRUE(until([] { return TDcmNetThreadHandler::Instance().Count() == 0; }));
    EXPECT_EQ(Archive::Instance().Row(study.studyUid)->AccessionNumber, "A7");
    const int asked = int(answers.Asked().size());
    Open(0);
    EXPECT_TRUE(until([&] { return List().TickedCount() == 0; }));
    EXPECT_EQ(answers.Asked().size(), asked) << "once is enough";

    viewer->ClearViewer();
    // The device sends its two old files to the server here, still without a name. They must not
    // overwrite the corrected ones.
    Send(unnamed, Info().GetServerSettings()->ServerPort.toInt(), "TARGET");
    EXPECT_EQ(names(), all) << "the device has repeated them";
}

// The original was merged into another study, so its images are found by their series.
TEST_F(BrowserWithServer, ACopyDoesNotBringTheOriginalThatHasJoinedAnotherStudy) {
    Phantom original(Phantom::CT), target(Phantom::MR);
    original.patientName = target.patientName = "Holm^Ida";
    original.patientId = target.patientId = "77";
    for (const QString& file : original.write(installation.path("o")) + target.write(installation.path("t")))
        ASSERT_NE(ImportFileToDatabase(file, false), "");
    ModificationOrder merge;
    // Moves the series into the other study. After that, no study with the UID of the original is
    // left in the database, while the copy in the archive still has that UID.
    merge.studyUid = original.studyUid;
    merge.newStudyUid = target.studyUid;
    merge.elements = {{Tag::StudyInstanceUID, {}, target.studyUid}};
    Correct(merge);
    Phantom copy = original;
    copy.patientName = "RS-017";
    copy.patientId.clear();
    Send(copy.write(installation.path("copy")), archive->port());
    Type("edPatientName", "RS");
    ASSERT_TRUE(until([&] { return List().Count() == 1; }));
    PreparedAnswers answers;
    List().TickAll(true);
    QStringList leaving;
    bool isDone = false;
    form->Parts().local->MakeWhole(List().TickedStudies(), [&](const TArrStudyInfo& studies) {
        for (const TStudyInfo& study : studies) leaving << study.PatientName;
        isDone = true;
    });
    // Ends with either result, so a copy that wrongly passes makes the next check fail instead of
    // running into the time limit.
    EXPECT_TRUE(until([&] { return isDone || !answers.Asked().isEmpty(); }));
    EXPECT_EQ(leaving, QStringList());
    EXPECT_FALSE(answers.Asked().filter("anonymous copy").isEmpty());
}

// An archive whose list has another name still is the study's archive. Reports go there, and later series
// come from there.
TEST_F(BrowserWithServer, AnArchiveCanCorrectANameInItsListAlone) {
    ProvideWork(*form);
    Phantom phantom(Phantom::CT);
    phantom.patientName = "Holm^Ida";
    phantom.slices = 2;
    const auto sendAndCorrect = [&](const char* folder) {
        Send(phantom.write(installation.path(folder)), archive->port());
        // Changes the name directly in the archive's index file, while its image files keep the
        // old one. Both names have the same length, so everything else in the file keeps its
        // place.
        QFile list(installation.path("archive/images/index.dat"));
        ASSERT_TRUE(list.open(QIODevice::ReadWrite));
        const QByteArray corrected = list.readAll().replace("Holm^Ida", "Berg^Ida");
        list.seek(0);
        list.write(corrected);
    };
    // Waits for the images and then for the end of the retrieve, since a later step must not begin
    // while the transfer still uses the study.
    const auto hasAll = [&](int count) {
        return until([&] { return Archive::Instance().NumberOfFiles(phantom.studyUid) == count; }) &&
               until([] { return TDcmNetThreadHandler::Instance().Count() == 0; });
    };
    sendAndCorrect("first");
    Type("edPatientName", "Berg");
    ASSERT_TRUE(until([&] { return List().Count() == 1; }));
    Open(0);
    ASSERT_TRUE(hasAll(2));
    EXPECT_TRUE(until([&] { return ReportedStudy::Archive(phantom.studyUid) == "Main"; }));
    // The archive's files carry the name from before, and they are stored as they are. The
    // different name in its list is no sign of another patient here.
    EXPECT_EQ(NamesHere(phantom.studyUid), QStringList({"Holm^Ida", "Holm^Ida"}));

    // A second series with the same study UID. It is sent to the archive alone, so the study here
    // lacks it.
    phantom.seriesUid += ".2";
    sendAndCorrect("second");
    viewer->ClearViewer();
    PreparedAnswers answers;
    TStudyInfo study = *Archive::Instance().Row(phantom.studyUid);
    study.Local = true;
    // Asks for the rest of a study that was opened from the database. The archive's list and the
    // stored files now disagree about the name, so the browser does not fetch but tells the user
    // what to do.
    form->Parts().local->FetchBeside({study});
    const auto isTold = [] {
        const QWidgetList windows = QApplication::topLevelWidgets();
        return std::any_of(windows.begin(), windows.end(),
                           [](const QWidget* window) { return window->objectName() == "MessageDialog"; });
    };
    EXPECT_TRUE(until(isTold)) << "that it has to be opened from the archive's list";
    answers.Press(QMessageBox::Yes).Use([](QDialog& dialog) {
        EXPECT_TRUE(until([&] { return dialog.result() == QDialog::Accepted; }));
        return dialog.result();
    });
    Open(0);
    // Opened from the archive's list and confirmed with Yes, the study is completed to two series
    // of two images, and all four get the name of the list.
    EXPECT_TRUE(hasAll(4));
    EXPECT_EQ(NamesHere(phantom.studyUid), QStringList(4, "Berg^Ida"));
}

// A user who clicks again, since a slow folder has not answered yet, is not asked again.
TEST_F(BrowserWithServer, AStudyThatIsOpenedTwiceIsRenamedOnce) {
    ProvideWork(*form);
    FindNamedEmergency();
    PreparedAnswers answers;
    answers.Press(QMessageBox::Yes).Use([](QDialog& dialog) {
        EXPECT_TRUE(until([&] { return dialog.result() == QDialog::Accepted; }));
        return dialog.result();
    });
    // The second command comes while the first is still at work. It has to join it, so there is
    // one question and one renaming.
    Open(0);
    Open(0);
    ASSERT_TRUE(until([&] { return Opened() == QStringList("Holm, Ida"); }));
    EXPECT_EQ(answers.Asked().size(), 2) << "the question, and the window that shows the work";
}

// A study that is in use keeps its name, and the viewer goes on showing what it shows.
TEST_F(BrowserWithServer, AStudyThatIsUsedIsNotRenamed) {
    ProvideWork(*form);
    const QString study = FindNamedEmergency();
    // Keeps the study in use until the end of the test. It must not be renamed as long as this
    // object lives.
    const auto use = Archive::Instance().Use(study, "burnt");
    Import("Berg^Maja", "2");
    viewer->ShowStudies({*Archive::Instance().Find({.PatientIDs = {"2"}}).first()}, false);
    PreparedAnswers answers;
    answers.Press(QMessageBox::Yes);
    Open(0);
    // After the question, a second message explains that the study is in use. The opening ends
    // there: nothing is fetched, and the viewer keeps the other patient.
    ASSERT_TRUE(until([&] { return answers.Asked().size() == 2; }));
    EXPECT_EQ(Opened(), QStringList("Berg, Maja")) << "nothing takes its place";
    EXPECT_TRUE(answers.Asked()[1].contains("in use")) << answers.Asked()[1].toStdString();
    EXPECT_EQ(TDcmNetThreadHandler::Instance().Count(), 0);
    EXPECT_EQ(NamesHere(study), QStringList({"Unbekannt", "Unbekannt"}));
}

TEST_F(BrowserWithServer, AStudyIsCorrectedOnceItsRestHasCome) {
    ProvideWork(*form);
    Find({"P1"});
    const QString study = List().Studies().first().StudyInstanceUID;
    Archive::Instance().Parts()->Begin(study, {}, "Main");
    // One of the five images is here, so the study is marked as partial when the command is given.
    ImportFileToDatabase(QDir(installation.path("P1")).entryInfoList(QDir::Files).first().filePath(), false);
    form->ShowDatabasePage();
    form->PerformSearch(false);
    ASSERT_TRUE(until([&] { return List().Count() == 1 && List().Studies().first().Partial; }));
    List().TickAll(true);
    int images = 0;
    PreparedAnswers answers;
    // Runs when the window for the correction opens and counts the files at that moment. All five
    // have to be here by then, or the images that came later would keep the old values.
    answers.Use([&](QDialog&) {
        images = Archive::Instance().NumberOfFiles(study);
        return int(QDialog::Rejected);
    });
    form->Commands()->Find("miModify")->trigger();
    EXPECT_TRUE(until([&] { return images > 0; }));
    EXPECT_EQ(images, 5);
    EXPECT_EQ(answers.Asked().size(), 1);
}

TEST_F(BrowserWithServer, ACallThatAsksTheArchivesBringsWhatLiesOnlyHere) {
    // Three studies share the ID 1: this one lies in the archive, the next one just in the
    // database, and the third belongs to a person with another name and date of birth.
    Send(Write("Holm^Ida", "1", "older", 1), archive->port());
    Phantom today(Phantom::MR);
    today.patientName = "Holm^Ida";
    today.patientId = "1";
    today.slices = 1;
    ASSERT_NE(ImportFileToDatabase(today.write(installation.path("today"))[0], false), "");
    Phantom other(Phantom::CT);  // from another hospital, which has given the same patient ID
    other.patientName = "Berg^Maja";
    other.patientId = "1";
    other.birthDate = "19800101";
    ASSERT_NE(ImportFileToDatabase(other.write(installation.path("other"))[0], false), "");
    TRisStudyRecord record;
    record.PatientID = "1";
    record.SearchNetwork = true;
    OutsideCalls calls(form.get());
    calls.OpenRisStudy(record);
    // The two studies of the same person are opened together, whichever side they came from. The
    // third study is listed but not opened, as its ID alone proves nothing.
    EXPECT_TRUE(until([&] { return Opened().size() == 2; }));
    EXPECT_EQ(Opened(), QStringList({"Holm, Ida", "Holm, Ida"}));
    EXPECT_EQ(List().Count(), 3);
    // This study is unknown to the archive, so its series have to be read from the database
    // although the list came from a search in the network.
    form->Parts().table->expand(List().IndexOf(today.studyUid));
    EXPECT_TRUE(until([&] { return List().IndexOf(today.studyUid, today.seriesUid).isValid(); }));
}

// Here a study was merged into another patient's study. The archive still names the former patient, and so do
// images that came later.
TEST_F(BrowserWithServer, WhatIsMissingOfAMergedStudyComesFromTheArchive) {
    Phantom moved(Phantom::CT), target(Phantom::CT);
    moved.patientName = "P1";
    moved.patientId = "1";
    target.patientName = "P2";
    target.patientId = "2";
    const QStringList files = moved.write(installation.path("moved"));
    Send(files, archive->port());
    Archive::Instance().Parts()->Begin(moved.studyUid, {}, "Main");
    // Just the first image arrives before the merge, so the study is still incomplete when it is
    // moved.
    ASSERT_NE(ImportFileToDatabase(files[0], false), "");
    for (const QString& file : target.write(installation.path("target"))) ImportFileToDatabase(file, false);
    ModificationRun run;
    bool isDone = false;
    QObject::connect(&run, &ModificationRun::Finished, [&] { isDone = true; });
    // Gives the incomplete study the UID, name and ID of the other one. What is missing can from
    // now on be asked for only under the old UID, which the archive still uses.
    run.Start({.studyUid = moved.studyUid,
               .newStudyUid = target.studyUid,
               .series = {},
               .elements = {{Tag::PatientName, "Name", "P2"}, {Tag::PatientID, "ID", "2"}},
               .characterSet = {},
               .newUids = {}});
    ASSERT_TRUE(until([&] { return isDone; }));
    Phantom late = moved;
    // An image that comes after the merge still has the former patient and study UID. It must not
    // confuse the search for what is missing.
    late.seriesUid += ".9";
    late.slices = 1;
    ASSERT_NE(ImportFileToDatabase(late.write(installation.path("late"))[0], false), "");

    form->ShowDatabasePage();
    Type("edPatientName", "P2");
    ASSERT_TRUE(until([&] { return List().Count() == 1; }));
    Open(0);
    EXPECT_TRUE(until([&] { return Archive::Instance().NumberOfFiles(target.studyUid) == 10; }));
}

// The scanner goes on sending to the archive after somebody has opened the study here.
TEST_F(BrowserWithServer, AStudyThatGrowsInTheArchiveGrowsHere) {
    Phantom phantom(Phantom::CT);
    phantom.patientName = "P1";
    phantom.seriesNumber = 0;
    // Adds one series to the study in the archive. Its UID is the study's with the new number
    // behind it, so the first call makes ".1" and the second ".2". Each series has five images,
    // which gives the totals of 5, 10, 15 and 20 below.
    const auto grow = [&] {
        const QString number = QString::number(++phantom.seriesNumber);
        phantom.seriesUid = phantom.studyUid + '.' + number;
        Send(phantom.write(installation.path("series/" + number)), archive->port());
    };
    const auto images = [&] { return Archive::Instance().NumberOfFiles(phantom.studyUid); };
    const auto hasAll = [&](int count) {
        return until([&] { return images() == count; }) &&
               until([] { return TDcmNetThreadHandler::Instance().Count() == 0; });
    };
    grow();
    Type("edPatientName", "P");
    ASSERT_TRUE(until([&] { return List().Count() == 1; }));
    Open(0);
    ASSERT_TRUE(hasAll(5));
    grow();
    // The study is here already and opens at once. That must not keep the browser from asking the
    // archive whether it has got more.
    Open(0);
    EXPECT_EQ(Opened(), QStringList("P1"));
    EXPECT_TRUE(hasAll(10));
    grow();
    form->ShowDatabasePage();
    form->PerformSearch(false);
    // The same from the list of the database, where the row knows nothing of what the archive
    // holds.
    Open(0);
    EXPECT_TRUE(hasAll(15));

    // Missing images are also fetched before the study is sent, but none that were deleted here on purpose.
    grow();
    std::optional<int> count;
    const auto makeWhole = [&] {
        count.reset();
        // Counts the files when MakeWhole() calls back, as this is the moment at which the studies
        // would be sent.
        form->Parts().local->MakeWhole(List().Studies(), [&](const TArrStudyInfo&) { count = images(); });
        ASSERT_TRUE(until([&] { return count.has_value(); }));
    };
    makeWhole();
    EXPECT_EQ(*count, 20);
    viewer->ClearViewer();
    // Deletes one series on purpose. The archive still has it, but the next call must not bring it
    // back, so the count falls from 20 to 15 and stays there.
    ASSERT_TRUE(Archive::Instance().Delete(phantom.studyUid, phantom.seriesUid));
    makeWhole();
    EXPECT_EQ(*count, 15);
    EXPECT_TRUE(Archive::Instance().Row(phantom.studyUid)->Partial) << "the list says so";
}

// A device had put somebody else's series into the study.
TEST_F(BrowserWithServer, WhatWasTakenOutOfAStudyAndDeletedStaysAway) {
    Phantom phantom(Phantom::CT);
    phantom.patientName = "P1";
    phantom.seriesNumber = 0;
    const auto grow = [&] {
        const QString number = QString::number(++phantom.seriesNumber);
        phantom.seriesUid = phantom.studyUid + '.' + number;
        Send(phantom.write(installation.path("series/" + number)), archive->port());
    };
    // The series names follow grow(): the second series gets ".2" and is the foreign one. The
    // study that is to hold it gets a UID that no series here uses.
    const QString study = phantom.studyUid, foreign = study + ".2", apart = study + ".99";
    const auto images = [&] { return Archive::Instance().NumberOfFiles(study); };
    grow();
    grow();
    Type("edPatientName", "P");
    ASSERT_TRUE(until([&] { return List().Count() == 1; }));
    Open(0);
    ASSERT_TRUE(until([&] { return images() == 10; }));
    ASSERT_TRUE(until([] { return TDcmNetThreadHandler::Instance().Count() == 0; }));
    viewer->ClearViewer();
    EXPECT_EQ(Archive::Instance().DeletionWaitsFor(study), QStringList()) << "all has come";
    ModificationOrder split;
    split.studyUid = study;
    split.newStudyUid = apart;
    // Moves the foreign series alone into the new study. The first series stays, so five of the
    // ten images are left.
    split.series = {foreign};
    split.elements = {{{0x0020, 0x000D}, {}, apart}};
    Correct(split);
    ASSERT_TRUE(until([&] { return images() == 5; }));
    EXPECT_FALSE(Archive::Instance().Row(study)->Partial) << "nothing is missing";
    ASSERT_TRUE(Archive::Instance().Delete(apart));

    // A third series reaches the archive after the foreign one was taken out and deleted. The
    // expected 10 images are those of the first and the third series; 15 would mean that the
    // second had come back.
    grow();
    // The first pass works with the row of the archive's list, the second with the row of the
    // database, to which the list changes at the end of the first.
    for (const bool isFromNetwork : {true, false}) {
        std::optional<int> count;
        List().TickAll(true);
        form->Parts().local->MakeWhole(List().TickedStudies(),
                                       [&](const TArrStudyInfo&) { count = images(); });
        ASSERT_TRUE(until([&] { return count.has_value(); }));
        EXPECT_EQ(*count, 10) << "what the archive has got since is here, " << isFromNetwork;
        // The number alone could be right by chance, so the UID of the unwanted series is checked
        // as well.
        EXPECT_FALSE(Archive::Instance().Parts()->ImagesHere(study).contains(foreign));
        form->ShowDatabasePage();
        form->PerformSearch(false);
    }
}

TEST_F(BrowserWithServer, WhatIsHereIsMailedWhileItsArchiveIsOff) {
    ProvideMail(*form);
    const FreePort nobody;
    TMailSettings& settings = *Info().GetMailSettings();
    settings.UseInternalMailClient = true;
    settings.POP3.EMail = "r@a.example";
    settings.SMTP.ServerName = "127.0.0.1";
    // Nobody listens on this port, so sending the mail has to fail. The test needs just the way up
    // to that point.
    settings.SMTP.ServerPort = QString::number(int(nobody));
    Find({"P1"});
    Open(0);
    ASSERT_TRUE(until([&] { return List().Studies().first().Local; }));
    ASSERT_TRUE(until([] { return TDcmNetThreadHandler::Instance().Count() == 0; }));
    // Ends the archive program. The study is complete here, so the missing archive must neither
    // stop the mail nor cause a further question.
    archive.reset();
    List().TickAll(true);
    PreparedAnswers answers;
    // The first answer is for the warning before the mail, the second for the mail window. The
    // button is enabled again when the attempt to send has failed, so waiting for it means waiting
    // for the end of that attempt.
    answers.Press(QMessageBox::Yes).Use([&](QDialog& window) {
        window.findChild<QComboBox*>("ComboBox1")->setEditText("t@b.example");
        auto* send = window.findChild<QPushButton*>("Button1");
        send->click();
        EXPECT_TRUE(until([&] { return send->isEnabled(); })) << "nobody takes the mail";
        return int(QDialog::Rejected);
    });
    form->Commands()->Find("btnMail")->trigger();
    ASSERT_TRUE(until([&] { return answers.Asked().size() == 2; }));
    EXPECT_TRUE(answers.Asked()[1].startsWith("WARNING")) << "that it is not encrypted, and nothing else";
}

TEST_F(BrowserWithServer, WhatIsHereIsSentFromHere) {
    Find({"P1"});
    Open(0);
    const QString study = List().Studies().first().StudyInstanceUID;
    ASSERT_TRUE(until([&] { return Archive::Instance().NumberOfFiles(study) == 5; }));
    ASSERT_TRUE(until([] { return TDcmNetThreadHandler::Instance().Count() == 0; }));
    viewer->ClearViewer();
    ModificationOrder order;
    // The same UID on both sides means that the study is corrected in place. The archive now holds
    // the same UIDs with the old name.
    order.studyUid = order.newStudyUid = study;
    order.elements = {{{0x0010, 0x0010}, {}, "Anonymous"}};
    Correct(order);

    const FreePort port;
    const PeerProgram target("storescp", {"--fork", "PORT"}, installation.path("target"), port);
    AddNode("Colleague", port);
    List().TickAll(true);
    // The row came from the archive's list, so the test waits until it is known to be stored here.
    ASSERT_TRUE(until([&] { return List().TickedStudies().value(0).Local; }));
    auto* menu = form->findChild<TransferMenu*>("TransferPopup");
    menu->ShowTransferPopup(TransferKind::CheckedStudies, {});
    for (QAction* node : menu->actions())
        if (node->text() == "Colleague") node->trigger();
    menu->close();
    // Counts the files that the target has written, whose names begin with the modality.
    const auto received = [&] { return QDir(installation.path("target")).entryInfoList({"CT.*"}); };
    ASSERT_TRUE(until([&] { return received().size() == 5; }));
    ASSERT_TRUE(until([] { return TDcmNetThreadHandler::Instance().Count() == 0; }));
    for (const QFileInfo& file : received()) {
        // The name shows where a file came from: from here it is the corrected one, from the
        // archive it would be the old one. The file is removed afterwards, so the next transfer
        // starts from zero.
        EXPECT_EQ(TdcmHdrObj(file.filePath()).ReadTagValue(0x0010, 0x0010), "Anonymous");
        QFile::remove(file.filePath());
    }

    // After a correction or an import the rows come from the database, without ticks.
    TransferMenu::SendStudies({*Archive::Instance().Row(study)}, "Colleague", false);
    EXPECT_TRUE(until([&] { return received().size() == 5; }));
    ASSERT_TRUE(until([] { return TDcmNetThreadHandler::Instance().Count() == 0; }));
}

TEST_F(BrowserWithServer, AStudyThatWasRenumberedHereOpensAsWhatItIsNow) {
    Find({"P1"});
    Open(0);
    const QString study = List().Studies().first().StudyInstanceUID, now = study + ".7";
    ASSERT_TRUE(until([&] { return Archive::Instance().NumberOfFiles(study) == 5; }));
    ASSERT_TRUE(until([] { return TDcmNetThreadHandler::Instance().Count() == 0; }));
    viewer->ClearViewer();
    ModificationOrder order;
    order.studyUid = study;
    order.newStudyUid = now;
    order.elements = {{{0x0020, 0x000D}, {}, now}};
    Correct(order);
    // The archive's row still has the old UID, under which nothing is stored here any more. So the
    // row is no longer marked as local, though the images are here under the new UID.
    ASSERT_TRUE(until([&] { return !List().Studies().first().Local; }));
    // Opening this row must lead to the renumbered study. Fetching it under the old UID would
    // store the same images twice.
    Open(0);
    EXPECT_TRUE(until([&] { return viewer->ShowsStudy(now); }));
    EXPECT_EQ(Archive::Instance().NumberOfFiles(now), 5);
    EXPECT_FALSE(Archive::Instance().Row(study)) << "nothing was fetched once more";
}

TEST_F(BrowserWithServer, StudiesComeFromTheArchiveInEachWayThatCanBeChosen) {
    Find({"P1", "P2", "P3"});
    // A reference to the setting itself, so each assignment below applies to the next opening.
    TRetrievalOption& option = Info().GetLocalSettings()->RetrievalOption;
    option = roShowAfterRetrieval;
    Open(0);
    // With this choice the viewer appears once all images are here, so it has to be hidden right
    // after the command.
    EXPECT_FALSE(viewer->isVisible());
    ASSERT_TRUE(until([&] { return Opened() == QStringList("P1"); }));
    EXPECT_EQ(Archive::Instance().NumberOfFiles(List().Studies().first().StudyInstanceUID), 5);

    option = roShowWhileRetrieving;
    Open(1);
    EXPECT_TRUE(until([&] { return Opened() == QStringList("P2"); }));
    ASSERT_TRUE(until([&] { return List().Studies()[1].Local; }));

    option = roJustRetrieve;
    Open(2);
    // The tick goes when the retrieve has been accepted, not when it ends. A tick that the user
    // sets in between is a new one and must remain.
    EXPECT_TRUE(until([&] { return List().TickedCount() == 0; }));
    List().TickStudy(List().Studies()[0].StudyInstanceUID, true);  // the user ticks the next study meanwhile
    ASSERT_TRUE(until([&] { return List().Studies()[2].Local; }));
    ASSERT_TRUE(until([&] { return TDcmNetThreadHandler::Instance().Count() == 0; }));
    EXPECT_EQ(List().TickedCount(), 1);
    // Just fetching a study must not change what the viewer shows.
    EXPECT_EQ(Opened(), QStringList("P2"));
}

TEST_F(BrowserWithServer, ALateStudyNeverTakesThePlaceOfAnotherPatient) {
    Find({"P1", "P2"});
    TRetrievalOption& option = Info().GetLocalSettings()->RetrievalOption;
    option = roJustRetrieve;
    // The second study is fetched beforehand. It can later open at once, while the first one still
    // has to come from the archive.
    Open(1);
    ASSERT_TRUE(until([&] { return List().Studies()[1].Local; }));
    option = roShowAfterRetrieval;
    // The first study is on its way when the second one is opened. When it arrives, it may be
    // stored but must not be shown any more.
    Open(0);
    Open(1);  // the reader has changed his mind; this study is here already
    ASSERT_TRUE(until([&] { return Opened() == QStringList("P2"); }));
    ASSERT_TRUE(until([&] { return List().Studies()[0].Local; }));
    ASSERT_TRUE(until([&] { return TDcmNetThreadHandler::Instance().Count() == 0; }));
    // Leaves time for an opening that would follow the end of the retrieve.
    QTest::qWait(100);
    EXPECT_EQ(Opened(), QStringList("P2"));
}

TEST_F(Browser, PreviousStudiesThatCannotBeFetchedAreNamedTogether) {
    const FreePort nobody;
    for (const char* name : {"Holm^Ida", "Berg^Ole"}) {
        TStudyInfo row;
        // Makes two different UIDs from the length of the name and the code of its first letter: 8
        // + 72 gives 1.2.80 and 8 + 66 gives 1.2.74.
        row.StudyInstanceUID = QString("1.2.%1").arg(qstrlen(name) + name[0]);
        row.PatientName = name;
        const auto job = std::make_shared<TDCMNetThrdClass>();
        // The type marks a job that fetches earlier studies without being asked to by the user.
        // Failures of such jobs are collected instead of being reported one by one.
        job->ProcessType = TDCMNetThrdClass::Prior;
        job->StudyInstanceUID = row.StudyInstanceUID;
        job->SetStudyInfoArray({row});
        job->ServerAlias = "Night archive";
        job->IP = "127.0.0.1";
        job->Port = QString::number(int(nobody));
        TDcmNetThreadHandler::Instance().Add(job);
    }
    const auto messages = [] {
        QStringList texts;
        for (const QWidget* window : QApplication::topLevelWidgets()) {
            QString text;
            for (const QLabel* label : window->findChildren<QLabel*>()) text += label->text() + '\n';
            // Takes just message windows that are visible, and joins all labels of a window to one
            // text. So the number of entries is the number of messages on the screen.
            if (window->objectName() == "MessageDialog" && window->isVisible()) texts << text;
        }
        return texts;
    };
    ASSERT_TRUE(until([&] { return !messages().isEmpty(); }));
    // The message waits for the end of the last job. With one message for each job there would be
    // two here, and the first would appear while the other job still runs.
    EXPECT_EQ(TDcmNetThreadHandler::Instance().Count(), 0) << "when the last one has ended";
    ASSERT_EQ(messages().size(), 1);
    EXPECT_TRUE(messages().first().contains("Holm") && messages().first().contains("Berg"))
        << messages().first().toStdString();
}

TEST_F(Browser, ArchivesAreSearchedSideBySideAndFailingOnesNamed) {
    const FreePort target;
    const ArchiveProgram archive(installation.path("archive"), int(target));
    Send(Write("Smith^John", "1", "x") + Write("Smythe^Ann", "2", "y"), archive.port());
    AddNode("Main", archive.port());
    AddNode("Night", int(target));  // nobody answers there
    form->ActivateNetworkTab();
    {
        // No archive is ticked yet, so the search ends with a message instead of an empty list.
        const PreparedAnswers answers;
        Type("edPatientName", "Smith");
        EXPECT_EQ(answers.Asked(), QStringList("No Network archive is selected."));
    }
    auto* list = form->findChild<QListWidget*>("CheckListBox1");
    for (int row = 0; row < 2; ++row) list->item(row)->setCheckState(Qt::Checked);
    const PreparedAnswers answers;
    Type("edPatientID", "1");
    QStringList askedBefore;
    // The function is called when the search has its result. It copies the messages that were
    // shown by then, and "found" alone means that the list was filled before the message about the
    // failing archive came.
    form->PerformSearch(false, false, [&] { askedBefore = answers.Asked() + QStringList("found"); });
    ASSERT_TRUE(until([&] { return !answers.Asked().isEmpty(); }));
    EXPECT_EQ(askedBefore, QStringList("found"));
    EXPECT_EQ(Names(), QStringList("Smith, John"));
    EXPECT_EQ(answers.Asked(), QStringList("Not all archives could be searched."));
    EXPECT_EQ(form->findChild<QLabel*>("lblStatusEvent")->text(), "Not searched: Night");
    // Now just the archive that does not answer is ticked. The list stays empty and has to give
    // the reason in its own place.
    list->item(0)->setCheckState(Qt::Unchecked);
    form->PerformSearch(false);
    EXPECT_TRUE(until([&] {
        for (const QLabel* label : form->Parts().table->findChildren<QLabel*>())
            if (label->isVisible() && label->text().startsWith("Not searched: Night")) return true;
        return false;
    })) << "nobody takes it for an empty archive";
    list->item(0)->setCheckState(Qt::Checked);
    list->item(1)->setCheckState(Qt::Unchecked);
    form->PerformSearch(false);
    ASSERT_TRUE(until([&] { return List().Count() == 1; }));

    // Series and images are asked for when their row is opened.
    const QModelIndex study = List().index(0, 0);
    form->Parts().table->expand(study);
    // Two rows below the study: a heading and its one series. Below the series there will be
    // three: a heading and two images.
    ASSERT_TRUE(until([&] { return List().rowCount(study) == 2; }));
    const QModelIndex series = List().index(1, 0, study);
    form->Parts().table->expand(series);
    EXPECT_TRUE(until([&] { return List().rowCount(series) == 3; }));

    // ISO_IR 100 is the Latin alphabet No. 1 and has no Cyrillic letters. The name cannot be sent
    // with it, and the user has to learn of that as a possible reason.
    Info().GetDicomSettings()->DicomNodes.front()->CharacterSet = "ISO_IR 100";
    Type("edPatientName", "Сорокина");
    ASSERT_TRUE(until([&] { return answers.Asked().size() > 2; }));
    EXPECT_TRUE(answers.Details().last().contains("processed properly.\nPossible reason"))
        << answers.Details().last().toStdString();
}

TEST_F(Browser, MainWindowsFitANotebook) {
    const TImport2DcmForm import;
    const TPrintPreviewForm preview;
    for (const QWidget* window :
         std::initializer_list<const QWidget*>{form.get(), viewer.get(), &import, &preview}) {
        // A window cannot become smaller than its set minimum or than its layout allows, so the
        // larger of the two counts, for width and height separately.
        const QSize least = window->minimumSize().expandedTo(window->minimumSizeHint());
        EXPECT_LE(least.width(), 1280) << window->objectName().toStdString();
        EXPECT_LE(least.height(), 540) << window->objectName().toStdString();
    }
}

TEST_F(Browser, EveryCommandRuns) {
    Import("Holm^Ida", "1");
    ASSERT_TRUE(until([&] { return List().Count() == 1; }));
    QStringList ran;
    for (QAction* action : form->Commands()->All()) {
        const QString name = action->objectName();
        // One command ends the program, the other starts the desktop's file manager.
        if (name == "miExit" || name == "miBrowseToDirectory") continue;
        // Done again for each command, since the one before may have removed the ticks or changed
        // the list. Refreshing afterwards lets the commands see the new state.
        List().TickAll(true);
        form->Commands()->Refresh();
        if (!action->isEnabled() || !action->isVisible()) continue;
        // Lives for one command. Each dialog that the command opens gets its default answer, so
        // none waits for a user.
        const PreparedAnswers defaults;
        EXPECT_NO_THROW(action->trigger()) << name.toStdString();
        ran << name;
    }
    // A loop that skipped everything would pass without having run a single command. These five
    // have to be among those that ran.
    for (const char* name : {"BitBtn1", "miLock", "SetStatusRead1", "btnTransfer", "miDicomSettings"})
        EXPECT_TRUE(ran.contains(name)) << name;
}

TEST_F(Browser, StudiesAreListedWhileAnArchiveStillAnswers) {
    AnsweringPeer peer;
    QList<QStringList> answers;
    for (const char* uid : {"1.1", "1.2", "1.3", "1.4", "1.5", "1.6", "1.7", "1.8"})
        answers << QStringList{QString("StudyInstanceUID=") + uid, "PatientName=P"};
    // Eight answers with a pause before the next one, so the search takes long enough to be looked
    // at and stopped half way.
    peer.setAnswers(answers);
    peer.setPause(250);
    AddNode("Slow", peer.port());
    form->ActivateNetworkTab();
    form->findChild<QListWidget*>("CheckListBox1")->item(0)->setCheckState(Qt::Checked);
    Type("edPatientName", "P");
    QTest::qWait(20);
    // No answer has come yet, which is not the same as an empty result. The text must wait for the
    // end of the search.
    EXPECT_FALSE(ListSays("No studies found"));
    ASSERT_TRUE(until([&] { return List().Count() > 0 && form->Parts().progress->isVisible(); }));
    EXPECT_FALSE(form->Parts().progress->IsActive()) << "studies can be opened already";
    // Ends the search after some of the eight answers. What has been found stays in the list.
    form->findChild<QPushButton*>("btnCancelProcess")->click();
    const int found = List().Count();
    EXPECT_LT(found, 8);
    EXPECT_FALSE(form->Parts().progress->isVisible());
    // Longer than one pause of the peer, so a further answer would have arrived if the search
    // still ran.
    QTest::qWait(300);
    EXPECT_EQ(List().Count(), found);

    peer.setPause(0);
    // The peer now answers at once and finds nothing. This time the search has really ended, and
    // the list has to say so.
    peer.setAnswers({});
    Type("edPatientName", "P");
    ASSERT_TRUE(until([&] { return ListSays("No studies found"); }));
}
