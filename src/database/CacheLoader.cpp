/*
 * Brings the cached studies, series and images in line with the rows of the database file. Changes
 * of studies pass through take, which applies one only if it was made from the row that the cache
 * still holds, and otherwise reads the study again. loadSeries refreshes the study first, then its
 * series, and reads images just for those series whose count or newest image differs. Changed
 * studies and series are updated in place, whereas a changed image gets a new object.
 */
#include "database/CacheLoader.h"

#include <QSet>

#include "core/Logger.h"
#include "database/DatabaseFile.h"
#include "database/StudyReading.h"

void CacheLoader::loadModel() {
    take(readChanges(m_file, m_cache.StudyRows()));
}

void CacheLoader::loadStudy(const QString& studyUid) {
    const std::shared_ptr<TStudy> cached = m_cache.KVListStudy.value(studyUid);
    // A null row stands for a study that the cache does not know.
    if (const auto change = readStudy(m_file, studyUid, cached ? cached->Row : nullptr)) take(*change);
}

void CacheLoader::take(const std::vector<StudyChange>& changes) {
    m_cache.KVListStudy.reserve(m_cache.KVListStudy.size() + qsizetype(changes.size()));
    for (const StudyChange& change : changes) take(change);
}

void CacheLoader::take(const StudyChange& change) {
    const QString& uid = change.Uid();
    std::shared_ptr<TStudy> study = m_cache.KVListStudy.value(uid);
    // This program has changed the study meanwhile.
    if ((study ? study->Row : nullptr) != change.known) return loadStudy(uid);
    m_changed.append(uid);
    if (!change.row) return m_cache.RemoveStudy(uid);
    if (!study) {
        study = std::make_shared<TStudy>();
        m_cache.KVListStudy.insert(uid, study);
    } else if (change.known->created_time != change.row->created_time) {
        // The study was deleted and registered anew, so its series can be others, too.
        for (const QString& series : study->Series.keys()) m_cache.RemoveSeries(series);
    }
    study->Row = change.row;
    study->Modalities = change.modalities;
    study->InstitutionNames = change.institutions;
    study->NumberOfFiles.reset();
    m_cache.Touch(study.get());
    // A study whose series are not in the cache stays without them until loadSeries is called. Row
    // is already the new one here, so the loadStudy within loadSeries compares with that.
    const bool hasNewSeries = change.known && change.known->newest_series != change.row->newest_series;
    if (hasNewSeries && !study->Series.isEmpty()) loadSeries(uid);
}

void CacheLoader::loadSeries(const QString& studyUid) {
    loadStudy(studyUid);
    const std::shared_ptr<TStudy> study = m_cache.KVListStudy.value(studyUid);
    if (!study) return;
    QSet<QString> uids;
    QList<TSeries*> incomplete;
    int files = 0;
    // The second column describes the newest state of the images: with a highest rowid of 41 and
    // no created_time it is "41 ". Without images MAX gives NULL, and so does the joined text.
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
        // The star gives the columns in the order of the table, so the reads must keep to it.
        rows >> images >> newest >> row.series_iuid >> row.study_iuid >> row.series_number >> row.modality >>
            row.series_description >> row.series_date >> row.series_time >> row.institution_name >>
            row.perf_physician_name >> row.protocol_name >> row.patient_position >> row.body_part >>
            row.laterality >> row.created_time;
        uids.insert(row.series_iuid);
        std::shared_ptr<TSeries>& series = m_cache.KVListSeries[row.series_iuid];
        if (!series) series = std::make_shared<TSeries>();
        if (static_cast<const SeriesRow&>(*series) != row) m_cache.Touch(study.get());
        // Replaces only the row part; Images and NewestImage stay for the comparison below. The
        // row has been moved from, so the UID is taken from the series afterwards.
        static_cast<SeriesRow&>(*series) = std::move(row);
        series->Study = study.get();
        study->Series.insert(series->series_iuid, series.get());
        series->NumberOfFiles = images;
        files += images;
        // The count alone would miss one image deleted and another added: 20 stay 20, but the
        // newest text can differ.
        if (series->Images.size() == images && series->NewestImage == newest) continue;
        series->NewestImage = newest;
        incomplete.append(series.get());
    }
    study->NumberOfFiles = files;
    for (const QString& cached : study->Series.keys())
        if (!uids.contains(cached)) m_cache.RemoveSeries(cached);
    // The pointers still hold, since the loop above removes only series whose rows are gone.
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

// NewestImage stays as it was, so a later loadSeries can still read the whole series again.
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
        // Noted also for rows skipped below, or loadImagesOf would remove unchanged images.
        uids.insert(row.sop_iuid);
        const std::shared_ptr<TSeries> series = m_cache.KVListSeries.value(row.series_iuid);
        const std::shared_ptr<TImage> cached = m_cache.KVListImage.value(row.sop_iuid);
        if (cached && static_cast<const ImageRow&>(*cached) == row && cached->Series == series.get())
            continue;
        // Comes before the test for the series, so an outdated image also goes when its series is
        // not cached.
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
