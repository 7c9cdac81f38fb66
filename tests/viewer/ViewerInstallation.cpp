/*
 * Builds a fresh program environment for each test and takes it down again: singletons,
 * configuration, archive, database adapter and window, in that order. Series are written as files
 * and imported, then read back as study rows, which `Open` hands to the window. Loading goes on in
 * the event loop, so the methods that open or check pictures wait through `Until`.
 */
#include "ViewerInstallation.h"

#include <QTest>

#include "database/Archive.h"
#include "database/ImportFileToDatabase.h"
#include "platform/Installation.h"
#include "ui/Styles.h"
#include "viewer/ViewPool.h"

ViewerInstallation::ViewerInstallation() {
    // Drops whatever an earlier test left in the singletons before the new installation is
    // prepared.
    FreeAllSingletons();
    EXPECT_TRUE(Installation::prepare());
    TNyInfo* info = TConfig::GetInstance()->GetInfo();
    info->InitializeObject();
    ApplyVCLStyle();
    EXPECT_EQ(Archive::Instance().Open(), "");
    database = std::make_unique<TSQLiteAdapter>();
    MakeWindow();
}

ViewerInstallation::~ViewerInstallation() {
    // The window goes first, while the database and singletons still exist. `installation` is a
    // member and outlives this body.
    form.reset();
    database.reset();
    FreeAllSingletons();
}

void ViewerInstallation::MakeWindow() {
    // Without this, the new window would be built while the old one still exists, since the
    // assignment destroys the old one last.
    form.reset();
    form = std::make_unique<TViewerForm>();
    form->resize(1200, 900);
}

void ViewerInstallation::Import(const Phantom& series) {
    // The counter gives each import its own path, files1, files2 and so on, so a later series
    // can't overwrite an earlier one.
    for (const QString& file : series.write(installation.path("files" + QString::number(++written))))
        EXPECT_FALSE(ImportFileToDatabase(file, false).isEmpty());
}

TStudyInfo ViewerInstallation::Study(const QString& patient, const QStringList& descriptions) {
    QString studyUid, space;
    for (int i = 0; i < descriptions.size(); ++i) {
        Phantom series(Phantom::CT);
        series.patientName = patient;
        series.patientId = patient;
        series.seriesNumber = i + 1;
        series.seriesDescription = descriptions[i];
        // The first series lends its study and frame of reference UIDs to the rest: two
        // descriptions give series 1 and 2 of one study in one space.
        if (studyUid.isEmpty()) studyUid = series.studyUid;
        series.studyUid = studyUid;
        if (space.isEmpty()) space = series.frameOfReferenceUid;
        series.frameOfReferenceUid = space;
        Import(series);
    }
    return Row(studyUid);
}

TStudyInfo ViewerInstallation::Row(const QString& studyUid) {
    TStudyInfo row;
    EXPECT_TRUE(database->GetStudyRow(studyUid, row));
    row.Local = true;
    return row;
}

void ViewerInstallation::Open(const TArrStudyInfo& studies, bool append) {
    form->ShowStudies(studies, append);
    // Needed before `Painted`, which is already true while no view has a file name yet.
    EXPECT_TRUE(Until([this] { return form->GetActViewer()->HasImage(); }));
    EXPECT_TRUE(Painted());
}

bool ViewerInstallation::Painted() {
    return Until([this] {
        // Views without a file name are empty and don't hold up the wait.
        for (const TdView* view : Parts().views.VisibleViews())
            if (!view->Filename().isEmpty() && (!view->HasImage() || view->IsLoading())) return false;
        return true;
    });
}

void ViewerInstallation::DoubleClick(QWidget* widget, QPoint place) {
    QTest::mouseClick(widget, Qt::LeftButton, {}, place);
    QTest::mouseDClick(widget, Qt::LeftButton, {}, place);
    QTest::mouseRelease(widget, Qt::LeftButton, {}, place);
}

QStringList ViewerInstallation::Shown() {
    QStringList descriptions;
    for (const TdView* view : Parts().views.VisibleViews()) descriptions << view->DicomData().SerDescr;
    return descriptions;
}

bool Until(const std::function<bool()>& fact) {
    // Events are processed while waiting, so loading can go on. `fact` may be called many times
    // and should change nothing.
    return QTest::qWaitFor(fact, 60000);
}
