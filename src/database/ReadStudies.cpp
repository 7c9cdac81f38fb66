/*
 * Reads file headers in several threads and then joins the results in the calling thread. Each
 * file yields a record of its own, which stays without series if the file is no DICOM object or
 * cannot be read. The merger takes the records in the order of the files, so the result does not
 * depend on which thread was faster. Derived values and sorting come last, when each study has all
 * its images.
 */
#include "database/ReadStudies.h"

#include <QHash>
#include <QSet>
#include <QThread>
#include <QThreadPool>
#include <atomic>
#include <vector>

#include "core/Logger.h"
#include "database/HeaderClass.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/HeaderReader.h"

namespace {

// Time between two calls of `goOn`, and so the longest wait before a cancel is noticed.
constexpr int stepMs = 50;

// Whether a file is a DICOM object. Other files of a disc (DICOMDIR, texts, programs) have none of these
// elements.
bool isObject(const TdcmHdrObj& header) {
    return header.TagExists({0x0008, 0x0016}) || header.TagExists({0x0008, 0x0018}) ||
           header.TagExists({0x0028, 0x0010});
}

std::vector<TStudyInfo> readHeaders(const QStringList& files, const std::function<bool(int)>& goOn,
                                    const THeaderClass& reader) {
    // Has its full size before the threads start, and each thread writes only to the slots of its
    // own files. So no lock is needed.
    std::vector<TStudyInfo> studies(size_t(files.size()));
    std::atomic<int> next = 0, done = 0;
    const auto work = [&] {
        // The atomic counter gives each index to one thread only. `done` also grows after a failed
        // file, since the exception is caught inside the loop.
        for (int i = next++; i < files.size(); i = next++, ++done) {
            try {
                TdcmHdrObj header;
                HeaderReader::ReadUpToPixels(header, files.at(i));
                if (isObject(header)) reader.ReadImageHeader(header, studies[size_t(i)], true);
            } catch (const std::exception& e) {
                TLogger::getInstance()->LogException("ReadStudies", e, files.at(i));
            }
        }
    };
    QThreadPool readers;
    // One core still gets 2 threads, sixteen get 8.
    readers.setMaxThreadCount(qBound(2, QThread::idealThreadCount(), 8));
    for (int i = 0; i < readers.maxThreadCount(); ++i) readers.start(work);
    while (!readers.waitForDone(stepMs))
        if (goOn && !goOn(done)) next = int(files.size());
    // Reports the final number, which the loop may have missed. The answer no longer matters.
    if (goOn) goOn(done);
    return studies;
}

// Joins records of one image each by their UIDs. An object that is in two files counts once.
class Merger {
public:
    TArrStudyInfo studies;

    // The record must have a series with an image, as first() needs one.
    void add(const TStudyInfo& file) {
        const TSeriesInfo& series = file.Series.first();
        const TImageInfo& image = series.Images.first();
        const QString seriesKey = file.StudyInstanceUID + '/' + series.SerInstUID;
        const QString imageKey = seriesKey + '/' + image.SopInstUID;
        // Images without a UID cannot be recognized as duplicates, so each of them is kept.
        if (!image.SopInstUID.isEmpty() && m_images.contains(imageKey)) return;
        m_images.insert(imageKey);
        if (!m_studies.contains(file.StudyInstanceUID)) {
            m_studies.insert(file.StudyInstanceUID, studies.size());
            // The first record becomes the study itself, so its series is at position 0.
            m_series.insert(seriesKey, 0);
            studies.append(file);
            studies.last().Server = "Filesystem";
            return;
        }
        TStudyInfo& study = studies[m_studies.value(file.StudyInstanceUID)];
        // One readable image is enough.
        if (file.IsReadable == Readable::Yes) study.IsReadable = Readable::Yes;
        if (!m_series.contains(seriesKey)) {
            m_series.insert(seriesKey, study.Series.size());
            study.Series.append(series);
        } else {
            study.Series[m_series.value(seriesKey)].Images.append(image);
        }
    }

private:
    // Positions stay right when the lists grow, while pointers to their elements might not.
    QHash<QString, qsizetype> m_studies, m_series;  // positions in their lists
    QSet<QString> m_images;
};

}  // namespace

TArrStudyInfo ReadStudies(const QStringList& files, bool sort, const std::function<bool(int)>& goOn,
                          const THeaderClass& reader) {
    Merger merger;
    for (const TStudyInfo& file : readHeaders(files, goOn, reader))
        if (!file.Series.isEmpty()) merger.add(file);
    for (TStudyInfo& study : merger.studies) {
        study.SetDerivedValues();
        if (!sort) continue;
        study.SortSeries();
        for (TSeriesInfo& series : study.Series) series.SortImages();
    }
    return merger.studies;
}
