/*
 * Reads a study's presentation states and patient in the background and hands them to the reader's
 * work, the presentations and the views. A reading runs from Load through Prepare and read to
 * take, which applies the answer, sends Loaded the first time and starts again if the study
 * changed meanwhile. m_reading has an entry during that time, so that a study is not read twice at
 * once, and m_scopes tells which studies are loaded. Whatever comes back later compares
 * m_generation with the number at its start, so nothing from before Forget is applied.
 */
#include "viewer/StudyLoader.h"

#include <QFileInfo>

#include "core/Background.h"
#include "core/Config.h"
#include "core/Logger.h"
#include "database/PresentationStateFiles.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/HeaderReader.h"
#include "dicom/PersonNames.h"
#include "imageview/ReadingData.h"
#include "imageview/View.h"
#include "network/DcmNetThreadHandler.h"
#include "picture/HeaderData.h"
#include "ui/language/Language.h"
#include "viewer/ReadersWork.h"
#include "viewer/StudyModel.h"
#include "viewer/ViewPool.h"

struct StudyLoader::Answer {
    TPatientMixInfo patient;
    TprivatePRContainer states;
    int scope = -1;
    bool isBeingStored = false;  ///< the reader's work was being written when reading began
};

namespace {

// The study UID comes from the caller, not from the header. It stays empty when there is no file,
// and callers take an empty one as having no patient.
TPatientMixInfo patientOf(const QString& file, const QString& studyUid) {
    TPatientMixInfo patient;
    if (file.isEmpty()) return patient;
    TdcmHdrObj header;
    HeaderReader::ReadUpToPixels(header, file);
    DICOMdata data;
    LoadHeaderData(header, 1, data);
    patient.PatientName = PNToDisplayName(data.PatientName);
    patient.PatientDOB = data.Birthdate;
    patient.PatientSex = data.Sex;
    patient.PatientID = data.PatientID;
    patient.StudyInstanceUID = studyUid;
    return patient;
}

// Logs which states come from other makers, since their arrows and texts are not shown.
void warnOfOtherMakers(const QStringList& states, const QHash<QString, QString>& seriesNames) {
    for (const QString& file : states) {
        const TdcmHdrObj state(file);
        if (PresentationStateFiles::isOwn(state) || state.ReadTagValue({0x0008, 0x0016}).isEmpty()) continue;
        const auto nameOf = [&](const QString& uid) { return seriesNames.value(uid, uid); };
        TLogger::getInstance()->Log(LOG_WARNING, "Viewer",
                                    "Not shown: " + PresentationStateFiles::describe(state, nameOf));
    }
}

}  // namespace

bool IsArriving(const QString& studyUid) {
    const TDcmNetThreadHandler::Job job = TDcmNetThreadHandler::Instance().RunningRetrieve();
    return job && job->CurrentSUID() == studyUid;
}

StudyLoader::StudyLoader(StudyModel& studies, ReadingData& data, ReadersWork& work, ViewPool& views)
    : m_studies(studies), m_data(data), m_work(work), m_views(views) {
    connect(&studies, &StudyModel::StudyChanged, this, [this](int index) {
        const QString studyUid = this->m_studies.StudyUid(index);
        // A study that is being read is only marked here; take then reads it again, so two
        // readings never overlap.
        if (const auto reading = m_reading.find(studyUid); reading != m_reading.end())
            *reading = true;
        else
            Load(studyUid);
        showReplacedImages(studyUid);
    });
}

void StudyLoader::Forget() {
    // Answers still under way carry the old number and are dropped when they come. m_compared
    // stays, but with m_patients empty the views get an empty patient.
    ++m_generation;
    m_reading.clear();
    m_scopes.clear();
    m_patients.clear();
    comparePatients();
    m_work.PutAside();
}

void StudyLoader::Load(const QString& studyUid) {
    const int index = m_studies.IndexOf(studyUid);
    if (m_studies.Series(index).isEmpty() || m_reading.contains(studyUid)) return;
    // The first reading goes ahead during a retrieve, so that the study can be shown; later ones
    // do not start while it runs.
    if (IsLoaded(studyUid) && IsArriving(studyUid)) return;
    const QString reference = IsLoaded(studyUid) ? QString() : m_studies.Source(index)->ReferenceFile();
    // The entry must be there before Prepare starts, because a change noticed during Prepare has
    // to find it and set it to true.
    m_reading.insert(studyUid, false);
    // Facts that only the files have are read first, so that the study is laid out once.
    m_studies.Source(index)->Prepare([this, studyUid, reference, asked = m_generation] {
        if (asked == m_generation) read(studyUid, reference);
    });
}

void StudyLoader::read(const QString& studyUid, const QString& reference) {
    const int index = m_studies.IndexOf(studyUid);
    QHash<QString, QString> names;
    bool isBeingStored = false;
    // Asked before the files are read: a store that ends during the reading would otherwise go
    // unnoticed, and older states would pass for current ones.
    for (const SeriesDescription& series : m_studies.Series(index)) {
        names.insert(series.uid, series.number + ": " + series.description);
        isBeingStored |= m_work.AreBeingStored(series.uid);
    }
    const QStringList objects = IsLoaded(studyUid) ? QStringList() : m_studies.Source(index)->StateObjects();
    const auto read = [studyUid, states = m_studies.Source(index)->PresentationStates(), reference, objects,
                       names, isBeingStored] {
        warnOfOtherMakers(objects, names);
        auto answer = std::make_shared<Answer>();
        answer->isBeingStored = isBeingStored;
        answer->patient = patientOf(reference, studyUid);
        answer->states.AddPSFromFiles(states(), answer->scope);
        return answer;
    };
    RunInBackground(this, read, [this, studyUid, asked = m_generation](const auto& answer) {
        if (asked == m_generation) take(studyUid, *answer.ValueOr(std::make_shared<Answer>()));
    });
}

void StudyLoader::take(const QString& studyUid, Answer& answer) {
    // Refresh comes before the entry leaves m_reading. If it finds a change, StudyChanged only
    // sets the entry to true, which hasChanged then picks up; in the other order it would start a
    // reading of its own.
    m_studies.Refresh(m_studies.IndexOf(studyUid));
    const bool hasChanged = m_reading.take(studyUid);
    if (m_studies.IndexOf(studyUid) < 0) return;
    // Newer states were being stored while these were read, so the states are read again.
    if (hasChanged && answer.isBeingStored) return Load(studyUid);
    // A first answer is used even if the study changed meanwhile, so that Loaded does not wait
    // while images keep coming. For a loaded study such an answer is skipped, and the Load at the
    // end asks for a newer one.
    if (!hasChanged || !IsLoaded(studyUid)) {
        if (!answer.patient.StudyInstanceUID.isEmpty() && setPatient(answer.patient)) updateViewsOf({});
        const bool hasNewValues = addStates(studyUid, answer);
        if (!IsLoaded(studyUid)) {
            // Only now does IsLoaded become true: addStates must still see a first reading, and
            // receivers of Loaded must already find the scope.
            m_scopes.insert(studyUid, answer.scope);
            emit Loaded(studyUid);
        } else if (hasNewValues) {
            updateViewsOf(studyUid);
        }
    }
    if (hasChanged) Load(studyUid);
}

void StudyLoader::showReplacedImages(const QString& studyUid) {
    QList<LoadedImagePtr> images = m_data.cache.ImagesOf(studyUid);
    for (TdView* view : m_views.Views())
        for (const TdView* part : QList{view} + view->Tiles())
            if (part->State().image && part->DicomData().SUID == studyUid) images << part->State().image;
    const QString reference = m_studies.Source(studyUid)->ReferenceFile();
    struct Replaced {
        QList<LoadedImagePtr> images;
        TPatientMixInfo patient;
    };
    const auto find = [images, studyUid, reference] {
        Replaced replaced{images, patientOf(reference, studyUid)};
        // Keeps the images whose file is still there but has another time or size than when it was
        // loaded. If the file is gone, the picture stays.
        replaced.images.removeIf([](const LoadedImagePtr& image) {
            const QFileInfo file(image->key.file);
            return !file.exists() ||
                   (file.lastModified() == image->fileTime && file.size() == image->fileSize);
        });
        return replaced;
    };
    RunInBackground(this, find, [this, studyUid, asked = m_generation](const auto& outcome) {
        if (asked != m_generation) return;
        const Replaced replaced = outcome.ValueOr();
        for (const LoadedImagePtr& image : replaced.images) m_data.cache.Drop(image);
        // Each view compares its patient with that of the main study.
        if (!replaced.patient.StudyInstanceUID.isEmpty() && setPatient(replaced.patient))
            updateViewsOf({});
        else if (!replaced.images.isEmpty())
            updateViewsOf(studyUid);
    });
}

// Renews the views of the study, or all when `studyUid` is empty. Those that an enlarged one hides come back
// as they are.
void StudyLoader::updateViewsOf(const QString& studyUid) {
    for (TdView* view : m_views.Views())
        for (TdView* part : QList{view} + view->Tiles())
            if (studyUid.isEmpty() || part->DicomData().SUID == studyUid) part->UpdateView();
}

// Takes over the stored states. True when a series that had no stored windows, turns or the like has got
// some.
bool StudyLoader::addStates(const QString& studyUid, const Answer& answer) {
    bool hasNewValues = false;
    for (const SeriesDescription& series : m_studies.Series(m_studies.IndexOf(studyUid))) {
        const TdcmPRObj* stored = answer.states.GetPRObj(series.uid);
        // While the reader's own work is being written, the files can be older than it and must
        // not replace it. A series without a stored state follows an empty list.
        if (!m_work.AreBeingStored(series.uid))
            m_work.Follow(series.uid, stored ? stored->Measurements() : QList<MeasurementEntry>());
        if (!stored) continue;
        TdcmPRObj* working = m_data.presentations.AddPS(series.uid);
        // A first reading replaces what is there. Later ones fill only series without values from
        // a file, so that windows and turns do not change under the reader.
        if (IsLoaded(studyUid) && working->FLoadedFromFile) continue;
        working->Follow(*stored);
        hasNewValues = true;
    }
    m_work.Write();
    TLogger::getInstance()->Log(
        LOG_DEBUG, "ThrdLoadStudy",
        QStringLiteral("%1 series with presentation states.").arg(answer.states.ItemCount()));
    return hasNewValues;
}

// Returns what comparePatients returns.
bool StudyLoader::setPatient(TPatientMixInfo patient) {
    const int index = m_studies.IndexOf(patient.StudyInstanceUID);
    const TStudyInfo study = m_studies.Study(index);
    // The name comes from the study's row, since a correction may have reached only some of the files, and
    // since another disc may be in the drive. Its files have another patient's ID.
    if (m_studies.Source(index)->CanStore() || patient.PatientID.trimmed() != study.PatientID.trimmed())
        patient.PatientName = study.PatientName;
    m_patients.insert(patient.StudyInstanceUID, patient);
    return comparePatients();
}

void StudyLoader::CompareWith(const QString& studyUid) {
    m_compared = studyUid;
    comparePatients();
}

// Returns whether images are compared with another patient than before.
bool StudyLoader::comparePatients() {
    TPatientMixInfo patient = m_patients.value(m_compared);
    patient.Caption = TNyLocalize::Localize("PatientMix", "Potential patient mix!");
    patient.ShowWarning = TConfig::GetInstance()->GetInfo()->GetCustomSettings()->ShowPatientMixWarning;
    // The first view stands for all, since the loop below gives each view the same patient. There
    // must be at least one view.
    const bool isOther = patient != m_views.Views().first()->PatientMixInfo;
    for (TdView* view : m_views.Views()) view->PatientMixInfo = patient;
    return isOther;
}
