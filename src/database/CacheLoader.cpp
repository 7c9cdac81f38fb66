#include "database/CacheLoader.h"

#include <QSet>
#include <algorithm>

#include "core/Logger.h"
#include "database/DatabaseFile.h"

namespace {

constexpr int fewStudies = 50;  // up to here a query for each is quicker than one over all series

// The different values of a study's series.
struct Derived {
    QStringList modalities;
    QList<std::pair<qint64, QString>> institutions;  // with the series number

    void add(Query& row) {
        QString modality, institution;
        qint64 seriesNumber = 0;
        row >> modality >> seriesNumber >> institution;
        if (!modality.isEmpty() && !modalities.contains(modality)) modalities.append(modality);
        if (!institution.isEmpty()) institutions.append({seriesNumber, institution});
    }

    void store(TStudy& study) {
        modalities.sort();
        study.Modalities = modalities.join('\\');
        std::stable_sort(institutions.begin(), institutions.end(),
                         [](const auto& a, const auto& b) { return a.first < b.first; });
        QStringList names;
        for (const auto& [number, name] : std::as_const(institutions)) names.append(name);
        names.removeDuplicates();
        study.InstitutionNames = names.join(", ");
    }
};

}  // namespace

void CacheLoader::loadModel() {
    {
        Query patients(m_file, "SELECT * FROM patient");
        readPatients(patients);
    }
    const QStringList before = m_cache.KVListStudy.keys();
    QSet<QString> rows;
    {
        Query studies(m_file, "SELECT * FROM study");
        rows = readStudies(studies);
    }
    for (const QString& cached : before)
        if (!rows.remove(cached)) dropStudy(cached);
    m_changed += rows.values();
}

void CacheLoader::loadStudy(const QString& studyUid) {
    Query study(m_file, "SELECT * FROM study WHERE study_iuid = ?");
    study << studyUid;
    if (readStudies(study).isEmpty()) dropStudy(studyUid);
}

void CacheLoader::dropStudy(const QString& studyUid) {
    if (!m_cache.KVListStudy.contains(studyUid)) return;
    m_cache.RemoveStudy(studyUid);
    m_changed.append(studyUid);
}

void CacheLoader::readPatients(Query& rows) {
    while (rows.next()) {
        int number = 0;
        rows >> number;
        std::shared_ptr<TPatient>& patient = m_cache.KVListPatient[number];
        if (!patient) patient = std::make_shared<TPatient>();
        patient->local_patient_id = number;
        rows >> patient->patient_id >> patient->patient_name >> patient->created_time;
    }
}

QSet<QString> CacheLoader::readStudies(Query& rows) {
    QSet<QString> uids;
    QList<TStudy*> added;
    while (rows.next()) {
        TStudy row;
        rows >> row.study_iuid >> row.local_patient_id >> row.study_id >> row.study_date >> row.study_time >>
            row.accession_number >> row.study_description >> row.ref_physician_name >>
            row.patient_birthdate >> row.patient_sex >> row.created_time >> row.read >> row.locked;
        uids.insert(row.study_iuid);
        const std::shared_ptr<TStudy> cached = m_cache.KVListStudy.value(row.study_iuid);
        if (cached && cached->created_time == row.created_time &&
            cached->local_patient_id == row.local_patient_id) {
            if (cached->read != row.read || cached->locked != row.locked) m_changed.append(row.study_iuid);
            cached->read = row.read;
            cached->locked = row.locked;
            continue;
        }
        // Registered anew by another process, perhaps for another patient.
        if (cached) dropStudy(row.study_iuid);
        const auto study = std::make_shared<TStudy>(std::move(row));
        m_cache.KVListStudy.insert(study->study_iuid, study);
        added.append(study.get());
    }
    for (TStudy* study : std::as_const(added)) attachPatient(*study);
    deriveValues(added);
    return uids;
}

void CacheLoader::attachPatient(TStudy& study) {
    if (!m_cache.KVListPatient.contains(study.local_patient_id)) {
        Query patient(m_file, "SELECT * FROM patient WHERE local_patient_id = ?");
        patient << study.local_patient_id;
        readPatients(patient);
    }
    study.Patient = m_cache.KVListPatient.value(study.local_patient_id).get();
    if (study.Patient) study.Patient->Studies.insert(study.study_iuid, &study);
}

void CacheLoader::deriveValues(const QList<TStudy*>& studies) {
    if (studies.size() <= fewStudies) {
        for (TStudy* study : studies) {
            Query rows(m_file,
                       "SELECT modality, CAST(series_number AS int), institution_name FROM series "
                       "WHERE study_iuid = ?");
            rows << study->study_iuid;
            Derived values;
            while (rows.next()) values.add(rows);
            values.store(*study);
        }
        return;
    }
    QHash<QString, Derived> values;
    Query rows(m_file,
               "SELECT study_iuid, modality, CAST(series_number AS int), institution_name FROM series");
    while (rows.next()) {
        QString study;
        rows >> study;
        values[study].add(rows);
    }
    for (TStudy* study : studies) values[study->study_iuid].store(*study);
}

void CacheLoader::loadSeries(const QString& studyUid) {
    loadStudy(studyUid);
    const std::shared_ptr<TStudy> study = m_cache.KVListStudy.value(studyUid);
    if (!study) return;
    QSet<QString> uids;
    QList<TSeries*> incomplete;
    int files = 0;
    Query rows(m_file,
               "SELECT (SELECT COUNT(*) FROM image WHERE image.series_iuid = series.series_iuid), "
               "(SELECT MAX(rowid) FROM image WHERE image.series_iuid = series.series_iuid), * "
               "FROM series WHERE study_iuid = ?");
    rows << studyUid;
    while (rows.next()) {
        int images = 0;
        qint64 newest = 0;
        TSeries row;
        rows >> images >> newest >> row.series_iuid >> row.study_iuid >> row.series_number >> row.modality >>
            row.series_description >> row.series_date >> row.series_time >> row.institution_name >>
            row.perf_physician_name >> row.protocol_name >> row.patient_position >> row.body_part >>
            row.laterality >> row.created_time;
        uids.insert(row.series_iuid);
        const std::shared_ptr<TSeries> cached = m_cache.KVListSeries.value(row.series_iuid);
        if (cached && cached->created_time != row.created_time) m_cache.RemoveSeries(row.series_iuid);
        std::shared_ptr<TSeries>& series = m_cache.KVListSeries[row.series_iuid];
        if (!series) series = std::make_shared<TSeries>(std::move(row));
        series->Study = study.get();
        study->Series.insert(series->series_iuid, series.get());
        series->NumberOfFiles = images;
        files += images;
        if (series->Images.size() == images && series->NewestRow == newest) continue;
        series->NewestRow = newest;
        incomplete.append(series.get());
    }
    study->NumberOfFiles = files;
    for (const QString& cached : study->Series.keys())
        if (!uids.contains(cached)) m_cache.RemoveSeries(cached);
    for (TSeries* series : std::as_const(incomplete)) loadImagesOf(*series);
}

void CacheLoader::loadImagesOf(TSeries& series) {
    if (!series.Images.isEmpty())
        TLogger::getInstance()->Log(LOG_DEBUG,
                                    "Load missing images into cache for series: " + series.series_iuid);
    Query rows(m_file, "SELECT *, rowid FROM image WHERE series_iuid = ?");
    rows << series.series_iuid;
    const QSet<QString> uids = readImages(rows);
    for (const QString& cached : series.Images.keys())
        if (!uids.contains(cached)) m_cache.RemoveImage(cached);
    series.MultiSequenceUpdateNeeded = true;
}

void CacheLoader::loadImage(const QString& sopUid) {
    Query row(m_file, "SELECT *, rowid FROM image WHERE sop_iuid = ?");
    row << sopUid;
    readImages(row);
}

QSet<QString> CacheLoader::readImages(Query& rows) {
    QSet<QString> uids;
    while (rows.next()) {
        QString uid;
        rows >> uid;
        uids.insert(uid);
        if (m_cache.KVListImage.contains(uid)) continue;
        qint64 rowNumber = 0;
        const auto image = std::make_shared<TImage>();
        image->sop_iuid = uid;
        rows >> image->sop_cuid >> image->series_iuid >> image->instance_number >> image->acquisition_date >>
            image->acquisition_time >> image->acquisition_number >> image->instance_creation_date >>
            image->instance_creation_time >> image->image_type >> image->image_orientation_patient >>
            image->image_position_patient >> image->slice_location >> image->number_of_frames >>
            image->echo_time >> image->repetition_time >> image->echo_number >> image->diffusion_bvalue >>
            image->diffusion_gradient_orientation >> image->temporal_position_identifier >>
            image->trigger_time >> image->created_time >> rowNumber;
        const std::shared_ptr<TSeries> series = m_cache.KVListSeries.value(image->series_iuid);
        if (!series) continue;
        image->Series = series.get();
        series->Images.insert(uid, image.get());
        series->NewestRow = std::max(series->NewestRow, rowNumber);
        series->MultiSequenceUpdateNeeded = true;
        m_cache.KVListImage.insert(uid, image);
    }
    return uids;
}
