/*
 * Answers a viewer's questions about one study of the local database: its row, its series, and the
 * files and planes of a sub-sequence. Most queries begin with refresh(), which compares four
 * values with those of the last call and reloads the study into the shared cache only when one
 * differs. If that changes the study, the revision rises and the stored answers are dropped. What
 * the rows lack comes from file headers that are requested through m_headers. An early answer can
 * therefore be incomplete, and a higher revision tells the caller to ask again.
 */
#include "database/HeaderFacts.h"
#include "database/PresentationStateFiles.h"
#include "database/SQLiteConnection.h"
#include "database/SeriesAnswers.h"
#include "database/SeriesListing.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/PersonNames.h"
#include "platform/Folders.h"

namespace {

const char* const pdfDocument = "1.2.840.10008.5.1.4.1.1.104.1";

// A study of the local database, straight from the shared cache.
class DatabaseSeriesSource : public SeriesSource {
public:
    explicit DatabaseSeriesSource(const TStudyInfo& study)
        : m_connection(*TSQLiteConnection::GetInstance()), m_study(study), m_ticked(tickedSeries(study)) {
        // Runs in the body because it uses members declared after m_ticked, which have their
        // initial values only by then.
        refresh();
    }

    TStudyInfo Study() const override {
        refresh();
        const std::shared_ptr<TStudy> study = m_connection.GetStudyBySUID(m_study.StudyInstanceUID);
        // A study that is not in the cache is answered with the row that the source was made with.
        if (!study) return m_study;
        TStudyInfo row = makeStudyRow(*study);
        row.PatientName = PNToDisplayName(row.PatientName);
        row.PhysiciansName = PNToDisplayName(row.PhysiciansName);
        // The fresh row is built from the cache alone, so age, series selection and tick are
        // carried over from the row given at construction.
        row.PatientAge = m_study.PatientAge;
        row.Series = m_study.Series;
        row.Checked = m_study.Checked;
        // An archive's copy without names may have been replaced here by its original. Then findings must not
        // go to that archive.
        if (Compare(row.Patient(), m_study.Patient()) != PatientMatch::Another) row.Server = m_study.Server;
        row.ServerAET = m_study.ServerAET;
        row.ServerIP = m_study.ServerIP;
        row.ServerPort = m_study.ServerPort;
        row.Local = true;
        return row;
    }

    // Requests the headers that planes and sub-sequences depend on and hands `then` to the fetch.
    // For a study that is not cached the list is empty, but the fetch is still called, so `then`
    // is not dropped here.
    void Prepare(std::function<void()> then) override {
        refresh();
        QStringList files;
        if (const std::shared_ptr<TStudy> study = m_connection.GetStudyBySUID(m_study.StudyInstanceUID))
            for (const TSeries* series : std::as_const(study->Series)) files += filesWithMore(*series);
        m_headers.fetch(files, std::move(then));
    }

    quint64 Revision() const override {
        // Without this a caller that only watches the number would not see a change, since nothing
        // else in this class raises it.
        refresh();
        return m_revision;
    }

    QList<SeriesDescription> Series() const override {
        refresh();
        QStringList uids, unread;
        m_connection.SortSeries(m_study.StudyInstanceUID, uids, true);
        QList<SeriesDescription> list;
        for (const QString& uid : std::as_const(uids)) {
            const std::shared_ptr<TSeries> series = m_connection.GetSeriesBySeriesIUID(uid);
            // An empty m_ticked means no restriction, so all series of the study pass.
            if (!series || (!m_ticked.isEmpty() && !m_ticked.contains(uid))) continue;
            SeriesDescription description = describe(*series);
            if (description.images == 0) continue;
            // The file chosen at the first call is kept, so later calls look up the same header
            // even when images have been added. Taking the first image is valid because
            // description.images is not 0 here, which needs at least one image.
            QString& file = m_firstFiles[uid];
            if (file.isEmpty()) file = fileOf(**series->Images.cbegin());
            // Until the header has been read the frame of reference stays as describe() left it.
            // Its arrival changes the count that refresh() compares, which raises the revision.
            if (const HeaderFacts::Facts* facts = m_headers.find(file))
                description.frameOfReferenceUid = facts->frameOfReferenceUid;
            unread.append(file);
            unread += filesWithMore(*series);
            list.append(description);
        }
        m_headers.fetch(unread);
        return list;
    }

    std::shared_ptr<const SeriesFiles> Files(const QString& uid, int sequence, TSortDCMImage order) override {
        refresh();
        // The reference stays valid while the list is built, because neither list() nor entryOf()
        // touches m_answers. refresh() can clear the hash, so it has to come before this line and
        // must not be called after it. Callers that hold an older list keep it through their
        // shared pointer.
        std::shared_ptr<const SeriesFiles>& files = m_answers[{uid, sequence, order}].files;
        if (files) return files;
        QList<SeriesEntry> entries;
        for (const ListedImage& listed : list(uid, sequence, order)) entries.append(entryOf(listed));
        return files = std::make_shared<const SeriesFiles>(std::move(entries));
    }

    // Gives one plane for each entry of Files() with the same arguments and in the same order,
    // since both walk the result of list(). The two must keep doing so, or planes and files no
    // longer match by index.
    std::shared_ptr<const std::vector<FramePlane>> Planes(const QString& uid, int sequence,
                                                          TSortDCMImage order) override {
        refresh();
        std::shared_ptr<const std::vector<FramePlane>>& planes = m_answers[{uid, sequence, order}].planes;
        if (planes) return planes;
        std::vector<FramePlane> list;
        for (const ListedImage& listed : this->list(uid, sequence, order)) list.push_back(planeOf(listed));
        return planes = std::make_shared<const std::vector<FramePlane>>(std::move(list));
    }

    std::function<QStringList()> PresentationStates() const override {
        // Captures copies and not `this`, so the returned function can still be called after the
        // source is gone.
        return [box = m_connection.Box(), study = m_study.StudyInstanceUID] {
            return box.presentationStates(study);
        };
    }

    // Goes by the SOP class of each cached image and ignores the ticks, so states in series that
    // Series() leaves out are found too.
    QStringList StateObjects() const override {
        QStringList files;
        if (const std::shared_ptr<TStudy> study = m_connection.GetStudyBySUID(m_study.StudyInstanceUID))
            for (const TSeries* series : std::as_const(study->Series))
                for (const TImage* image : series->Images)
                    if (image->sop_cuid == PresentationStateFiles::sopClass) files.append(fileOf(*image));
        return files;
    }

    // Takes the first picture in the order of Series(), and by instance number within a series.
    // Reports and other objects are passed over; a study without pictures gives an empty text.
    QString ReferenceFile() const override {
        for (const SeriesDescription& series : Series())
            for (const ListedImage& entry : listSeries(m_connection, series.uid, stInstanceNo, -1))
                if (entry.kind == ObjectKind::Picture) return fileOf(*entry.image);
        return {};
    }

    int HighestSeriesNumber() const override {
        return m_connection.GetHighestSeriesNumber(m_study.StudyInstanceUID);
    }

    bool CanStore() const override { return !Folders::isDiscEdition(); }  // a disc's database is temporary

private:
    // The path is built with the study UID of this source, so it is right only for images of this
    // study.
    QString fileOf(const TImage& image) const {
        return m_connection.Box().imageFile(m_study.StudyInstanceUID, image.series_iuid, image.sop_iuid);
    }

    // The files of a series that have to be read, since their rows lack something that a viewer needs.
    QStringList filesWithMore(const TSeries& series) const {
        QStringList files;
        // planeOf() uses the same condition to decide that it needs the header. Change both
        // together, or planes stay empty for want of a header that nobody requested.
        for (const TImage* image : series.Images)
            if (image->IsMultiFrame() || TdcmHdrObj::IsEnhSOPC(image->sop_cuid)) files.append(fileOf(*image));
        return files;
    }

    // Puts the sub-sequences that the headers name into the cache, which all sources share.
    void learnSequences() const {
        const std::shared_ptr<TStudy> study = m_connection.GetStudyBySUID(m_study.StudyInstanceUID);
        if (!study) return;
        // values() copies the pointers, so the loop does not walk the container itself while the
        // cache is being changed. Images whose header has not been read are skipped; its arrival
        // leads to another pass.
        for (const TSeries* series : std::as_const(study->Series))
            for (const TImage* image : series->Images.values())
                if (const auto* facts = image->IsMultiFrame() ? m_headers.find(fileOf(*image)) : nullptr)
                    m_connection.LearnSequences(image->sop_iuid, facts->sequenceStarts);
    }

    SeriesDescription describe(const TSeries& series) const {
        SeriesDescription description;
        description.uid = series.series_iuid;
        description.number = series.series_number;
        description.description = series.series_description;
        description.modality = series.modality;
        description.bodyPart = series.body_part;
        description.sequences = m_connection.GetSeriesSequenceCount(series.series_iuid);
        for (const TImage* image : series.Images) {
            const ObjectKind kind = kindOfObject(image->sop_cuid);
            if (kind == ObjectKind::Nothing) continue;
            // Pictures count by frames, other objects as one. Pictures of 1 and 30 frames and a
            // report give 32. The sum stays 0 when there is nothing to show, and Series() then
            // drops the series.
            description.images += kind == ObjectKind::Picture ? image->FrameCount() : 1;
            description.multiFrame |= image->IsMultiFrame();
            description.report |= kind == ObjectKind::Report;
            description.pdf |= image->sop_cuid == pdfDocument;
        }
        return description;
    }

    // Brings the cache up to date. Reads nothing while neither this nor another process has written.
    void refresh() const {
        // These values are taken before the load. What another process commits, or what headers
        // arrive, during the load then differs at the next call and is not missed.
        const quint64 own = m_connection.OwnChanges();
        const qint64 others = m_connection.DataVersion();
        const bool splits = m_connection.AutoSplitMultiSequenceEnabled;
        const quint64 arrivals = m_headers.arrivals();
        if (own == m_ownChanges && others == m_dataVersion && splits == m_splits && arrivals == m_arrivals)
            return;
        m_connection.LoadSeriesFromDB(m_study.StudyInstanceUID);
        const bool isRead = std::exchange(m_arrivals, arrivals) != arrivals;
        learnSequences();  // the cache forgets them with each row that was replaced
        // Read again instead of using `own`, so that changes counted during the load and
        // learnSequences() do not cause another reload.
        m_ownChanges = m_connection.OwnChanges();
        m_dataVersion = others;
        const bool isSwitched = std::exchange(m_splits, splits) != splits;
        const std::shared_ptr<TStudy> study = m_connection.GetStudyBySUID(m_study.StudyInstanceUID);
        const quint64 now = study ? study->Revision : 0;
        // A write to another study also gets this far, but leaves the answers alone if this
        // study's Revision is the same. The switch and new headers are tested separately, since
        // they alter the answers even when Revision does not move. A study that is gone counts as
        // 0.
        if (now == m_studyRevision && !isSwitched && !isRead) return;
        m_studyRevision = now;
        ++m_revision;
        m_answers.clear();
    }

    // The images of a sub-sequence. When it no longer exists, those of the last one.
    QList<ListedImage> list(const QString& uid, int sequence, TSortDCMImage order) const {
        return listSeries(m_connection, uid, order,
                          qMin(sequence, m_connection.GetSeriesSequenceCount(uid) - 1));
    }

    SeriesEntry entryOf(const ListedImage& listed) const {
        const TImage& image = *listed.image;
        return {FrameKey{fileOf(image), listed.frame}.text(image.FrameCount()), image.sop_iuid,
                image.sop_cuid, listed.frame};
    }

    FramePlane planeOf(const ListedImage& listed) const {
        const TImage& image = *listed.image;
        if (!image.IsMultiFrame() && !TdcmHdrObj::IsEnhSOPC(image.sop_cuid))
            return makePlane(image.image_orientation_patient, image.image_position_patient);
        // A missing header gives an empty plane, which Planes() stores as well. That does not
        // last, because refresh() clears the answers once headers arrive.
        const HeaderFacts::Facts* facts = m_headers.find(fileOf(image));
        return facts ? makePlane(facts->frames, listed.frame) : FramePlane();
    }

    // The one shared connection, not owned; it has to outlive the source.
    TSQLiteConnection& m_connection;
    TStudyInfo m_study;
    QSet<QString> m_ticked;
    // The mutable members let const queries refresh. They are changed without a lock, so calls to
    // one source belong on one thread.
    mutable HeaderFacts m_headers;
    mutable QHash<QString, QString> m_firstFiles;  // the file of each series whose header is read
    // Holds for the current m_revision only. Files and planes of a request are filled in
    // separately, each when first asked for.
    mutable QHash<SeriesRequest, SeriesAnswer> m_answers;
    mutable quint64 m_revision = 0, m_ownChanges = 0, m_arrivals = 0;
    mutable qint64 m_dataVersion = -1;
    mutable bool m_splits = false;  // whether series of several echoes, phases or stacks are split
    mutable quint64 m_studyRevision = 0;
};

}  // namespace

std::unique_ptr<SeriesSource> FromDatabase(const TStudyInfo& study) {
    return std::make_unique<DatabaseSeriesSource>(study);
}
