#include "database/ObjectRows.h"

#include <QDir>
#include <QFileInfo>
#include <optional>

#include "core/Error.h"
#include "core/Logger.h"
#include "database/ColumnValues.h"
#include "database/DatabaseFile.h"
#include "database/HeaderClass.h"
#include "database/ImageBox.h"

namespace {

// Leaves out captures, presentation states, reports and documents, which are mostly made here.
const std::string ofDevice =
    "sop_cuid || '.' NOT GLOB '1.2.840.10008.5.1.4.1.1.7.*' "
    "AND sop_cuid || '.' NOT GLOB '1.2.840.10008.5.1.4.1.1.11.*' "
    "AND sop_cuid || '.' NOT GLOB '1.2.840.10008.5.1.4.1.1.88.*' "
    "AND sop_cuid || '.' NOT GLOB '1.2.840.10008.5.1.4.1.1.104.*' ";

// Enters a patient and returns his number. A known pair of ID and name keeps its number, and no number is
// given twice.
int insertPatient(DatabaseFile& file, const TStudyInfo& study) {
    Query query(
        file,
        "INSERT OR REPLACE INTO patient (local_patient_id, patient_id, patient_name, created_time) VALUES "
        "((SELECT local_patient_id FROM patient WHERE patient_id = ?1 AND patient_name = ?2), ?1, ?2, ?3)");
    query << study.PatientID.trimmed() << study.PatientName.trimmed() << QDateTime::currentDateTime();
    query.run();
    return ObjectRows::findPatient(file, study.PatientID, study.PatientName);
}

void insertStudy(DatabaseFile& file, const TStudyInfo& study, int patient) {
    Query query(
        file,
        "INSERT INTO study (study_iuid, local_patient_id, study_id, study_date, study_time, "
        "accession_number, "
        "study_description, ref_physician_name, patient_birthdate, patient_sex, created_time, read, locked) "
        "VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT (study_iuid) DO NOTHING");
    query << study.StudyInstanceUID.trimmed() << patient << study.StudyID.trimmed()
          << ConvertDCMToTDate(study.StudyDate) << ConvertDCMToTTime(study.StudyTime)
          << study.AccessionNumber.trimmed() << study.StudyDescription.trimmed()
          << study.PhysiciansName.trimmed() << ConvertDCMToTDate(study.PatientBD)
          << study.PatientSex.trimmed() << QDateTime::currentDateTime() << study.Read << study.Locked;
    query.run();
}

void insertSeries(DatabaseFile& file, const TSeriesInfo& series, const QString& studyUid) {
    Query query(file,
                "INSERT INTO series (series_iuid, study_iuid, series_number, modality, series_description, "
                "series_date, series_time, institution_name, patient_position, body_part, created_time) "
                "VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT (series_iuid) DO NOTHING");
    query << series.SerInstUID.trimmed() << studyUid.trimmed() << NumberText{series.SeriesNumber.trimmed()}
          << series.SerModality.trimmed() << series.SerDesc.trimmed() << ConvertDCMToTDate(series.SerDate)
          << ConvertDCMToTTime(series.SerTime) << series.InstitutionName.trimmed()
          << series.PatPosition.trimmed() << series.BodyPart.trimmed() << QDateTime::currentDateTime();
    query.run();
}

// The time of the file says when the image came, also when its row is made anew.
bool insertImage(DatabaseFile& file, const TImageInfo& image, const QString& seriesUid,
                 const QDateTime& received) {
    Query query(
        file,
        "INSERT INTO image (sop_iuid, sop_cuid, series_iuid, instance_number, acquisition_date, "
        "acquisition_time, acquisition_number, instance_creation_date, instance_creation_time, image_type, "
        "image_orientation_patient, image_position_patient, slice_location, number_of_frames, echo_time, "
        "repetition_time, echo_number, diffusion_bvalue, diffusion_gradient_orientation, "
        "temporal_position_identifier, trigger_time, created_time) "
        "VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?) "
        "ON CONFLICT (sop_iuid) DO NOTHING");
    query << image.SopInstUID.trimmed() << image.SopClassUID.trimmed() << seriesUid.trimmed()
          << NumberText{image.ImageNumber.trimmed()} << ConvertDCMToTDate(image.AcqDate)
          << ConvertDCMToTTime(image.AcqTime) << image.AcqNumber.trimmed()
          << ConvertDCMToTDate(image.ImageDate) << ConvertDCMToTTime(image.ImageTime)
          << image.ImageType.trimmed() << image.ImOrPat.trimmed() << image.ImPosPat.trimmed()
          << image.SliceLocation.trimmed() << image.NumberOfFrames.trimmed() << image.EchoTime.trimmed()
          << image.RepetitionTime.trimmed() << image.EchoNumber.trimmed() << image.DiffusionBValue.trimmed()
          << image.DiffusionGradientOrientation.trimmed() << image.TemporalPositionIdentifier.trimmed()
          << image.TriggerTime.trimmed() << received;
    return query.run() > 0;
}

// The other series that has the object's image, or the other study that has its series; empty when there is
// none. Archives that correct or merge studies send old images under a new study, which would be entered
// without images.
QString otherOwner(DatabaseFile& file, const TStudyInfo& study) {
    const TSeriesInfo& series = study.Series.first();
    Query query(file,
                "SELECT series_iuid FROM image WHERE sop_iuid = ?1 AND series_iuid <> ?2 UNION ALL "
                "SELECT study_iuid FROM series WHERE series_iuid = ?2 AND study_iuid <> ?3");
    query << series.Images.first().SopInstUID.trimmed() << series.SerInstUID.trimmed()
          << study.StudyInstanceUID.trimmed();
    QString owner;
    if (query.next()) query >> owner;
    return owner;
}

struct StudyMarks {
    bool isKnown = false, read = false, locked = false;
    QString registered;
    int patient = -1;
};

StudyMarks marksOf(DatabaseFile& file, const QString& study) {
    StudyMarks marks;
    Query query(file, "SELECT read, locked, created_time, local_patient_id FROM study WHERE study_iuid = ?");
    query << study;
    marks.isKnown = query.next();
    if (marks.isKnown) query >> marks.read >> marks.locked >> marks.registered >> marks.patient;
    return marks;
}

// Gives a study its marks and registration date back. When the marks have no date, the new one stays.
void restore(DatabaseFile& file, const QString& study, const StudyMarks& marks) {
    if (!marks.isKnown) return;
    (Query(file,
           "UPDATE study SET read = ?1, locked = ?2, created_time = iif(?3 = '', created_time, ?3) "
           "WHERE study_iuid = ?4")
     << marks.read << marks.locked << marks.registered << study)
        .run();
}

// Why an object cannot be entered; nothing when it can.
std::optional<EnteredRows> refusal(DatabaseFile& file, const TStudyInfo& study, const QString& path) {
    if (!QFileInfo::exists(path)) {
        TLogger::getInstance()->LogError("Not registered, the file has gone: " + path, "EnterRows");
        return EnteredRows{.isGone = true};
    }
    const QString owner = otherOwner(file, study);
    if (owner.isEmpty()) return {};
    TLogger::getInstance()->LogError(
        "Not registered, the database has it in " + owner + ", which must be deleted first: " + path,
        "EnterRows");
    return EnteredRows{};
}

// Name and ID of the study's patient. Nothing when the study is unknown, or when its patient has the number
// `patient`.
std::optional<PatientIdentity> patientOf(DatabaseFile& file, const QString& study, int patient = -1) {
    Query query(file,
                "SELECT patient_name, patient_id FROM study JOIN patient USING (local_patient_id) "
                "WHERE study_iuid = ? AND local_patient_id <> ?");
    query << study << patient;
    if (!query.next()) return {};
    PatientIdentity found;
    query >> found.name >> found.id;
    return found;
}

// A study that gets a new image has not been read to its end.
void takeReadMark(DatabaseFile& file, const QString& study, const QString& newImage) {
    static const std::string update =
        "UPDATE study SET read = 0 WHERE study_iuid = ? AND read "
        "AND EXISTS (SELECT 1 FROM image WHERE sop_iuid = ? AND " +
        ofDevice + ")";
    (Query(file, update.c_str()) << study << newImage).run();
}

// Enters patient, study, series and image. Call within a transaction.
EnteredRows insertObject(DatabaseFile& file, const TStudyInfo& study, const QString& path) {
    if (const auto refused = refusal(file, study, path)) return *refused;
    const TSeriesInfo& series = study.Series.first();
    const int patient = insertPatient(file, study);
    insertStudy(file, study, patient);
    insertSeries(file, series, study.StudyInstanceUID);
    const QDateTime received = QFileInfo(path).lastModified();
    const bool isAdded = insertImage(file, series.Images.first(), series.SerInstUID, received);
    const QString sop = series.Images.first().SopInstUID.trimmed();
    if (isAdded) takeReadMark(file, study.StudyInstanceUID.trimmed(), sop);
    // A file that has replaced another is newer than its row. Viewers read it again when the row changes.
    if (!isAdded)
        (Query(file, "UPDATE image SET created_time = ?1 WHERE sop_iuid = ?2 AND created_time < ?1")
         << received << sop)
            .run();
    const std::optional<PatientIdentity> other = patientOf(file, study.StudyInstanceUID.trimmed(), patient);
    if (other) ObjectRows::removePatientWithoutStudy(file, patient);
    const bool isOtherPatient = other && Compare(study.Patient(), *other) >= PatientMatch::Corrected;
    return {.stored = true, .imageAdded = isAdded, .isOtherPatient = isOtherPatient};
}

// The patient whom a study keeps although this object names another one; nothing when the study takes the
// object's patient. The oldest image decides. Replaced rows are entered anew, so a device that sends all
// images again renames the study with the last one. Objects that were made here do not count, since no device
// sends them.
std::optional<TStudyInfo> patientThatStays(DatabaseFile& file, const TStudyInfo& study, const QString& path) {
    static const std::string select =
        "SELECT series_iuid, sop_iuid FROM image JOIN series USING (series_iuid) "
        "WHERE study_iuid = ? AND sop_iuid <> ? AND " +
        ofDevice + "ORDER BY image.rowid LIMIT 1";
    Query oldest(file, select.c_str());
    oldest << study.StudyInstanceUID.trimmed() << study.Series.first().Images.first().SopInstUID.trimmed();
    if (!oldest.next()) return {};
    QString series, sop;
    oldest >> series >> sop;
    const ImageBox box(path + "/../../..");
    TStudyInfo other;
    if (!THeaderClass().ReadObjectHeader(box.imageFile(study.StudyInstanceUID, series, sop), other) ||
        Compare(study.Patient(), other.Patient()) == PatientMatch::Same)
        return {};
    return other;
}

// Enters an object whose content has changed. Image and series get its values; study and patient do, too,
// unless the study stays another patient's.
EnteredRows replaceObject(DatabaseFile& file, const TStudyInfo& study, const QString& path) {
    if (const auto refused = refusal(file, study, path)) return *refused;
    const QString uid = study.StudyInstanceUID.trimmed();
    const TSeriesInfo& series = study.Series.first();
    const StudyMarks marks = marksOf(file, uid);
    const std::optional<TStudyInfo> other = patientThatStays(file, study, path);
    (Query(file, "DELETE FROM image WHERE sop_iuid = ?") << series.Images.first().SopInstUID.trimmed()).run();
    (Query(file, "DELETE FROM series WHERE series_iuid = ?") << series.SerInstUID.trimmed()).run();
    (Query(file, "DELETE FROM study WHERE study_iuid = ?") << uid).run();
    // The patient that stays is the one in the file of the oldest image. The row that was just deleted can
    // already name the patient of another replaced object.
    if (other) insertStudy(file, *other, insertPatient(file, *other));
    const EnteredRows entered = insertObject(file, study, path);
    restore(file, uid, marks);
    ObjectRows::removePatientWithoutStudy(file, marks.patient);
    return entered;
}

// Whether another study has the object or its series, with files. Such an object is refused on arrival, but a
// killed program can leave its file.
bool isElsewhere(DatabaseFile& file, const TStudyInfo& object, const ImageBox& box) {
    const TSeriesInfo& series = object.Series.first();
    Query query(file,
                "SELECT study_iuid, series_iuid FROM image JOIN series USING (series_iuid) "
                "WHERE (sop_iuid = ? OR series_iuid = ?) AND study_iuid <> ? LIMIT 1");
    query << series.Images.first().SopInstUID << series.SerInstUID << object.StudyInstanceUID;
    if (!query.next()) return false;
    QString study, uid;
    query >> study >> uid;
    return !QDir(box.seriesFolder(study, uid)).isEmpty(QDir::Files);
}

void removeRowsOf(DatabaseFile& file, const QList<PlacedFile>& objects) {
    for (const PlacedFile& object : objects) {
        const TSeriesInfo& series = object.study.Series.first();
        (Query(file, "DELETE FROM image WHERE sop_iuid = ?") << series.Images.first().SopInstUID).run();
        (Query(file, "DELETE FROM series WHERE series_iuid = ?") << series.SerInstUID).run();
    }
}

// Deletes series without an image, and the study when it has no series.
void removeEmptyRows(DatabaseFile& file, const QString& study) {
    (Query(file,
           "DELETE FROM series WHERE study_iuid = ? AND series_iuid NOT IN (SELECT series_iuid FROM image)")
     << study)
        .run();
    (Query(file,
           "DELETE FROM study WHERE study_iuid = ?1 AND NOT EXISTS (SELECT 1 FROM series WHERE study_iuid = "
           "?1)")
     << study)
        .run();
}

void removeRowsWithoutFile(DatabaseFile& file, const QString& study, const ImageBox& box) {
    QStringList missing;
    {
        Query query(file,
                    "SELECT series_iuid, sop_iuid FROM image JOIN series USING (series_iuid) WHERE "
                    "study_iuid = ?");
        query << study;
        QString series, sop;
        while (query.next()) {
            query >> series >> sop;
            if (!QFileInfo::exists(box.imageFile(study, series, sop))) missing << sop;
        }
    }
    for (const QString& sop : std::as_const(missing))
        (Query(file, "DELETE FROM image WHERE sop_iuid = ?") << sop).run();
    removeEmptyRows(file, study);
}

}  // namespace

void ObjectRows::renewStudy(DatabaseFile& file, const QString& studyUid, const QList<PlacedFile>& objects,
                            const ImageBox& box) {
    Change change(file);
    const StudyMarks marks = marksOf(file, studyUid);
    QList<PlacedFile> present = objects;
    present.removeIf([&](const PlacedFile& object) {
        return !QFileInfo::exists(object.path) || isElsewhere(file, object.study, box);
    });
    removeRowsOf(file, present);
    if (!present.isEmpty()) (Query(file, "DELETE FROM study WHERE study_iuid = ?") << studyUid).run();
    for (const PlacedFile& object : std::as_const(present)) insertObject(file, object.study, object.path);
    removeRowsWithoutFile(file, studyUid, box);
    restore(file, studyUid, marks);
    ObjectRows::removePatientWithoutStudy(file, marks.patient);
    change.commit();
}

QStringList ObjectRows::replace(DatabaseFile& file, const QStringList& sopUids,
                                const QList<PlacedFile>& objects) {
    Change change(file);
    QMap<QString, StudyMarks> studies;
    const auto remember = [&](const QString& study) {
        if (!studies.contains(study)) studies.insert(study, marksOf(file, study));
    };
    StudyMarks origin;
    for (const QString& sop : sopUids) {
        Query image(file, "SELECT study_iuid FROM image JOIN series USING (series_iuid) WHERE sop_iuid = ?");
        image << sop;
        if (!image.next()) continue;
        QString study;
        image >> study;
        remember(study);
        if (!origin.isKnown) origin = studies[study];
    }
    for (const QString& sop : sopUids) (Query(file, "DELETE FROM image WHERE sop_iuid = ?") << sop).run();
    // The rows of the objects' series and studies are made anew, as their texts can have changed.
    for (const PlacedFile& object : objects) {
        const QString study = object.study.StudyInstanceUID;
        remember(study);
        (Query(file, "DELETE FROM series WHERE series_iuid = ? AND study_iuid = ?")
         << object.study.Series.first().SerInstUID << study)
            .run();
        (Query(file, "DELETE FROM study WHERE study_iuid = ?") << study).run();
    }
    for (const QString& study : studies.keys()) removeEmptyRows(file, study);
    for (const PlacedFile& object : objects)
        if (!insertObject(file, object.study, object.path)) throw Error("Refused: " + object.path);
    for (auto study = studies.cbegin(); study != studies.cend(); ++study) {
        StudyMarks marks = *study;
        if (!marks.isKnown) marks = {origin.isKnown, origin.read, origin.locked, {}};
        restore(file, study.key(), marks);
        ObjectRows::removePatientWithoutStudy(file, study->patient);
    }
    change.commit();
    return studies.keys();
}

void ObjectRows::removePatientWithoutStudy(DatabaseFile& file, int patient) {
    (Query(file,
           "DELETE FROM patient WHERE local_patient_id = ?1 AND NOT EXISTS (SELECT 1 FROM study WHERE "
           "local_patient_id = ?1)")
     << patient)
        .run();
}

int ObjectRows::findPatient(DatabaseFile& file, const QString& id, const QString& name) {
    Query query(file, "SELECT local_patient_id FROM patient WHERE patient_id = ? AND patient_name = ?");
    query << id.trimmed() << name.trimmed();
    int number = -1;
    if (query.next()) query >> number;
    return number;
}

EnteredRows ObjectRows::enter(DatabaseFile& file, const TStudyInfo& study, const QString& path) {
    Change change(file);
    const EnteredRows entered = insertObject(file, study, path);
    if (entered) change.commit();
    return entered;
}

QList<EnteredRows> ObjectRows::enter(DatabaseFile& file, const QList<PlacedFile>& objects) {
    Change change(file);
    QMap<QString, std::optional<PatientIdentity>> patients;
    for (const PlacedFile& object : objects) {
        const QString study = object.study.StudyInstanceUID.trimmed();
        if (object.isReplacement && !patients.contains(study)) patients[study] = patientOf(file, study);
    }
    QList<EnteredRows> entered;
    for (const PlacedFile& object : objects)
        entered << (object.isReplacement ? replaceObject : insertObject)(file, object.study, object.path);
    // When the original of a copy without names has come, its findings must not go to the copy's archive.
    for (const auto& [study, before] : patients.asKeyValueRange())
        if (const auto now = patientOf(file, study);
            now && before && Compare(*now, *before) == PatientMatch::Another)
            (Query(file, "DELETE FROM study_archive WHERE study_iuid = ?") << study).run();
    change.commit();
    return entered;
}

void ObjectRows::enterStudy(DatabaseFile& file, const TStudyInfo& study) {
    Change change(file);
    insertStudy(file, study, insertPatient(file, study));
    change.commit();
}
