/*
 * Works the import window through its widgets, as a user would, and then reads the archive, the
 * stored objects and the fields to see what came of it. A test usually opens files, fills in a
 * patient, presses the import button and answers the result window; the answers are prepared
 * beforehand, since dialogs appear while the test waits. Reading and importing go on in the
 * background, so each step waits for a condition before the next one looks at the list. A second
 * fixture adds a watched folder, where photographs arrive at chosen moments before, during and
 * after an import. The animal frame is tested mostly by itself, without the window.
 */
#include <gtest/gtest.h>

#include <QApplication>
#include <QComboBox>
#include <QDir>
#include <QDropEvent>
#include <QLabel>
#include <QLineEdit>
#include <QMimeData>
#include <QPainter>
#include <QPdfWriter>
#include <QPushButton>
#include <QRadioButton>
#include <QSignalSpy>
#include <QSpinBox>
#include <QTabWidget>
#include <QTest>
#include <QToolButton>
#include <QTreeView>

#include "core/Config.h"
#include "core/Dates.h"
#include "core/Files.h"
#include "core/FolderContents.h"
#include "core/IniFile.h"
#include "core/Singleton.h"
#include "core/Workers.h"
#include "database/Archive.h"
#include "database/ImportFileToDatabase.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/Tags.h"
#include "imageview/View.h"
#include "import/DIFrameVet.h"
#include "import/ImageFields.h"
#include "import/Import2DcmForm.h"
#include "import/ImportDialogs.h"
#include "import/KeptFiles.h"
#include "import/ScanFolder.h"
#include "network/forms/WorklistBrowserForm.h"
#include "platform/Installation.h"
#include "support/DcmtkTools.h"
#include "support/FreePort.h"
#include "support/NextDay.h"
#include "support/Phantom.h"
#include "support/TestInstallation.h"
#include "support/TriggerCommands.h"
#include "ui/FileDialogs.h"
#include "ui/controls/DateField.h"

namespace {

// Milliseconds. This is only the upper limit: qWaitFor returns as soon as its condition holds, so
// a passing test does not take this long.
constexpr int patience = 60000;

// An accession number is set only together with a study UID. A call without a UID therefore names
// just a patient, while an order with one brings "A1", which tests look for when data should be
// kept or dropped.
TStudyInfo orderOf(const QString& name, const QString& id, const QString& study = {}) {
    TStudyInfo order;
    order.PatientName = name;
    order.PatientID = id;
    order.StudyInstanceUID = study;
    if (!study.isEmpty()) order.AccessionNumber = "A1";
    return order;
}

// Gives each test its own installation folder, archive and window. The helpers contain assertions,
// and a failed ASSERT leaves only the helper, not the test that called it.
class ImportFormTest : public testing::Test {
protected:
    // The settings come before the archive, and the window is built last, when both are there. If
    // an ASSERT fails here, the test body is skipped but TearDown still runs, possibly without a
    // window.
    void SetUp() override {
        ASSERT_TRUE(Installation::prepare(nullptr));
        Info().InitializeObject();
        ASSERT_EQ(Archive::Instance().Open(), QString());
        form = std::make_unique<TImport2DcmForm>();
    }
    // The window goes first, then the background work is waited for, and only then are the
    // singletons freed. In another order, a running job or the window could reach for settings or
    // an archive that no longer exist.
    void TearDown() override {
        if (form) form->hide();
        form.reset();
        Workers().waitForDone();
        FreeAllSingletons();
    }

    static TNyInfo& Info() { return *TConfig::GetInstance()->GetInfo(); }
    // Writes 40 x 30 red pixels in the format that the suffix names, and returns the full path.
    // The check is an EXPECT because ASSERT cannot be used in a function that returns a value.
    QString Picture(const QString& name) const {
        QImage picture(40, 30, QImage::Format_RGB32);
        picture.fill(Qt::red);
        EXPECT_TRUE(picture.save(folder.path(name)));
        return folder.path(name);
    }
    QString Pdf(const QString& name) const {
        QPdfWriter writer(folder.path(name));
        // The painter is a temporary, so painting ends with this statement and the document is
        // complete before its path is handed on.
        QPainter(&writer).drawText(100, 100, "letter");
        return folder.path(name);
    }
    QAbstractItemModel& List() const { return *form->findChild<StagingModel*>(); }
    // `expected` counts all rows of the list afterwards, not only the new ones. Both conditions
    // are needed: the rows may be right while a conversion is still running.
    void Open(const QStringList& files, int expected) {
        form->show();
        form->OpenFiles(files);
        ASSERT_TRUE(QTest::qWaitFor([&] { return List().rowCount() == expected && !form->IsConverting(); },
                                    patience));
    }
    // setText() reports changed text but not editingFinished. The window sees the new text without
    // the field having been left; use Enter() where leaving it matters.
    void Type(const char* field, const QString& text) const {
        form->findChild<QLineEdit*>(field)->setText(text);
    }
    /// Types into a field and leaves it.
    void Enter(const char* field, const QString& text) const {
        Type(field, text);
        emit form->findChild<QLineEdit*>(field)->editingFinished();
    }
    /// Chooses `order` in the worklist.
    void TakeOrder(const TStudyInfo& order) {
        // The handler runs when the button below opens the worklist. It fills in the result
        // itself, so no server is asked. The cast is unchecked, so the next dialog to appear must
        // be the worklist.
        answers.Use([order](QDialog& dialog) {
            auto& worklist = static_cast<TWorklistBrowserForm&>(dialog);
            worklist.ShowResults({order});
            auto* list = worklist.findChild<QTreeView*>();
            list->setCurrentIndex(list->model()->index(0, 0));
            worklist.findChild<QPushButton*>("btnOK")->click();
            return dialog.result();
        });
        form->findChild<QPushButton*>("btnWorklist")->click();
    }
    /// Presses "Import" and answers what is asked at the end. `meanwhile` runs before the answer, and can
    /// give another one.
    void Import(TImportInfoDialog::Choice choice = TImportInfoDialog::Close,
                const std::function<void(QDialog&)>& meanwhile = {}) {
        // Name and ID are needed for an import, so tests that don't care about the patient get
        // "12" in whichever of the two is empty. Values that a test has entered stay.
        for (const char* field : {"edPatientLastName", "edPatientID"})
            if (form->findChild<QLineEdit*>(field)->text().isEmpty()) Type(field, "12");
        bool isAnswered = false;
        answers.Use([&](QDialog& result) {
            if (meanwhile) meanwhile(result);
            isAnswered = true;
            // A result other than 0 means that `meanwhile` has already closed the dialog with an
            // answer of its own, which then wins over `choice`.
            return result.result() ? result.result() : int(choice);
        });
        form->findChild<QPushButton*>("Imp2DCMBtn")->click();
        ASSERT_TRUE(QTest::qWaitFor([&] { return isAnswered; }, patience));
        // One more turn of the event loop, so that events posted by the answer are handled before
        // the test looks at the window.
        QTest::qWait(0);
    }
    // Goes through the study series by series, so the list follows the order in which the archive
    // gives series and images. Tests that use an index or first() and last() rely on that order.
    static QList<TImageInfo> ImagesOf(const TStudyInfo& study) {
        QList<TImageInfo> images;
        for (const TSeriesInfo& series : Archive::Instance().SeriesOf(study.StudyInstanceUID))
            images += Archive::Instance().ImagesOf(study.StudyInstanceUID, series.SerInstUID);
        return images;
    }

    // Members are destroyed in reverse order, so the folder outlives the answers and the window,
    // whose files lie in it.
    TestInstallation folder;
    PreparedAnswers answers;
    std::unique_ptr<TImport2DcmForm> form;
};

// Adds a folder that the window scans for photographs. Each test begins with Holm^Ida, ID 12, as
// the patient, so photographs that come at first are hers unless the test calls somebody else.
class WatchedFolderTest : public ImportFormTest {
protected:
    // The base class must go first, since it creates the settings and the window that are used
    // here.
    void SetUp() override {
        ImportFormTest::SetUp();
        QDir().mkpath(watched);
        Info().GetTwainSettings()->ImageFolderToScan = watched;
        form->TakeCall(orderOf("Holm^Ida", "12"));
    }
    void Photograph(const QString& name) const {
        // The picture is written elsewhere and then moved in, so a scan cannot meet half a file.
        // QFile::rename does not replace an existing file, so the name must be free in the folder.
        ASSERT_TRUE(QFile::rename(Picture(name), watched + '/' + name));
    }
    // The window also scans by itself, but at a time that a test cannot choose. Here the looks
    // happen at once, and what they have found is read before the function returns.
    void Look() const {
        for (int i = 0; i < 2; ++i) form->findChild<ScanFolder*>()->Look();
        ASSERT_TRUE(QTest::qWaitFor([&] { return !form->IsConverting(); }, patience));
    }

    // Can use `folder`, because the members of the base class are constructed before those of this
    // class.
    const QString watched = folder.path("watched");
};

}  // namespace

TEST_F(ImportFormTest, WhoeverTypesOnReachesTheNextFieldAndTheNextPatient) {
    Open({Picture("a.jpg")}, 1);
    const auto type = [this](const QString& keys) {
        form->activateWindow();
        ASSERT_TRUE(QTest::qWaitForWindowActive(form.get()));
        // The focus widget is asked for anew with each key, since a Tab in the text moves the
        // focus. The characters must be Latin-1.
        for (const QChar key : keys) QTest::keyClick(QApplication::focusWidget(), key.toLatin1());
    };
    const auto* frame = form->findChild<TDIFrameCustom*>();
    // Last name, first name and ID follow each other. Two Tabs after the ID pass over one field
    // before the sex, and three after it pass over two before the accession number.
    type("Holm\tIda\t12\t\tF\t\t\tA1\tletter");
    EXPECT_EQ(frame->PatientName() + frame->cbSex->currentText(), "Holm^IdaF");
    EXPECT_EQ(frame->edAccession->text() + frame->edStudyDescription->text(), "A1letter");
    // The window stays open for the next study, and the typing below works only if the focus has
    // gone back to the last name. The clear button has to do the same.
    Import(TImportInfoDialog::NextStudy);
    type("Berg\tAnna");
    EXPECT_EQ(frame->PatientName(), "Berg^Anna");
    frame->btnClear->click();
    type("Roe");
    EXPECT_EQ(frame->PatientName(), "Roe");
}

TEST_F(ImportFormTest, ACallOfAnotherProgramWaitsForWhoeverWorksHere) {
    form->setModal(true);  // as in the program
    form->show();
    EXPECT_TRUE(form->IsFree());
    {
        // Lives only in this block, so the window is free again once the chooser is destroyed.
        QDialog chooser(form.get());
        chooser.setModal(true);
        chooser.show();
        EXPECT_FALSE(form->IsFree()) << "pictures are being chosen for the patient who stands there";
    }
    form->TakeCall(orderOf("Berg^Anna", "1"));
    EXPECT_TRUE(form->IsFree()) << "what a call has filled in, the next may replace";
    // No picture is in the list yet, so this text has nothing to belong to, and the next call
    // clears it along with the former patient.
    Type("edImageDescription", "scar");
    form->TakeCall(orderOf("Holm^Ida", "2"));
    EXPECT_EQ(form->findChild<QLineEdit*>("edImageDescription")->text(), "");
    EXPECT_EQ(form->findChild<QLineEdit*>("edPatientID")->text(), "2");
    // An ID changed by hand makes the patient the user's own, and from here on a call has to wait.
    Type("edPatientID", "3");
    EXPECT_FALSE(form->IsFree());

    // Pictures without a patient that come together cause one question.
    answers.Press(QMessageBox::Yes);
    // Each file is offered by itself, without a turn of the event loop in between. The answer
    // given once must hold for all three.
    for (const char* name : {"a.jpg", "b.jpg", "c.jpg"}) form->OfferFiles({Picture(name)});
    ASSERT_TRUE(QTest::qWaitFor([&] { return List().rowCount() == 3; }, patience));
    ASSERT_EQ(answers.Asked().size(), 1);
    EXPECT_TRUE(answers.Asked()[0].startsWith("Add to the pictures of")) << answers.Asked()[0].toStdString();
    EXPECT_FALSE(form->IsFree());
}

TEST_F(ImportFormTest, PicturesOfTheNextDayGetItsDate) {
    auto* fields = form->findChild<TDIFrameCustom*>();
    const QDate yesterday = QDate::currentDate().addDays(-1);
    // As if the window had been made the day before: nobody is filled in, so showing it moves the
    // date to today.
    fields->SetStudyDate(yesterday);
    form->show();
    EXPECT_EQ(fields->StudyDate(), QDate::currentDate());
    // Hides the window, so that the next show() counts as a new opening. This time a called study
    // with its own date is in it.
    form->reject();
    TStudyInfo order = orderOf("Berg^Anna", "1");
    order.StudyDate = yesterday.toString("yyyyMMdd");
    form->TakeCall(order);
    form->show();
    EXPECT_EQ(fields->StudyDate(), yesterday) << "a study keeps its own";

    form->findChild<QPushButton*>("btnClear")->click();
    EXPECT_EQ(fields->StudyDate(), QDate::currentDate());
    fields->SetStudyDate(yesterday);
    Open({Picture("a.jpg")}, 1);
    // Going on to the next study resets the date as well, although the window is never closed.
    Import(TImportInfoDialog::NextStudy);
    EXPECT_EQ(fields->StudyDate(), QDate::currentDate());
}

TEST_F(ImportFormTest, AWindowThatIsOpenOvernightFollowsTheDay) {
    const auto* date = form->findChild<TDIFrameCustom*>()->dtpStudy;
    const QString typed = FormatSettings().DateToStr({2025, 12, 24});
    // The order counts: "today's study" takes the first study of the archive, which the imports of
    // the earlier rounds have put there. The last case types the date that is shown already, with
    // spaces; although the value is the same, it was typed and must stay.
    const struct {
        const char* evening;
        std::function<void()> work;
        bool isFollowing;
    } cases[] = {
        {"nothing", [] {}, true},
        {"a typed date", [&] { Enter("dtpStudy", typed); }, false},
        {"a patient", [&] { form->TakeCall(orderOf("Holm^Ida", "12")); }, true},
        {"today's study",
         [&] { form->LoadStudyInformations(Archive::Instance().Find(TStudyInfo()).first()); }, false},
        {"the same date, typed", [&] { Enter("dtpStudy", date->Date().toString("dd MM yyyy")); }, false},
    };
    for (const auto& [evening, work, isFollowing] : cases) {
        const NextDay day;
        form->show();
        work();
        // Leaving the field without a change must not count as typing a date; otherwise "nothing"
        // and "a patient" would stop following the day.
        emit form->findChild<QLineEdit*>("dtpStudy")->editingFinished();  // somebody tabs through the fields
        const QDate before = date->Date();
        day.Come();
        Open({Picture("a.jpg")}, 1);
        EXPECT_EQ(date->Date(), isFollowing ? QDate::currentDate() : before) << evening;
        // Empties the list and closes the window, so that the next round starts afresh, and stores
        // the study that a later case needs.
        Import();
    }
}

TEST_F(ImportFormTest, ThePatientOfTheNextDayGetsItsDate) {
    const auto* frame = form->findChild<TDIFrameCustom*>();
    const NextDay day;
    // The window stays open after this import and no picture is opened on the next day. Entering
    // the name is the only event that can bring the new date.
    Open({Picture("a.jpg")}, 1);
    Import(TImportInfoDialog::NextStudy);
    day.Come();
    Enter("edPatientLastName", "Berg");
    EXPECT_EQ(frame->StudyDate(), QDate::currentDate());
}

TEST_F(ImportFormTest, PicturesThatComeOneByOneOpenTheWindowTogether) {
    form->OfferFiles({Picture("a.jpg")});
    form->show();
    // The first picture may still be in conversion and the window has just been shown. As no
    // patient is filled in, the second one simply joins it, without a question.
    form->OfferFiles({Picture("b.jpg")});
    ASSERT_TRUE(QTest::qWaitFor([&] { return List().rowCount() == 2; }, patience));
    EXPECT_TRUE(answers.Asked().isEmpty()) << answers.Asked().value(0).toStdString();
}

TEST_F(ImportFormTest, WhatWasReadForAClosedWindowIsDropped) {
    Phantom phantom(Phantom::CT);
    phantom.slices = 1;
    const QStringList objects = phantom.write(folder.path("objects"));
    // These objects carry a patient, and normally the window would ask whether to take them over.
    // If that happened after closing, this handler would report it.
    form->OnTakeOver = [](const QStringList&) { ADD_FAILURE() << "nobody was asked"; };
    form->show();
    // Starts reading in the background. The window is closed and shown again before the event loop
    // can deliver a result.
    form->OpenFiles(objects);
    answers.Press(QMessageBox::Yes);
    form->close();
    form->show();
    // First all reading ends, then the event loop delivers what was posted. Without both steps the
    // test could pass merely because the late result had not arrived yet.
    Workers().waitForDone();
    QTest::qWait(0);
    EXPECT_FALSE(form->HasItems());
    EXPECT_FALSE(form->IsConverting());
    EXPECT_TRUE(answers.Asked().isEmpty()) << answers.Asked().value(0).toStdString();
}

TEST_F(ImportFormTest, PicturesAndDocumentsBecomeOneStudyOfTheirPatient) {
    Open({Picture("a.jpg"), Picture("b.bmp"), Pdf("letter.pdf")}, 3);
    Type("edPatientLastName", QString::fromUtf8("Сорокина"));
    Type("edPatientFirstName", QString::fromUtf8("Анна"));
    Type("edPatientID", "12");
    // Goes to the first picture alone. 1.5 dGy are 150 mGy, which is what the element in mGy must
    // hold.
    form->findChild<ImageFields*>()->seDose->setText("1.5");
    Import();
    EXPECT_FALSE(form->isVisible());

    const SharedStudies studies = Archive::Instance().Find(TStudyInfo());
    ASSERT_EQ(studies.size(), 1);
    EXPECT_EQ(studies[0]->PatientName, QString::fromUtf8("Сорокина, Анна"));
    const QList<TImageInfo> images = ImagesOf(studies[0]);
    ASSERT_EQ(images.size(), 3);
    // Opens the stored file anew for each value, so the test sees what is on the disc and not what
    // the window remembers.
    const auto value = [&](int image, TTagArray tag) {
        return TdcmHdrObj(images[image].ImgFilename).ReadTagValue(tag).toStdString();
    };
    EXPECT_EQ(value(0, Tag::EntranceDoseInmGy), "150") << "the element for dGy holds whole numbers";
    EXPECT_EQ(value(1, Tag::EntranceDoseInmGy), "") << "a dose belongs to one picture";
    EXPECT_EQ(value(0, Tag::SeriesNumber), "00001");
    EXPECT_EQ(value(1, Tag::InstanceNumber), "0002");
    // Picture and document are separate objects, yet they must agree on the time of their study.
    EXPECT_EQ(value(0, Tag::StudyTime), value(2, Tag::StudyTime));
    for (const TImageInfo& image : images) {
        EXPECT_EQ(errorsOf(image.ImgFilename).join('\n').toStdString(), "");
        // Accepts yesterday too, in case midnight passes during the test. Eight digits from year
        // to day compare as text in the order of the dates.
        EXPECT_GE(TdcmHdrObj(image.ImgFilename).ReadTagValue(Tag::ContentDate),
                  QDate::currentDate().addDays(-1).toString("yyyyMMdd"));
    }
}

TEST_F(ImportFormTest, WhatTheServerDoesNotTakeStaysWithItsReason) {
    Info().GetCustomSettings()->ImportUseStore = true;
    // A port on which no server of this test listens, so that storing fails and both pictures must
    // come back with the reason.
    Info().GetServerSettings()->ServerPort = QString::number(FreePort());
    Open({Picture("a.jpg"), Picture("b.jpg")}, 2);
    Import();
    EXPECT_TRUE(form->isVisible());
    ASSERT_EQ(List().rowCount(), 2);
    EXPECT_TRUE(List().index(0, 0).data(Qt::ToolTipRole).toString().contains("127.0.0.1"));

    Info().GetCustomSettings()->ImportUseStore = false;
    // The same two rows are imported again, this time straight into the archive. "Next series"
    // keeps the study, so that c.jpg below becomes its second series and not a second study.
    Import(TImportInfoDialog::NextSeries);
    EXPECT_EQ(List().rowCount(), 0);
    Open({Picture("c.jpg")}, 1);
    Import();
    const SharedStudies studies = Archive::Instance().Find(TStudyInfo());
    ASSERT_EQ(studies.size(), 1) << "the next series joins the study";
    EXPECT_EQ(Archive::Instance().SeriesOf(studies[0]->StudyInstanceUID).size(), 2);
}

TEST_F(ImportFormTest, PicturesJoinAStudyBehindItsOtherSeries) {
    Open({Picture("a.jpg")}, 1);
    Type("edPatientID", "12");
    Import();
    const TStudyInfo study = Archive::Instance().Find(TStudyInfo()).first();
    // From here the window works for a stored study: its patient cannot be edited, and new series
    // are numbered after the existing one. a.jpg is in series 1, b.jpg goes into 2 and the
    // document into 3.
    form->LoadStudyInformations(study);
    Open({Picture("b.jpg"), Pdf("letter.pdf")}, 2);
    EXPECT_FALSE(form->findChild<QLineEdit*>("edPatientID")->isEnabled());
    Import();
    QStringList series;
    for (const TSeriesInfo& info : Archive::Instance().SeriesOf(study.StudyInstanceUID))
        series << info.SeriesNumber;
    EXPECT_EQ(series, QStringList({"1", "2", "3"})) << "a document is no image of a series";

    // The next patient begins with empty fields.
    form->show();
    EXPECT_TRUE(form->findChild<QLineEdit*>("edPatientID")->isEnabled());
    EXPECT_EQ(form->findChild<QLineEdit*>("edPatientID")->text(), "");
}

TEST_F(ImportFormTest, WhatBelongsToAStoredStudyGoesWithItAlone) {
    Phantom phantom(Phantom::CT);
    phantom.slices = 1;
    // The stored patient has no sex. New images must leave it empty too, and not take whatever the
    // field of the window shows.
    phantom.sex.clear();
    ASSERT_NE(ImportFileToDatabase(phantom.write(folder.path("source"))[0], false), "");
    // A copy of the stored row, changed so that it differs from the archive. The hospital must not
    // replace the one that the user types, and the missing time has to come from the stored study.
    TStudyInfo study = *Archive::Instance().Row(phantom.studyUid);
    study.InstitutionName = "Another hospital";
    study.StudyTime.clear();  // the window does not know it either after "Next series"
    auto* frame = form->findChild<TDIFrameCustom*>();
    Open({Picture("a.jpg")}, 1);
    // The user's choice for new studies. Loading a stored study sets another one for as long as
    // that study is in the window, and the first choice has to return afterwards.
    frame->cbDependencies->setCurrentIndex(0);
    frame->cbInstitution->setEditText("Northgate");
    form->LoadStudyInformations(study);
    EXPECT_NE(frame->cbDependencies->currentIndex(), 0);
    Import();
    const QList<TImageInfo> images = ImagesOf(study);
    ASSERT_EQ(images.size(), 2);
    for (const TImageInfo& image : images)
        EXPECT_EQ(TdcmHdrObj(image.ImgFilename).ReadTagValue(Tag::PatientsSex), "");
    EXPECT_EQ(TdcmHdrObj(images.last().ImgFilename).ReadTagValue(Tag::InstitutionName), "Northgate");
    EXPECT_EQ(TdcmHdrObj(images.last().ImgFilename).ReadTagValue(Tag::StudyTime),
              TdcmHdrObj(images.first().ImgFilename).ReadTagValue(Tag::StudyTime));

    form->show();
    EXPECT_EQ(frame->cbDependencies->currentIndex(), 0) << "as the user has chosen it for new ones";
}

TEST_F(ImportFormTest, OnlyThePictureThatSomebodyHasMarkedSaysWhichSideIsWhich) {
    Open({Picture("a.jpg"), Picture("b.jpg")}, 2);
    // Triggered once, so only the picture that is current gets a marker.
    form->Commands()->Find("MarkerBtn")->trigger();
    Import();
    QStringList sides;
    for (const TImageInfo& image : ImagesOf(Archive::Instance().Find(TStudyInfo()).first()))
        sides << TdcmHdrObj(image.ImgFilename).ReadTagValue(Tag::PatientOrientation);
    // Sorting makes the result independent of which picture was current; the empty text comes
    // first.
    sides.sort();
    EXPECT_EQ(sides, QStringList({"", "L\\F"}));
}

TEST_F(ImportFormTest, TheToolForTextsHasTheirPointer) {
    Open({Picture("a.jpg")}, 1);
    form->Commands()->Find("TextOverlay1")->trigger();
    EXPECT_EQ(form->findChild<QWidget*>("PreviewImage")->cursor().shape(), Qt::IBeamCursor);
}

TEST_F(ImportFormTest, AShutterMayBeginBesideThePicture) {
    Open({Picture("a.jpg")}, 1);
    auto* view = form->findChild<TdView*>("PreviewImage");
    // The preview can appear later than the end of the conversion, and the shutter needs a picture
    // to refer to.
    ASSERT_TRUE(QTest::qWaitFor([&] { return view->HasImage(); }, patience));
    form->Commands()->Find("Shutter1")->trigger();
    auto* around = view->parentWidget();
    // The events go to the widget around the view, with positions in its coordinates. The drag
    // starts near its corner, beside the picture, and ends in its middle.
    QTest::mousePress(around, Qt::LeftButton, {}, {3, 3});
    QTest::mouseMove(around, around->rect().center());
    QTest::mouseRelease(around, Qt::LeftButton, {}, around->rect().center());
    ASSERT_TRUE(QTest::qWaitFor([&] { return !form->IsConverting(); }, patience));
    const TdcmHdrObj staged(form->findChild<StagingModel*>()->Item(0)->staged.file);
    // The start beside the picture is moved to its first column, 1. The end lies in the middle of
    // a picture 40 columns wide, which gives 20.
    EXPECT_EQ(staged.ReadTagValue(Tag::ShutterLeftVerticalEdge), "1");
    EXPECT_EQ(staged.ReadTagValue(Tag::ShutterRightVerticalEdge), "20");
}

TEST_F(ImportFormTest, APictureGoesWhereItIsDropped) {
    Open({Picture("1.jpg"), Picture("2.jpg"), Picture("3.jpg"), Picture("4.jpg")}, 4);
    auto* list = form->findChild<StagingList*>();
    const auto* model = form->findChild<StagingModel*>();
    const QList<ImportThumbPtr> items = model->Items();
    // Moves the picture in `row` to `place` without a real drag: the data carry the row as a
    // decimal number, and the enter event precedes the drop. The result lists the pictures by
    // their original numbers, so "1234" would be no change.
    const auto drop = [&](int row, QPoint place) {
        QMimeData picture;
        picture.setData(StagingList::MimeType, QByteArray::number(row));
        QDragEnterEvent enter(place, Qt::MoveAction, &picture, Qt::LeftButton, {});
        QDropEvent event(place, Qt::MoveAction, &picture, Qt::LeftButton, {});
        QCoreApplication::sendEvent(list->viewport(), &enter);
        QCoreApplication::sendEvent(list->viewport(), &event);
        std::string order;
        for (const ImportThumbPtr& item : model->Items()) order += std::to_string(items.indexOf(item) + 1);
        return order;
    };
    const auto placeOf = [&](int row) { return list->visualRect(model->index(row)).center(); };
    // From 1234, the last picture takes the place of the first: 4123. Then the 4 in row 0 is
    // dropped on row 2, where the 2 stands, and ends in that row: 1243. Finally the 1 goes to the
    // right of the last picture: 2431.
    EXPECT_EQ(drop(3, placeOf(0)), "4123");
    EXPECT_EQ(drop(0, placeOf(2)), "1243");
    EXPECT_EQ(drop(0, placeOf(3) + QPoint(100, 0)), "2431") << "behind the last one";
}

TEST_F(ImportFormTest, TheFirstPictureGetsWhatWasTypedBefore) {
    auto* fields = form->findChild<ImageFields*>();
    form->show();
    fields->edImageDescription->setText("scar");
    fields->cbBodyPart->setEditText("KNEE");
    // The entry is added first, since setCurrentText() can select only existing entries unless the
    // box is editable.
    fields->cbLaterality->addItem("L");
    fields->cbLaterality->setCurrentText("L");
    Open({Picture("a.jpg"), Picture("b.jpg")}, 2);
    Import();
    QStringList said;
    for (const TImageInfo& image : ImagesOf(Archive::Instance().Find(TStudyInfo()).first())) {
        const TdcmHdrObj object(image.ImgFilename);
        // The side is read from two elements, so "LL" means that both are filled. The second
        // picture has neither, while the description and the body part reach both pictures.
        said << object.ReadTagValue(Tag::ImageComments) + ' ' + object.ReadTagValue(Tag::BodyPartExamined) +
                    ' ' + object.ReadTagValue(Tag::Laterality) + object.ReadTagValue(Tag::ImageLaterality);
    }
    EXPECT_EQ(said, QStringList({"scar KNEE LL", "scar KNEE "})) << "a side belongs to one picture";
}

TEST_F(WatchedFolderTest, APhotographStaysUntilItIsStored) {
    // Counts in the subfolders too. A photograph that has been taken in is gone from its old place
    // but must still lie somewhere below the watched folder until it is stored.
    const auto photographs = [&] {
        QStringList files;
        ScanSubFolder(watched, "*.jpg", files);
        return files.size();
    };
    form->show();
    Photograph("a.jpg");
    ASSERT_TRUE(QTest::qWaitFor([&] { return List().rowCount() == 1 && !form->IsConverting(); }, patience));
    EXPECT_FALSE(QFile::exists(watched + "/a.jpg"));
    EXPECT_EQ(photographs(), 1);
    // Destroyed without an import. The new window below has to find the photograph again and know
    // whose it is.
    form.reset();  // the session ends while the form is open
    EXPECT_EQ(photographs(), 1);

    form = std::make_unique<TImport2DcmForm>();
    // Opens the window for `patient` and returns how many questions that has caused. Only the
    // difference counts, as the list of questions grows during the whole test.
    const auto questions = [&](const TStudyInfo& patient) {
        const qsizetype before = answers.Asked().size();
        form->TakeCall(patient);
        form->show();
        QTest::qWait(0);
        return answers.Asked().size() - before;
    };
    EXPECT_EQ(questions(orderOf("Berg^Anna", "13")), 0) << "the photographs would become hers";
    form->close();
    // Without a patient the photograph is offered, but no answer has been prepared yet, so it is
    // still there for Holm^Ida below.
    EXPECT_EQ(questions({}), 1);
    form->close();
    answers.Press(QMessageBox::Yes);
    EXPECT_EQ(questions(orderOf("Holm^Ida", "12")), 1);
    ASSERT_TRUE(QTest::qWaitFor([&] { return List().rowCount() == 1 && !form->IsConverting(); }, patience));
    Import();
    EXPECT_EQ(Archive::Instance().Find(TStudyInfo()).size(), 1);
    EXPECT_EQ(photographs(), 0);
    // Subfolders would count here as well, so nothing made for keeping photographs may remain.
    EXPECT_TRUE(QDir(watched).isEmpty());
}

TEST_F(WatchedFolderTest, TheNextPatientIsPhotographedWhileTheResultIsShown) {
    const auto importAndPhotograph = [&](const QString& name, TImportInfoDialog::Choice choice) {
        bool canGoOn = false;
        // Notes whether the next study may begin, then lets a photograph arrive while the result
        // is still shown. The button must not change through it, as the newcomer may belong to the
        // next patient.
        Import(choice, [&](QDialog& result) {
            canGoOn = result.findChild<QPushButton*>("Button2")->isEnabled();
            Photograph(name);
            Look();
            EXPECT_EQ(result.findChild<QPushButton*>("Button2")->isEnabled(), canGoOn);
        });
        // Only a window that is still open takes in what has come; after a complete import with
        // Close, the photographs are left in the folder.
        if (form->isVisible()) Look();
        return canGoOn;
    };
    Open({Picture("a.jpg")}, 1);
    Photograph("late.jpg");
    // late.jpg came before the import, so the patient is not finished: the answer Close does not
    // close the window, and hers.jpg has to wait. The second round stores late.jpg, and "Next
    // study" then brings in hers.jpg and hers2.jpg together, which makes two rows.
    EXPECT_FALSE(importAndPhotograph("hers.jpg", TImportInfoDialog::Close));
    EXPECT_EQ(List().rowCount(), 1) << "the late one is his";
    EXPECT_TRUE(QFile::exists(watched + "/hers.jpg"));
    EXPECT_TRUE(importAndPhotograph("hers2.jpg", TImportInfoDialog::NextStudy));
    EXPECT_EQ(List().rowCount(), 2);
    EXPECT_TRUE(importAndPhotograph("next.jpg", TImportInfoDialog::Close));
    EXPECT_FALSE(form->isVisible());
    EXPECT_TRUE(QFile::exists(watched + "/next.jpg"));
}

// The practice program calls the next patient, who is being photographed already.
TEST_F(WatchedFolderTest, ACallAfterACompleteImportGetsThePhotographsThatHaveComeSince) {
    Open({Picture("his.jpg")}, 1);
    Photograph("late.jpg");
    // late.jpg has arrived but is not imported, so a call must wait. The second import stores it,
    // and only then is the window free while the result is shown.
    Import(TImportInfoDialog::Close,
           [&](QDialog&) { EXPECT_FALSE(form->IsFree()) << "the late one is his"; });
    Look();
    Import(TImportInfoDialog::Close, [&](QDialog&) {
        Photograph("hers.jpg");
        Look();
        ASSERT_TRUE(form->IsFree());
        // The call comes while the result of the former patient is still open. hers.jpg has
        // arrived since his last import, so it becomes a picture of Berg^Anna.
        form->TakeCall(orderOf("Berg^Anna", "13"));
    });
    Look();
    ASSERT_EQ(List().rowCount(), 1);
    EXPECT_FALSE(form->IsFree());

    Import(TImportInfoDialog::NextStudy, [&](QDialog&) { Photograph("next.jpg"); });
    Look();
    ASSERT_EQ(List().rowCount(), 1);
    Type("edImageDescription", "scar");
    // One letter over the former name is enough to show that somebody is typing. With the old name
    // back in the field, the window counts as free again.
    Type("edPatientLastName", "R");
    EXPECT_FALSE(form->IsFree()) << "somebody types the next patient, over the name alone";
    Type("edPatientLastName", "Berg");
    ASSERT_TRUE(form->IsFree());
    form->TakeCall(orderOf("Roe^Jan", "14"));  // nobody answers: this can be a second study of Anna
    EXPECT_TRUE(form->windowTitle().contains("Berg, Anna"));
    // With a Yes the same call goes through: next.jpg and the description typed for it pass to
    // Roe^Jan.
    answers.Press(QMessageBox::Yes);
    form->TakeCall(orderOf("Roe^Jan", "14"));
    EXPECT_EQ(answers.Asked().last(), "Are the new pictures of Roe, Jan?");
    Import(TImportInfoDialog::NextSeries, [&](QDialog&) { Photograph("more.jpg"); });
    Look();
    EXPECT_FALSE(form->IsFree()) << "the next series is the same patient's";

    QStringList stored;
    for (const TStudyInfo& study : Archive::Instance().Find(TStudyInfo()))
        stored << study.PatientName + ' ' + QString::number(ImagesOf(study).size());
    stored.sort();
    // Holm has his.jpg and late.jpg, Berg has hers.jpg and Roe has next.jpg. more.jpg came during
    // the last import and is not stored.
    EXPECT_EQ(stored, QStringList({"Berg, Anna 1", "Holm, Ida 2", "Roe, Jan 1"}));
    EXPECT_EQ(TdcmHdrObj(
                  ImagesOf(Archive::Instance().Find(TStudyKeys{.PatientIDs = {"14"}}).first())[0].ImgFilename)
                  .ReadTagValue(Tag::ImageComments),
              "scar");
}

TEST_F(WatchedFolderTest, APhotographThatStillComesAtTheEndStaysItsPatients) {
    // Where the late photograph must be after closing, by the answer to the import. Before "Next
    // study" it is the old patient's and is kept under name and ID; after it, nobody is known and
    // it stays in the folder. That case has to be last, because its file remains there and the
    // name would be taken.
    const struct {
        const char* patient;
        TImportInfoDialog::Choice choice;
        const char* keptFor;  // empty: it waits in its folder for the next patient
    } cases[] = {{"Holm^Ida", TImportInfoDialog::Close, "Holm, Ida   12"},
                 {"Holm^Ida", TImportInfoDialog::NextSeries, "Holm, Ida   12"},
                 {"Holm^Ida", TImportInfoDialog::NextStudy, ""}};
    for (const auto& [patient, choice, keptFor] : cases) {
        form->TakeCall(orderOf(patient, "12"));
        Open({Picture("a.jpg")}, 1);
        if (choice != TImportInfoDialog::NextStudy) Photograph("late.jpg");
        Import(choice);
        if (choice == TImportInfoDialog::NextStudy) {
            Photograph("late.jpg");
            form->findChild<ScanFolder*>()->Look();
        }
        answers.Press(QMessageBox::Yes);
        form->close();
        ASSERT_FALSE(form->isVisible());
        EXPECT_EQ(answers.Asked().last(), "Pictures are still arriving. Do you want to close?");
        // Looks at the folder as a later session would, independently of the window.
        KeptFiles next(watched);
        const QList<LeftFiles> left = next.Left();
        // value(0) gives an empty entry when nothing was kept, which fits the case with the empty
        // text. The next check makes sure that the file is either in the folder or kept, not both.
        EXPECT_EQ(left.value(0).whose, keptFor);
        EXPECT_EQ(QFile::exists(watched + "/late.jpg"), left.isEmpty());
        // Clears the kept files away, so that the next round finds only its own.
        for (const LeftFiles& files : left)
            for (const QString& file : next.TakeLeft(files)) QFile::remove(file);
    }
}

TEST_F(WatchedFolderTest, APhotographThatComesJustBeforeTheEndStaysItsPatients) {
    form->TakeCall(orderOf("Holm^Ida", "12"));
    form->show();
    Photograph("late.jpg");
    answers.Press(QMessageBox::Yes);
    // Nothing has scanned the folder since the photograph came. Closing has to look once more by
    // itself, or the picture would fall to the next patient.
    form->close();
    EXPECT_FALSE(QFile::exists(watched + "/late.jpg"));
    EXPECT_EQ(KeptFiles(watched).Left().value(0).whose, "Holm, Ida   12");
}

TEST_F(WatchedFolderTest, ADeletedPhotographLiesInTheTrash) {
    qputenv("HOME", folder.path().toUtf8());  // on the disc of the files, since each disc has its own trash
    qputenv("XDG_DATA_HOME", folder.path("share").toUtf8());
    // Counts the pictures anywhere below the data folder, so the test does not depend on how the
    // trash is arranged inside it.
    const auto trash = [&] {
        QStringList files;
        ScanSubFolder(folder.path("share"), "*.jpg", files);
        return files.size();
    };
    const auto pressDelete = [&] { QTest::keyClick(form->findChild<StagingList*>(), Qt::Key_Delete); };
    form->show();
    Photograph("a.jpg");
    Photograph("b.jpg");
    Look();
    ASSERT_EQ(List().rowCount(), 2);
    // Goes to the trash without a question, since it can be brought back. Only the two attempts
    // without a trash are counted as questions at the end.
    pressDelete();
    EXPECT_EQ(List().rowCount(), 1);
    EXPECT_EQ(trash(), 1);

    // There is no trash, as on a share.
    WriteFile(folder.path("file"), "");
    // The data folder is now an ordinary file, so no trash can be made below it. The first attempt
    // finds no prepared answer and must keep the picture; the second is answered with Yes and
    // removes it.
    qputenv("XDG_DATA_HOME", folder.path("file").toUtf8());
    pressDelete();
    EXPECT_EQ(List().rowCount(), 1);
    answers.Press(QMessageBox::Yes);
    pressDelete();
    EXPECT_EQ(List().rowCount(), 0);
    EXPECT_EQ(answers.Asked().size(), 2);

    qputenv("XDG_DATA_HOME", folder.path("share").toUtf8());
    Photograph("c.jpg");
    Look();
    Import();
    EXPECT_EQ(trash(), 1) << "a stored one is not thrown away";
    qunsetenv("XDG_DATA_HOME");
}

TEST_F(WatchedFolderTest, TheWindowStaysWithItsPatientWhileHisPhotographComes) {
    Open({Picture("a.jpg")}, 1);
    Photograph("page.jpg");
    Look();
    // Belongs to the same patient, but has not been read when the import starts. Its name equals
    // that of the first one, so the two must not be taken for the same picture.
    Photograph("page.jpg");  // the first one has been taken out of the folder, so its name is free
    Import();
    // No answer is prepared, so the question about arriving pictures keeps the window open.
    form->close();
    EXPECT_TRUE(form->isVisible());
    EXPECT_FALSE(form->IsFree()) << "a call would get it for the next patient";
}

TEST_F(WatchedFolderTest, WhatComesAfterAFailedImportWaitsUntilItsPicturesAreGone) {
    Open({Picture("a.jpg")}, 1);
    // Without its converted file the picture cannot be imported, so it stays in the list after the
    // attempt.
    ASSERT_TRUE(QFile::remove(form->findChild<StagingModel*>()->Item(0)->staged.file));
    Import(TImportInfoDialog::Close, [&](QDialog&) { Photograph("hers.jpg"); });
    Look();
    // The one row is the failed picture. hers.jpg is held back, because it would otherwise stand
    // beside a picture of the former patient; it comes in once that one has been deleted.
    EXPECT_EQ(List().rowCount(), 1);
    answers.Press(QMessageBox::Yes);
    form->Commands()->Find("DeleteBtn")->trigger();
    EXPECT_EQ(List().rowCount(), 0);
    for (int i = 0; i < 2; ++i) Look();
    EXPECT_EQ(List().rowCount(), 1);
}

TEST_F(WatchedFolderTest, WhatComesAfterACancelledImportIsOfTheSamePatient) {
    Open({Picture("a.jpg"), Picture("b.jpg")}, 2);
    // Fires when the event loop next turns, which is inside the waiting of Import(). By then the
    // progress window exists and can be cancelled.
    QTimer::singleShot(0, form.get(), [this] { form->findChild<TProgressForm*>()->reject(); });
    Import(TImportInfoDialog::Close, [&](QDialog&) { Photograph("his.jpg"); });
    // One of the two pictures had left the list before the cancelling took effect. The import is
    // unfinished, so his.jpg joins the remaining one instead of waiting for another patient.
    EXPECT_EQ(List().rowCount(), 1);
    Look();
    EXPECT_EQ(List().rowCount(), 2);
}

TEST_F(ImportFormTest, ASecondEnterCancelsNoImport) {
    TProgressForm progress("Holm, Ida", nullptr);
    QSignalSpy cancelled(&progress, &TProgressForm::Cancelled);
    progress.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&progress));
    // Sent to whatever has the focus, as a second press of Return would be. Neither a default
    // button nor a focused one may turn it into a cancel.
    QTest::keyClick(progress.focusWidget(), Qt::Key_Return);
    EXPECT_TRUE(cancelled.isEmpty());
}

TEST_F(ImportFormTest, NoStudyBeginsWhilePicturesOfTheLastOneCome) {
    Open({Picture("a.jpg")}, 1);
    Type("edPatientLastName", "Holm");
    Type("edPatientID", "12");
    bool isAllowed = false, staysAllowed = true;
    // Opens another file while the result is shown and reads the button directly afterwards. It
    // has to be locked at once, not only when the file has been converted.
    answers.Use([&](QDialog& result) {
        auto* next = result.findChild<QPushButton*>("Button2");
        isAllowed = next->isEnabled();
        form->OpenFiles({Picture("b.jpg")});
        staysAllowed = next->isEnabled();
        return int(TImportInfoDialog::NextSeries);
    });
    form->findChild<QPushButton*>("Imp2DCMBtn")->click();
    // Becomes true only if the button was enabled at first. Without that, the check below would
    // prove nothing.
    ASSERT_TRUE(QTest::qWaitFor([&] { return isAllowed; }, patience));
    EXPECT_FALSE(staysAllowed);
}

TEST_F(ImportFormTest, ARawFileIsCheckedAgainstItsSettings) {
    const QString file = folder.path("scan.raw");
    const auto open = [&](qsizetype bytes, int expected) {
        WriteFile(file, QByteArray(bytes, 'x'));
        answers.Use([](QDialog& settings) {
            // Sets both sides to 10 without naming the boxes. With 12 bits in two bytes a picture
            // needs 10 * 10 * 2 = 200 bytes, so 199 must fail and 200 must pass.
            for (auto* side : settings.findChildren<QSpinBox*>()) side->setValue(10);
            settings.findChild<QComboBox*>("cbPixPres")->setCurrentText("12bit grayscale");
            return int(QDialog::Accepted);
        });
        Open({file}, expected);
    };
    open(199, 0);
    EXPECT_TRUE(answers.Asked().last().contains("Wrong image settings"))
        << answers.Asked().last().toStdString();
    open(200, 1);  // two bytes for each pixel
}

TEST_F(ImportFormTest, ClosingAsksWhilePicturesAreLeft) {
    Open({Picture("a.jpg")}, 1);
    // No answer is prepared, and without a clear Yes the pictures and the window have to stay.
    form->close();
    EXPECT_TRUE(form->isVisible());
    answers.Press(QMessageBox::Yes);
    form->close();
    EXPECT_FALSE(form->isVisible());
    EXPECT_EQ(List().rowCount(), 0);
}

TEST_F(ImportFormTest, EachWorklistEntryIsTakenAsIfItWereTheOnlyOne) {
    TWorklistSettings all;
    all.QueryPatName = all.QueryPatID = all.QueryPatBD = all.QueryAccNo = all.QueryStudyDescr = true;
    // The title stands in the fourth part of the name, behind an empty third one. The frame must
    // give it back, and must not leave it to the next entry.
    TStudyInfo first = orderOf("Doe^John^^Dr.", "1", "1.2.3");
    first.PatientBD = "19600131";
    const TStudyInfo second = orderOf("Roe", "2");
    auto* frame = form->findChild<TDIFrameCustom*>();
    frame->ShowWorklistEntry(first, all);
    EXPECT_EQ(frame->PatientName(), "Doe^John^^Dr.");
    frame->edStudyDescription->setText("typed");
    // This entry has no birth date, accession number or description. What came from the first
    // entry disappears, whereas the typed description stays.
    frame->ShowWorklistEntry(second, all);
    EXPECT_EQ(frame->PatientName(), "Roe");
    EXPECT_EQ(frame->PatientAge(), "");
    EXPECT_EQ(frame->edAccession->text(), "");
    EXPECT_EQ(frame->edStudyDescription->text(), "typed");
}

TEST_F(ImportFormTest, AStoredPatientHasABirthDateAndASex) {
    // Leaving the ID field makes the frame look for a stored patient, so the signal is sent after
    // both fields are filled.
    const auto type = [&](const QString& name, const QString& id) {
        Type("edPatientLastName", name);
        Type("edPatientID", id);
        emit form->findChild<QLineEdit*>("edPatientID")->editingFinished();
    };
    Open({Picture("a.jpg")}, 1);
    type("Holm", "12");
    auto* frame = form->findChild<TDIFrameCustom*>();
    frame->dtpBirth->SetDate({1960, 2, 3});
    frame->cbSex->setCurrentText("F");
    Import();

    Open({Picture("b.jpg")}, 1);
    frame->ClearInputMaskContent();
    // The ID alone is not enough: the stored 12 is Holm. With the right name the patient is found,
    // in small letters too.
    type("Berg", "12");
    EXPECT_FALSE(frame->PatientBirthDate().isValid()) << "another patient";
    type("holm", "12");
    EXPECT_EQ(frame->PatientBirthDate(), QDate(1960, 2, 3));
    EXPECT_EQ(frame->cbSex->currentText(), "F");
    frame->cbSex->setCurrentText("O");
    type("holm", "12");
    EXPECT_EQ(frame->cbSex->currentText(), "O") << "what the user chooses stays";
    // With ID 13 nobody is found, so the birth date that was filled in from the archive has to go
    // again.
    type("holm", "13");
    EXPECT_FALSE(frame->PatientBirthDate().isValid()) << "nobody keeps the birth date of another one";
}

TEST_F(ImportFormTest, AnOrderOfSomebodyElseGivesNoStudy) {
    TWorklistSettings& worklist = Info().GetDicomSettings()->Worklist;
    worklist.QueryPatName = worklist.QueryPatID = worklist.QueryStudyUID = worklist.QueryAccNo = true;
    const TStudyInfo order = orderOf("Doe^John", "1", "1.2.3");
    Open({Picture("a.jpg")}, 1);
    TakeOrder(order);
    Import();
    ASSERT_TRUE(Archive::Instance().Row("1.2.3"));

    // The user takes the same order again, and then types another person's name.
    Open({Picture("b.jpg")}, 1);
    TakeOrder(order);
    // The order's study 1.2.3 is already stored for Doe. After ID and name have changed, the
    // picture needs a study of its own, without the accession number of the order.
    Type("edPatientID", "2");
    Type("edPatientLastName", "Roe");
    Import();
    const SharedStudies studies = Archive::Instance().Find(TStudyInfo());
    ASSERT_EQ(studies.size(), 2);
    EXPECT_EQ(ImagesOf(*Archive::Instance().Row("1.2.3")).size(), 1);
    for (const TStudyInfo& study : studies)
        EXPECT_EQ(study.AccessionNumber, study.PatientID == "2" ? "" : "A1");

    // The order was corrected meanwhile. Its study is stored here as another person's.
    TStudyInfo corrected = order;
    // Same study UID, but another ID than the stored one. The program asks: Cancel stops the
    // import, and No stores the picture as a separate, third study. In both cases 1.2.3 keeps its
    // single image.
    corrected.PatientID = "3";
    Open({Picture("c.jpg")}, 1);
    TakeOrder(corrected);
    answers.Press(QMessageBox::Cancel);
    form->findChild<QPushButton*>("Imp2DCMBtn")->click();
    EXPECT_TRUE(answers.Asked().last().contains("Doe, John"));
    answers.Press(QMessageBox::No);
    Import();
    EXPECT_EQ(Archive::Instance().Find(TStudyInfo()).size(), 3);
    EXPECT_EQ(ImagesOf(*Archive::Instance().Row("1.2.3")).size(), 1);
}

// The former patient is Holm^Ida, whose data come from an order, a call or the study before.
TEST_F(ImportFormTest, WhoeverIsTypedOverAPatientGetsNothingOfHis) {
    TWorklistSettings& worklist = Info().GetDicomSettings()->Worklist;
    worklist = {};
    worklist.QueryPatName = worklist.QueryPatID = worklist.QueryPatBD = worklist.QueryPatSex =
        worklist.QueryAccNo = worklist.QueryStudyDate = worklist.QueryModality = true;
    TStudyInfo holm = orderOf("Holm^Ida", "12", "1.2.3");
    holm.PatientBD = "19600203";
    holm.PatientSex = "F";
    holm.StudyDate = "20200101";
    holm.Modalities = "MR";
    const auto* frame = form->findChild<TDIFrameCustom*>();
    // Clears the frame and fills it with Holm^Ida in one of four ways. The last two store her
    // first and then go on in the open window, so her data come from the study before; they differ
    // in the setting of cbDependencies and in the answer given.
    const auto fill = [&](const QString& source) {
        frame->btnClear->click();
        if (source == "order") return TakeOrder(holm);
        if (source == "call") return form->TakeCall(holm);
        TStudyInfo called = holm;
        called.StudyInstanceUID.clear();
        form->TakeCall(called);
        frame->cbDependencies->setCurrentIndex(source == "next study" ? 2 : 0);
        Open({Picture("a.jpg")}, 1);
        Import(source == "next study" ? TImportInfoDialog::NextStudy : TImportInfoDialog::NextSeries);
    };
    // One line for all fields, so that a failure shows them together. The date appears only as
    // "today" or as nothing, which tells a new study from the one of 2020.
    const auto shown = [&] {
        return QStringList{frame->PatientName(),
                           frame->PatientID(),
                           frame->PatientBirthDate().toString("yyyyMMdd"),
                           frame->cbSex->currentText(),
                           frame->edAccession->text(),
                           frame->StudyDate() == QDate::currentDate() ? "today" : "",
                           frame->cbModality->currentText()}
            .join('|')
            .toStdString();
    };
    constexpr char family[] = "edPatientLastName", given[] = "edPatientFirstName", id[] = "edPatientID",
                   birth[] = "dtpBirth";
    const QString born = FormatSettings().DateToStr({1999, 12, 31});
    // What is typed is entered in the order given. "Holmes" over "Holm" counts as a correction and
    // keeps everything; ID 13 alone drops the name and the rest. Values typed by the user survive,
    // even an accession number equal to the old one: A1 stays in the case where it was typed.
    const struct {
        QStringList sources;
        QList<std::pair<const char*, QString>> typed;
        std::string expected;
    } cases[] = {
        {{"order", "call"}, {{family, "Holmes"}}, "Holmes^Ida|12|19600203|F|A1||MR"},  // a correction
        {{"order", "call"}, {{family, "Berg"}, {id, "13"}}, "Berg|13||O||today|OT"},
        {{"order", "call"}, {{id, "13"}}, "|13||O||today|OT"},
        {{"order", "call"}, {{id, ""}, {family, ""}, {given, ""}, {family, "Berg"}}, "Berg|||O||today|OT"},
        {{"order"}, {{birth, born}, {given, "Jan"}, {id, "13"}}, "Holm^Jan|13|19991231|O||today|OT"},
        {{"next study"}, {{id, "13"}}, "|13||O||today|MR"},
        {{"next study"}, {{family, "holm"}}, "holm^Ida|12|19600203|F||today|MR"},
        {{"next study"}, {{"edAccession", "A1"}, {family, "Berg"}}, "Berg|||O|A1|today|MR"},
        {{"next study", "next of different studies"}, {{family, "Berg"}}, "Berg|||O||today|MR"},
        {{"next study"},
         {{birth, born}, {family, "Berg"}, {given, "Ida"}, {id, "12"}},
         "Berg^Ida|12|19991231|O||today|MR"},
        {{"next study"},
         {{family, "Berg"}, {family, "Holm"}, {given, "Ida"}, {id, "12"}},
         "Holm^Ida|12|19600203|F||today|MR"},  // the stored patient once more
    };
    for (const auto& [sources, typed, expected] : cases)
        for (const QString& source : sources) {
            fill(source);
            // Each field is left before the next one is filled, so the frame reacts after every
            // step and not only to the final state.
            for (const auto& [field, text] : typed) Enter(field, text);
            EXPECT_EQ(shown(), expected) << "after: " << source.toStdString();
        }
}

TEST_F(ImportFormTest, AFamilyNameThatWentWithTheFormerPatientIsAskedFor) {
    // The last constant is what Asked() holds when the result window appears with no question
    // before it, meaning that the import was accepted.
    constexpr char given[] = "edPatientFirstName", id[] = "edPatientID", nothing[] = "ImportInfoDialog";
    const struct {
        const char* former;
        QList<std::pair<const char*, QString>> typed;
        const char* asked;
    } cases[] = {
        {"Holm^Ida", {{id, "13"}, {given, "Jan"}}, "Missing: Last Name."},
        {"Holm^Ida", {{id, "13"}}, "Missing: Last Name."},
        {"Holm^Ida", {{given, "Jan"}, {id, ""}}, "Missing: Patient ID."},
        {"^Ida", {{id, "13"}, {given, "Jan"}}, nothing},
        {"^Ida", {}, nothing},
    };
    for (const auto& [former, typed, asked] : cases) {
        form->TakeCall(orderOf(former, "12"));
        // A refused import leaves its picture in the list for the next case. Only after an
        // accepted one is a new picture needed.
        if (!form->HasItems()) Open({Picture("a.jpg")}, 1);
        for (const auto& [field, text] : typed) Enter(field, text);
        const qsizetype before = answers.Asked().size();
        form->findChild<QPushButton*>("Imp2DCMBtn")->click();
        ASSERT_TRUE(QTest::qWaitFor([&] { return answers.Asked().size() > before; }, patience));
        // Takes the first thing asked after the press. A new ID removes the old name, so the last
        // name is missing; but "^Ida" had none from the start, and its absence is not questioned.
        EXPECT_TRUE(answers.Asked()[before].startsWith(asked)) << answers.Asked()[before].toStdString();
    }
}

TEST_F(ImportFormTest, ImagesThatHaveAPatientKeepHim) {
    Phantom anna(Phantom::CT), bert(Phantom::CT);
    anna.slices = bert.slices = 1;
    bert.patientName = "Berg^Bert";
    bert.patientId = "PH-2";
    const QStringList files = anna.write(folder.path("anna")) + bert.write(folder.path("bert"));
    QStringList taken;
    form->OnTakeOver = [&taken](const QStringList& objects) { taken = objects; };
    // Does not use Open(), because the number of rows does not show that the question was asked.
    // It waits until one more question is recorded and the reading has ended.
    const auto open = [&](const QStringList& opened, QMessageBox::StandardButton button) {
        answers.Press(button);
        const qsizetype asked = answers.Asked().size();
        form->show();
        form->OpenFiles(opened);
        EXPECT_TRUE(QTest::qWaitFor([&] { return answers.Asked().size() > asked && !form->IsConverting(); },
                                    patience));
    };
    open(files, QMessageBox::No);
    // The files are read in the background, so the two patients may be named in either order.
    EXPECT_TRUE(answers.Asked().last().contains("Phantom, Anna; Berg, Bert") ||
                answers.Asked().last().contains("Berg, Bert; Phantom, Anna"));
    EXPECT_EQ(List().rowCount(), 0);
    open(files, QMessageBox::Yes);
    // With Yes the objects go to the handler unchanged and do not enter the list.
    EXPECT_EQ(taken.size(), 2);
    EXPECT_EQ(List().rowCount(), 0);

    // The image of each patient can be taken as a picture, but not both together for one patient.
    open(files.mid(0, 1), QMessageBox::No);
    open(files.mid(1, 1), QMessageBox::No);
    ASSERT_EQ(List().rowCount(), 2);
    Type("edPatientID", "5");
    Type("edPatientLastName", "Doe");
    answers.Press(QMessageBox::Ok);
    form->findChild<QPushButton*>("Imp2DCMBtn")->click();
    // Both images are in the list as pictures, but their own patients differ. The import is
    // refused with the names, and nothing reaches the archive.
    EXPECT_TRUE(answers.Details().last().contains("Berg, Bert"));
    EXPECT_TRUE(Archive::Instance().IsEmpty());
}

TEST_F(ImportFormTest, WhatCannotBeStoredIsSaidBesideTheField) {
    Open({Picture("a.jpg")}, 1);
    // Presses the import button and returns the text of the first error label that is visible in
    // the window, or an empty text if there is none.
    const auto said = [&] {
        form->findChild<QPushButton*>("Imp2DCMBtn")->click();
        for (const QLabel* label : form->findChildren<QLabel*>())
            if (label->property("kind") == "danger" && label->isVisibleTo(form.get())) return label->text();
        return QString();
    };
    Type("edPatientID", "5");
    // 40 letters, the separator and 40 more make 81 characters, above the limit of 64 that the
    // message names. With "b" as the first name there are 42, which fits.
    Type("edPatientLastName", QString(40, 'a'));
    Type("edPatientFirstName", QString(40, 'b'));
    EXPECT_TRUE(said().contains("64"));
    Type("edPatientFirstName", "b");
    Type("dtpBirth", "31.31.1980");
    EXPECT_TRUE(said().contains("birth"));
    // An empty birth date is allowed, but an empty study date is not: it is reported just like one
    // with a month 31.
    Type("dtpBirth", "");
    for (const char* date : {"", "31.31.2025"}) {
        Type("dtpStudy", date);
        EXPECT_TRUE(said().startsWith("Study date:")) << date;
    }
    Type("dtpStudy", "24 12 2025");
    Import();
    const SharedStudies studies = Archive::Instance().Find(TStudyInfo());
    ASSERT_EQ(studies.size(), 1);
    EXPECT_EQ(studies[0]->StudyDay(), QDate(2025, 12, 24));
}

// Checks the names of an animal and its owner, and that Tab leads through all pages.
TEST_F(ImportFormTest, AnAnimalHasItsOwner) {
    // The folder is used as a prefix for the name of the settings file, hence the slash at its
    // end.
    TDIFrameVet frame(folder.path() + '/');
    frame.show();
    // The family name is the owner's and the given name the animal's.
    frame.SetPatientName("Smith, Rex");
    EXPECT_EQ(frame.edRespPersonLast->text() + frame.edAnimalName->text(), "SmithRex");
    frame.cbSpecies->setEditText("Dog");
    frame.findChild<QToolButton*>("btnAddSpecies")->click();
    frame.cbBreed->setEditText("Spitz");
    frame.findChild<QToolButton*>("btnAddBreed")->click();
    // Each species has a section of its own for its breeds, named after it: "Dog" gives
    // "DogBreed".
    EXPECT_TRUE(IniFile(folder.path("ImportToDicom.ini")).ValueExists("DogBreed", "Spitz"));

    auto* pages = frame.findChild<QTabWidget*>();
    frame.activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&frame));
    frame.cbSexNeutered->setFocus();
    // The limit of 30 ends the loop if the focus goes round in a circle; the check below then
    // fails instead of the test hanging.
    for (int i = 0; i < 30 && !frame.edAID->hasFocus(); ++i)
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Tab);
    EXPECT_TRUE(frame.edAID->hasFocus());
    EXPECT_EQ(pages->currentIndex(), 2);
    EXPECT_FALSE(pages->widget(0)->isVisible());
    EXPECT_FALSE(pages->widget(1)->isVisible());
    // edAID is the last field on the last page, and from there Tab has to leave the pages for the
    // study date.
    QTest::keyClick(&frame, Qt::Key_Tab);
    EXPECT_TRUE(frame.dtpStudy->hasFocus());

    frame.findChild<QToolButton*>("btnRemoveSpecies")->click();
    EXPECT_FALSE(IniFile(folder.path("ImportToDicom.ini")).SectionExists("DogBreed"));
    // Even without an entry the section has to stay, because its presence decides whether the
    // program works for animals.
    EXPECT_TRUE(IniFile(folder.path("ImportToDicom.ini")).SectionExists("Species")) << "it makes the edition";
}

// The values that the form writes into an object, by element.
static QMap<TTagArray, QString> elementsOf(const TDIFrameVet& frame) {
    FinalObject object;
    frame.TakeInto(object);
    QMap<TTagArray, QString> elements;
    for (const auto& [tag, text] : object.elements) elements[tag] = text;
    return elements;
}

TEST_F(ImportFormTest, TheNextAnimalHasItsOwnOwner) {
    TWorklistSettings all;
    all.QueryPatName = all.QueryPatID = true;
    TDIFrameVet frame(folder.path() + '/');
    frame.edAnimalID->setText("1");
    frame.edAnimalName->setText("Rex");
    frame.edRespPersonLast->setText("Smith");
    frame.edOwnerMail->setText("smith@example.org");
    frame.cbSpecies->setEditText("Dog");
    EXPECT_EQ(elementsOf(frame)[Tag::ResponsiblePerson], "Smith");

    // Marks the present texts as those of the former animal. What is typed afterwards belongs to
    // the next one, so only the studbook name survives the order for Bella.
    frame.TextsAreGiven();  // the next study begins
    frame.edStudbookName->setText("typed for the next");
    frame.ShowWorklistEntry(orderOf("Bella", "2"), all);
    QMap<TTagArray, QString> bella = elementsOf(frame);
    EXPECT_EQ(bella[Tag::PatientName], "Bella");
    EXPECT_FALSE(bella.contains(Tag::ResponsiblePerson)) << "an animal does not own itself";
    EXPECT_FALSE(bella.contains(Tag::PatientsAddress));
    EXPECT_FALSE(bella.contains(Tag::PatientSpeciesDescription));
    EXPECT_EQ(bella[Tag::OtherPatientNames], "typed for the next");

    // The name is passed on as it came, but its first part is not taken for a responsible person,
    // since the order does not say so.
    frame.ShowWorklistEntry(orderOf("Jones^Tom", "3"), all);
    EXPECT_EQ(elementsOf(frame)[Tag::PatientName], "Jones^Tom");
    EXPECT_FALSE(elementsOf(frame).contains(Tag::ResponsiblePerson)) << "nobody has named one";
    // With an organisation as the owner, its name replaces the first part: Jones^Tom becomes City
    // Zoo^Tom.
    frame.rbRespOrg->setChecked(true);
    frame.edRespOrg->setText("City Zoo");
    EXPECT_EQ(elementsOf(frame)[Tag::PatientName], "City Zoo^Tom");
    EXPECT_EQ(elementsOf(frame)[Tag::ResponsibleOrganization], "City Zoo");

    // An order for the same animal keeps the values that were entered for it.
    frame.ShowWorklistEntry(orderOf("City Zoo^Tom", "3"), all);
    EXPECT_EQ(elementsOf(frame)[Tag::ResponsibleOrganization], "City Zoo");
    frame.ShowWorklistEntry(orderOf("Smith^Rex", "1"), all);
    EXPECT_EQ(elementsOf(frame)[Tag::PatientName], "Smith^Rex");
    EXPECT_FALSE(elementsOf(frame).contains(Tag::ResponsibleOrganization));
}

TEST_F(ImportFormTest, AnAnimalThatIsTypedOverAnotherGetsItsOwnOwner) {
    TDIFrameVet frame(folder.path() + '/');
    frame.SetPatientID("1");
    frame.SetPatientName("Smith^Rex");
    frame.edOwnerMail->setText("smith@example.org");
    frame.edAID->setText("chip 1");
    frame.cbSpecies->setEditText("Dog");
    frame.TextsAreGiven();  // the next study begins
    // Typed after the mark, like the new animal name. Both stay, while owner, ID, address, chip
    // and species came before it and are dropped.
    frame.cbBreed->setEditText("Spitz");
    frame.edAnimalName->setText("Bella");
    frame.ForgetFormerPatient({{}, frame.PatientName()});
    const QMap<TTagArray, QString> bella = elementsOf(frame);
    EXPECT_EQ(bella[Tag::PatientName], "^Bella");
    EXPECT_EQ(bella[Tag::PatientID], "");
    EXPECT_FALSE(bella.contains(Tag::PatientsAddress));
    EXPECT_FALSE(bella.contains(Tag::PatientSpeciesDescription));
    EXPECT_EQ(bella[Tag::PatientBreedDescription], "Spitz");
    EXPECT_EQ(frame.edAID->text(), "");
    EXPECT_EQ(frame.Missing(true), QStringList({"Owner", "Animal ID"}));

    frame.rbRespOrg->setChecked(true);
    frame.edRespOrg->setText("City Zoo");
    // Makes Bella and City Zoo the former texts. Only "Farm" is typed afterwards, so the name
    // consists of the owner alone.
    frame.TextsAreGiven();
    frame.edRespOrg->setText("Farm");
    frame.ForgetFormerPatient({{}, frame.PatientName()});
    EXPECT_EQ(elementsOf(frame)[Tag::PatientName], "Farm");
}

TEST_F(ImportFormTest, AnAnimalIsFoundByItsOwnName) {
    Phantom animal(Phantom::CT);
    animal.slices = 1;
    animal.patientName = "Smith^Rex";
    ASSERT_NE(ImportFileToDatabase(animal.write(folder.path("animal"))[0], false), "");
    const auto found = [](const char* name) {
        TStudyInfo filter;
        filter.PatientName = name;
        return Archive::Instance().Find(filter).size();
    };
    // The pattern is compared with the start of the whole name, Smith^Rex, so the animal's part is
    // not found yet.
    EXPECT_EQ(found("rex*"), 0);
    IniFile lists(Info().CommonAppDataDir() + "ImportToDicom.ini");
    lists.WriteString("Species", "Dog", {});
    // The entry has to be in the file before the edition is determined anew. From then on a search
    // also compares the second part of the name.
    lists.UpdateFile();
    Info().DetermineIsVetVersion();
    EXPECT_EQ(found("rex*"), 1);
    EXPECT_EQ(found("smith*"), 1);
    // Still anchored: a match must begin where a part of the name begins, not in the middle of
    // "Rex".
    EXPECT_EQ(found("ex*"), 0);
}

TEST_F(ImportFormTest, EveryCommandRuns) {
    Open({Picture("a.jpg")}, 1);
    const QStringList ran = TriggerEveryCommand(*form->Commands());
    // Makes sure that commands were really triggered; with an empty list the test would pass
    // without running anything.
    EXPECT_TRUE(ran.contains("RotateRight"));
    // Commands such as turning the picture can start a conversion, which has to end before the
    // window is taken down.
    ASSERT_TRUE(QTest::qWaitFor([&] { return !form->IsConverting(); }, patience));
}
