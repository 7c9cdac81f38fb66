// The diagnostic window. GALLERY_FOLDER names a folder of DICOM files to open; without it the studies of the
// installation that TESSARO_ROOT names (`probe import FOLDER` fills it), or a phantom.

#include <QDirIterator>
#include <QTimer>

#include "Gallery.h"
#include "HeadPhantom.h"
#include "core/Config.h"
#include "database/Archive.h"
#include "database/ReadStudies.h"
#include "viewer/DualMonitor.h"
#include "viewer/ToolButtonsForm.h"
#include "viewer/ViewerForm.h"

namespace {

TArrStudyInfo studiesOfFolder(const QString& folder) {
    QStringList files;
    for (QDirIterator found(folder, QDir::Files, QDirIterator::Subdirectories); found.hasNext();)
        files << found.next();
    return ReadStudies(files, true);
}

TArrStudyInfo studiesOfInstallation() {
    Archive::Instance().Open();
    TArrStudyInfo studies = OwnStudies(Archive::Instance().Find(TStudyInfo()));
    TStudyInfoHelper::SortByDescendingDateTime(studies);
    return studies.isEmpty() ? MakeHeadStudy(TConfig::GetInstance()->GetInfo()->TempDir() + "Phantom")
                             : studies;
}

const GalleryPage page("viewer", [] {
    auto* form = new TViewerForm;
    form->resize(1920, 1080);
    form->setProperty("settlesAfter", 5000);  // ms, in which the pictures are loaded
    QTimer::singleShot(0, form, [form] {
        const QString folder = qEnvironmentVariable("GALLERY_FOLDER");
        form->ShowStudies(folder.isEmpty() ? studiesOfInstallation() : studiesOfFolder(folder), false);
    });
    return form;
});

const GalleryPage toolsPage("tool-selection", [] {
    auto* viewer = new TViewerForm;
    return new TToolButtonsForm(viewer, viewer->Parts().toolPanel);
});
const GalleryPage monitorsPage("dual-mode-dialog", [] { return new TDualModeDialog; });

}  // namespace
