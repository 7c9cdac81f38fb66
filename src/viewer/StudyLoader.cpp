#include "viewer/StudyLoader.h"

#include "core/Config.h"
#include "core/Logger.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/PersonNames.h"
#include "imageview/HeaderData.h"
#include "imageview/View.h"
#include "ui/Language.h"
#include "viewer/ReadingData.h"
#include "viewer/StudyModel.h"
#include "viewer/ViewPool.h"

#include <QtConcurrent>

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
    patient.StudyInstanceUID = studyUid;
    return patient;
}

}  // namespace

StudyLoader::StudyLoader(StudyModel& studies, ReadingData& data, ViewPool& views)
    : studies(studies), data(data), views(views) {}

bool StudyLoader::IsLoaded(const QString& studyUid) const {
    return data.presentations.StudyAlreadyLoaded(studyUid);
}

void StudyLoader::Forget() {
    ++generation;
    reading.clear();
}

void StudyLoader::Load(const QString& studyUid) {
    SeriesSource* source = studies.Source(studyUid);
    if (!source || IsLoaded(studyUid) || reading.contains(studyUid)) return;
    const QStringList states = source->PresentationStates();
    const QString reference = studies.IndexOf(studyUid) == 0 ? source->ReferenceFile() : QString();
    reading.append(studyUid);
    QtConcurrent::run([studyUid, states, reference] {
        auto answer = std::make_shared<Answer>();
        answer->patient = patientOf(reference, studyUid);
        answer->states = TprivatePRContainer::ReadStates(states);
        return answer;
    }).then(this, [this, studyUid, asked = generation](const std::shared_ptr<Answer>& answer) {
        if (asked == generation) take(studyUid, *answer);
    });
}

void StudyLoader::take(const QString& studyUid, Answer& answer) {
    reading.removeAll(studyUid);
    if (studies.IndexOf(studyUid) < 0) return;
    if (!answer.patient.StudyInstanceUID.isEmpty()) setPatient(answer.patient);
    int scope = -1;
    data.presentations.AddStates(answer.states, scope);
    data.presentations.SetStudyLoaded(studyUid);
    data.presentations.AddMeasurementsTo(data.measurements, studyUid);
    if (!answer.states.empty())
        TLogger::getInstance()->Log(
            LOG_DEBUG, "ThrdLoadStudy",
            QStringLiteral("%1 Presentation state objects loaded.").arg(answer.states.size()));
    emit Loaded(studyUid, scope);
}

void StudyLoader::setPatient(const TPatientMixInfo& patient) {
    for (TdView* view : views.Views()) {
        view->PatientMixInfo = patient;
        view->PatientMixInfo.Caption = TNyLocalize::Localize("PatientMix", "Potential patient mix!");
        view->PatientMixInfo.ShowWarning =
            TConfig::GetInstance()->GetInfo()->GetCustomSettings()->ShowPatientMixWarning;
    }
}
