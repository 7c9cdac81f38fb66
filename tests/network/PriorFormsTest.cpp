/*
 * Drives the windows for earlier studies with simulated clicks and keys, and also the manager that
 * searches the archive for such studies. PriorFormsTest supplies a reference CT study and loaded
 * rules. PriorQueryFormTest puts both into a query form, while PriorManagerTest fills a database
 * and gives its manager a configuration object of its own. Signals are recorded with QSignalSpy.
 * Answers to searches arrive through the event loop, so a test starts a search first and waits for
 * the result afterwards.
 */
#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QSignalSpy>

#include "FormsTest.h"
#include "database/Archive.h"
#include "database/SQLiteConnection.h"
#include "network/forms/PriorConfigurationForm.h"
#include "network/forms/PriorManager.h"
#include "network/forms/PriorQueryForm.h"
#include "network/forms/PriorReferenceInfo.h"
#include "network/forms/PriorResultModel.h"
#include "network/forms/PriorResultView.h"

// As a base class it is built before the fixtures derived from it and destroyed after them, so the
// query form that works with `rules` does not outlive them.
class PriorFormsTest : public FormsTest {
protected:
    PriorFormsTest() {
        reference.PatientID = "12";
        reference.PatientName = "Meyer, Eva";
        reference.PatientBirthDate = "19600229";
        reference.PatientSex = "F";
        reference.StudyInstanceUID = "1.1";
        reference.StudyDate = "20240630";
        reference.StudyTime = "100000";
        reference.Modality = "CT";
        // No configuration for CT is added here, so GetConfigurationFor("CT") hands out "Default",
        // which looks back 730 days.
        rules.LoadConfigurations(Info()->GetPriorConfigurationsPath());
    }

    static TStudyInfo Study(const QString& uid, const QString& date, const QString& time = {}) {
        TStudyInfo study;
        study.StudyInstanceUID = uid;
        study.PatientID = "12";
        study.PatientName = "Meyer, Eva";
        study.PatientBD = "19600229";
        study.PatientSex = "F";
        study.StudyDate = date;
        study.StudyTime = time;
        study.Modalities = "CT";
        return study;
    }
    // Keeps the order of the list, so comparing the result checks the order as well as the
    // content.
    static QString Uids(const TArrStudyInfo& studies) {
        QStringList uids;
        for (const TStudyInfo& study : studies) uids << study.StudyInstanceUID;
        return uids.join(' ');
    }

    TPriorConfigManager rules;
    TPriorQueryParams reference;
};

class PriorQueryFormTest : public PriorFormsTest {
protected:
    // The reference has to be in the configuration before the form is updated, because the form is
    // handed only the configuration.
    PriorQueryFormTest() : form(rules, nullptr) {
        const auto config = rules.GetConfigurationFor("CT");
        config->AssignQueryParams(reference);
        form.UpdateReferenceInformation(config);
        form.show();
        list = Find<PriorResultView>(form, "vstResults");
    }
    // Aims at the tick box: 10 pixels from the left edge of column 0 and half way down the row. A
    // click in another column chooses the whole row instead of switching its tick.
    QPoint BoxOf(int row) const {
        const QRect cell = list->visualRect(list->model()->index(row, 0));
        return {cell.left() + 10, cell.center().y()};
    }

    TPriorQueryForm form;
    PriorResultView* list;
};

// Every relevant study starts ticked unless its birth date or patient ID differs from the
// reference. A differing name or a later time on the same day only produces a hint.
TEST_F(PriorQueryFormTest, WhatMattersIsTickedButNoOtherPatient) {
    TArrStudyInfo relevant{Study("1.2", "20240630", "101000"), Study("1.3", "20240101"),
                           Study("1.4", "20231201"),           Study("1.5", "20231101"),
                           Study("1.6", "20231001"),           Study("1.7", "20230901")};
    // Index 2 is study 1.4 in row 3, index 3 is 1.5 in row 4 and index 5 is 1.7 in row 6, because
    // the first heading takes row 0.
    relevant[2].PatientBD = "19610228";
    relevant[3].PatientName = "Maier, Eva";
    relevant[5].PatientID = "X7";
    form.FillTableWithData(relevant, {Study("1.8", "20100101")}, {});
    // Heading 0, the relevant studies in rows 1 to 6, heading 7 and the further study 1.8 in row 8
    // make nine rows.
    ASSERT_EQ(list->model()->rowCount(), 9) << "with two headings";
    EXPECT_EQ(Uids(list->SelectedStudies()), "1.2 1.3 1.5 1.6");

    const auto hint = [&](int row) { return list->model()->index(row, 2).data(Qt::ToolTipRole).toString(); };
    EXPECT_EQ(hint(1), "This study is subsequent to the current reference study.");
    EXPECT_EQ(hint(2), "");
    EXPECT_TRUE(hint(3).contains("19610228") &&
                hint(3).endsWith("Different date of birth. Potential patient mix!"))
        << hint(3).toStdString();
    EXPECT_TRUE(hint(4).endsWith("Different patient name. Potential patient mix!"));
    EXPECT_TRUE(hint(6).endsWith("Different patient ID. Potential patient mix!"));

    // The name stands in front of a bracket only where it differs from the reference, as in row 4.
    // Row 2 has the same name and therefore no bracket.
    const auto shown = [&](int row) { return list->model()->index(row, 1).data().toString(); };
    EXPECT_TRUE(shown(4).startsWith("Maier, Eva (")) << shown(4).toStdString();
    EXPECT_FALSE(shown(2).contains('(')) << shown(2).toStdString();

    QSignalSpy retrieved(&form, &TPriorQueryForm::OnRetrievePriorStudy);
    // The first click takes the tick from 1.3, the second gives one to 1.8, which was not ticked
    // because it is a further study. The other ticks stay, so 1.2, 1.5, 1.6 and 1.8 are loaded.
    QTest::mouseClick(list->viewport(), Qt::LeftButton, {}, BoxOf(2));
    QTest::mouseClick(list->viewport(), Qt::LeftButton, {}, BoxOf(8));
    Click(form, "btnLoadSelected");
    ASSERT_EQ(retrieved.size(), 1);
    EXPECT_EQ(Uids(retrieved[0][0].value<TArrStudyInfo>()), "1.2 1.5 1.6 1.8");
    EXPECT_FALSE(form.isVisible());
}

TEST_F(PriorQueryFormTest, CaptionsAreWholeAlsoAboveShortValues) {
    const auto config = rules.GetConfigurationFor("CT");
    config->SetMatchingTag(mtSeriesDesc);
    reference.SeriesDescription = "Hip";
    config->AssignQueryParams(reference);
    form.UpdateReferenceInformation(config);
    // Pending layout changes must be handled first, otherwise the widths would still belong to the
    // former texts. Hidden labels are passed over below, since the layout does not give them a
    // width.
    QCoreApplication::processEvents();
    for (const QLabel* label : form.findChildren<QLabel*>())
        EXPECT_TRUE(!label->isVisible() || label->width() >= label->sizeHint().width())
            << label->text().toStdString();
}

// For a "DX" configuration the rows of DR and CR keep the normal text colour, and only US gets one
// of its own. The model is asked directly, so no window is involved.
TEST_F(PriorQueryFormTest, FurtherStudiesOfOtherKindsAreQuiet) {
    const auto config = std::make_shared<TPriorConfig>("DX");
    TArrStudyInfo further;
    for (const char* modality : {"DR", "US", "CR"}) {
        further << Study("1." + QString::number(further.size()), "20100101");
        further.last().Modalities = modality;
    }
    PriorResultModel model;
    model.SetStudies({}, further, *config);
    // A valid foreground value means that the model overrides the text colour. The loop starts at
    // 1 to leave out the heading.
    QList<bool> quiet;
    for (int row = 1; row < model.rowCount(); ++row)
        quiet << model.index(row, 1).data(Qt::ForegroundRole).isValid();
    EXPECT_EQ(quiet, (QList<bool>{false, true, false}));
}

TEST_F(PriorQueryFormTest, AClickChoosesOneStudyAndADoubleClickLoadsIt) {
    form.FillTableWithData({Study("1.2", "20240101"), Study("1.3", "20230101")}, {}, {});
    QSignalSpy retrieved(&form, &TPriorQueryForm::OnRetrievePriorStudy);
    // Row 2 is study 1.3, after the heading and 1.2. Column 1 lies outside the tick box, so the
    // click replaces the whole choice.
    const QPoint second = list->visualRect(list->model()->index(2, 1)).center();
    QTest::mouseClick(list->viewport(), Qt::LeftButton, {}, second);
    EXPECT_EQ(Uids(list->SelectedStudies()), "1.3");
    QTest::mouseDClick(list->viewport(), Qt::LeftButton, {}, second);
    ASSERT_EQ(retrieved.size(), 1);
    EXPECT_EQ(Uids(retrieved[0][0].value<TArrStudyInfo>()), "1.3");
    // Loading by double click leaves the window open, whereas the button for loading the selection
    // closes it.
    EXPECT_TRUE(form.isVisible());
    // Hits the empty area below the last row, which clears the choice. This needs a list so short
    // that it ends above the bottom of the viewport.
    QTest::mouseClick(list->viewport(), Qt::LeftButton, {}, {5, list->viewport()->height() - 5});
    EXPECT_EQ(Uids(list->SelectedStudies()), "");
    EXPECT_FALSE(Find<QPushButton>(form, "btnLoadSelected")->isEnabled());
}

// The search may have ended before somebody opens the window.
TEST_F(PriorQueryFormTest, EnterLoadsWhatWasFound) {
    for (const bool isOpen : {true, false}) {
        // The results arrive once while the window is shown and once while it is hidden. Either
        // way the widget that has the focus afterwards must answer the Return key by loading.
        form.setVisible(isOpen);
        form.FillTableWithData({Study("1.2", "20240101")}, {}, {});
        form.show();
        form.activateWindow();
        ASSERT_TRUE(QTest::qWaitForWindowActive(&form));
        // A new spy in each round starts at zero, so the expected count is 1 both times.
        QSignalSpy retrieved(&form, &TPriorQueryForm::OnRetrievePriorStudy);
        QTest::keyClick(form.focusWidget(), Qt::Key_Return);
        EXPECT_EQ(retrieved.size(), 1) << isOpen;
    }
}

TEST_F(PriorQueryFormTest, TheArchiveIsChosenFromTheNodes) {
    auto node = std::make_unique<TDNode>();
    node->Name = "Night archive";
    node->SetNodeType("Server");
    Info()->GetDicomSettings()->DicomNodes.push_back(std::move(node));
    // The form was built before the node existed and learns of it through this notification. The
    // node must therefore be in the list already.
    Info()->Observers()->NotifyDicomSettingsObservers();
    auto* archives = Find<QComboBox>(form, "cbArchive");
    EXPECT_EQ(archives->currentText(), "Imagebox");
    QSignalSpy chosen(&form, &TPriorQueryForm::ArchiveChosen);
    // The new node stands directly above "Imagebox", so one step up selects it and stores its
    // name. The step down goes back to "Imagebox" and stores no name.
    QTest::keyClick(archives, Qt::Key_Up);
    EXPECT_EQ(chosen.size(), 1);
    EXPECT_EQ(Info()->GetCustomSettings()->PriorQueryArchive, "Night archive");
    QTest::keyClick(archives, Qt::Key_Down);
    EXPECT_EQ(Info()->GetCustomSettings()->PriorQueryArchive, "");
}

TEST_F(PriorFormsTest, TheReferenceSaysHowFarItIsLookedBack) {
    // The default locale holds for the whole process, so the last line of the test sets it back.
    // The checks in between use EXPECT, which does not leave the test early, so that line is
    // reached even when one of them fails.
    QLocale::setDefault(QLocale("de_DE"));
    TPriorConfig config;
    config.AssignQueryParams(reference);
    // 730 days before 30.06.2024 is 01.07.2022, because the span contains 29 February 2024. The
    // age is 64, since the birthday in 2024 has passed.
    EXPECT_EQ(TPriorReferenceInfoFormatter(config).StudyDateCaption(),
              "01.07.2022 - 30.06.2024 10:00 (730d)");
    EXPECT_EQ(TPriorReferenceInfoFormatter(config).PatientAge(), "64Y");
    // With -1 there is no limit to looking back, so the caption shows only the date of the
    // reference and no span. The parameters are assigned again because the reference has changed
    // as well.
    config.MaxAge = -1;
    config.EqualModalities = "MR";
    reference.PatientBirthDate.clear();
    config.AssignQueryParams(reference);
    EXPECT_EQ(TPriorReferenceInfoFormatter(config).StudyDateCaption(), "30.06.2024 10:00");
    EXPECT_EQ(TPriorReferenceInfoFormatter(config).PatientAge(), "N/A");
    EXPECT_EQ(TPriorReferenceInfoFormatter(config).ModalityCaption(), "CT (+ MR)");
    QLocale::setDefault(QLocale::c());
}

TEST_F(PriorFormsTest, ConfigurationsAreEditedAndTakenBack) {
    TPriorConfigurationForm form(rules, nullptr);
    form.show();
    const auto edit = [&](const char* name) { return Find<QLineEdit>(form, name)->text(); };
    EXPECT_EQ(edit("edPriorDays"), "730");
    // The field takes five characters and drops the rest. Selecting two characters from position 3
    // marks "45", and typing 9 over them turns 12345 into 1239.
    Type(form, "edPriorDays", "1234567");
    EXPECT_EQ(edit("edPriorDays"), "12345");
    auto* days = Find<QLineEdit>(form, "edPriorDays");
    days->setSelection(3, 2);
    QTest::keyClicks(days, "9");
    EXPECT_EQ(edit("edPriorDays"), "1239");
    // An empty field means no limit and is saved as a MaxAge of -1.
    Type(form, "edPriorDays", "");

    auto* tag = Find<QComboBox>(form, "cbMatchingTag");
    auto* match = Find<QPlainTextEdit>(form, "memMatch");
    // Without a matching tag there is nothing to write rules for, so the field is locked. The form
    // keeps a separate text for each tag: "KNEE" comes back after the change to series
    // descriptions and back again.
    EXPECT_FALSE(match->isEnabled());
    tag->setCurrentIndex(mtBodyPart);
    match->setPlainText("KNEE");
    tag->setCurrentIndex(mtSeriesDesc);
    EXPECT_EQ(match->toPlainText(), "");
    match->setPlainText("T1");
    tag->setCurrentIndex(mtBodyPart);
    EXPECT_EQ(match->toPlainText(), "KNEE");

    Find<QCheckBox>(form, "chFilterByModality")->click();
    Type(form, "edEqualModalities", "ct\\cr");
    EXPECT_EQ(edit("edEqualModalities"), "CT\\CR");
    // Loading automatically needs a search, so saving raises the action from paNoAction to
    // paAutoQuery. Before that, the ticks alone change no setting.
    Find<QCheckBox>(form, "chAutoLoad")->click();
    Find<QCheckBox>(form, "chLoadOnlyLocal")->click();
    EXPECT_EQ(Info()->GetCustomSettings()->PriorAction(), paNoAction);
    Click(form, "btnSave");
    EXPECT_EQ(Info()->GetCustomSettings()->PriorAction(), paAutoQuery) << "otherwise nothing is loaded";
    const auto config = rules.GetConfigurationFor("Default");
    EXPECT_EQ(config->MaxAge, -1);
    EXPECT_EQ(config->MatchExpression(), "KNEE");
    EXPECT_EQ(config->EqualModalities, "CT\\CR");
    EXPECT_TRUE(config->AutoLoad && config->LoadOnlyLocal && config->FilterByModality);

    // "Default" already loads automatically when this second form opens. Saving it unchanged must
    // leave the user's choice alone, so the action is raised only when the tick is newly set.
    Info()->GetCustomSettings()->SetPriorAction(paNoAction);
    TPriorConfigurationForm later(rules, nullptr);
    later.show();
    Click(later, "btnSave");
    EXPECT_EQ(Info()->GetCustomSettings()->PriorAction(), paNoAction) << "the user wants no search";

    form.show();
    // "MR" is never saved, and there is no "CT", so the form shows "Default" and the deletion
    // applies to that. "Default" cannot vanish and gets its first values instead. Cancelling goes
    // back to the saved state: "MR" is gone and MaxAge is -1 again.
    rules.AddConfig(std::make_shared<TPriorConfig>("MR"));
    form.SetConfig("CT");
    Click(form, "btnDeleteConfiguration");
    EXPECT_EQ(edit("edPriorDays"), "730") << "\"Default\" has its first values";
    Click(form, "btnCancel");
    EXPECT_EQ(rules.ConfigNames(), QStringList("Default"));
    EXPECT_EQ(rules.GetConfigurationFor("Default")->MaxAge, -1);
}

TEST_F(PriorFormsTest, EnterAfterDeletingAConfigurationSavesAndDeletesNoOther) {
    TPriorConfigurationForm form(rules, nullptr);
    form.show();
    for (const char* modality : {"CT", "MR"}) rules.AddConfig(std::make_shared<TPriorConfig>(modality));
    form.UpdateLanguage();
    form.SetConfig("CT");
    // The delete button has the focus when "CT" goes. If it kept it, Return would press it again
    // and delete the configuration shown next.
    Find<QPushButton>(form, "btnDeleteConfiguration")->setFocus();
    Click(form, "btnDeleteConfiguration");
    QTest::keyClick(form.focusWidget(), Qt::Key_Return);
    EXPECT_EQ(rules.ConfigNames(), QStringList({"Default", "MR"}));
}

// Hands the manager its configurations and keeps a plain pointer to them, which is valid only as
// long as the manager lives.
class PriorManagerTest : public PriorFormsTest {
protected:
    PriorManagerTest() {
        Info()->GetServerSettings()->DatabaseDir = installation.path("database");
        // An ASSERT macro contains a return statement with which a constructor does not compile,
        // hence EXPECT.
        EXPECT_EQ(Archive::Instance().Open(), "");
        for (const char* id : {"12", "13"})
            for (const char* number : {"1", "2", "3"}) {
                // Both patients get three studies dated 1 January 2021, 2022 and 2023. The
                // reference is from 30 June 2024, so with 730 days only the third one, such as
                // 1.12.3, is recent enough.
                TStudyInfo study = Study(QString("1.%1.%2").arg(id, number), "20240630");
                study.PatientID = id;
                study.StudyDate = QString("202") + number + "0101";
                study.StudyDescription = "Knee";
                TSQLiteConnection::GetInstance()->InsertStudy(study);
            }
        // No stored study has this UID, so the reference is not among the results.
        reference.StudyInstanceUID = "1.12.9";
        auto own = std::make_unique<TPriorConfigManager>();
        configurations = own.get();
        manager = std::make_unique<TPriorManager>(std::move(own), nullptr);
        configurations->LoadConfigurations(Info()->GetPriorConfigurationsPath());
        connection = QObject::connect(manager.get(), &TPriorManager::OnRetrievePriorActionTriggeredStudy,
                                      [this](const TArrStudyInfo& studies) { loaded << Uids(studies); });
    }

    std::unique_ptr<TPriorManager> manager;
    TPriorConfigManager* configurations;
    QMetaObject::Connection connection;
    QStringList loaded;
};

// The second reference replaces the first before the event loop has run. Only one result may
// arrive, and only 1.13.3, the recent study of the second patient, may be loaded.
TEST_F(PriorManagerTest, OnlyTheLastStudyGetsAnAnswer) {
    configurations->GetConfigurationFor("CT")->AutoLoad = true;
    QSignalSpy results(manager.get(), &TPriorManager::OnQueryResult);
    manager->ApplyQueryParams(reference);
    manager->ApplyPriorAction();
    reference.PatientID = "13";
    reference.StudyInstanceUID = "1.13.9";
    manager->ApplyQueryParams(reference);
    manager->ApplyPriorAction();
    ASSERT_TRUE(results.wait());
    // Gives a late answer to the first search time to turn up, which the count would then reveal.
    // The same wait follows the cancelled search below.
    QTest::qWait(50);
    EXPECT_EQ(results.size(), 1);
    EXPECT_EQ(loaded, QStringList("1.13.3"));

    manager->SearchForPriors();
    manager->CancelSearch();
    QTest::qWait(50);
    EXPECT_EQ(results.size(), 1);
}

// A search without results closes the query window, unless that window is the active one. The
// first argument of OnQueryResult tells whether anything was found.
TEST_F(PriorManagerTest, AnEmptyListGoesUnlessTheReaderWorksInIt) {
    QSignalSpy results(manager.get(), &TPriorManager::OnQueryResult);
    QWidget viewer;
    viewer.show();
    for (const bool isWorking : {true, false}) {
        reference.PatientID = isWorking ? "nobody" : "nobody else";
        manager->ApplyQueryParams(reference);
        manager->ShowQueryForm();
        // Opening the window starts a search too. Its answer is awaited here so that the later
        // wait catches the one from ApplyPriorAction.
        ASSERT_TRUE(results.wait());
        QWidget* form = QApplication::activeWindow();
        ASSERT_TRUE(qobject_cast<TPriorQueryForm*>(form));
        if (!isWorking) viewer.activateWindow();
        // The window system changes the active window with a delay, and the manager's decision
        // depends on it, so the change must be complete before the next search.
        ASSERT_TRUE(QTest::qWaitFor([&] { return form->isActiveWindow() == isWorking; }, 60000));
        manager->ApplyPriorAction();
        ASSERT_TRUE(results.wait());
        EXPECT_FALSE(results.last()[0].toBool());
        EXPECT_EQ(form->isVisible(), isWorking);
    }
}

// The same reference is searched for twice, and the study is inserted only in between. The second
// search must therefore look into the database again and not repeat its earlier answer.
TEST_F(PriorManagerTest, AStudyThatHasArrivedMeanwhileIsListed) {
    QSignalSpy results(manager.get(), &TPriorManager::OnQueryResult);
    reference.PatientID = "14";
    for (const bool hasArrived : {false, true}) {
        if (hasArrived) {
            TStudyInfo study = Study("1.14.1", "20240630");
            study.PatientID = "14";
            TSQLiteConnection::GetInstance()->InsertStudy(study);
        }
        manager->ApplyQueryParams(reference);
        manager->ShowQueryForm();
        ASSERT_TRUE(results.wait());
        EXPECT_EQ(results.last()[0].toBool(), hasArrived);
        manager->CloseQueryForm();
    }
}

TEST_F(PriorManagerTest, AConfigurationInUseMayBeDeleted) {
    configurations->AddConfig(std::make_shared<TPriorConfig>("CT"));
    // With 0 only studies from the day of the reference would count. The call reaches the new "CT"
    // configuration, no longer "Default".
    configurations->GetConfigurationFor("CT")->MaxAge = 0;
    QSignalSpy results(manager.get(), &TPriorManager::OnQueryResult);
    manager->ApplyQueryParams(reference);
    manager->SearchForPriors();
    ASSERT_TRUE(results.wait());
    configurations->DeleteConfiguration("CT");
    ASSERT_TRUE(configurations->SaveConfigurations());
    // ApplyQueryParams is not called again, so this search starts from parameters the manager
    // received while "CT" still existed.
    manager->SearchForPriors();
    ASSERT_TRUE(results.wait());
    EXPECT_TRUE(results[1][0].toBool());
    EXPECT_TRUE(loaded.isEmpty()) << "searched, but nothing was opened";
}
