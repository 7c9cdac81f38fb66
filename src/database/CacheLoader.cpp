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
    {
        Query patient(
            m_file, "SELECT patient.* FROM patient JOIN study USING (local_patient_id) WHERE study_iuid = ?");
        patient << studyUid;
        readPatients(patient);
    }
    Query study(m_file, "SELECT * FROM study WHERE study_iuid = ?");
    study << studyUid;
    if (readStudies(study).isEmpty()) dropStudy(studyUid);
}

void CacheLoader::dropStudy(const QString& studyUid) {
    if (!m_cache.KVListStudy.contains(studyUid)) return;
    m_cache.RemoveStudy(studyUid);
    m_changed.append(studyUid);
}

void CacheLoader::changed(TStudy& study) {
    m_cache.Touch(&study);
    m_changed.append(study.study_iuid);
}

QStringList CacheLoader::changedStudies() const {
    QStringList studies = m_changed;
    studies.removeDuplicates();
    return studies;
}

void CacheLoader::readPatients(Query& rows) {
    while (rows.next()) {
        PatientRow row;
        rows >> row.local_patient_id >> row.patient_id >> row.patient_name >> row.created_time;
        std::shared_ptr<TPatient>& patient = m_cache.KVListPatient[row.local_patient_id];
        if (!patient) patient = std::make_shared<TPatient>();
        // Its time is that of the latest image: no change.
        const bool isRenamed =
            patient->patient_id != row.patient_id || patient->patient_name != row.patient_name;
        static_cast<PatientRow&>(*patient) = row;
        if (!isRenamed) continue;
        for (TStudy* study : std::as_const(patient->Studies)) changed(*study);
    }
}

QSet<QString> CacheLoader::readStudies(Query& rows) {
    QSet<QString> uids;
    QList<TStudy*> added;
    while (rows.next()) {
        StudyRow row;
        rows >> row.study_iuid >> row.local_patient_id >> row.study_id >> row.study_date >> row.study_time >>
            row.accession_number >> row.study_description >> row.ref_physician_name >>
            row.patient_birthdate >> row.patient_sex >> row.created_time >> row.read >> row.locked;
        uids.insert(row.study_iuid);
        std::shared_ptr<TStudy>& study = m_cache.KVListStudy[row.study_iuid];
        if (!study) {
            study = std::make_shared<TStudy>();
            m_cache.Touch(study.get());
        } else if (static_cast<const StudyRow&>(*study) == row) {
            continue;
        } else {
            // Registered anew: its series can be others, too.
            if (study->created_time != row.created_time)
                for (const QString& series : study->Series.keys()) m_cache.RemoveSeries(series);
            study->NumberOfFiles.reset();
            changed(*study);
        }
        static_cast<StudyRow&>(*study) = std::move(row);
        added.append(study.get());
    }
    for (TStudy* study : std::as_const(added)) m_cache.SetPatient(*study, patientOf(*study));
    deriveValues(added);
    return uids;
}

TPatient* CacheLoader::patientOf(const TStudy& study) {
    if (!m_cache.KVListPatient.contains(study.local_patient_id)) {
        Query patient(m_file, "SELECT * FROM patient WHERE local_patient_id = ?");
        patient << study.local_patient_id;
        readPatients(patient);
    }
    return m_cache.KVListPatient.value(study.local_patient_id).get();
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
    Query rows(
        m_file,
        "SELECT (SELECT COUNT(*) FROM image WHERE image.series_iuid = series.series_iuid), "
        "(SELECT MAX(rowid) || ' ' || COALESCE(MAX(created_time), '') FROM image WHERE image.series_iuid = "
        "series.series_iuid), * FROM series WHERE study_iuid = ?");
    rows << studyUid;
    while (rows.next()) {
        int images = 0;
        QString newest;
        SeriesRow row;
        rows >> images >> newest >> row.series_iuid >> row.study_iuid >> row.series_number >> row.modality >>
            row.series_description >> row.series_date >> row.series_time >> row.institution_name >>
            row.perf_physician_name >> row.protocol_name >> row.patient_position >> row.body_part >>
            row.laterality >> row.created_time;
        uids.insert(row.series_iuid);
        std::shared_ptr<TSeries>& series = m_cache.KVListSeries[row.series_iuid];
        if (!series) series = std::make_shared<TSeries>();
        if (static_cast<const SeriesRow&>(*series) != row) m_cache.Touch(study.get());
        static_cast<SeriesRow&>(*series) = std::move(row);
        series->Study = study.get();
        study->Series.insert(series->series_iuid, series.get());
        series->NumberOfFiles = images;
        files += images;
        if (series->Images.size() == images && series->NewestImage == newest) continue;
        series->NewestImage = newest;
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
    Query rows(m_file, "SELECT * FROM image WHERE series_iuid = ?");
    rows << series.series_iuid;
    const QSet<QString> uids = readImages(rows);
    for (const QString& cached : series.Images.keys())
        if (!uids.contains(cached)) m_cache.RemoveImage(cached);
}

void CacheLoader::loadImage(const QString& sopUid) {
    Query row(m_file, "SELECT * FROM image WHERE sop_iuid = ?");
    row << sopUid;
    readImages(row);
}

QSet<QString> CacheLoader::readImages(Query& rows) {
    QSet<QString> uids;
    while (rows.next()) {
        ImageRow row;
        rows >> row.sop_iuid >> row.sop_cuid >> row.series_iuid >> row.instance_number >>
            row.acquisition_date >> row.acquisition_time >> row.acquisition_number >>
            row.instance_creation_date >> row.instance_creation_time >> row.image_type >>
            row.image_orientation_patient >> row.image_position_patient >> row.slice_location >>
            row.number_of_frames >> row.echo_time >> row.repetition_time >> row.echo_number >>
            row.diffusion_bvalue >> row.diffusion_gradient_orientation >> row.temporal_position_identifier >>
            row.trigger_time >> row.created_time;
        uids.insert(row.sop_iuid);
        const std::shared_ptr<TSeries> series = m_cache.KVListSeries.value(row.series_iuid);
        const std::shared_ptr<TImage> cached = m_cache.KVListImage.value(row.sop_iuid);
        if (cached && static_cast<const ImageRow&>(*cached) == row && cached->Series == series.get())
            continue;
        if (cached) m_cache.RemoveImage(row.sop_iuid);
        if (!series) continue;
        const auto image = std::make_shared<TImage>();
        static_cast<ImageRow&>(*image) = std::move(row);
        image->Series = series.get();
        series->Images.insert(image->sop_iuid, image.get());
        series->MultiSequenceUpdateNeeded = true;
        m_cache.KVListImage.insert(image->sop_iuid, image);
        m_cache.Touch(series->Study);
    }
    return uids;
}
