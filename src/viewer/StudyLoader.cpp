#include "viewer/StudyLoader.h"

#include <QFileInfo>

#include "core/Background.h"
#include "core/Config.h"
#include "core/Logger.h"
#include "database/PresentationStateFiles.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/PersonNames.h"
#include "imageview/ReadingData.h"
#include "imageview/View.h"
#include "network/DcmNetThreadHandler.h"
#include "picture/HeaderData.h"
#include "ui/language/Language.h"
#include "viewer/StudyModel.h"
#include "viewer/ViewPool.h"

struct StudyLoader::Answer {
    TPatientMixInfo patient;
    std::vector<std::unique_ptr<TdcmPRObj>> states;
};

namespace {

TPatientMixInfo patientOf(const QString& file, const QString& studyUid) {
    TPatientMixInfo patient;
    if (file.isEmpty()) return patient;
    const TdcmHdrObj header(file);
    DICOMdata data;
    LoadHeaderData(header, 1, data);
    patient.PatientName = PNToDisplayName(data.PatientName);
    patient.PatientDOB = data.Birthdate;
    patient.PatientSex = data.Sex;
    patient.PatientID = data.PatientID;
    patient.StudyInstanceUID = studyUid;
    return patient;
}

// A colleague's arrows and texts are not shown: somebody has to say so.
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

StudyLoader::StudyLoader(StudyModel& studies, ReadingData& data, ViewPool& views)
    : m_studies(studies), m_data(data), m_views(views), m_work(data), m_drafts(studies, data) {
    connect(&studies, &StudyModel::StudyChanged, this, [this](int index) {
        const QString studyUid = this->m_studies.StudyUid(index);
        Load(studyUid);
        showReplacedImages(studyUid);
    });
}

void StudyLoader::Forget() {
    ++m_generation;
    m_reading.clear();
    m_scopes.clear();
    m_lastClosed.clear();
    setPatient({});
    m_drafts.Write();
    m_work.PutAside(m_studies);
}

void StudyLoader::Load(const QString& studyUid) {
    const int index = m_studies.IndexOf(studyUid);
    if (m_studies.Series(index).isEmpty() || m_reading.contains(studyUid) ||
        m_data.presentations.StudyAlreadyLoaded(studyUid))
        return;
    if (IsLoaded(studyUid) && IsArriving(studyUid)) return;
    const QString reference = index == 0 ? m_studies.Source(index)->ReferenceFile() : QString();
    m_reading.append(studyUid);
    if (!m_lastClosed.contains(studyUid)) {
        m_lastClosed.insert(studyUid, m_work.BringBack(studyUid));
        m_data.measurements.AddMissing(m_drafts.Take(studyUid));
    }
    // What only the files tell comes first, so that the study is laid out once.
    m_studies.Source(index)->Prepare([this, studyUid, reference, asked = m_generation] {
        if (asked == m_generation) read(studyUid, reference);
    });
}

void StudyLoader::read(const QString& studyUid, const QString& reference) {
    const int index = m_studies.IndexOf(studyUid);
    QHash<QString, QString> names;
    for (const SeriesDescription& series : m_studies.Series(index))
        names.insert(series.uid, series.number + ": " + series.description);
    const QStringList objects = IsLoaded(studyUid) ? QStringList() : m_studies.Source(index)->StateObjects();
    const auto read = [studyUid, states = m_studies.Source(index)->PresentationStates(), reference, objects,
                       names, since = m_lastClosed.value(studyUid)] {
        warnOfOtherMakers(objects, names);
        auto answer = std::make_shared<Answer>();
        answer->patient = patientOf(reference, studyUid);
        answer->states = TprivatePRContainer::ReadStates(states(), since);
        return answer;
    };
    RunInBackground(this, read, [this, studyUid, asked = m_generation](const auto& answer) {
        if (asked == m_generation) take(studyUid, *answer.ValueOr(std::make_shared<Answer>()));
    });
}

void StudyLoader::take(const QString& studyUid, Answer& answer) {
    m_studies.Refresh(m_studies.IndexOf(studyUid));
    m_reading.removeAll(studyUid);
    if (m_studies.IndexOf(studyUid) < 0) return;
    if (!answer.patient.StudyInstanceUID.isEmpty()) setPatient(answer.patient);
    const bool hasStates = !answer.states.empty();
    const int scope = hasStates ? addStates(studyUid, answer) : -1;
    if (IsLoaded(studyUid)) {
        if (hasStates) updateViewsOf(studyUid);
        return;
    }
    m_scopes.insert(studyUid, scope);
    emit Loaded(studyUid);
}

void StudyLoader::showReplacedImages(const QString& studyUid) {
    QList<LoadedImagePtr> images = m_data.cache.ImagesOf(studyUid);
    for (const TdView* view : m_views.VisibleViews())
        if (view->State().image && view->DicomData().SUID == studyUid) images << view->State().image;
    const QString reference =
        m_studies.IndexOf(studyUid) == 0 ? m_studies.Source(0)->ReferenceFile() : QString();
    struct Replaced {
        QList<LoadedImagePtr> images;
        TPatientMixInfo patient;
    };
    const auto find = [images, studyUid, reference] {
        Replaced replaced{images, patientOf(reference, studyUid)};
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
        const bool isRenamed = !replaced.patient.StudyInstanceUID.isEmpty() && setPatient(replaced.patient);
        if (isRenamed || !replaced.images.isEmpty()) updateViewsOf(studyUid);
    });
}

void StudyLoader::updateViewsOf(const QString& studyUid) {
    for (TdView* view : m_views.VisibleViews())
        if (view->DicomData().SUID == studyUid) view->UpdateView();
}

// Returns the scope of the states. What the reader has done to a series meanwhile goes before its state;
// only the measurements still join.
int StudyLoader::addStates(const QString& studyUid, Answer& answer) {
    TprivatePRContainer& working = m_data.presentations;
    const auto isChanged = [&working](const QString& series) {
        const TdcmPRObj* own = working.GetPRObj(series);
        return own && own->Active;
    };
    for (std::unique_ptr<TdcmPRObj>& state : answer.states) {
        const QStringList series = state->ReferencedSeries();
        if (std::none_of(series.cbegin(), series.cend(), isChanged)) continue;
        auto measurements = std::make_unique<TdcmPRObj>();
        measurements->TakeFrom(*state, PRGroup::Measurements);
        state = std::move(measurements);
    }
    int scope = -1;
    working.AddStates(answer.states, scope);
    working.AddMeasurementsTo(m_data.measurements, studyUid);
    if (!IsArriving(studyUid)) working.SetStudyLoaded(studyUid);
    TLogger::getInstance()->Log(
        LOG_DEBUG, "ThrdLoadStudy",
        QStringLiteral("%1 Presentation state objects loaded.").arg(answer.states.size()));
    return scope;
}

// Returns whether it has another name than before.
bool StudyLoader::setPatient(TPatientMixInfo patient) {
    // The row tells whose study it is: a correction may have reached only some of the files.
    const int index = m_studies.IndexOf(patient.StudyInstanceUID);
    if (index >= 0 && m_studies.Source(index)->CanStore())
        patient.PatientName = m_studies.Study(index).PatientName;
    const bool isRenamed = patient.PatientName != m_views.Views().first()->PatientMixInfo.PatientName;
    for (TdView* view : m_views.Views()) {
        view->PatientMixInfo = patient;
        view->PatientMixInfo.Caption = TNyLocalize::Localize("PatientMix", "Potential patient mix!");
        view->PatientMixInfo.ShowWarning =
            TConfig::GetInstance()->GetInfo()->GetCustomSettings()->ShowPatientMixWarning;
    }
    return isRenamed;
}
