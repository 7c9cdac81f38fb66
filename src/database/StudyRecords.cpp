/*
 * Keeps the study records in memory consistent when some are removed, and derives display values
 * from them. Removal goes downwards, from a study to its series and on to their images. Series and
 * images unlink themselves from their parent and touch the study, which gives it a new revision
 * and drops its stored list row.
 */
#include "database/StudyRecords.h"

#include <algorithm>

#include "database/ColumnValues.h"
#include "dicom/Frames.h"

// An empty or unreadable text converts to 0, so the lower limit of 1 has to come from
// BelievableFrames.
int TImage::FrameCount() const {
    return BelievableFrames(number_of_frames.toLongLong());
}

bool TSeries::ContainsMultiFrame() const {
    return std::any_of(Images.begin(), Images.end(),
                       [](const TImage* image) { return image->IsMultiFrame(); });
}

void TSQLiteORMCache::ClearKVLists() {
    KVListStudy.clear();
    KVListSeries.clear();
    KVListImage.clear();
}

std::vector<std::shared_ptr<const StudyRow>> TSQLiteORMCache::StudyRows() const {
    std::vector<std::shared_ptr<const StudyRow>> rows;
    rows.reserve(size_t(KVListStudy.size()));
    for (const auto& study : KVListStudy) rows.push_back(study->Row);
    return rows;
}

void TSQLiteORMCache::Touch(TStudy* study) {
    if (!study) return;
    // One counter serves all studies and ClearKVLists leaves it alone, so a number that was given
    // once is not given again to a study that is loaded anew.
    study->Revision = ++m_revision;
    study->Listed.reset();
}

void TSQLiteORMCache::RemoveImage(const QString& sopUid) {
    // The local pointer keeps the image alive after it has left the list, since its series is
    // still reached through it.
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
    // keys() is a copy, which matters because RemoveImage takes entries out of Images during the
    // loop.
    for (const QString& image : series->Images.keys()) RemoveImage(image);
    if (series->Study) series->Study->Series.remove(seriesUid);
    Touch(series->Study);
    series->Study = nullptr;
}

void TSQLiteORMCache::RemoveStudy(const QString& studyUid) {
    const std::shared_ptr<TStudy> study = KVListStudy.take(studyUid);
    if (!study) return;
    for (const QString& series : study->Series.keys()) RemoveSeries(series);
}

TStudyInfo makeStudyRow(const TStudy& study) {
    const StudyRow& stored = *study.Row;
    TStudyInfo row;
    row.StudyInstanceUID = stored.study_iuid;
    row.PatientID = stored.patient_id;
    row.PatientName = stored.patient_name;
    row.StudyID = stored.study_id;
    row.AccessionNumber = stored.accession_number;
    row.PatientSex = stored.patient_sex;
    row.StudyDescription = stored.study_description;
    row.PhysiciansName = stored.ref_physician_name;
    row.StudyDate = DateValueToText(stored.study_date);
    row.StudyTime = TimeValueToText(stored.study_time);
    row.PatientBD = DateValueToText(stored.patient_birthdate);
    row.RegistrationDate = DateValueToText(QDate::fromString(stored.created_time.left(10), Qt::ISODate));
    row.InstitutionName = study.InstitutionNames;
    row.Modalities = study.Modalities;
    if (study.NumberOfFiles) row.NumberOfFiles = QString::number(*study.NumberOfFiles);
    row.Read = stored.read;
    row.Locked = stored.locked;
    // Split first, so that PR must be a whole entry: "CT\PR" matches, a longer value that merely
    // contains PR does not.
    row.PresState = study.Modalities.split('\\').contains("PR");
    return row;
}
