/*
 * Collects slices, checks that they form a volume, has them written in the background and then
 * starts the 3D program. ExportTo3D leads through Chosen, OrderVolume and MakesVolume to Write,
 * and the background task ends in Written. The worker and this object share m_progress: the worker
 * counts in it, the timer shows the count, and the cancel button and the destructor ask through it
 * for a stop. It also marks an export as running, so it is dropped only in Written.
 */
#include "viewer/outside/VolumeExport.h"

#include <QTimer>

#include "core/Background.h"
#include "core/Config.h"
#include "core/Logger.h"
#include "core/Processes.h"
#include "core/ServerSettings.h"
#include "core/SettingsRecords.h"
#include "dicom/Uids.h"
#include "imageview/ReadingData.h"
#include "imageview/View.h"
#include "platform/Program.h"
#include "ui/MessageDialog.h"
#include "ui/NyForm.h"
#include "ui/dialogs/WorkProgressForm.h"
#include "ui/language/Language.h"
#include "viewer/ActiveView.h"
#include "viewer/ImageSelection.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/StudyModel.h"

namespace {

constexpr int showEveryMs = 100;

// True for CT and MR images, also with several frames.
bool isSopClassSupportedBy3D(const QString& uid) {
    return QStringList{"1.2.840.10008.5.1.4.1.1.2", "1.2.840.10008.5.1.4.1.1.2.1",
                       "1.2.840.10008.5.1.4.1.1.4", "1.2.840.10008.5.1.4.1.1.4.1"}
        .contains(uid);
}

struct Result {
    std::shared_ptr<SharedMemory> memory;
    QString failure;
};

}  // namespace

// The folder ends with a slash because file names are appended to it directly.
VolumeExport::Target VolumeExport::InstalledProgram() {
    const TNyInfo& info = *TConfig::GetInstance()->GetInfo();
    return {info.InstallDir() + "3D/3D", info.CommonAppDataDir() + "3D/data/raw/", "Shared"};
}

VolumeExport::VolumeExport(const ViewerParts& parts, const Target& target)
    : m_parts(parts), m_target(target), m_timer(new QTimer(this)) {
    // Removes memory that may still exist under this name before the first export creates its own.
    if (IsInstalled()) SharedMemory::remove(target.memoryName);
    connect(m_timer, &QTimer::timeout, this, [this] {
        // A form implies a progress: Write makes the progress first, and Written drops the form
        // first.
        if (m_form) m_form->SetProgress(m_progress->done, m_progress->all);
    });
}

// The worker holds its own share of the progress, so it can still read the flag after this object
// is gone, and ends early.
VolumeExport::~VolumeExport() {
    if (m_progress) m_progress->isStopped = true;
}

bool VolumeExport::IsInstalled() const {
    return !Program::find(m_target.program).isEmpty();
}

// Appends the frames of one series, or only the marked ones if a selection is given. Can be called
// for several series in turn: the two flags start as true, and one unfit frame turns them false
// for good.
void VolumeExport::Images::Add(const StudyModel& studies, const SeriesPlace& place,
                               const SelectedImages* selected) {
    const auto files = studies.Files(place);
    const auto planes = studies.Planes(place);
    for (qsizetype i = 0; i < files->entries.size(); ++i) {
        const SeriesEntry& entry = files->entries[i];
        const FrameKey key = FrameKey::parse(entry.key);
        if (selected && !selected->Contains(key)) continue;
        // The first accepted frame decides the study. A later frame from another study then clears
        // isOneStudy.
        if (studyUid.isEmpty()) studyUid = place.studyUid;
        isOneStudy = isOneStudy && studyUid == place.studyUid;
        isSupported = isSupported && isSopClassSupportedBy3D(entry.sopClassUid);
        // Planes belong to entries by index. An entry beyond the end of the planes keeps its place
        // with a default plane, so that no slice is lost silently.
        slices.push_back({key, size_t(i) < planes->size() ? (*planes)[size_t(i)] : FramePlane()});
    }
}

// Marked images are in the order of their series, whatever the order of marking.
VolumeExport::Images VolumeExport::Chosen() const {
    Images images;
    if (!HasMarkedImages(m_parts)) {
        // Without marks the whole series of the active view is taken, hence no selection.
        images.Add(m_parts.studies, m_parts.placement.PlaceOf(m_parts.active.View()), nullptr);
        return images;
    }
    for (int study = 0; study < m_parts.studies.Count(); ++study)
        if (m_parts.studies.IsOfMeantPatient(m_parts.studies.StudyUid(study)))
            for (const SeriesPlace& place : m_parts.studies.Places(study))
                images.Add(m_parts.studies, place, &m_parts.data.selected);
    return images;
}

void VolumeExport::Warn(const char* key, const char* text) const {
    ShowMessage(&m_parts.window, {.text = TNyLocalize::Localize(key, text), .type = QMessageBox::Warning});
}

// Refuses with a warning, or returns true if the volume can be written. The checks run from the
// most basic to the finest, so that the reader sees one message only. A spacing of 0 counts as not
// sortable, whereas uneven distances merely lead to a question.
bool VolumeExport::MakesVolume(const Images& images, const VolumeOrder& volume) const {
    if (!images.isSupported)
        Warn("VolumeClass", "SOP class is not supported by 3D. Execution terminated.");
    else if (images.slices.size() < 2)
        Warn("VolumeTooSmall",
             "Not enough slices selected to create 3D volume (min. 2 slices needed). Execution terminated.");
    else if (!images.isOneStudy || volume.spacing == 0)
        Warn("VolumeUnsorted", "Sequence could not be sorted to 3D. Execution terminated.");
    else
        return volume.isUniform ||
               ShowMessage(&m_parts.window,
                           {.text = TNyLocalize::Localize(
                                "VolumeNotUniform", "Distance between slices not uniform, proceed anyway?"),
                            .type = QMessageBox::Question,
                            .buttons = QMessageBox::Yes | QMessageBox::No,
                            .defaultButton = QMessageBox::Yes,
                            .topMost = true}) == QMessageBox::Yes;
    return false;
}

void VolumeExport::ExportTo3D() {
    // The menu entry is disabled during an export, but this also guards against other callers,
    // since a second Write would replace the progress in use.
    if (IsRunning()) return;
    const Images images = Chosen();
    if (images.slices.empty()) return;
    // Frames of one file that have no positions are taken to be one slice thickness apart.
    const bool isOneFile = images.slices.front().key.file == images.slices.back().key.file;
    // The thickness is used only for an unmarked series whose first and last slices lie in the
    // same file. Otherwise 0 is passed.
    const double thickness = isOneFile && !HasMarkedImages(m_parts)
                                 ? m_parts.active.View()->DicomData().SliceThickness.toDouble()
                                 : 0;
    const VolumeOrder volume = OrderVolume(images.slices, thickness);
    if (MakesVolume(images, volume)) Write(volume, images.studyUid);
}

void VolumeExport::Write(const VolumeOrder& volume, const QString& studyUid) {
    const TNyInfo& info = *TConfig::GetInstance()->GetInfo();
    const SeriesSource* study = m_parts.studies.Source(studyUid);
    // All that the worker needs is gathered here and copied into its task, so that it does not
    // touch the viewer's objects.
    const VolumeOrders orders{.volume = volume,
                              .mode = info.GetAdditionalSettings()->Ny3DExportMode,
                              .folder = m_target.folder,
                              .memoryName = m_target.memoryName,
                              .settings = *info.GetLocalSettings(),
                              .language = info.CurrentLanguage(),
                              .newSeriesUid = GenerateUID(3),
                              .serverPort = info.GetServerSettings()->ServerPort,
                              .serverTitle = info.GetServerSettings()->AETitle,
                              .newSeriesNumber = std::max(1, study->HighestSeriesNumber() + 1)};
    // Gives up the former volume, because the new one is created under the same name.
    m_memory.reset();
    m_progress = std::make_shared<VolumeProgress>();
    // The count of slices is the full length of the progress bar. The worker raises done by one
    // for each slice written.
    m_progress->all = int(volume.slices.size());
    m_form = std::make_unique<TWorkProgressForm>(
        TNyLocalize::Localize("VolumeCaption", "3D volume"),
        TNyLocalize::Localize("VolumeRuns", "Creating 3D volume from data set ..."), &m_parts.window);
    // Cancelling only sets the flag. The export still counts as running until the worker has
    // noticed and Written is called.
    connect(m_form.get(), &TWorkProgressForm::Cancelled, this, [this] { m_progress->isStopped = true; });
    m_form->show();
    m_timer->start(showEveryMs);
    RunInBackground(
        this,
        [orders, progress = m_progress, program = m_target.program] {
            TerminateProcessesByName(program);  // a running one still uses the former volume
            return WriteVolume(orders, *progress);
        },
        [this](const auto& memory) { Written(memory.ValueOr(), memory.Problem()); });
}

// Ends the export in every case: finished, cancelled or failed. The memory may be null without a
// failure, namely when the volume went into files or only its description was written.
void VolumeExport::Written(const std::shared_ptr<SharedMemory>& memory, const QString& failure) {
    // Must be read before the progress is dropped below.
    const bool isStopped = m_progress->isStopped;
    m_timer->stop();
    m_form.reset();
    m_progress.reset();
    // A cancelled export ends quietly even if the last slice was already written, but a failure is
    // still reported.
    if (isStopped && failure.isEmpty()) return;
    // Kept after the start, because the 3D program reads the volume from this memory while the
    // viewer goes on.
    m_memory = memory;
    QString reason = failure;
    // The program is not started after a failure. A failed start puts its cause in the same
    // variable, so both cases share the report below.
    const qint64 process = reason.isEmpty() ? Program::start(m_target.program, {}, &reason) : 0;
    if (process) {
        emit Started(process);
        return;
    }
    TLogger::getInstance()->LogError(reason, "ExportTo3D");
    m_memory.reset();
    ShowMessage(&m_parts.window, {.text = TNyLocalize::Localize(
                                      "VolumeFailed", "The images could not be handed to the 3D program."),
                                  .details = reason,
                                  .type = QMessageBox::Critical});
}
