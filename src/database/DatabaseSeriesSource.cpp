#include "database/HeaderFacts.h"
#include "database/SQLiteConnection.h"
#include "database/SeriesAnswers.h"
#include "database/SeriesListing.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/PersonNames.h"

namespace {

const char* const pdfDocument = "1.2.840.10008.5.1.4.1.1.104.1";

/// A study of the local database, straight from the shared cache.
class DatabaseSeriesSource : public SeriesSource {
public:
    explicit DatabaseSeriesSource(const TStudyInfo& study)
        : connection_(*TSQLiteConnection::GetInstance()), study_(study), ticked_(tickedSeries(study)) {
        refresh();
    }

    TStudyInfo Study() const override {
        refresh();
        const std::shared_ptr<TStudy> study = connection_.GetStudyBySUID(study_.StudyInstanceUID);
        if (!study) return study_;
        TStudyInfo row = makeStudyRow(*study);
        row.PatientName = PNToDisplayName(row.PatientName);
        row.PhysiciansName = PNToDisplayName(row.PhysiciansName);
        row.PatientAge = study_.PatientAge;
        row.Series = study_.Series;
        row.Checked = study_.Checked;
        row.Server = study_.Server;
        row.ServerAET = study_.ServerAET;
        row.ServerIP = study_.ServerIP;
        row.ServerPort = study_.ServerPort;
        row.Local = true;
        return row;
    }

    quint64 Revision() const override {
        refresh();
        return revision_ + headers_.arrivals();
    }

    QList<SeriesDescription> Series() const override {
        refresh();
        QStringList uids, unread;
        connection_.SortSeries(study_.StudyInstanceUID, uids, true);
        QList<SeriesDescription> list;
        for (const QString& uid : std::as_const(uids)) {
            const std::shared_ptr<TSeries> series = connection_.GetSeriesBySeriesIUID(uid);
            if (!series || (!ticked_.isEmpty() && !ticked_.contains(uid))) continue;
            SeriesDescription description = describe(*series);
            if (description.images == 0) continue;
            QString& file = firstFiles_[uid];
            if (file.isEmpty()) file = fileOf(**series->Images.cbegin());
            if (const auto facts = headers_.find(file))
                description.frameOfReferenceUid = facts->frameOfReferenceUid;
            unread.append(file);
            list.append(description);
        }
        headers_.fetch(unread);
        return list;
    }

    std::shared_ptr<const SeriesFiles> Files(const QString& uid, int sequence, TSortDCMImage order) override {
        refresh();
        std::shared_ptr<const SeriesFiles>& files = answers_[{uid, sequence, order}].files;
        if (files) return files;
        QList<SeriesEntry> entries;
        for (const ListedImage& listed : list(uid, sequence, order)) entries.append(entryOf(listed));
        return files = std::make_shared<const SeriesFiles>(std::move(entries));
    }

    std::shared_ptr<const std::vector<FramePlane>> Planes(const QString& uid, int sequence,
                                                          TSortDCMImage order) override {
        refresh();
        std::shared_ptr<const std::vector<FramePlane>>& planes = answers_[{uid, sequence, order}].planes;
        if (planes) return planes;
        std::vector<FramePlane> list;
        for (const ListedImage& listed : this->list(uid, sequence, order)) list.push_back(planeOf(listed));
        return planes = std::make_shared<const std::vector<FramePlane>>(std::move(list));
    }

    QStringList PresentationStates() const override {
        return connection_.Box().presentationStates(study_.StudyInstanceUID);
    }

    QString ReferenceFile() const override {
        for (const SeriesDescription& series : Series())
            for (const ListedImage& entry : listSeries(connection_, series.uid, stInstanceNo, -1))
                if (entry.kind == ObjectKind::Picture) return fileOf(*entry.image);
        return {};
    }

    int HighestSeriesNumber() const override {
        return connection_.GetHighestSeriesNumber(study_.StudyInstanceUID);
    }

    bool CanStore() const override { return true; }

private:
    QString fileOf(const TImage& image) const {
        return connection_.Box().imageFile(study_.StudyInstanceUID, image.series_iuid, image.sop_iuid);
    }

    SeriesDescription describe(const TSeries& series) const {
        SeriesDescription description;
        description.uid = series.series_iuid;
        description.number = series.series_number;
        description.description = series.series_description;
        description.modality = series.modality;
        description.bodyPart = series.body_part;
        description.sequences = connection_.GetSeriesSequenceCount(series.series_iuid);
        for (const TImage* image : series.Images) {
            const ObjectKind kind = kindOfObject(image->sop_cuid);
            if (kind == ObjectKind::Nothing) continue;
            description.images += kind == ObjectKind::Picture ? image->FrameCount() : 1;
            description.multiFrame |= image->IsMultiFrame();
            description.report |= kind == ObjectKind::Report;
            description.pdf |= image->sop_cuid == pdfDocument;
        }
        return description;
    }

    /// Reads nothing while neither this nor another process has written.
    void refresh() const {
        const quint64 own = connection_.OwnChanges();
        const qint64 others = connection_.DataVersion();
        const bool splits = connection_.AutoSplitMultiSequenceEnabled;
        if (own == ownChanges_ && others == dataVersion_ && splits == splits_) return;
        connection_.LoadSeriesFromDB(study_.StudyInstanceUID);
        ownChanges_ = connection_.OwnChanges();
        dataVersion_ = others;
        splits_ = splits;
        const size_t now = fingerprint();
        if (now == fingerprint_) return;
        fingerprint_ = now;
        ++revision_;
        answers_.clear();
    }

    size_t fingerprint() const {
        const std::shared_ptr<TStudy> study = connection_.GetStudyBySUID(study_.StudyInstanceUID);
        if (!study) return 0;
        size_t hash = qHashMulti(0, study->created_time, study->read, study->locked,
                                 connection_.AutoSplitMultiSequenceEnabled);
        for (const TSeries* series : std::as_const(study->Series))
            hash += qHashMulti(1, series->series_iuid, series->created_time, series->Images.size(),
                               series->NewestRow);
        return hash;
    }

    /// A sub-sequence that has gone is answered by the last one.
    QList<ListedImage> list(const QString& uid, int sequence, TSortDCMImage order) const {
        return listSeries(connection_, uid, order,
                          qMin(sequence, connection_.GetSeriesSequenceCount(uid) - 1));
    }

    SeriesEntry entryOf(const ListedImage& listed) const {
        const TImage& image = *listed.image;
        const QString file = fileOf(image);
        if (listed.kind == ObjectKind::Report) {
            makeReportPage(file);
            return {ImageBox::htmlPage(file), image.sop_iuid, image.sop_cuid, 1};
        }
        return {FrameKey{file, listed.frame}.text(image.FrameCount()), image.sop_iuid, image.sop_cuid,
                listed.frame};
    }

    FramePlane planeOf(const ListedImage& listed) {
        const TImage& image = *listed.image;
        if (!TdcmHdrObj::IsEnhSOPC(image.sop_cuid))
            return makePlane(image.image_orientation_patient, image.image_position_patient);
        FrameTable& frames = frames_[image.sop_iuid];
        if (!frames) frames = TdcmHdrObj(fileOf(image)).Frames();
        return makePlane(frames, listed.frame);
    }

    TSQLiteConnection& connection_;
    TStudyInfo study_;
    QSet<QString> ticked_;
    mutable HeaderFacts headers_;
    mutable QHash<QString, QString> firstFiles_;  ///< of each series, whose header is read
    mutable QHash<SeriesRequest, SeriesAnswer> answers_;
    QHash<QString, FrameTable> frames_;  ///< of enhanced objects, by SOP instance UID
    mutable quint64 revision_ = 0, ownChanges_ = 0;
    mutable qint64 dataVersion_ = -1;
    mutable bool splits_ = false;  ///< series of several echoes, phases or stacks
    mutable size_t fingerprint_ = 0;
};

}  // namespace

std::unique_ptr<SeriesSource> FromDatabase(const TStudyInfo& study) {
    return std::make_unique<DatabaseSeriesSource>(study);
}
