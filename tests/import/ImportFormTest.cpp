#include <gtest/gtest.h>

#include <QApplication>
#include <QComboBox>
#include <QLineEdit>
#include <QPainter>
#include <QPdfWriter>
#include <QPushButton>
#include <QTabWidget>
#include <QTest>
#include <QToolButton>

#include "core/Config.h"
#include "core/Files.h"
#include "core/IniFile.h"
#include "core/Singleton.h"
#include "core/Workers.h"
#include "database/Archive.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/Tags.h"
#include "import/DIFrameVet.h"
#include "import/ImageFields.h"
#include "import/Import2DcmForm.h"
#include "import/ImportDialogs.h"
#include "platform/Installation.h"
#include "support/FreePort.h"
#include "support/TestInstallation.h"
#include "support/TriggerCommands.h"
#include "ui/FileDialogs.h"

namespace {

constexpr int patience = 60000;

class ImportFormTest : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(Installation::prepare(nullptr));
        Info().InitializeObject();
        ASSERT_EQ(Archive::Instance().Open(), QString());
        form = std::make_unique<TImport2DcmForm>();
    }
    void TearDown() override {
        form.reset();
        Workers().waitForDone();
        FreeAllSingletons();
    }

    static TNyInfo& Info() { return *TConfig::GetInstance()->GetInfo(); }
    QString Picture(const QString& name) const {
        QImage picture(40, 30, QImage::Format_RGB32);
        picture.fill(Qt::red);
        EXPECT_TRUE(picture.save(folder.path(name)));
        return folder.path(name);
    }
    QString Pdf(const QString& name) const {
        QPdfWriter writer(folder.path(name));
        QPainter(&writer).drawText(100, 100, "letter");
        return folder.path(name);
    }
    QAbstractItemModel& List() const { return *form->findChild<StagingModel*>(); }
    void Open(const QStringList& files, int expected) {
        form->show();
        form->OpenFiles(files);
        ASSERT_TRUE(QTest::qWaitFor([&] { return List().rowCount() == expected && !form->IsConverting(); },
                                    patience));
    }
    void Type(const char* field, const QString& text) const {
        form->findChild<QLineEdit*>(field)->setText(text);
    }
    /// Presses "Import" and answers what is asked at the end.
    void Import(TImportInfoDialog::Choice choice = TImportInfoDialog::Close) {
        bool isAnswered = false;
        answers.Use([&](QDialog&) {
            isAnswered = true;
            return int(choice);
        });
        form->findChild<QPushButton*>("Imp2DCMBtn")->click();
        ASSERT_TRUE(QTest::qWaitFor([&] { return isAnswered; }, patience));
        QTest::qWait(0);
    }
    static QList<TImageInfo> ImagesOf(const TStudyInfo& study) {
        QList<TImageInfo> images;
        for (const TSeriesInfo& series : Archive::Instance().SeriesOf(study.StudyInstanceUID))
            images += Archive::Instance().ImagesOf(study.StudyInstanceUID, series.SerInstUID);
        return images;
    }

    TestInstallation folder;
    PreparedAnswers answers;
    std::unique_ptr<TImport2DcmForm> form;
};

}  // namespace

TEST_F(ImportFormTest, PicturesAndDocumentsBecomeOneStudyOfTheirPatient) {
    Open({Picture("a.jpg"), Picture("b.bmp"), Pdf("letter.pdf")}, 3);
    Type("edPatientLastName", QString::fromUtf8("Сорокина"));
    Type("edPatientFirstName", QString::fromUtf8("Анна"));
    Type("edPatientID", "12");
    form->findChild<ImageFields*>()->seDose->setText("1.5");
    Import();
    EXPECT_FALSE(form->isVisible());

    const TArrStudyInfo studies = Archive::Instance().Find(TStudyInfo());
    ASSERT_EQ(studies.size(), 1);
    EXPECT_EQ(studies[0].PatientName, QString::fromUtf8("Сорокина, Анна"));
    const QList<TImageInfo> images = ImagesOf(studies[0]);
    ASSERT_EQ(images.size(), 3);
    const auto value = [&](int image, TTagArray tag) {
        return TdcmHdrObj(images[image].ImgFilename).ReadTagValue(tag).toStdString();
    };
    EXPECT_EQ(value(0, Tag::EntranceDoseInmGy), "150") << "the element for dGy holds whole numbers";
    EXPECT_EQ(value(1, Tag::EntranceDoseInmGy), "") << "a dose belongs to one picture";
    EXPECT_EQ(value(0, Tag::SeriesNumber), "00001");
    EXPECT_EQ(value(1, Tag::InstanceNumber), "0002");
    EXPECT_EQ(value(0, Tag::StudyTime), value(2, Tag::StudyTime));
}

TEST_F(ImportFormTest, WhatTheServerDoesNotTakeStaysWithItsReason) {
    Info().GetCustomSettings()->ImportUseStore = true;
    Info().GetServerSettings()->ServerPort = QString::number(FreePort());
    Open({Picture("a.jpg"), Picture("b.jpg")}, 2);
    Import();
    EXPECT_TRUE(form->isVisible());
    ASSERT_EQ(List().rowCount(), 2);
    EXPECT_TRUE(List().index(0, 0).data(Qt::ToolTipRole).toString().contains("127.0.0.1"));

    Info().GetCustomSettings()->ImportUseStore = false;
    Import(TImportInfoDialog::NextSeries);
    EXPECT_EQ(List().rowCount(), 0);
    Open({Picture("c.jpg")}, 1);
    Import();
    const TArrStudyInfo studies = Archive::Instance().Find(TStudyInfo());
    ASSERT_EQ(studies.size(), 1) << "the next series joins the study";
    EXPECT_EQ(Archive::Instance().SeriesOf(studies[0].StudyInstanceUID).size(), 2);
}

TEST_F(ImportFormTest, PicturesJoinAStudyBehindItsOtherSeries) {
    Open({Picture("a.jpg")}, 1);
    Type("edPatientID", "12");
    Import();
    const TStudyInfo study = Archive::Instance().Find(TStudyInfo()).value(0);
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

TEST_F(ImportFormTest, ClosingAsksWhilePicturesAreLeft) {
    Open({Picture("a.jpg")}, 1);
    form->close();
    EXPECT_TRUE(form->isVisible());
    answers.Press(QMessageBox::Yes);
    form->close();
    EXPECT_FALSE(form->isVisible());
    EXPECT_EQ(List().rowCount(), 0);
}

TEST_F(ImportFormTest, TheNextWorklistEntryLeavesNothingOfTheOneBefore) {
    TStudyInfo first, second;
    first.PatientName = "Doe^John";
    first.PatientBD = "19600131";
    first.AccessionNumber = "A1";
    second.PatientName = "Roe";
    TWorklistSettings all;
    all.QueryPatName = all.QueryPatBD = all.QueryAccNo = true;
    auto* frame = form->findChild<TDIFrameCustom*>();
    frame->ShowWorklistEntry(first, all);
    EXPECT_EQ(frame->PatientName(), "Doe^John");
    frame->ShowWorklistEntry(second, all);
    EXPECT_EQ(frame->PatientName(), "Roe");
    EXPECT_EQ(frame->PatientAge(), "");
    EXPECT_EQ(frame->edAccession->text(), "");
}

// Names of animals and of their owners, and Tab through all pages.
TEST_F(ImportFormTest, AnAnimalHasItsOwner) {
    TDIFrameVet frame(folder.path() + '/');
    frame.show();
    frame.SetPatientName("Smith, Rex");
    EXPECT_EQ(frame.edRespPersonLast->text() + frame.edAnimalName->text(), "SmithRex");
    frame.cbSpecies->setEditText("Dog");
    frame.findChild<QToolButton*>("btnAddSpecies")->click();
    frame.cbBreed->setEditText("Spitz");
    frame.findChild<QToolButton*>("btnAddBreed")->click();
    EXPECT_TRUE(IniFile(folder.path("ImportToDicom.ini")).ValueExists("DogBreed", "Spitz"));

    auto* pages = frame.findChild<QTabWidget*>();
    frame.activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&frame));
    frame.cbSexNeutered->setFocus();
    for (int i = 0; i < 30 && !frame.edAID->hasFocus(); ++i)
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Tab);
    EXPECT_TRUE(frame.edAID->hasFocus());
    EXPECT_EQ(pages->currentIndex(), 2);
    EXPECT_FALSE(pages->widget(0)->isVisible());
    EXPECT_FALSE(pages->widget(1)->isVisible());

    frame.findChild<QToolButton*>("btnRemoveSpecies")->click();
    EXPECT_FALSE(IniFile(folder.path("ImportToDicom.ini")).SectionExists("DogBreed"));
    EXPECT_TRUE(IniFile(folder.path("ImportToDicom.ini")).SectionExists("Species")) << "it makes the edition";
}

TEST_F(ImportFormTest, EveryCommandRuns) {
    Open({Picture("a.jpg")}, 1);
    const QStringList ran = TriggerEveryCommand(*form->Commands());
    EXPECT_TRUE(ran.contains("RotateRight"));
    ASSERT_TRUE(QTest::qWaitFor([&] { return !form->IsConverting(); }, patience));
}
