/*
 * Drives the form for modifying studies against a real archive in a temporary installation. The
 * tests write phantom files, import them, load the study's row and often its series into the form,
 * and then change values through the table models, through orders or by keys. Accepting runs in
 * the background, so a test waits for the form's result before it reads back the archive rows or
 * the stored files. Settings, archive and worker pool are shared by the whole process; the fixture
 * therefore sets them up before each test and releases them after it.
 */
#include <gtest/gtest.h>

#include <QApplication>
#include <QClipboard>
#include <QDir>
#include <QLineEdit>
#include <QPushButton>
#include <QTest>

#include "core/Config.h"
#include "core/Singleton.h"
#include "core/Workers.h"
#include "database/Archive.h"
#include "database/ImportFileToDatabase.h"
#include "database/Registration.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/Tags.h"
#include "dicom/Uids.h"
#include "import/AttributeTable.h"
#include "import/ModifyDcmForm.h"
#include "platform/Installation.h"
#include "support/DcmtkTools.h"
#include "support/Phantom.h"
#include "support/TestInstallation.h"
#include "ui/PreparedAnswers.h"

namespace {

class ModifyFormTest : public testing::Test {
protected:
    // The order counts: the installation has to stand before the settings are initialised, and
    // both before the archive is opened. Open returns an error text, so an empty string means
    // success.
    void SetUp() override {
        ASSERT_TRUE(Installation::prepare(nullptr));
        TConfig::GetInstance()->GetInfo()->InitializeObject();
        ASSERT_EQ(Archive::Instance().Open(), QString());
    }
    // Tasks in the pool may still use the singletons, so they have to end before these are freed.
    void TearDown() override {
        Workers().waitForDone();
        FreeAllSingletons();
    }

    // A member is constructed before SetUp and destroyed after TearDown, so the folder outlives
    // the archive that was opened in it.
    const TestInstallation folder;
};

}  // namespace

// Gives two orders to one form. A value from the first order that the second one lacks must not
// stay, while a value the user typed must.
TEST_F(ModifyFormTest, TheLastOrderCountsAndWhatWasTypedStays) {
    Phantom phantom(Phantom::CT);
    phantom.slices = 1;
    ASSERT_NE(ImportFileToDatabase(phantom.write(folder.path("source"))[0], false), "");
    // The second patient is needed at the end of the first block, where the form is pointed at a
    // study that belongs to somebody else.
    Phantom other(Phantom::CT);
    other.slices = 1;
    other.patientName = "Berg^Ole";
    other.patientId = "PH-2";
    ASSERT_NE(ImportFileToDatabase(other.write(folder.path("other"))[0], false), "");
    TWorklistSettings& worklist = TConfig::GetInstance()->GetInfo()->GetDicomSettings()->Worklist;
    // All switches are turned on before an order is taken, so that the expectations do not depend
    // on their defaults.
    worklist.QueryPatName = worklist.QueryPatID = worklist.QueryAccNo = worklist.QueryRefPhys = true;
    worklist.QueryStudyDescr = worklist.QueryStudyUID = worklist.QueryPatBD = true;
    worklist.QueryPatSex = worklist.QueryStudyDate = true;
    {
        TModifyDcmForm form;
        form.LoadStudy(*Archive::Instance().Row(phantom.studyUid));
        // The model is reached through the table's object name. The cast is unchecked and relies
        // on the table holding an AttributeModel. As a reference, it shows and changes what the
        // form itself works with.
        auto& values =
            *static_cast<AttributeModel*>(form.findChild<AttributeTable*>("ModifyGridStudy")->model());
        const auto value = [&](TTagArray tag) { return values.Value(tag).toStdString(); };
        TStudyInfo order;
        order.PatientName = "Doe^John";
        order.PatientID = "1";
        order.PatientBD = "19700101";
        order.StudyDescription = "Knee";
        order.StudyInstanceUID = "1.2.3";
        order.PhysiciansName = "House";
        order.AccessionNumber = "A1";
        form.TakeOrder(order);
        EXPECT_EQ(value(Tag::StudyDescription), "Knee");
        values.SetValue(Tag::PatientsWeight, "80");
        // Empties all fields, so the second order has a name, an ID and a study UID, but no
        // description, birth date, physician or accession number.
        order = {};
        order.PatientName = "Roe^Jane";
        order.PatientID = "2";
        order.StudyInstanceUID = "1.2.4";
        form.TakeOrder(order);
        EXPECT_EQ(value(Tag::PatientName), "Roe^Jane");
        // "Knee" came from the first order. As the second has no description, the stored one
        // returns.
        EXPECT_EQ(value(Tag::StudyDescription), phantom.studyDescription.toStdString());
        // These three do not keep A1, House and 1970 from the first order, which would be another
        // patient's data. They become empty.
        for (const TTagArray tag :
             {Tag::AccessionNumber, Tag::ReferringPhysiciansName, Tag::PatientsBirthDate})
            EXPECT_EQ(value(tag), "");
        // The weight was set by hand between the two orders, so taking the second one leaves it
        // alone.
        EXPECT_EQ(value(Tag::PatientsWeight), "80");

        // The user types a third patient, to whom the order's study does not belong.
        values.SetValue(Tag::PatientName, "Roe^Jane Mary");
        // The name was extended but the ID is still 2, so the order's study UID stays. With ID 3
        // the patient is another one, and the UID falls back to the study's own.
        EXPECT_EQ(value(Tag::StudyInstanceUID), "1.2.4");
        values.SetValue(Tag::PatientID, "3");
        EXPECT_EQ(value(Tag::StudyInstanceUID), phantom.studyUid.toStdString());

        // This patient cannot be put into another patient's stored study either.
        PreparedAnswers answers;
        // The answer has to be prepared before the click, because the message appears while the
        // click is being handled.
        answers.Press(QMessageBox::Ok);
        values.SetValue(Tag::StudyInstanceUID, other.studyUid);
        form.findChild<QPushButton*>("btnAccept")->click();
        // With value(0) a missing message gives an empty text and a failed expectation, where an
        // index would run out of range. The message shows the stored "Berg^Ole" with a comma.
        EXPECT_TRUE(answers.Asked().value(0).contains("Berg, Ole"));
        // The typed ID 3 did not reach the archive: the row still has the ID with which it was
        // imported.
        EXPECT_EQ(Archive::Instance().Row(phantom.studyUid)->PatientID, phantom.patientId);
    }
    {
        // An older study that the patient brings has another hospital's ID.
        TModifyDcmForm form;
        form.LoadStudy(*Archive::Instance().Row(phantom.studyUid));
        const auto& values =
            *static_cast<AttributeModel*>(form.findChild<AttributeTable*>("ModifyGridStudy")->model());
        // Lists the rows that differ from the loaded study, in the order of the table. A value
        // that an order repeats unchanged does not appear, which is why name, birth date and sex
        // are missing below.
        const auto changed = [&] {
            QStringList names;
            for (const Attribute& row : values.Rows())
                if (row.IsChanged()) names << row.name;
            return names.join(", ").toStdString();
        };
        TStudyInfo order;
        order.PatientName = phantom.patientName;
        order.PatientID = "4711";
        order.PatientBD = phantom.birthDate;
        order.PatientSex = phantom.sex;
        // The order agrees with the phantom in name, birth date and sex, but is for another day.
        // It therefore counts for the patient and not for this study: the ID is taken, while
        // description, physician, accession number and study UID are left out.
        order.StudyDate = "20270102";
        order.StudyDescription = "Knee";
        order.StudyInstanceUID = "1.2.3";
        order.PhysiciansName = "House";
        order.AccessionNumber = "A2";
        form.TakeOrder(order);
        EXPECT_EQ(changed(), "Patient ID");
        // With the study's own date the same order also describes the study, and its four study
        // values are taken besides the ID.
        order.StudyDate = phantom.studyDate;
        form.TakeOrder(order);
        EXPECT_EQ(changed(),
                  "Patient ID, Accession number, Study description, Referring physician's name, Study "
                  "instance UID");
    }
}

// The study has values that the form would not accept as new input: no patient ID, and an
// accession number of 32 characters where DICOM allows 16. Changing other values must neither
// shorten, fill nor complain about them.
TEST_F(ModifyFormTest, ACorrectionChangesWhatWasCorrectedAndNothingElse) {
    Phantom phantom(Phantom::CT);
    phantom.slices = 1;
    phantom.patientId.clear();
    phantom.accessionNumber = "A number of more than 16 letters";
    for (const char* series : {"first", "second"}) {
        // A new series UID for each file puts the two images into two series of the same study.
        phantom.seriesUid = GenerateUID(3);
        ASSERT_NE(ImportFileToDatabase(phantom.write(folder.path(series))[0], false), "");
    }
    TModifyDcmForm form;
    form.LoadStudy(*Archive::Instance().Row(phantom.studyUid));
    // One of the two series is loaded. The other has to be in the same study afterwards.
    form.LoadSeries({Archive::Instance().SeriesOf(phantom.studyUid).value(0)});
    form.show();
    auto* table = form.findChild<AttributeTable*>("ModifyGridStudy");
    auto& values = *static_cast<AttributeModel*>(table->model());
    // Edits a value as people do: a click opens the field, the next one leaves it.
    const auto edit = [&](TTagArray tag, const QString& text) {
        for (int row = 0; row < values.rowCount(); ++row) {
            if (values.Rows()[row].tag != tag) continue;
            table->setCurrentIndex(values.index(row, 1));
            QTest::qWait(1);  // the former field closes
            // Takes the first line edit found in the table, so a former field that still existed
            // could receive the text instead.
            auto* field = table->findChild<QLineEdit*>();
            ASSERT_TRUE(field);
            QTest::keyClicks(field, text);
        }
        // Moving to another row closes the field and hands its text to the model. Without this the
        // value would still be the old one when the test reads it.
        table->setCurrentIndex(values.index(0, 1));
    };
    // Opens the long number and leaves it without typing. The field must not cut it to the
    // permitted length.
    edit(Tag::AccessionNumber, {});
    EXPECT_EQ(values.Value(Tag::AccessionNumber), phantom.accessionNumber);
    // Eight digits are read as day, month and year: 24, 12 and 2025 become 24 Dec 2025.
    edit(Tag::StudyDate, "24122025");
    EXPECT_EQ(values.Value(Tag::StudyDate), "24 Dec 2025");
    edit(Tag::PatientsSex, "o");
    EXPECT_EQ(values.Value(Tag::PatientsSex), "O");
    edit(Tag::StudyDescription, "Knee");

    // No button is prepared, because no question is expected. If one came, its text would be in
    // Asked() and be printed with the failure.
    const PreparedAnswers answers;
    form.findChild<QPushButton*>("btnAccept")->click();
    EXPECT_TRUE(QTest::qWaitFor([&] { return form.result() == QDialog::Accepted; }, 60000));
    EXPECT_TRUE(answers.Asked().isEmpty()) << answers.Asked().value(0).toStdString();
    // The correction of one series has not split the study or lost the series that was not loaded.
    EXPECT_EQ(Archive::Instance().SeriesOf(phantom.studyUid).size(), 2);
    const TStudyInfo study = *Archive::Instance().Row(phantom.studyUid);
    EXPECT_EQ(study.PatientID, "");
    EXPECT_EQ(study.AccessionNumber, phantom.accessionNumber);

    // The name of an order is taken as it is, also with a comma.
    TConfig::GetInstance()->GetInfo()->GetDicomSettings()->Worklist.QueryPatName = true;
    TStudyInfo order;
    // The caret separates family name and given name, so the comma belongs to the family name and
    // must not be taken for a separator.
    order.PatientName = "Meier, geb. Huber^Anna";
    TModifyDcmForm whole;
    // No series is loaded here, so the change is meant for the whole study. The loop below looks
    // into the images of both series.
    whole.LoadStudy(study);
    whole.TakeOrder(order);
    whole.findChild<QPushButton*>("btnAccept")->click();
    EXPECT_TRUE(QTest::qWaitFor([&] { return whole.result() == QDialog::Accepted; }, 60000));
    // Reads the name from the stored files, because a right row in the database would not prove
    // that the files were changed.
    for (const TSeriesInfo& series : Archive::Instance().SeriesOf(phantom.studyUid))
        for (const TImageInfo& image : Archive::Instance().ImagesOf(phantom.studyUid, series.SerInstUID))
            EXPECT_EQ(TdcmHdrObj(image.ImgFilename).ReadTagValue(Tag::PatientName), order.PatientName);
}

// Fills in the form with the keyboard alone. The path through the values is name, ID, other IDs,
// accession number and birth date; Tab and Return lead on, Backtab leads back.
TEST_F(ModifyFormTest, WhatIsTypedArrivesInTheNextValue) {
    Phantom phantom(Phantom::CT);
    phantom.slices = 1;
    ASSERT_NE(ImportFileToDatabase(phantom.write(folder.path("source"))[0], false), "");
    TModifyDcmForm form;
    form.LoadStudy(*Archive::Instance().Row(phantom.studyUid));
    form.LoadSeries(Archive::Instance().SeriesOf(phantom.studyUid));
    form.show();
    // Keys are sent to the widget that has the focus, and there is none until the window is
    // active.
    ASSERT_TRUE(QTest::qWaitForWindowActive(&form));
    // The focus widget is looked up for each key, since leaving a value moves the focus to another
    // field.
    const auto press = [](int key, Qt::KeyboardModifiers modifiers = Qt::NoModifier) {
        QTest::keyClick(QApplication::focusWidget(), Qt::Key(key), modifiers);
    };
    const auto type = [&](const QString& text, int key) {
        QTest::keyClicks(QApplication::focusWidget(), text);
        press(key);
    };
    const auto value = [&](const char* table, TTagArray tag) {
        return static_cast<AttributeModel*>(form.findChild<AttributeTable*>(table)->model())
            ->Value(tag)
            .toStdString();
    };
    // Nothing is clicked first: once the form is shown, the focus is already in the patient's
    // name.
    type("Phantom^Anna-Maria", Qt::Key_Tab);  // replaces the name
    type("4711", Qt::Key_Return);
    {  // a number is copied from another window
        // The field for the other IDs is open when this window takes the focus away. After the
        // return, pasting must still reach that field. The block ends before the form is
        // activated, so the other window is gone by then.
        QWidget other;
        other.show();
        other.activateWindow();
        ASSERT_TRUE(QTest::qWaitForWindowActive(&other));
        QGuiApplication::clipboard()->setText("4712");
    }
    form.activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&form));
    press(Qt::Key_V, Qt::ControlModifier);
    press(Qt::Key_Tab);
    // Going backwards has to store the text as well. Backtab leads to the other IDs, and the next
    // Tab returns to the accession number.
    type("B-2", Qt::Key_Backtab);
    press(Qt::Key_Tab);
    EXPECT_EQ(value("ModifyGridStudy", Tag::PatientName), "Phantom^Anna-Maria");
    EXPECT_EQ(value("ModifyGridStudy", Tag::PatientID), "4711");
    EXPECT_EQ(value("ModifyGridStudy", Tag::OtherPatientIDs), "4712");
    EXPECT_EQ(value("ModifyGridStudy", Tag::AccessionNumber), "B-2");

    press(Qt::Key_Escape);  // a closed value, too, leads on to the next one
    press(Qt::Key_Tab);
    type("31.12.1960", Qt::Key_Return);
    EXPECT_EQ(value("ModifyGridStudy", Tag::PatientsBirthDate), "31 Dec 1960");

    // A click leads back to the value that was left last, and typing begins at once.
    const auto* study = form.findChild<AttributeTable*>("ModifyGridStudy");
    // Return had led past the birth date, so Backtab makes it the current value again. The button
    // then takes the focus out of the table, but the current index stays.
    press(Qt::Key_Backtab);
    form.findChild<QPushButton*>("btnWorkList")->setFocus();
    // The click hits the cell that is already current, so no change of the current index can open
    // the field. visualRect is in coordinates of the viewport, which is why the viewport gets the
    // click.
    QTest::mouseClick(study->viewport(), Qt::LeftButton, {},
                      study->visualRect(study->currentIndex()).center());
    type("30.12.1960", Qt::Key_Tab);
    EXPECT_EQ(value("ModifyGridStudy", Tag::PatientsBirthDate), "30 Dec 1960");

    // From the last value of the study Tab leads to the first one of the series, and back.
    while (study->currentIndex().row() < study->model()->rowCount() - 1) press(Qt::Key_Tab);
    press(Qt::Key_Tab);
    // The text goes into the first value of the series, the modality, and is stored in capitals.
    // Backtab then leaves the series for the last value of the study.
    type("mr", Qt::Key_Backtab);
    EXPECT_EQ(value("ModifyGridSeries", Tag::Modality), "MR");
    EXPECT_TRUE(study->isAncestorOf(QApplication::focusWidget()));

    const PreparedAnswers answers;
    // Earlier Return led on to the next value. From the last value of the study it accepts the
    // form.
    press(Qt::Key_Return);
    ASSERT_TRUE(QTest::qWaitFor([&] { return form.result() == QDialog::Accepted; }, 60000));
    EXPECT_TRUE(answers.Asked().isEmpty()) << "an only series takes its study along";
    const TStudyInfo stored = *Archive::Instance().Row(phantom.studyUid);
    EXPECT_EQ(stored.PatientID, "4711");
    EXPECT_EQ(stored.AccessionNumber, "B-2");
    // The study's row follows the new modality of its one series.
    EXPECT_EQ(stored.Modalities, "MR");
}

// Corrects patient, body part and side of a one-series study, then lets uncorrected images arrive.
// The patient has to reach all images of the study, body part and series side those of the series,
// and the side of an image just the image that was there.
TEST_F(ModifyFormTest, OfAnOnlySeriesThePatientIsTheStudysAndTheSideItsOwn) {
    Phantom film(Phantom::Radiograph);
    film.slices = 2;
    // Gives each file sides that disagree: R for the series in (0020,0060), L for the image in
    // (0020,0062). The body part is HAND. The option -nb keeps dcmodify from leaving backup files.
    const auto taken = [&](const char* name) {
        const QStringList files = film.write(folder.path(name));
        for (const QString& file : files)
            output("dcmodify",
                   {"-nb", "-i", "(0020,0060)=R", "-i", "(0020,0062)=L", "-i", "(0018,0015)=HAND", file});
        return files;
    };
    // Joins name, body part, side of the series and side of the image, in this order, as in
    // "Berg^Ole FOOT R L".
    const auto stored = [&](const QString& file) {
        const TdcmHdrObj header(file);
        QStringList values;
        for (const TTagArray tag :
             {Tag::PatientName, Tag::BodyPartExamined, Tag::Laterality, Tag::ImageLaterality})
            values << header.ReadTagValue(tag);
        return values.join(' ').toStdString();
    };
    const QStringList first = taken("first");
    // Imports one of the two images. The other is kept back until the correction is done.
    ASSERT_NE(ImportFileToDatabase(first[0], false), "");
    TModifyDcmForm form;
    form.LoadStudy(*Archive::Instance().Row(film.studyUid));
    form.LoadSeries(Archive::Instance().SeriesOf(film.studyUid));
    form.show();
    const auto values = [&](const char* table) {
        return static_cast<AttributeModel*>(form.findChild<AttributeTable*>(table)->model());
    };
    EXPECT_EQ(values("ModifyGridSeries")->Value(Tag::Laterality), "L") << "as the picture shows it";
    values("ModifyGridStudy")->SetValue(Tag::PatientName, "Berg^Ole");
    values("ModifyGridSeries")->SetValue(Tag::BodyPartExamined, "FOOT");
    values("ModifyGridSeries")->SetValue(Tag::Laterality, "R");
    const PreparedAnswers answers;
    form.findChild<QPushButton*>("btnAccept")->click();
    ASSERT_TRUE(QTest::qWaitFor([&] { return form.result() == QDialog::Accepted; }, 60000));
    EXPECT_TRUE(answers.Asked().isEmpty()) << answers.Asked().value(0).toStdString();

    // Now come the other image of this series and the next film, both under the former name. The device sends
    // the series once more.
    for (const QString& file : {first[1], first[0], first[1]})
        ASSERT_NE(ImportFileToDatabase(file, false), "");
    // Remembers the UID of the corrected series and gives the phantom a new one in the same step,
    // so the next files form a second series of the same study.
    const QString series = std::exchange(film.seriesUid, GenerateUID(3));
    ASSERT_NE(ImportFileToDatabase(taken("next")[0], false), "");
    const QList<TImageInfo> corrected = Archive::Instance().ImagesOf(film.studyUid, series),
                            next = Archive::Instance().ImagesOf(film.studyUid, film.seriesUid);
    ASSERT_EQ(corrected.size(), 2);
    // This image was stored when the side was corrected, so its own side became R too.
    EXPECT_EQ(stored(corrected[0].ImgFilename), "Berg^Ole FOOT R R");
    EXPECT_EQ(stored(corrected[1].ImgFilename), "Berg^Ole FOOT R L") << "it can show the other hand";
    ASSERT_EQ(next.size(), 1);
    // Another series takes the corrected name from the study, but keeps its own body part and
    // sides.
    EXPECT_EQ(stored(next[0].ImgFilename), "Berg^Ole HAND R L");
}

// Two images of one series are marked L and L, or L and R. A side can be corrected just in the
// first case, so the row for it has to be missing in the second. This is tried with separate files
// and with one file of several frames.
TEST_F(ModifyFormTest, ASeriesOfBothSidesHasNoneToCorrect) {
    for (const Phantom::Kind kind : {Phantom::Radiograph, Phantom::EnhancedMR})
        for (const QString second : {"L", "R"}) {
            Phantom breasts(kind);
            breasts.slices = 2;
            const QStringList files = breasts.write(folder.path(breasts.studyUid));
            for (int image = 0; image < 2; ++image) {
                // In a file of several frames the side is in the item of each frame, so the path
                // contains the frame's number. Otherwise each file has one side of its own.
                const QString side = image == 0 ? "L" : second,
                              place = breasts.isMultiFrame()
                                          ? QString("(5200,9230)[%1].(0020,9071)[0].(0020,9072)=").arg(image)
                                          : "(0020,0062)=";
                // A multi-frame phantom has one file. For image 1 value() then falls back to
                // files[0], and both sides go into the same file.
                output("dcmodify", {"-nb", "-i", place + side, files.value(image, files[0])});
            }
            for (const QString& file : files) ASSERT_NE(ImportFileToDatabase(file, false), "");
            TModifyDcmForm form;
            form.LoadStudy(*Archive::Instance().Row(breasts.studyUid));
            form.LoadSeries(Archive::Instance().SeriesOf(breasts.studyUid));
            // The tasks have to end first, since what they post can be delivered afterwards.
            Workers().waitForDone();
            QCoreApplication::sendPostedEvents();  // the form learns what the images name
            const auto& rows =
                static_cast<AttributeModel*>(form.findChild<AttributeTable*>("ModifyGridSeries")->model())
                    ->Rows();
            // The comparison gives 1 or 0: one row for L and L, none for L and R.
            EXPECT_EQ(std::count_if(rows.begin(), rows.end(),
                                    [](const Attribute& row) { return row.tag == Tag::Laterality; }),
                      second == "L");
        }
}

// After btnAnonymize the form must not start without a deliberate click, neither with the name
// still missing nor with a pseudonym typed.
TEST_F(ModifyFormTest, AnAnonymousStudyGetsTheTypedPseudonym) {
    Phantom phantom(Phantom::CT);
    phantom.slices = 1;
    ASSERT_NE(ImportFileToDatabase(phantom.write(folder.path("source"))[0], false), "");
    TModifyDcmForm form;
    form.LoadStudy(*Archive::Instance().Row(phantom.studyUid));
    form.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&form));
    QTest::mouseClick(form.findChild<QPushButton*>("btnAnonymize"), Qt::LeftButton);
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    EXPECT_FALSE(form.IsWorking()) << "the name would be gone for good";
    form.findChild<QPushButton*>("btnCancel")->setFocus();
    // Return presses the button that has the focus, here Cancel, and the form closes.
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    EXPECT_FALSE(form.isVisible());
    // The same form appears again without loading the study anew, and the typed text goes to the
    // widget that then has the focus.
    form.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&form));
    QTest::keyClicks(QApplication::focusWidget(), "Subject-017");
    // Even with the pseudonym in place, two Returns do not start the work. The click on btnAccept
    // does.
    for (int i = 0; i < 2; ++i) QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    EXPECT_FALSE(form.IsWorking());
    form.findChild<QPushButton*>("btnAccept")->click();
    ASSERT_TRUE(QTest::qWaitFor([&] { return form.result() == QDialog::Accepted; }, 60000));
    EXPECT_EQ(Archive::Instance().Row(phantom.studyUid)->PatientName, "Subject-017");
}

// The form knows the patient from the time it was loaded. If the device corrects the name
// meanwhile, accepting a new description must not write the old name back.
TEST_F(ModifyFormTest, ANewDescriptionLeavesThePatientWhomTheDeviceHasCorrected) {
    Phantom phantom(Phantom::CT);
    phantom.slices = 2;
    // Writes all files under the given name, but enters just the first ones. With 0 images nothing
    // arrives. A file's rows are entered once it has been placed.
    const auto send = [&](const QString& patient, int images) {
        phantom.patientName = patient;
        const PlacingOptions ofDevice{Archive::Instance().Box().folder(), false, false, {phantom.studyUid}};
        for (const QString& file : phantom.write(folder.path("sent")).mid(0, images)) {
            const auto placed = PlaceFile(file, ofDevice);
            ASSERT_TRUE(placed && EnterRows(*placed));
        }
    };
    // Changes the description while the device sends images again. Returns the names in the images.
    const auto describe = [&](const QString& patient, int images) {
        TModifyDcmForm form;
        form.LoadStudy(*Archive::Instance().Row(phantom.studyUid));
        // The form must have learnt the old names before the device sends new ones; otherwise it
        // would not be out of date when it is accepted.
        Workers().waitForDone();
        QCoreApplication::sendPostedEvents();  // the form learns whom the images name
        send(patient, images);
        static_cast<AttributeModel*>(form.findChild<AttributeTable*>("ModifyGridStudy")->model())
            ->SetValue(Tag::StudyDescription, "Knee");
        form.findChild<QPushButton*>("btnAccept")->click();
        EXPECT_TRUE(QTest::qWaitFor([&] { return form.result() == QDialog::Accepted; }, 60000));
        std::string names;
        for (const TImageInfo& image : Archive::Instance().ImagesOf(phantom.studyUid, phantom.seriesUid)) {
            const TdcmHdrObj header(image.ImgFilename);
            EXPECT_EQ(header.ReadTagValue(Tag::StudyDescription), "Knee");
            // A blank follows each name, also the last, hence the blank at the end of the expected
            // texts.
            names += header.ReadTagValue(Tag::PatientName).toStdString() + ' ';
        }
        return names;
    };
    send("Emergency^7", 2);
    EXPECT_EQ(describe("Berg^Ole", 2), "Berg^Ole Berg^Ole ");
    // One of the two images gets the new name and the other keeps Berg^Ole. The next call sends
    // nothing, yet both have to end up as Berg^Olaf.
    send("Berg^Olaf", 1);
    EXPECT_EQ(describe("Berg^Olaf", 0), "Berg^Olaf Berg^Olaf ") << "all images get one patient";
}

// Splitting and accepting both fail here because there are no files to write. The form then has to
// show the study's own UID again, so that a later attempt starts from the true state.
TEST_F(ModifyFormTest, SeriesThatWereToLeaveStayWhenNothingWasModified) {
    Phantom phantom(Phantom::CT);
    phantom.slices = 1;
    for (const char* series : {"first", "second"}) {
        phantom.seriesUid = GenerateUID(3);
        ASSERT_NE(ImportFileToDatabase(phantom.write(folder.path(series))[0], false), "");
    }
    TModifyDcmForm form;
    form.LoadStudy(*Archive::Instance().Row(phantom.studyUid));
    form.LoadSeries({Archive::Instance().SeriesOf(phantom.studyUid).value(0)});
    auto& values = *static_cast<AttributeModel*>(form.findChild<AttributeTable*>("ModifyGridStudy")->model());
    // Each call has its own answers, so the count of messages starts anew: value(0) is the
    // question answered with Yes, value(1) the report of the failure.
    const auto failsAt = [&](const char* button) {
        PreparedAnswers answers;
        answers.Press(QMessageBox::Yes);
        form.findChild<QPushButton*>(button)->click();
        // A failed run does not end with Accepted, so the wait is for the end of the work.
        EXPECT_TRUE(QTest::qWaitFor([&] { return !form.IsWorking(); }, 60000));
        EXPECT_EQ(answers.Asked().value(1), "Nothing was modified.");
        EXPECT_EQ(values.Value(Tag::StudyInstanceUID), phantom.studyUid) << button;
    };
    // Nothing can be written when the files have gone.
    ASSERT_TRUE(QDir(Archive::Instance().Box().studyFolder(phantom.studyUid)).removeRecursively());
    failsAt("btnSplit");
    values.SetValue(Tag::PatientName, "Berg^Ole");
    failsAt("btnAccept");

    PreparedAnswers answers;
    answers.Press(QMessageBox::No);
    // Takes back the change of the name, so that splitting is the one thing left to be asked
    // about.
    values.SetValue(Tag::PatientName, phantom.patientName);
    form.findChild<QPushButton*>("btnSplit")->click();
    EXPECT_EQ(values.Value(Tag::StudyInstanceUID), phantom.studyUid) << "cancelled";
}
