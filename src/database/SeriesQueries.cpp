/*
 * Answers from two places: counts, texts and orders come from SQL on the database file, while
 * splitting into sub-sequences works on the cached series and keeps its result there.
 * SortImagesBySortType and MultiSequences call each other: the first asks for the sub-sequences,
 * and the second asks back for the unsplit order to divide. LearnSequences records where a file of
 * several frames is divided and marks the series, so that the next call of MultiSequences divides
 * it anew.
 */
#include <algorithm>
#include <stdexcept>

#include "database/DatabaseFile.h"
#include "database/SQLiteConnection.h"
#include "database/SeriesAnswers.h"
#include "database/SplitSeriesStrategy.h"
#include "dicom/DcmHdrObj.h"

// What the connection answers about single studies and series.

namespace {

// The query for the images of a series in this order. Images with equal values are ordered by instance
// number, then by arrival.
const char* orderQuery(TSortDCMImage order) {
    // CAST compares numbers by value; as text, "10" would come before "2". The reversed orders
    // turn round every key, rowid included, so they are exact mirrors of the forward ones even
    // where values are equal.
    switch (order) {
        case stRevInstanceNo:
            return "SELECT sop_iuid FROM image WHERE series_iuid = ? "
                   "ORDER BY CAST(instance_number AS int) DESC, rowid DESC";
        case stInstanceTime:
            return "SELECT sop_iuid FROM image WHERE series_iuid = ? "
                   "ORDER BY instance_creation_time, CAST(instance_number AS int), rowid";
        case stRevInstanceTime:
            return "SELECT sop_iuid FROM image WHERE series_iuid = ? "
                   "ORDER BY instance_creation_time DESC, CAST(instance_number AS int) DESC, rowid DESC";
        case stSlicePos:
            return "SELECT sop_iuid FROM image WHERE series_iuid = ? "
                   "ORDER BY CAST(slice_location AS numeric), CAST(instance_number AS int), rowid";
        case stRevSlicePos:
            return "SELECT sop_iuid FROM image WHERE series_iuid = ? "
                   "ORDER BY CAST(slice_location AS numeric) DESC, CAST(instance_number AS int) DESC, rowid "
                   "DESC";
        // Takes stInstanceNo and any order without a case of its own.
        default:
            return "SELECT sop_iuid FROM image WHERE series_iuid = ? ORDER BY CAST(instance_number AS int), "
                   "rowid";
    }
}

// Orders images by their planes when one has no Slice Location, which would count as 0.
void orderByPlane(const TSeries& series, QStringList& images, bool isReversed) {
    std::vector<SlicePlace> places;
    bool isComplete = true;
    for (const QString& uid : std::as_const(images)) {
        const TImage* image = series.Images.value(uid);
        // An image that is in the database but not in the cache has no known plane, so the order
        // of the query stays.
        if (!image) return;
        isComplete &= !image->slice_location.isEmpty();
        places.push_back(
            {image->slice_location, image->image_orientation_patient, image->image_position_patient});
    }
    if (isComplete) return;
    const std::vector<double> positions = slicePositions(places);
    QHash<QString, double> positionOf;
    // places was filled in the order of images, so index i means the same image in both lists.
    for (qsizetype i = 0; i < images.size(); ++i) positionOf[images[i]] = positions[size_t(i)];
    // The sort is stable, so images at the same position keep the query's order by instance number
    // and rowid. In the reversed case that order is already descending, which is why only the
    // comparison changes.
    std::stable_sort(images.begin(), images.end(), [&](const QString& a, const QString& b) {
        return isReversed ? positionOf[a] > positionOf[b] : positionOf[a] < positionOf[b];
    });
}

int count(Query& query) {
    int result = 0;
    if (query.next()) query >> result;
    return result;
}

}  // namespace

void TSQLiteConnection::SortSeries(const QString& StudyInstanceUID, QStringList& SerInstUID,
                                   bool ExcludeNonImageSeries) {
    // The flag is bound to "NOT ?": when it is false the condition holds for all series of the
    // study. NULL needs its own test, because NULL NOT IN (...) is not true in SQL and would drop
    // series without a modality.
    Query query(File(),
                "SELECT series_iuid FROM series WHERE study_iuid = ? AND "
                "(NOT ? OR modality IS NULL OR modality NOT IN ('PR', 'AU')) "
                "ORDER BY CAST(series_number AS int), rowid");
    query << StudyInstanceUID << ExcludeNonImageSeries;
    SerInstUID += query.texts();
}

QString TSQLiteConnection::StudyOf(const QString& SeriesInstanceUID) {
    Query query(File(), "SELECT study_iuid FROM series WHERE series_iuid = ?");
    query << SeriesInstanceUID;
    // value(0) of an empty list is an empty text, which is the answer for an unknown series.
    return query.texts().value(0);
}

int TSQLiteConnection::GetFileCountSeries(const QString& SeriesInstanceUID) {
    Query query(File(), "SELECT COUNT(*) FROM image WHERE series_iuid = ?");
    query << SeriesInstanceUID;
    return count(query);
}

int TSQLiteConnection::GetFileCountStudy(const QString& StudyInstanceUID) {
    Query query(File(),
                "SELECT COUNT(*) FROM image WHERE series_iuid IN "
                "(SELECT series_iuid FROM series WHERE study_iuid = ?)");
    query << StudyInstanceUID;
    return count(query);
}

int TSQLiteConnection::NumberOfStates(const QString& StudyInstanceUID) {
    Query query(File(),
                "SELECT COUNT(*) FROM image WHERE series_iuid IN "
                "(SELECT series_iuid FROM series WHERE study_iuid = ? AND modality = 'PR')");
    query << StudyInstanceUID;
    return count(query);
}

int TSQLiteConnection::NumberOfFiles(const QString& StudyInstanceUID) {
    const std::shared_ptr<TStudy> study = FORMCache.KVListStudy.value(StudyInstanceUID);
    if (!study) return 0;
    // The count stays with the cached study, so only the first question costs a query. A count of
    // 0 is kept as well, since the test is whether a number is present.
    if (!study->NumberOfFiles) study->NumberOfFiles = GetFileCountStudy(StudyInstanceUID);
    return *study->NumberOfFiles;
}

// One grouped query replaces a count per study. It overwrites counts that NumberOfFiles has
// already stored.
void TSQLiteConnection::CountFilesOfAllStudies() {
    QHash<QString, int> files;
    {
        Query series(File(),
                     "SELECT study_iuid, files FROM series JOIN (SELECT series_iuid, COUNT(*) AS files "
                     "FROM image GROUP BY series_iuid) USING (series_iuid)");
        QString study;
        int number = 0;
        while (series.next()) {
            series >> study >> number;
            // A new entry starts at 0, so series of 120 and 30 files add up to 150 for their
            // study.
            files[study] += number;
        }
    }
    // Studies without any image are missing from the result of the JOIN; value() gives them 0, so
    // that they too count as counted.
    for (const auto& [uid, study] : FORMCache.KVListStudy.asKeyValueRange())
        study->NumberOfFiles = files.value(uid);
}

QString TSQLiteConnection::GetInstitutionNames(const QString& StudyInstanceUID) {
    Query query(File(),
                "SELECT institution_name FROM series WHERE study_iuid = ? AND institution_name <> '' "
                "ORDER BY CAST(series_number AS int)");
    query << StudyInstanceUID;
    // Duplicates are removed here and not by the query, to keep the order of series numbers: A, B,
    // A becomes "A, B".
    QStringList names = query.texts();
    names.removeDuplicates();
    return names.join(", ");
}

QString TSQLiteConnection::GetModalities(const QString& StudyInstanceUID) {
    Query query(File(),
                "SELECT DISTINCT modality FROM series WHERE study_iuid = ? AND modality <> '' "
                "ORDER BY modality");
    query << StudyInstanceUID;
    // The backslash is DICOM's separator between several values, so CT and PR series give "CT\PR".
    return query.texts().join('\\');
}

int TSQLiteConnection::GetHighestSeriesNumber(const QString& StudyInstanceUID) {
    // MAX over no rows is NULL, which COALESCE turns into -1. Presentation states are left out, so
    // a study that has nothing else also gives -1.
    Query query(File(),
                "SELECT COALESCE(MAX(CAST(series_number AS int)), -1) FROM series "
                "WHERE study_iuid = ? AND modality <> 'PR'");
    query << StudyInstanceUID;
    return count(query);
}

int TSQLiteConnection::Get_FNInStudy(const QString& StudyInstanceUID, const QString& ImageBoxDir,
                                     QStringList& AllFileNameList) {
    // Unlike SortSeries and SortImagesBySortType, which append, this replaces what the list held.
    AllFileNameList.clear();
    const ImageBox box(ImageBoxDir);
    {
        Query images(File(),
                     "SELECT series_iuid, sop_iuid FROM series JOIN image USING (series_iuid) "
                     "WHERE study_iuid = ?");
        images << StudyInstanceUID;
        QString series, sop;
        while (images.next()) {
            images >> series >> sop;
            AllFileNameList.append(box.imageFile(StudyInstanceUID, series, sop));
        }
    }
    // Counted from the series table and not from the rows above, so a series without images is
    // included.
    Query series(File(), "SELECT COUNT(*) FROM series WHERE study_iuid = ?");
    series << StudyInstanceUID;
    return count(series);
}

// Images in order, and the sub-sequences of split series

void TSQLiteConnection::SortImagesBySortType(const QString& SeriesInstanceUID, TSortDCMImage SortType,
                                             QStringList& SopInstUIDs, int CurrentPhaseIndex,
                                             bool IgnoreAutoSplit) {
    const QList<QStringList> sequences =
        IgnoreAutoSplit ? QList<QStringList>() : MultiSequences(SeriesInstanceUID, SortType);
    // The index is checked and used only when there are at least two sub-sequences; otherwise the
    // whole series follows, whatever the index.
    if (sequences.size() > 1) {
        if (CurrentPhaseIndex < 0 || CurrentPhaseIndex >= sequences.size())
            throw std::out_of_range("the series has no such sub-sequence");
        SopInstUIDs += sequences.at(CurrentPhaseIndex);
        return;
    }
    Query images(File(), orderQuery(SortType));
    images << SeriesInstanceUID;
    QStringList ordered = images.texts();
    const std::shared_ptr<TSeries> series = GetSeriesBySeriesIUID(SeriesInstanceUID);
    // Planes are known to the cache only, so a series that is not cached keeps the order by Slice
    // Location from the query.
    if (series && (SortType == stSlicePos || SortType == stRevSlicePos))
        orderByPlane(*series, ordered, SortType == stRevSlicePos);
    SopInstUIDs += ordered;
}

QList<QStringList> TSQLiteConnection::MultiSequences(const QString& SeriesInstanceUID,
                                                     TSortDCMImage SortType) {
    const std::shared_ptr<TSeries> series = GetSeriesBySeriesIUID(SeriesInstanceUID);
    if (!AutoSplitMultiSequenceEnabled || !series) return {};
    // The flag is set when an image's division has changed. The results for all orders are then
    // out of date, not just the one asked for.
    if (series->MultiSequenceUpdateNeeded) series->ClearMultiSequences();
    series->MultiSequenceUpdateNeeded = false;

    // Files of several frames keep their order, else another order would give the sub-sequences other
    // numbers.
    const bool multiFrame = series->ContainsMultiFrame();
    // With files of several frames all requested orders therefore share the one result stored
    // under stInstanceNo.
    const TSortDCMImage order = multiFrame ? stInstanceNo : SortType;
    const auto known = series->MultiSequences.find(order);
    if (known != series->MultiSequences.end()) return known->second;
    QStringList images;
    // The last argument must be true: without it SortImagesBySortType would call MultiSequences
    // again, without end.
    SortImagesBySortType(SeriesInstanceUID, order, images, 0, true);
    return series->MultiSequences[order] = multiFrame
                                               ? TSplitMultiFrameStrategy().SplitSeries(*series, images)
                                               : TSplitSingleFrameStrategy().SplitSeries(*series, images);
}

void TSQLiteConnection::LearnSequences(const QString& SOPInstanceUID, const std::vector<int>& starts) {
    const std::shared_ptr<TImage> image = GetImageBySopIUID(SOPInstanceUID);
    if (!image || !image->Series || image->SequenceStarts == starts) return;
    // Must be worked out before the new starts are stored, since it looks at the old ones too.
    // Going from no starts to a single one leaves the file undivided, so the value is kept but
    // nothing is split anew; going from none to two, or from two to one, changes the
    // sub-sequences.
    const bool isDivided = starts.size() > 1 || image->SequenceStarts.size() > 1;
    image->SequenceStarts = starts;
    if (!isDivided) return;
    image->Series->MultiSequenceUpdateNeeded = true;
    FORMCache.Touch(image->Series->Study);
}

void TSQLiteConnection::ReadSequences(const QString& SeriesInstanceUID) {
    const std::shared_ptr<TSeries> series = GetSeriesBySeriesIUID(SeriesInstanceUID);
    if (!series || !AutoSplitMultiSequenceEnabled) return;
    for (const TImage* image : series->Images.values()) {
        // Files whose starts are known are not opened again, so a second call reads only what was
        // added or gave no starts.
        if (!image->IsMultiFrame() || !image->SequenceStarts.empty()) continue;
        const TdcmHdrObj header(
            FImageBox.imageFile(series->study_iuid, series->series_iuid, image->sop_iuid));
        LearnSequences(image->sop_iuid, TSplitMultiFrameStrategy::SplitMultiFrameObject(header));
    }
}

bool TSQLiteConnection::IsMultiSequenceSeries(const QString& SeriesInstanceUID) {
    return MultiSequences(SeriesInstanceUID, SelectedSortType).size() > 1;
}

int TSQLiteConnection::GetSeriesSequenceCount(const QString& SeriesInstanceUID) {
    // MultiSequences is empty while splitting is off and for an unknown series; both count as one
    // sequence.
    return int(qMax(1, MultiSequences(SeriesInstanceUID, SelectedSortType).size()));
}

int TSQLiteConnection::GetSeriesMultiFrameCount(const QString& SeriesInstanceUID) {
    const std::shared_ptr<TSeries> series = GetSeriesBySeriesIUID(SeriesInstanceUID);
    if (!series || !series->ContainsMultiFrame()) return -1;
    int frames = 0;
    // Adds up all images of the series: files of 30 and 20 frames give 50.
    for (const TImage* image : std::as_const(series->Images)) frames += image->FrameCount();
    return frames;
}

// Answers for the series as a whole, so each of its sub-sequences gets the same answer.
bool TSQLiteConnection::SequenceContainsMultiFrame(const QString& SeriesInstanceUID, int) {
    const std::shared_ptr<TSeries> series = GetSeriesBySeriesIUID(SeriesInstanceUID);
    return series && series->ContainsMultiFrame();
}
