/*
 * Gives a printing test new settings and gathers the studies it prints. The constructor prepares
 * the installation, Add files each phantom's series under its study in the material, and the
 * destructor frees the singletons that hold the settings.
 */
#include "PrintingInstallation.h"

#include <QDir>
#include <QTest>
#include <QThreadPool>

#include "platform/Installation.h"
#include "ui/Styles.h"

PrintingInstallation::PrintingInstallation() {
    FreeAllSingletons();
    EXPECT_TRUE(Installation::prepare());
    Info().InitializeObject();
    ApplyVCLStyle();
}

PrintingInstallation::~PrintingInstallation() {
    // Tasks still in the pool may use the singletons, so they end first.
    QThreadPool::globalInstance()->waitForDone();
    FreeAllSingletons();
}

void PrintingInstallation::Add(const Phantom& phantom) {
    PrintMaterial::Series series{phantom.seriesUid, {}};
    for (const QString& file : phantom.write(installation.path(phantom.seriesUid)))
        series.images += {file, 1};
    // A study is known by its UID alone; the patient name of a later phantom is then not used.
    auto study = std::find_if(material.studies.begin(), material.studies.end(), [&](const auto& known) {
        return known.info.StudyInstanceUID == phantom.studyUid;
    });
    if (study == material.studies.end()) {
        TStudyInfo info;
        info.StudyInstanceUID = phantom.studyUid;
        info.PatientName = phantom.patientName;
        // `study` was the end; insert returns the new element.
        study = material.studies.insert(study, {info, {}});
    }
    study->series += series;
    material.shownStudy = phantom.studyUid;
    material.shownSeries = phantom.seriesUid;
    material.shownImage = series.images.first();
}

QStringList PrintingInstallation::Spooled() {
    return QDir(Info().SpoolerDir()).entryList({"PrintOut*"}, QDir::Files, QDir::Name);
}

bool Until(const std::function<bool()>& fact) {
    return QTest::qWaitFor(fact, 60000);
}
