// Reports as physicians write them. Each belongs to the right study, and none is lost.
#include <QCheckBox>
#include <QComboBox>
#include <QDir>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QSpinBox>
#include <QTest>
#include <QTextBrowser>
#include <QTimer>
#include <QToolButton>
#include <QTreeView>
#include <algorithm>

#include "ViewerInstallation.h"
#include "core/DicomSettings.h"
#include "database/Archive.h"
#include "database/DatabaseFile.h"
#include "database/ObjectRows.h"
#include "database/ReportedStudy.h"
#include "database/SQLiteConnection.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/Tags.h"
#include "imageview/DocumentPanel.h"
#include "network/DcmNetThreadHandler.h"
#include "platform/Folders.h"
#include "printing/report/MacroTree.h"
#include "printing/report/ReportDraft.h"
#include "printing/report/ReportFile.h"
#include "printing/report/ReportWriterForm.h"
#include "ui/CommandTable.h"
#include "ui/PreparedAnswers.h"
#include "ui/Shortcuts.h"
#include "ui/controls/FoldPanel.h"
#include "viewer/CreatedObjects.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/StudyDisplay.h"
#include "viewer/StudyModel.h"
#include "viewer/ViewPool.h"

namespace {

// Drives the report writer as a user would, through its buttons, keys and fields, and compares the
// result with what the archive then holds. A test usually imports studies, opens them, calls
// Begin, fills the form with Write and ends it with Save, after which Stored reads the texts back
// from the files. Writer, Text and Save work on the writer that belongs to the current form, so
// Begin has to come first. Questions to the user would block a test, so PreparedAnswers answers
// them and counts them. Storing and loading go on in the background, which is why waiting runs
// through Until.
class Reports : public ViewerInstallation {
protected:
    // Looks the writer up on each call instead of keeping a pointer, because MakeWindow gives a
    // test a new form in the middle. findChild returns null as long as there is no writer.
    TReportWriterForm* Writer() { return form->findChild<TReportWriterForm*>(); }
    QPlainTextEdit* Text() { return Writer()->findChild<QPlainTextEdit*>("memObservation"); }
    // The same command starts a new report, returns to an open one, resumes a draft or opens the
    // stored report in the framed view. Which of these happens depends on the state that the test
    // has set up before.
    void Begin() {
        form->Commands()->Refresh();
        form->Commands()->Find("Report1")->trigger();
    }
    // Replaces the whole text, and setPlainText also drops the undo steps and puts the cursor at
    // the start. Tests that go on typing therefore move the cursor to the end first. An empty
    // observer makes a report that cannot be saved.
    void Write(const QString& text, const QString& observer = "Dr. Ferrante, Lucia") {
        Text()->setPlainText(text);
        Writer()->findChild<QComboBox*>("cbObserver")->setEditText(observer);
    }
    // The click only starts the storing; the writer hides when it is done. The result is false if
    // the writer stays open, as it does when a name is missing, so this does not suit tests that
    // expect a refusal.
    bool Save(const char* button = "btnSaveClose") {
        Writer()->findChild<QPushButton*>(button)->click();
        return Until([&] { return !Writer()->isVisible(); });
    }
    // Waits for the study's own image, since the view may still hold one of the study shown
    // before. The assertion ends only this helper, not the test that calls it.
    void ShowStudy(const TStudyInfo& study) {
        Parts().display.ShowStudy(Parts().studies.IndexOf(study.StudyInstanceUID));
        ASSERT_TRUE(Until([&] {
            return form->GetActViewer()->HasImage() &&
                   form->GetActViewer()->DicomData().SUID == study.StudyInstanceUID;
        }));
    }
    // The texts of the study's reports, in the order of their series.
    QStringList Stored(const TStudyInfo& study) {
        // Reads the files that the archive lists, not the window, so a text counts only once it is
        // really stored. The pictures of the study are passed over.
        QStringList texts;
        for (const TSeriesInfo& series : Archive::Instance().SeriesOf(study.StudyInstanceUID))
            for (const TImageInfo& image :
                 Archive::Instance().ImagesOf(study.StudyInstanceUID, series.SerInstUID))
                if (ReportFile::IsReport(image.ImgFilename))
                    texts << ReportFile::Read(image.ImgFilename).observation;
        return texts;
    }
};

}  // namespace

TEST_F(Reports, OneOfAnotherStudyIsSavedFirstOrFinished) {
    // Ida's report is left unsaved and without an observer while the view moves on to Ole.
    // Beginning again must then deal with hers before his can start.
    const TStudyInfo ida = Study("Holm^Ida", {"A"}), ole = Study("Berg^Ole", {"B"});
    Open({ida, ole});
    Begin();
    Write("Ida's lung", "");
    ShowStudy(ole);
    {
        // No answer is prepared for the first question, and the writer stays with Ida's text. The
        // question has to name both patients, so that the user knows whose report is open and
        // whose is shown.
        PreparedAnswers answers;
        Begin();  // returns to Ida's report
        ASSERT_EQ(answers.Asked().size(), 1);
        EXPECT_TRUE(answers.Details().first().contains("Holm")) << answers.Details().first().toStdString();
        EXPECT_TRUE(answers.Details().first().contains("Berg"));
        EXPECT_EQ(Text()->toPlainText(), "Ida's lung");
        // Yes means to save, but saving fails without an observer. Ida's text must stay in the
        // writer then, instead of giving way to an empty report for Ole.
        answers.Press(QMessageBox::Yes);
        Begin();  // a report without an observer cannot be saved
        EXPECT_EQ(Text()->toPlainText(), "Ida's lung");
        Write("Ida's lung");
        answers.Press(QMessageBox::Yes);
        Begin();
        // The empty text is the new report for Ole, which shows that Ida's was stored and the
        // writer has moved on.
        EXPECT_EQ(Text()->toPlainText(), "");
    }
    EXPECT_EQ(Stored(ida), QStringList("Ida's lung"));
    Write("Ole's knee");
    ASSERT_TRUE(Save());
    // Checked again after Ole's report is stored, so that a text that ended up in the wrong study
    // would show.
    EXPECT_EQ(Stored(ida), QStringList("Ida's lung"));
    EXPECT_EQ(Stored(ole), QStringList("Ole's knee"));
}

TEST_F(Reports, AreWrittenOnOnlyInTheFramedView) {
    const TStudyInfo study = Study("Holm^Ida", {"A", "B"});
    Open({study});
    Begin();
    Write("first");
    ASSERT_TRUE(Save());
    Begin();  // the selected view shows an image
    EXPECT_EQ(Text()->toPlainText(), "");
    Write("second");
    ASSERT_TRUE(Save());
    EXPECT_EQ(Stored(study), QStringList({"first", "second"}));

    // An empty view holds no report to continue, so this too begins a new one. Only a report in
    // the framed view is written on, as the next part shows.
    Parts().placement.ClearView(form->GetActViewer());
    Begin();
    Write("third");
    ASSERT_TRUE(Save());
    EXPECT_EQ(Stored(study), QStringList({"first", "second", "third"}));

    const int index = Parts().studies.IndexOf(study.StudyInstanceUID);
    // Stops at the first report among the places, which has to be the text "first" for the
    // comparison below.
    for (const SeriesPlace& place : Parts().studies.Places(index))
        if (Parts().studies.Description(place).report) {
            Parts().placement.LoadSeriesIntoView(form->GetActViewer(), place);
            break;
        }
    ASSERT_TRUE(Until([&] { return form->GetActViewer()->IsReportActive(); }));
    Begin();
    EXPECT_EQ(Text()->toPlainText(), "first");
    Write("first, corrected");
    ASSERT_TRUE(Save());
    // The correction takes the place of the old text: there are still three reports, and their
    // order is the same.
    EXPECT_EQ(Stored(study), QStringList({"first, corrected", "second", "third"}));
    const auto shows = [&](const QString& text) {
        return Until([&] {
            const TdView* view = form->GetActViewer();
            return view->IsReportActive() && view->Document()->HTMLview()->toPlainText().contains(text);
        });
    };
    // The view has to show the corrected text by itself, without the test loading the series
    // again.
    EXPECT_TRUE(shows("first, corrected"));

    // A colleague's program, which has a connection of its own, corrects it once more.
    const QString shown = form->GetActViewer()->Filename(), file = installation.path("colleague.dcm");
    // The text is read before it is changed, because the writing below takes both: the new words
    // and the state that the correction started from.
    const ReportText began = ReportFile::Read(shown);
    ReportText text = began;
    text.observation = "a colleague's";
    const QString image = database->GetFirstFilenameInStudy(study.StudyInstanceUID);
    ReportFile::Write({text, image, 1, "ISO_IR 192", {}, shown, {}, began}, file);
    // The file is put into the image folder before its rows are entered, since the rows are made
    // from the place that it was given.
    const auto placed = PlaceFile(file, {.imageBoxDir = Archive::Instance().Box().folder()});
    ASSERT_TRUE(placed);
    // A second connection to the same database folder. The window's own connection takes no part
    // in this change, so the study is refreshed explicitly before the view can show it.
    DatabaseFile others(database->Connection().DatabaseDir());
    ASSERT_TRUE(ObjectRows::enter(others, {*placed}).first().stored);
    Parts().studies.Refresh(index);
    EXPECT_TRUE(shows("a colleague's"));
}

TEST_F(Reports, AskForTheStudyWhenANewerOneIsOpen) {
    // Name and ID of the patient are the same string, so studies with the default patient belong
    // to one person, and "Berg^Ole" is somebody else.
    const auto study = [this](const char* date, const char* time, const char* region = "Chest",
                              const char* patient = "Holm^Ida") {
        Phantom series(Phantom::Radiograph);
        series.patientName = series.patientId = patient;
        series.studyDate = date;
        series.studyTime = time;
        series.studyDescription = region;
        Import(series);
        return Row(series.studyUid);
    };
    const TStudyInfo night = study("20260103", "004500");
    // The study of the night is from 00:45. The same region 4 h 45 min later raises the question,
    // and so does a knee at 00:05 on the next day. No question comes for a chest 45 minutes later,
    // a knee on the same day, an older study or another patient.
    const struct {
        TStudyInfo other;
        bool asks;
    } cases[] = {
        {study("20260103", "053000"), true},  {study("20260104", "000500", "Knee"), true},
        {study("20260103", "013000"), false}, {study("20260103", "053000", "Knee"), false},
        {study("20260102", "053000"), false}, {study("20260104", "053000", "Chest", "Berg^Ole"), false}};
    // Each pair runs twice, once per answer. Where no question is due, none is prepared and both
    // runs must end at the study of the night.
    for (const auto& [other, asks] : cases)
        for (const bool meansOther : {false, true}) {
            const std::string name = (other.PatientName + other.StudyDate + other.StudyTime).toStdString();
            Open({night, other});
            PreparedAnswers answers;
            if (asks) answers.Press(meansOther ? QMessageBox::Yes : QMessageBox::No);
            Begin();
            // The flag is compared with the count, so true stands for exactly one question and
            // false for none.
            EXPECT_EQ(answers.Asked().size(), asks) << name;
            EXPECT_EQ(Writer()->StudyUid(), (asks && meansOther ? other : night).StudyInstanceUID) << name;
            // The writer is open from here on, first empty and then with text. Beginning again
            // must only return to it, so the count of questions stays as it was.
            Begin();
            Write("no infiltrate");
            Begin();
            EXPECT_EQ(answers.Asked().size(), asks) << "back to the open report of " << name;
            answers.Press(QMessageBox::Yes);  // discards it
            ASSERT_TRUE(Writer()->close());
        }

    Open({night, cases[0].other});
    PreparedAnswers answers;
    // The answers are used in the order in which they were pressed: Cancel for the first question,
    // Yes for the second.
    answers.Press(QMessageBox::Cancel).Press(QMessageBox::Yes);
    Begin();
    // Cancel begins no report for either study.
    EXPECT_FALSE(Writer()->isVisible());
    Begin();
    Write("new pneumothorax");
    ASSERT_TRUE(Save());
    EXPECT_EQ(Stored(night), QStringList());
    EXPECT_EQ(Stored(cases[0].other), QStringList("new pneumothorax"));
    answers.Press(QMessageBox::Yes);
    Begin();
    // The cancelled question, the one answered with Yes and this last one make three. The report
    // that the newer study already has does not suppress the question.
    EXPECT_EQ(answers.Asked().size(), 3) << "also when one of both has a report";
}

TEST_F(Reports, GoOnInTheTextThatWasBegunLast) {
    Open({Study("Holm^Ida", {"A"})});
    Begin();
    // The technique is filled in before the observation, so the observation is the text begun
    // last, and the cursor has to return there.
    Writer()->findChild<QPlainTextEdit*>("memTec")->setPlainText("Plain.");
    Write("No frac");
    PreparedAnswers answers;
    // Ignore closes the writer but keeps the text as a draft, which the next Begin brings back.
    answers.Press(QMessageBox::Ignore);
    ASSERT_TRUE(Writer()->close());
    Begin();
    // The keys go to whatever has the focus, and no cursor is moved. "ture." completes "No frac"
    // only if the observation has the focus with its cursor at the end.
    QTest::keyClicks(Writer()->focusWidget(), "ture.");
    EXPECT_EQ(Text()->toPlainText(), "No fracture.");
}

TEST_F(Reports, WhatIsTypedWhileOneIsStoredIsAskedAbout) {
    const TStudyInfo study = Study("Holm^Ida", {"A"});
    Open({study});
    Begin();
    Write("No fracture.");
    PreparedAnswers answers;
    answers.Press(QMessageBox::No);  // returns to the report
    // Clicks directly instead of calling Save, which would wait for the writer to close. Here the
    // text must change while the first version is still being stored.
    Writer()->findChild<QPushButton*>("btnSaveClose")->click();
    Text()->setPlainText("No fracture. Old scar.");
    ASSERT_TRUE(Until([&] { return answers.Asked().size() == 1; }));
    EXPECT_TRUE(Writer()->isVisible());
    // The archive already has the text as it was at the click; the later words exist only in the
    // writer.
    EXPECT_EQ(Stored(study), QStringList("No fracture."));
    ASSERT_TRUE(Save());
    // Saving again replaces the report of the first click. A second entry in the list would mean
    // that the study had got two reports.
    EXPECT_EQ(Stored(study), QStringList("No fracture. Old scar."));
}

TEST_F(Reports, AnApprovedOneGoesToTheArchiveThatTheStudyWasFetchedFrom) {
    const TStudyInfo ida = Study("Holm^Ida", {"A"}), ole = Study("Berg^Ole", {"B"});
    // The archive is known by its name: SetArchive below refers to the node as "PACS". Only Ida's
    // study gets such an entry, so Ole's has no destination.
    auto node = std::make_unique<TDNode>();
    node->Name = "PACS";
    node->AETitle = "PACS";
    node->IP = "127.0.0.1";
    node->Port = "1";
    node->SetNodeType("Server");
    TConfig::GetInstance()->GetInfo()->GetDicomSettings()->DicomNodes.push_back(std::move(node));
    ReportedStudy::SetArchive(ida.StudyInstanceUID, "PACS");
    EXPECT_EQ(ReportedStudy::Archive(ole.StudyInstanceUID), "");
    for (const TStudyInfo& study : {ida, ole}) {
        Open({study});
        Begin();
        Write("done");
        Writer()->findChild<QComboBox*>("cbVerPhysician")->setEditText("Berg, Thomas");
        Writer()->findChild<QComboBox*>("cbInstitution")->setEditText("Northgate");
        ASSERT_TRUE(Save("btnApprove"));
        // Created files wait in this list until they are sent. An empty list after the approval
        // therefore means that the report has gone on its way.
        const bool isSent = Parts().created.Files().isEmpty();
        EXPECT_EQ(isSent, study.StudyInstanceUID == ida.StudyInstanceUID);
        // Ole's report stays in the list, so it is taken out to leave nothing behind.
        Parts().created.Remove(Parts().created.Files());
    }
    // The report that could not be sent is not passed over silently: a notice names its patient.
    const auto* notice = Parts().views.findChild<QLabel*>("QuietNotice");
    ASSERT_TRUE(notice) << "the other report was not sent";
    EXPECT_TRUE(notice->text().startsWith("Berg, Ole")) << notice->text().toStdString();
    // The transfer that was started for Ida's report is ended here, so that it does not run on
    // past this test.
    TDcmNetThreadHandler::Instance().KillAllDCMNetThreadsInPipe();
}

// Many archives keep the first form of an object.
TEST_F(Reports, OnlyFinishedOnesAreOfferedToTheArchive) {
    Open({Study("Holm^Ida", {"A"})});
    // The first round stores a report that is complete but not verified, and nothing is offered.
    // The second adds the verification, and the one file is that report alone.
    for (const bool isVerified : {false, true}) {
        Begin();
        Write("done");
        Writer()->findChild<QComboBox*>("cbVerPhysician")->setEditText("Berg, Thomas");
        Writer()->findChild<QComboBox*>("cbInstitution")->setEditText("Northgate");
        Writer()->findChild<QCheckBox*>("chkComplete")->setChecked(true);
        Writer()->findChild<QCheckBox*>("chkVerified")->setChecked(isVerified);
        ASSERT_TRUE(Save());
        EXPECT_EQ(Parts().created.Files().size(), isVerified ? 1 : 0);
    }
}

TEST_F(Reports, AnApprovedOneIsReadAndPrintedWithTheTimeOfItsApproval) {
    const TStudyInfo study = Study("Holm^Ida", {"A"});
    Open({study});
    Begin();
    Write("done");
    Writer()->findChild<QSpinBox*>("seFontSize")->setValue(24);
    // One pixel from the middle of the editable field is kept as the background colour. The
    // read-only field must look different later, so that the user sees that it cannot be changed.
    const QColor toWriteOn = Text()->grab().toImage().pixelColor(Text()->rect().center());
    Writer()->findChild<QComboBox*>("cbVerPhysician")->setEditText("Berg, Thomas");
    Writer()->findChild<QComboBox*>("cbInstitution")->setEditText("Northgate");
    ASSERT_TRUE(Save("btnApprove"));

    // Only one study is open, so its index is 0.
    const auto places = Parts().studies.Places(0);
    const auto report = std::find_if(places.begin(), places.end(), [this](const SeriesPlace& place) {
        return Parts().studies.Description(place).report;
    });
    ASSERT_NE(report, places.end());
    Parts().placement.LoadSeriesIntoView(form->GetActViewer(), *report);
    ASSERT_TRUE(Until([&] { return form->GetActViewer()->IsReportActive(); }));
    // The last four characters of the shown file's name are replaced by ".dcm" to reach the object
    // itself.
    TdcmHdrObj object(form->GetActViewer()->Filename().chopped(4) + ".dcm");
    // In DICOM these are the Verifying Observer Sequence and the Verification DateTime inside its
    // item.
    constexpr TTagArray observers{0x0040, 0xA073}, time{0x0040, 0xA030};
    // A fixed time replaces the one of the test run, so the page can be compared exactly. It also
    // shows that the time comes from the stored object and not from the clock.
    object.GetSubSequenceItem(observers, 1)->AddTag(time, "20250304101112");
    ASSERT_TRUE(object.SaveAsDicom(object.FileName()));
    Begin();
    EXPECT_TRUE(Text()->isReadOnly());
    EXPECT_EQ(Text()->font().pointSize(), 24);
    EXPECT_NE(Text()->grab().toImage().pixelColor(Text()->rect().center()), toWriteOn);
    EXPECT_TRUE(Writer()->Page().contains("4 Mar 2025 10:11:12")) << Writer()->Page().toStdString();
}

TEST_F(Reports, NameTheirPatientInFull) {
    Open({Study("Ferrante de la Vega^Maria Lucia", {"A"})});
    Begin();
    const QList<QLabel*> labels = Writer()->findChildren<QLabel*>();
    const auto name = std::find_if(labels.begin(), labels.end(),
                                   [](const QLabel* label) { return label->text().contains("Maria"); });
    ASSERT_NE(name, labels.end());
    // The layout may settle only after the writer has opened, hence the wait. A label narrower
    // than its size hint would cut the name off.
    EXPECT_TRUE(Until([&] { return (*name)->width() >= (*name)->sizeHint().width(); }))
        << (*name)->width() << " of " << (*name)->sizeHint().width();
}

TEST_F(Reports, FollowACorrectedName) {
    const TStudyInfo study = Study("Holm^Ida", {"A"});
    Open({study});
    Begin();
    Write("lung");
    // The name changes in the database through a separate connection, while the report is open.
    // The archive is refreshed first and the form told afterwards, so that it finds the new name.
    DatabaseFile(database->Connection().DatabaseDir())
        .execute("UPDATE patient SET patient_name = 'Holmberg^Ida'");
    Archive::Instance().Refresh({study.StudyInstanceUID});
    form->MarkStudyLocal(study.StudyInstanceUID);
    const QList<QLabel*> labels = Writer()->findChildren<QLabel*>();
    EXPECT_TRUE(std::any_of(labels.begin(), labels.end(),
                            [](const QLabel* label) { return label->text().contains("Holmberg"); }));
    // Taking over the new name must not reset what has been typed.
    EXPECT_EQ(Text()->toPlainText(), "lung");
}

TEST_F(Reports, AreAskedAboutBeforeTheStudiesGo) {
    Open({Study("Holm^Ida", {"A"})});
    Begin();
    EXPECT_TRUE(form->MayLeaveStudies()) << "an empty one is no loss";
    EXPECT_FALSE(Writer()->isVisible());
    Begin();
    Write("half");
    PreparedAnswers answers;
    // No answer is prepared, and the window, the writer and the studies all have to stay.
    EXPECT_FALSE(form->close());
    EXPECT_TRUE(form->isVisible() && Writer()->isVisible() && form->HoldsStudies());
    EXPECT_FALSE(form->MayEndProgram());
    answers.Press(QMessageBox::Yes);
    EXPECT_TRUE(form->close());
    // The refused close, the refused end of the program and the close answered with Yes. The empty
    // report at the start asked nothing, so it does not count.
    EXPECT_EQ(answers.Asked().size(), 3);
    EXPECT_FALSE(Writer()->isVisible());

    // The physician interrupts the report for another patient, and continues it later.
    const TStudyInfo ole = Study("Berg^Ole", {"B"});
    Open({ole});
    Begin();
    Write("half");
    // Ignore lets the studies go but keeps the draft. It belongs to Ole's study, so Eva's report
    // begins empty and his text returns only with his study.
    answers.Press(QMessageBox::Ignore);
    EXPECT_TRUE(form->MayLeaveStudies());
    Open({Study("Lund^Eva", {"C"})});
    Begin();
    EXPECT_EQ(Text()->toPlainText(), "");
    Open({ole});
    Begin();
    EXPECT_EQ(Text()->toPlainText(), "half");
}

TEST_F(Reports, OutliveAProgramThatEndsWithoutAQuestion) {
    const TStudyInfo study = Study("Holm^Ida", {"A"});
    // Looks for the draft on disk, not in the writer. The text is compared too, because an older
    // state of the draft may still be there.
    const auto isKept = [&](const QString& text) {
        const std::optional<ReportDraft> draft = ReportDraft::Of(study.StudyInstanceUID);
        return draft && draft->text.observation == text;
    };
    Open({study});
    Begin();
    Write("half");
    ASSERT_TRUE(Until([&] { return isKept("half"); }));
    const QDir drafts(Folders::personal() + "Drafts");
    ASSERT_EQ(drafts.entryInfoList(QDir::Files).size(), 1);
    // The draft holds a patient's findings, so neither the group nor other users may read or write
    // it.
    const auto others = QFile::ReadGroup | QFile::WriteGroup | QFile::ReadOther | QFile::WriteOther;
    EXPECT_FALSE(drafts.entryInfoList(QDir::Files).first().permissions() & others);

    Write("half done");
    // There is no wait for the draft after the last words. They survive only if they are also
    // written when the old window goes.
    MakeWindow();  // as after a new start of the program
    Open({study});
    Begin();
    EXPECT_EQ(Text()->toPlainText(), "half done") << "also what was typed last";
    EXPECT_TRUE(form->HoldsStudies()) << "it is still not stored";
    Write("whole");
    ASSERT_TRUE(Save());
    // Once the report is stored, its draft has to go, or it would come back at the next Begin.
    EXPECT_TRUE(ReportDraft::All().isEmpty());
    EXPECT_EQ(Stored(study), QStringList("whole"));

    // A draft that changes a stored report survives, too. A discarded draft does not come back.
    const int index = Parts().studies.IndexOf(study.StudyInstanceUID);
    for (const SeriesPlace& place : Parts().studies.Places(index))
        if (Parts().studies.Description(place).report)
            Parts().placement.LoadSeriesIntoView(form->GetActViewer(), place);
    ASSERT_TRUE(Until([&] { return form->GetActViewer()->IsReportActive(); }));
    Begin();
    Write("whole, corrected");
    ASSERT_TRUE(Until([&] { return isKept("whole, corrected"); }));
    MakeWindow();
    form->ShowStudies({study}, false);
    ASSERT_TRUE(Until([&] { return form->GetActViewer()->HasImage(); }));
    // The view shows an image, which would normally mean a new report. The draft goes first, and
    // it still knows which stored report it changes: saving leaves one text, not two.
    Begin();  // the selected view shows an image
    ASSERT_TRUE(Save());
    EXPECT_EQ(Stored(study), QStringList("whole, corrected"));
    Begin();
    Write("wrong");
    ASSERT_TRUE(Until([&] { return isKept("wrong"); }));
    PreparedAnswers answers;
    // Yes discards the text, and the draft on disk must go with it.
    answers.Press(QMessageBox::Yes);
    EXPECT_TRUE(form->MayLeaveStudies());
    EXPECT_TRUE(ReportDraft::All().isEmpty());
}

TEST_F(Reports, TakeWhatIsTypedWhileThePicturesHaveTheKeys) {
    Open({Study("Holm^Ida", {"A"})});
    Begin();
    Write("no ");
    Text()->moveCursor(QTextCursor::End);
    Text()->setFocus();
    ASSERT_TRUE(Until([&] { return Text()->hasFocus(); }));
    // The key O is given to the command CloseBtn. The "o" in "bone" and "lesion" would trigger it
    // if shortcuts came before the open report.
    ShortCuts = std::make_unique<TShortCuts>(installation.path("ShortCuts.ini"));
    ShortCuts->AddShortCut(TShortCuts::GetKeyValue("O"), 0, form->Commands()->Find("CloseBtn"));
    const auto goToThePictures = [&] {
        form->activateWindow();
        ASSERT_TRUE(Until([&] { return QApplication::activeWindow() == form.get(); }));
        Parts().views.setFocus();
    };
    const auto width = [&] { return form->GetActViewer()->Display().WindowWidth(); };
    const double before = width();
    // The 3 in this text is also a key that changes the window width, as the end of this test
    // shows. The unchanged width proves that it went into the report only.
    for (const char letter : QByteArray("bone lesion, 3 mm (S)")) {
        // A typed letter moves the focus into the text, so each one needs the way back to the
        // pictures first. Otherwise only the first letter would test anything.
        goToThePictures();
        QTest::keyClick(&Parts().views, letter);
        EXPECT_TRUE(Until([&] { return Text()->hasFocus(); })) << letter;
    }
    EXPECT_EQ(Text()->toPlainText(), "no bone lesion, 3 mm (S)");
    EXPECT_EQ(width(), before);
    EXPECT_TRUE(form->isVisible());

    // An accent may be typed while the pictures have the focus. The platform joins it with its letter only
    // where text is taken.
    goToThePictures();
    QInputMethodQueryEvent asks(Qt::ImEnabled);
    QApplication::sendEvent(&Parts().views, &asks);
    EXPECT_TRUE(asks.value(Qt::ImEnabled).toBool());
    QInputMethodEvent joined;
    joined.setCommitString("\u00ea");
    QApplication::sendEvent(&Parts().views, &joined);
    EXPECT_TRUE(Text()->toPlainText().endsWith("(S)\u00ea"));
    EXPECT_TRUE(Until([&] { return Text()->hasFocus(); }));

    auto* panel = Writer()->findChild<TFoldPanel*>("pnObservation");
    goToThePictures();
    // Folded only after the focus is with the pictures, so the key itself has to unfold the panel
    // and still arrive in the text.
    panel->Collaps();
    QTest::keyClick(&Parts().views, 'b');
    EXPECT_TRUE(Text()->toPlainText().endsWith("b") && form->isVisible()) << "a folded text is one, too";
    EXPECT_TRUE(panel->isExpanded());
    EXPECT_TRUE(Until([&] { return Text()->hasFocus(); }));

    goToThePictures();
    QTest::keyClick(&Parts().views, Qt::Key_M, Qt::ControlModifier);
    EXPECT_TRUE(Until([&] { return Writer()->findChild<QTreeView*>("MacroTree")->hasFocus(); }));

    // Ctrl with either Enter key approves the report. The verifier is empty, so the approval stops
    // and leads to that field.
    for (const Qt::Key enter : {Qt::Key_Return, Qt::Key_Enter}) {
        goToThePictures();
        QTest::keyClick(&Parts().views, enter, Qt::ControlModifier);
        EXPECT_TRUE(Until([&] { return Writer()->findChild<QWidget*>("cbVerPhysician")->hasFocus(); }))
            << "an approved report needs a verifier";
    }

    goToThePictures();
    // Keys that write nothing remain commands for the pictures while a report is open, and they
    // leave the focus where it is.
    QTest::keyClick(&Parts().views, Qt::Key_End);
    EXPECT_TRUE(Until([&] { return form->GetActViewer()->LoadedImageNumber() == 4; }));
    QTest::keyClick(&Parts().views, Qt::Key_1, Qt::ControlModifier);
    EXPECT_EQ(width(), 80) << "Brain";
    EXPECT_FALSE(Text()->hasFocus());

    ASSERT_TRUE(Save());
    QTest::keyClick(&Parts().views, Qt::Key_3);
    EXPECT_EQ(width(), 1400) << "without a report they are commands again";
    // The shortcuts are global and refer to a command of this form, so they must not outlast the
    // test.
    ShortCuts.reset();
}

TEST_F(Reports, TakeNothingThatIsTypedBesideAnotherPatient) {
    const TStudyInfo now = Study("Holm^Ida", {"A"}), other = Study("Berg^Ole", {"B"});
    Open({now, other});
    Begin();
    Write("no lesion");
    // The report belongs to Holm while the view shows Berg. A key typed here must not reach the
    // report, so the 3 sets the window width instead.
    ShowStudy(other);
    form->activateWindow();
    ASSERT_TRUE(Until([&] { return QApplication::activeWindow() == form.get(); }));
    QTest::keyClick(&Parts().views, Qt::Key_3);
    EXPECT_EQ(Text()->toPlainText(), "no lesion");
    EXPECT_EQ(form->GetActViewer()->Display().WindowWidth(), 1400);
    ASSERT_TRUE(Save());
    EXPECT_EQ(Stored(now), QStringList("no lesion"));
}

TEST_F(Reports, BeginWithTheNamesThatTheUserHasLeft) {
    const TStudyInfo study = Study("Holm^Ida", {"A"});
    const auto name = [&](const char* box) { return Writer()->findChild<QComboBox*>(box)->currentText(); };
    Open({study});
    Begin();
    Write("lung");
    Writer()->findChild<QComboBox*>("cbVerPhysician")->setEditText("Berg, Thomas");
    Writer()->findChild<QComboBox*>("cbInstitution")->setEditText("Northgate");
    ASSERT_TRUE(Save());
    // A new window shows that the names are kept beyond the writer in which they were typed.
    MakeWindow();
    Open({Study("Berg^Ole", {"B"})});
    Begin();
    EXPECT_EQ(name("cbObserver"), "Dr. Ferrante, Lucia");
    EXPECT_EQ(name("cbInstitution"), "Northgate");
    EXPECT_EQ(name("cbVerPhysician"), "") << "that name signs";
    // The filled-in observer and institution must not count as unsaved work, or every untouched
    // report would lead to a question.
    EXPECT_FALSE(form->HoldsStudies()) << "names alone are no text";
}

TEST_F(Reports, ANameTypedAfterAClickReplacesTheOneThatWasThere) {
    Open({Study("Holm^Ida", {"A"})});
    Begin();
    Write("lung", "Dr. A");
    auto* observer = Writer()->findChild<QComboBox*>("cbObserver");
    QLineEdit* field = observer->lineEdit();
    // The focus has to be elsewhere before the first click, because only the click that brings it
    // into the field selects the whole name.
    Text()->setFocus();
    ASSERT_TRUE(Until([&] { return Text()->hasFocus(); }));
    const auto clickAndType = [&](const QString& text) {
        // Clicks at the left edge, before the first letter. With the name selected, typing
        // replaces it; on a second click the cursor stands in front, so "Dr. " and "Berg" join to
        // "Dr. Berg".
        QTest::mouseClick(field, Qt::LeftButton, {}, QPoint(1, field->height() / 2));
        QTest::keyClicks(observer, text);
    };
    clickAndType("Berg");
    EXPECT_EQ(observer->currentText(), "Berg");
    clickAndType("Dr. ");
    EXPECT_EQ(observer->currentText(), "Dr. Berg") << "the next click leads to a letter";
    // Leaving for the pictures and coming back makes the next click a first one again, although
    // the field has kept the focus within its window.
    form->activateWindow();
    ASSERT_TRUE(Until([&] { return QApplication::activeWindow() == form.get(); }));
    Writer()->activateWindow();
    ASSERT_TRUE(Until([&] { return observer->hasFocus(); }));
    clickAndType("Holm");
    EXPECT_EQ(observer->currentText(), "Holm") << "the cursor comes back from the pictures";
}

TEST_F(Reports, LeaveThePicturesFreeWhenTheirMonitorHasGone) {
    TFormSizePos& place = TConfig::GetInstance()->GetInfo()->GetApplicationsForms()->ReportWriterForm;
    // The remembered place begins 5000 pixels to the right, where a monitor used to be.
    place = {5000, 100, 750, 600, 2};
    Open({Study("Holm^Ida", {"A"})});
    Begin();
    EXPECT_FALSE(Writer()->isMaximized());
    // The writer moves to the right edge of a screen that exists, which leaves the left side to
    // the pictures.
    EXPECT_GE(Writer()->geometry().right(), Writer()->screen()->availableGeometry().right());
}

TEST_F(Reports, TheFieldsStayWhereTheyAreWhenANameIsMissing) {
    Open({Study("Holm^Ida", {"A"})});
    Begin();
    Write("lung", {});
    const auto* field = Writer()->findChild<QComboBox*>("cbObserver");
    // Measured relative to the writer, so only a shift within the form counts and not a move of
    // the window.
    const QPoint place = field->mapTo(Writer(), QPoint());
    Writer()->findChild<QPushButton*>("btnSaveClose")->click();
    // Lets a hint about the missing name appear and the layout follow before the place is
    // compared.
    QApplication::processEvents();
    ASSERT_TRUE(Writer()->isVisible());
    EXPECT_EQ(field->mapTo(Writer(), QPoint()), place);
}

TEST_F(Reports, TabGoesFromTextToText) {
    Open({Study("Holm^Ida", {"A"})});
    Begin();
    QStringList order;
    QWidget* part = Writer()->findChild<QWidget*>("memTec");
    for (int i = 0; i < 4; ++i) {
        order << part->objectName();
        // Follows the focus chain as Tab would and skips parts that Tab does not reach, that are
        // hidden or that pass the focus on. The line edit inside an editable combo box is one of
        // the last kind.
        do part = part->nextInFocusChain();
        while (!(part->focusPolicy() & Qt::TabFocus) || !part->isVisibleTo(Writer()) || part->focusProxy());
    }
    EXPECT_EQ(order, QStringList({"memTec", "memObservation", "memConclusion", "cbObserver"}));
}

// "Approve" asks for the verifier. Whoever ends the name with Enter has approved nothing yet.
TEST_F(Reports, EnterInAFieldStoresNoDraft) {
    Open({Study("Holm^Ida", {"A"})});
    Begin();
    Write("lung");
    Writer()->findChild<QComboBox*>("cbInstitution")->setEditText("Northgate");
    // Without a verifier this approves nothing and moves the focus to the missing name.
    Writer()->findChild<QPushButton*>("btnApprove")->click();
    auto* verifier = Writer()->findChild<QWidget*>("cbVerPhysician");
    ASSERT_TRUE(Until([&] { return verifier->hasFocus(); }));
    QTest::keyClicks(verifier, "Berg, Thomas");
    // The button is disabled while a report is being stored, so it shows at once whether Enter has
    // started that.
    const auto* save = Writer()->findChild<QPushButton*>("btnSaveClose");
    for (const char* name :
         {"cbVerPhysician", "cbObserver", "cbInstitution", "seFontSize", "chkComplete", "MacroTree"})
        for (const Qt::Key enter : {Qt::Key_Return, Qt::Key_Enter}) {
            auto* field = Writer()->findChild<QWidget*>(name);
            field->setFocus();
            QTest::keyClick(field, enter);
            ASSERT_TRUE(save->isEnabled()) << name << ": the report is being stored";
        }
    ASSERT_TRUE(Save("btnApprove"));
    // A single file, from the approval itself. An Enter that stored the report earlier would have
    // left its trace here or above.
    EXPECT_EQ(Parts().created.Files().size(), 1) << "no draft is offered to the archive";
}

TEST_F(Reports, EnterInsertsATextModuleAndSavesNothing) {
    Open({Study("Holm^Ida", {"A"})});
    Begin();
    // The observer is left empty on purpose: if Enter saved the report, the missing name would
    // draw the focus away from the text.
    Write("Lungs: ", "");
    Text()->setFocus();
    auto* modules = Writer()->findChild<QTreeView*>("MacroTree");
    auto* model = qobject_cast<MacroTree*>(modules->model());
    model->appendRow(MacroTree::MakeNode("clear", "clear."));
    modules->setFocus();
    modules->setCurrentIndex(model->index(0, 0));
    ASSERT_TRUE(Until([&] { return modules->hasFocus(); }));
    Text()->moveCursor(QTextCursor::End);
    QTest::keyClick(modules, Qt::Key_Return);
    // The text already ends with a blank, so the module adds none.
    EXPECT_EQ(Text()->toPlainText(), "Lungs: clear.");
    EXPECT_TRUE(Text()->hasFocus()) << "saving would ask for the observer";
    QTest::keyClicks(Text(), " No lesion");
    QTest::keyClick(modules, Qt::Key_Return);
    // The first undo takes back the second module, the next two the typed words one by one, and
    // the last the first module. Each module is a single step, together with any blank that came
    // with it.
    for (const char* left : {"Lungs: clear. No lesion", "Lungs: clear. No", "Lungs: clear.", "Lungs: "}) {
        QTest::keyClick(Text(), Qt::Key_Z, Qt::ControlModifier);
        EXPECT_EQ(Text()->toPlainText(), left);
    }

    // A blank is added where the module would touch a word or the end of a sentence, but not
    // inside brackets, at the start of a line or at either end of the text.
    const struct {
        const char *before, *after, *whole;
    } places[] = {{"Heart normal.", "", "Heart normal. clear."},
                  {"", "Heart", "clear. Heart"},
                  {"(", ")", "(clear.)"},
                  {"Lungs\n", "", "Lungs\nclear."}};
    for (const auto& [before, after, whole] : places) {
        Text()->setPlainText(QString(before) + after);
        QTextCursor caret = Text()->textCursor();
        // The cursor goes between the two parts. The length in bytes is also the position, as
        // these texts are plain ASCII.
        caret.setPosition(int(qstrlen(before)));
        Text()->setTextCursor(caret);
        QTest::keyClick(modules, Qt::Key_Return);
        EXPECT_EQ(Text()->toPlainText(), whole);
    }
}

TEST_F(Reports, TheMouseLeavesTheCursorInTheText) {
    Open({Study("Holm^Ida", {"A"})});
    Begin();
    auto* modules = Writer()->findChild<QTreeView*>("MacroTree");
    auto* model = qobject_cast<MacroTree*>(modules->model());
    model->appendRow(MacroTree::MakeNode("clear", "clear."));
    // Types into whatever has the focus, so a click that took it away from the text would show in
    // the result.
    const auto type = [](const QString& text) { QTest::keyClicks(QApplication::focusWidget(), text); };
    const auto switchOver = [] {
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_M, Qt::ControlModifier);
    };
    Text()->setFocus();
    ASSERT_TRUE(Until([&] { return Text()->hasFocus(); }));
    type("Lungs:");
    DoubleClick(modules->viewport(), modules->visualRect(model->index(0, 0)).center());
    type(" Old scar.");
    for (const char* name : {"chkComplete", "chkVerified"}) {
        auto* box = Writer()->findChild<QCheckBox*>(name);
        QTest::mouseClick(box, Qt::LeftButton);
        // The typed text starts with a blank, which would switch a focused check box off again.
        type(" No");
        EXPECT_TRUE(box->isChecked()) << name << ": a blank has changed it";
    }
    EXPECT_EQ(Text()->toPlainText(), "Lungs: clear. Old scar. No No");

    switchOver();
    EXPECT_TRUE(modules->hasFocus());
    // The switch has to unfold its target, since a folded panel cannot show where the cursor is.
    Writer()->findChild<TFoldPanel*>("pnObservation")->Collaps();
    switchOver();
    EXPECT_TRUE(Text()->hasFocus()) << "a folded text unfolds";
    Writer()->findChild<TFoldPanel*>("pnMacros")->Collaps();
    switchOver();
    EXPECT_TRUE(modules->hasFocus());
}

TEST_F(Reports, ACategoryOfTextModulesIsNotDeletedByOneClick) {
    Open({Study("Holm^Ida", {"A"})});
    Begin();
    auto* modules = Writer()->findChild<QTreeView*>("MacroTree");
    auto* model = qobject_cast<MacroTree*>(modules->model());
    model->appendRow(MacroTree::MakeNode("Spine", ""));
    model->item(0)->appendRow(MacroTree::MakeNode("clear", "clear."));
    PreparedAnswers answers;
    const auto remove = [&](const QModelIndex& node) {
        modules->setCurrentIndex(node);
        // The menu holds up the click until it closes, so the key press is scheduled before the
        // button is clicked. The last entry of the menu is the one that deletes.
        QTimer::singleShot(0, modules, [] {
            auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
            menu->setActiveAction(menu->actions().last());
            QTest::keyClick(menu, Qt::Key_Return);
        });
        Writer()->findChild<QToolButton*>("btnMacroMenu")->click();
    };
    // The category still contains a module, so there is a question; without a prepared answer
    // nothing is deleted.
    remove(model->index(0, 0));
    EXPECT_EQ(answers.Asked().size(), 1);
    ASSERT_EQ(model->rowCount(), 1);
    // The module goes first. The category is empty after that and goes without a question, like a
    // single module.
    remove(model->index(0, 0, model->index(0, 0)));
    remove(model->index(0, 0));
    EXPECT_EQ(answers.Asked().size(), 1) << "a single one goes without a question";
    EXPECT_EQ(model->rowCount(), 0);
}

TEST_F(Reports, ANewTextModuleGetsTheTextThatIsTypedNext) {
    Open({Study("Holm^Ida", {"A"})});
    Begin();
    auto* modules = Writer()->findChild<QTreeView*>("MacroTree");
    auto* model = qobject_cast<MacroTree*>(modules->model());
    model->appendRow(MacroTree::MakeNode("Lungs", "Clear."));
    modules->setCurrentIndex(model->index(0, 0));
    PreparedAnswers answers;
    // The answer to the dialog and the choice in the menu are both set up before the click,
    // because menu and dialog run inside it. The command is the position of the entry in the menu.
    const auto choose = [&](int command, const std::function<int(QDialog&)>& answer) {
        answers.Use(answer);
        QTimer::singleShot(0, modules, [command] {
            auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
            menu->setActiveAction(menu->actions().at(command));
            QTest::keyClick(menu, Qt::Key_Return);
        });
        Writer()->findChild<QToolButton*>("btnMacroMenu")->click();
    };
    enum Command { NewMacro = 0, EditTextData = 2 };
    choose(NewMacro, [](QDialog& query) {
        query.findChild<QLineEdit*>("edText")->setText("Knee");
        return int(QDialog::Accepted);
    });
    // Nothing is selected between the two commands. The text reaches the new module only if that
    // became the current one; otherwise it would replace "Clear." under "Lungs".
    choose(EditTextData, [](QDialog& query) {
        query.show();
        QTest::keyClicks(query.focusWidget(), "No effusion.");
        // Tab has to leave the text field instead of writing a tab into it, so that Return then
        // presses the button that has the focus.
        QTest::keyClick(query.focusWidget(), Qt::Key_Tab);
        QTest::keyClick(query.focusWidget(), Qt::Key_Return);
        return query.result();
    });
    EXPECT_EQ(model->index(1, 0).data(MacroTree::TextRole).toString(), "No effusion.");
}

TEST_F(Reports, TextModulesThatCannotBeSavedKeepNobodyInTheWindow) {
    Open({Study("Holm^Ida", {"A"})});
    Begin();
    Write("half");
    auto* modules = Writer()->findChild<QTreeView*>("MacroTree");
    const QString inTheWay = TConfig::GetInstance()->GetInfo()->CommonAppDataDir() + "ReportPresets.xml";
    // A folder with something in it takes the place of the file, so the text modules can be
    // neither written there nor put over it.
    ASSERT_TRUE(QDir().mkpath(inTheWay + "/folder"));
    PreparedAnswers answers;
    answers.Use([](QDialog& query) {
        query.findChild<QLineEdit*>("edText")->setText("clear");
        return int(QDialog::Accepted);
    });
    QTimer::singleShot(0, modules, [] {
        auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
        menu->setActiveAction(menu->actions().first());
        QTest::keyClick(menu, Qt::Key_Return);
    });
    Writer()->findChild<QToolButton*>("btnMacroMenu")->click();
    ASSERT_EQ(modules->model()->rowCount(), 1);

    // Yes discards the half-written report. The failed saving of the modules is only reported and
    // does not keep the writer open.
    answers.Press(QMessageBox::Yes);
    EXPECT_TRUE(form->MayLeaveStudies());
    EXPECT_FALSE(Writer()->isVisible());
    EXPECT_EQ(answers.Asked().last(), "The text modules could not be saved.");

    ASSERT_TRUE(QDir(inTheWay).removeRecursively());
    Begin();
    // The module stayed in the tree after the failure, so it can still be saved once the folder is
    // gone. The file that exists now is new, since the test has just removed the folder.
    EXPECT_EQ(modules->model()->rowCount(), 1) << "they are saved as soon as there is room";
    EXPECT_TRUE(QFile::exists(inTheWay));
}
