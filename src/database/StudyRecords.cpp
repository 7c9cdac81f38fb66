#include "database/StudyRecords.h"

#include <algorithm>

#include "database/ColumnValues.h"
#include "dicom/Frames.h"

int TImage::FrameCount() const {
    return BelievableFrames(number_of_frames.toLongLong());
}

bool TSeries::ContainsMultiFrame() const {
    return std::any_of(Images.begin(), Images.end(),
                       [](const TImage* image) { return image->IsMultiFrame(); });
}

void TSQLiteORMCache::ClearKVLists() {
    KVListPatient.clear();
    KVListStudy.clear();
    KVListSeries.clear();
    KVListImage.clear();
}

void TSQLiteORMCache::Touch(TStudy* study) {
    if (study) study->Revision = ++m_revision;
}

void TSQLiteORMCache::RemoveImage(const QString& sopUid) {
    const std::shared_ptr<TImage> image = KVListImage.take(sopUid);
    if (!image || !image->Series) return;
    image->Series->Images.remove(sopUid);
    image->Series->MultiSequenceUpdateNeeded = true;
    Touch(image->Series->Study);
    image->Series = nullptr;
}

void TSQLiteORMCache::RemoveSeries(const QString& seriesUid) {
    const std::shared_ptr<TSeries> series = KVListSeries.take(seriesUid);
    if (!series) return;
    for (const QString& image : series->Images.keys()) RemoveImage(image);
    if (series->Study) series->Study->Series.remove(seriesUid);
    Touch(series->Study);
    series->Study = nullptr;
}

void TSQLiteORMCache::RemoveStudy(const QString& studyUid) {
    const std::shared_ptr<TStudy> study = KVListStudy.take(studyUid);
    if (!study) return;
    for (const QString& series : study->Series.keys()) RemoveSeries(series);
    SetPatient(*study, nullptr);
}

void TSQLiteORMCache::SetPatient(TStudy& study, TPatient* patient) {
    TPatient* before = std::exchange(study.Patient, patient);
    if (patient) patient->Studies.insert(study.study_iuid, &study);
    if (!before || before == patient) return;
    before->Studies.remove(study.study_iuid);
    if (before->Studies.isEmpty()) KVListPatient.remove(before->local_patient_id);
}

TStudyInfo makeStudyRow(const TStudy& study) {
    TStudyInfo row;
    row.StudyInstanceUID = study.study_iuid;
    row.StudyID = study.study_id;
    row.AccessionNumber = study.accession_number;
    row.PatientSex = study.patient_sex;
    row.StudyDescription = study.study_description;
    row.PhysiciansName = study.ref_physician_name;
    if (study.Patient) {
        row.PatientID = study.Patient->patient_id;
        row.PatientName = study.Patient->patient_name;
    }
    row.StudyDate = DateValueToText(study.study_date);
    row.StudyTime = TimeValueToText(study.study_time);
    row.PatientBD = DateValueToText(study.patient_birthdate);
    row.RegistrationDate = DateValueToText(QDate::fromString(study.created_time.left(10), Qt::ISODate));
    row.InstitutionName = study.InstitutionNames;
    row.Modalities = study.Modalities;
    if (study.NumberOfFiles) row.NumberOfFiles = QString::number(*study.NumberOfFiles);
    row.Read = study.read;
    row.Locked = study.locked;
    row.PresState = study.Modalities.split('\\').contains("PR");
    return row;
}
