/*
 * Presents a study record as a source of series for display, without a database. Frame counts,
 * sub-sequences and planes come from the record at first, and from the file headers as these
 * arrive. Prepare fetches the headers of possible films; building an answer requests others whose
 * planes are missing. Files and Planes share one cached answer, and Revision empties the cache
 * when headers have arrived or the setting for splitting has changed.
 */
#include <QFileInfo>
#include <algorithm>

#include "core/Config.h"
#include "core/Texts.h"
#include "database/ColumnValues.h"
#include "database/HeaderFacts.h"
#include "database/PresentationStateFiles.h"
#include "database/SeriesAnswers.h"
#include "database/SeriesListing.h"
#include "dicom/SopClasses.h"

namespace {

const char* const pdfDocument = "1.2.840.10008.5.1.4.1.1.104.1";

int claimedFrames(const TImageInfo& image) {
    // The records of a DICOMDIR can claim any number of frames. Above this one, the size of the file has to
    // confirm it.
    constexpr int unsuspicious = 1000;
    // Empty or unreadable text becomes 0, which takes the first branch. Only a claim above 1000
    // costs a look at the file's size.
    const qint64 claimed = image.NumberOfFrames.toLongLong();
    return claimed <= unsuspicious ? BelievableFrames(claimed)
                                   : BelievableFrames(claimed, QFileInfo(image.ImgFilename).size());
}

// Few DICOMDIRs say how many frames a film has, and some are wrong, so its header is read.
bool canBeFilm(const TImageInfo& image) {
    // Either sign is enough, so a film class without a frame count is caught as well as a count
    // under another class.
    return IsMultiFrameSOPClass(image.SopClassUID) || image.NumberOfFrames.toLongLong() > 1;
}

// The values by which the database would order the image. `position`: its place along the series.
std::pair<double, int> orderKey(const TImageInfo& image, double position, TSortDCMImage order) {
    const int number = StrDigitsToInt(image.ImageNumber);
    switch (order) {
        case stInstanceTime:
        case stRevInstanceTime: {
            const QTime time = ConvertDCMToTTime(image.ImageTime);
            // An image without a valid time gets -1 and so comes before midnight, which is 0. One
            // second past midnight is 1000. The image number decides between equal times.
            return {time.isValid() ? time.msecsSinceStartOfDay() : -1, number};
        }
        case stSlicePos:
        case stRevSlicePos:
            return {position, number};
        default:
            // Descending orders get the same keys as ascending ones; sorted() turns the list round
            // afterwards.
            return {number, 0};
    }
}

bool isReversed(TSortDCMImage order) {
    return order == stRevInstanceNo || order == stRevInstanceTime || order == stRevSlicePos;
}

QList<TImageInfo> sorted(const QList<TImageInfo>& images, TSortDCMImage order) {
    // Stays all zero for orders that do not use positions, so that the loop below can index it in
    // any case.
    std::vector<double> positions(size_t(images.size()));
    if (order == stSlicePos || order == stRevSlicePos) {
        std::vector<SlicePlace> places;
        for (const TImageInfo& image : images)
            places.push_back({image.SliceLocation, image.ImOrPat, image.ImPosPat});
        positions = slicePositions(places);
    }
    std::vector<std::pair<std::pair<double, int>, qsizetype>> keys;
    // The index is the last part of the key, so images with equal keys keep their order in the
    // list and the result is the same each time. In a descending order they are reversed as well.
    for (qsizetype i = 0; i < images.size(); ++i)
        keys.emplace_back(orderKey(images[i], positions[size_t(i)], order), i);
    std::sort(keys.begin(), keys.end());
    if (isReversed(order)) std::reverse(keys.begin(), keys.end());
    QList<TImageInfo> result;
    for (const auto& key : keys) result << images[key.second];
    return result;
}

// A study that lies in files anywhere: a folder, a disc. Nothing is written beside them.
class RecordSeriesSource : public SeriesSource {
public:
    // The record is copied and its series sorted once here. The methods below rely on that order,
    // for example when they take the first picture.
    explicit RecordSeriesSource(const TStudyInfo& study) : m_study(study), m_ticked(tickedSeries(study)) {
        m_study.SortSeries();
    }

    TStudyInfo Study() const override { return m_study; }

    // Frame counts decide how many images and sub-sequences Series reports, so a caller that wants
    // them right from the start waits for `then`.
    void Prepare(std::function<void()> then) override {
        QStringList files;
        for (const TSeriesInfo& series : std::as_const(m_study.Series))
            for (const TImageInfo& image : series.Images)
                if (canBeFilm(image)) files.append(image.ImgFilename);
        m_headers.fetch(files, std::move(then));
    }

    // Detects changes only when it is called. A caller that keeps results compares the number with
    // the one it had and asks again when it differs.
    quint64 Revision() const override {
        const quint64 arrivals = m_headers.arrivals();
        const bool splits = isSplitting();
        if (arrivals == m_arrivals && splits == m_splits) return m_revision;
        m_arrivals = arrivals;
        m_splits = splits;
        // Cached frame keys, sub-sequences and planes may all rest on the old facts, so the whole
        // cache goes.
        m_answers.clear();
        return ++m_revision;
    }

    QList<SeriesDescription> Series() const override {
        QList<SeriesDescription> list;
        for (const TSeriesInfo& series : m_study.Series) {
            if (series.SerModality == "PR" || series.SerModality == "AU") continue;
            // An empty set means no selection, and every series passes.
            if (!m_ticked.isEmpty() && !m_ticked.contains(series.SerInstUID)) continue;
            const SeriesDescription description = describe(series);
            // A series whose objects all have nothing to show is left out, but one that the record
            // lists without any images stays.
            if (description.images > 0 || series.Images.isEmpty()) list.append(description);
        }
        return list;
    }

    std::shared_ptr<const SeriesFiles> Files(const QString& uid, int sequence, TSortDCMImage order) override {
        return answer(uid, sequence, order).files;
    }

    std::shared_ptr<const std::vector<FramePlane>> Planes(const QString& uid, int sequence,
                                                          TSortDCMImage order) override {
        return answer(uid, sequence, order).planes;
    }

    std::function<QStringList()> PresentationStates() const override {
        // The list is made now and held by the function itself, which can therefore be called
        // after this source is gone.
        return [files = StateObjects()] { return files; };
    }

    QStringList StateObjects() const override {
        QStringList files;
        // Goes through all series, also those that Series leaves out because of their modality or
        // because they are not ticked.
        for (const TSeriesInfo& series : m_study.Series)
            for (const TImageInfo& image : series.Images)
                if (image.SopClassUID == PresentationStateFiles::sopClass) files.append(image.ImgFilename);
        return files;
    }

    QString ReferenceFile() const override {
        for (const TSeriesInfo& series : m_study.Series)
            for (const TImageInfo& image : series.Images)
                if (kindOfObject(image.SopClassUID) == ObjectKind::Picture) return image.ImgFilename;
        return {};
    }

    int HighestSeriesNumber() const override {
        int highest = -1;
        // The result stays -1 when there is no series other than presentation states.
        for (const TSeriesInfo& series : m_study.Series)
            if (series.SerModality != "PR") highest = qMax(highest, StrDigitsToInt(series.SeriesNumber));
        return highest;
    }

    bool CanStore() const override { return false; }

private:
    static bool isSplitting() {
        const TCustomSettings* settings = TConfig::GetInstance()->GetInfo()->GetCustomSettings();
        // Without settings, series are split.
        return !settings || settings->AutoSplitSeries;
    }

    int framesOf(const TImageInfo& image) const {
        // The header has the last word once it is read: if the record claims 30 frames and the
        // header lists 28, there are 28. Until then the claim counts, so the number can change
        // between two revisions.
        const HeaderFacts::Facts* facts = canBeFilm(image) ? m_headers.find(image.ImgFilename) : nullptr;
        if (!facts) return claimedFrames(image);
        // A header that was read but has no list of frames is that of a single image.
        return facts->frames ? int(facts->frames->size()) : 1;
    }

    // Frames that are scrolled together: those of an object, or some of them.
    struct Part {
        TImageInfo image;
        // Frames count from 1, and `last` is included.
        int first, last;
    };

    // All that a series shows, each object as a whole.
    QList<Part> objects(const TSeriesInfo& series, TSortDCMImage order) const {
        QList<Part> parts;
        for (const TImageInfo& image : sorted(series.Images, order))
            if (const ObjectKind kind = kindOfObject(image.SopClassUID); kind != ObjectKind::Nothing)
                parts.append({image, 1, kind == ObjectKind::Picture ? framesOf(image) : 1});
        return parts;
    }

    // The sub-sequences of a series with films; none for other series. Their numbers are the same in every
    // order.
    QList<Part> sequences(const TSeriesInfo& series) const {
        const auto isFilm = [this](const TImageInfo& image) { return framesOf(image) > 1; };
        // An empty list tells the callers to treat the series as one undivided sequence.
        if (!isSplitting() || std::none_of(series.Images.cbegin(), series.Images.cend(), isFilm)) return {};
        QList<Part> parts;
        // Always by instance number, whatever order the display uses, so that a sub-sequence
        // number means the same part everywhere. Each object starts a new part, also a single
        // image between films.
        for (const Part& object : objects(series, stInstanceNo)) {
            const HeaderFacts::Facts* facts = m_headers.find(object.image.ImgFilename);
            parts.append(object);
            for (const int start : facts ? facts->sequenceStarts : std::vector<int>()) {
                // Skips a start that would leave the part before it empty, and one beyond the end.
                // With 100 frames and starts at 1, 41 and 71, the 1 is skipped, 41 cuts the part
                // to 1-40 and opens 41-100, and 71 cuts that to 41-70 and opens 71-100.
                if (start <= parts.last().first || start > object.last) continue;
                parts.last().last = start - 1;
                parts.append({object.image, start, object.last});
            }
        }
        return parts;
    }

    SeriesDescription describe(const TSeriesInfo& series) const {
        SeriesDescription description;
        description.uid = series.SerInstUID;
        description.number = series.SeriesNumber;
        description.description = series.SerDesc;
        description.modality = series.SerModality;
        description.bodyPart = series.BodyPart;
        description.frameOfReferenceUid = series.FrameOfRefUID;
        // An undivided series has no parts here but still counts as one sequence.
        description.sequences = int(std::max<qsizetype>(1, sequences(series).size()));
        for (const TImageInfo& image : series.Images) {
            const ObjectKind kind = kindOfObject(image.SopClassUID);
            if (kind == ObjectKind::Nothing) continue;
            // Counts what can be scrolled: two single images and a film of 30 frames give 32.
            description.images += kind == ObjectKind::Picture ? framesOf(image) : 1;
            description.multiFrame |= framesOf(image) > 1;
            description.report |= kind == ObjectKind::Report;
            description.pdf |= image.SopClassUID == pdfDocument;
        }
        return description;
    }

    // The objects and frames of a sub-sequence. When it no longer exists, those of the last one. When
    // `sequence` is -1, those of the whole series.
    QList<Part> listed(const TSeriesInfo& series, int sequence, TSortDCMImage order) const {
        const QList<Part> parts = sequence < 0 ? QList<Part>() : sequences(series);
        // A number that is too high is limited to the last part: 5 of 3 parts gives index 2. An
        // undivided series yields all its objects in the wanted order, whatever the number.
        return parts.isEmpty() ? objects(series, order) : parts.mid(qMin(sequence, parts.size() - 1), 1);
    }

    SeriesAnswer answer(const QString& uid, int sequence, TSortDCMImage order) {
        // Must come before the lookup, since it may empty the cache to which `known` refers.
        Revision();
        // Creates an empty entry when there is none; `files` is null until it is filled. The
        // reference holds only as long as nothing else is added to m_answers.
        SeriesAnswer& known = m_answers[{uid, sequence, order}];
        if (known.files) return known;
        const auto series = std::find_if(m_study.Series.cbegin(), m_study.Series.cend(),
                                         [&](const TSeriesInfo& one) { return one.SerInstUID == uid; });
        QList<SeriesEntry> entries;
        std::vector<FramePlane> planes;
        QStringList unread;
        for (const auto& [image, first, last] :
             series == m_study.Series.cend() ? QList<Part>() : listed(*series, sequence, order)) {
            for (int frame = first; frame <= last; ++frame) {
                // Entries and planes grow together, so the same index means the same frame in
                // both.
                const QString key = FrameKey{image.ImgFilename, frame}.text(framesOf(image));
                entries.append({key, image.SopInstUID, image.SopClassUID, frame});
                planes.push_back(planeOf(image, frame));
            }
            // The last frame stands for the whole part. If it has no plane, the header is
            // requested; when it arrives, Revision drops this answer and the next call computes
            // the planes anew.
            if (!planes.back().valid) unread.append(image.ImgFilename);
        }
        m_headers.fetch(unread);
        known.files = std::make_shared<const SeriesFiles>(std::move(entries));
        known.planes = std::make_shared<const std::vector<FramePlane>>(std::move(planes));
        return known;
    }

    FramePlane planeOf(const TImageInfo& image, int frame) const {
        // The record holds one orientation and position per image, which is enough for a single
        // frame and saves reading the file.
        const FramePlane plane = makePlane(image.ImOrPat, image.ImPosPat);
        // Each frame of a multi-frame file has its own plane.
        if (plane.valid && framesOf(image) == 1) return plane;
        const HeaderFacts::Facts* facts = m_headers.find(image.ImgFilename);
        // Not read yet, so the plane is invalid for now, which makes answer() request the header.
        if (!facts) return {};
        return facts->frames ? makePlane(facts->frames, frame)
                             : makePlane(facts->orientation, facts->position);
    }

    TStudyInfo m_study;
    QSet<QString> m_ticked;
    // Mutable, like the members below, because const methods such as Revision refresh the cache on
    // demand.
    mutable HeaderFacts m_headers;
    mutable QHash<SeriesRequest, SeriesAnswer> m_answers;
    mutable quint64 m_revision = 0, m_arrivals = 0;
    // Starts with the present setting, so the first call of Revision does not take it for a
    // change.
    mutable bool m_splits = isSplitting();
};

}  // namespace

// The source works on its own copy, so later changes to `study` do not show in it.
std::unique_ptr<SeriesSource> FromRecord(const TStudyInfo& study) {
    return std::make_unique<RecordSeriesSource>(study);
}
