#pragma once

#include <QObject>
#include <QStringList>
#include <functional>
#include <memory>
#include <optional>

#include "core/Singleton.h"
#include "database/ImageBox.h"
#include "database/Registration.h"
#include "database/SharedStudy.h"
#include "database/StudyNotices.h"

class PartialStudies;
class StudyUses;
class TSQLiteAdapter;

/// The local study database, for every room above this one: lists and searches, takes in, renews, deletes and
/// marks. There is one for the process, and its rows are copies. What a window shows of a study that is open
/// comes from a SeriesSource.
///
/// Without a database ("direct", or a file that cannot be opened) answers are empty and changes say no. For
/// the UI thread, but for Use, UsesOf and Box.
class Archive : public TSingleton {
public:
    static Archive& Instance() { return *TSingleton::Of<Archive>(); }

    /// In the folders of the server settings. An empty text, else folder and reason.
    QString Open();
    bool IsOpen() const { return m_database != nullptr; }
    bool IsEmpty() const;

    // Finding. Rows are as people read them; StudyDay and its kin answer dates and times
    /// As typed into the search mask. With a UID just this study, when it fits: no others are looked at.
    SharedStudies Find(const TStudyInfo& filter, const QString& onlyStudy = {}) const;
    SharedStudies Find(const TStudyKeys& keys) const;  ///< by whole identities
    std::optional<TStudyInfo> Row(const QString& studyUid) const;
    std::optional<SharedStudy> Listed(const QString& studyUid) const;  ///< as Find returns it
    /// To which the series belongs now, as the database itself says; empty: to none. Nothing when it cannot
    /// tell.
    std::optional<QString> StudyOf(const QString& seriesUid) const;
    QList<TSeriesInfo> SeriesOf(const QString& studyUid) const;  ///< by number, also those without pictures
    QList<TImageInfo> ImagesOf(const QString& studyUid, const QString& seriesUid) const;
    int NextSeriesNumber(const QString& studyUid) const;  ///< at least 1
    /// Counted when it is first asked for: a list asks when it paints a row. What Find returns does not say
    /// it.
    int NumberOfFiles(const QString& studyUid) const;
    int NumberOfStates(const QString& studyUid) const;  ///< presentation states among them
    void CountFilesOfAllStudies() const;                ///< at once, for a list that is sorted by them
    /// Sets the five flags of a row from whatever source.
    void ApplyFlags(TStudyInfo& row) const;
    /// Reads what other processes have written of these studies.
    void Refresh(const QStringList& studyUids) const;

    // Taking in. PlaceFile comes first, in a worker
    /// Sources that were not stored.
    QStringList Enter(const QList<PlacedFile>& files);
    /// After the files of a study have changed in their places: its rows are made anew from them. Marks and
    /// the day of registration stay.
    bool Renew(const QString& studyUid, const QList<PlacedFile>& objects);
    /// For studies that were corrected, divided or joined: the rows of these images go and those of the files
    /// come, all or none. Studies keep their marks; a new one has those of the study that its images come
    /// from. Files stay where they are: with false the caller calls TakeBack.
    bool Replace(const QStringList& sopUids, const QList<PlacedFile>& files);

    // Deleting and marks. False: it is as it was, and the reason stands in the log
    /// The whole study, one series of it, or one image.
    bool Delete(const QString& studyUid, const QString& seriesUid = {}, const QString& sopUid = {});
    bool SetRead(const QString& studyUid, bool read);
    bool SetLocked(const QString& studyUid, bool locked);
    /// Takes a study's series out of database and image box, to be sent to the server again: see
    /// TSQLiteConnection::PutAside. An empty text when nothing has changed.
    QString PutAside(const QString& studyUid);
    struct StudyCount {
        qsizetype due = 0, all = 0;
    };
    /// Of the studies that are not locked, how many were received more than so many days ago.
    StudyCount CountOldStudies(int days);
    /// Deletes the studies that were received more than so many days ago, but for those that are locked or in
    /// use. Names what went.
    QStringList ManageStudyOverflow(int days, const std::function<void(int count)>& begun,
                                    const std::function<void()>& deletedOne);

    /// Others neither delete nor change the study while the answer lives. The purpose is one English word,
    /// which the study browser translates: "shown", "sent", "retrieved", "burnt", "modified".
    /// Other users' programs on this computer see it, too.
    [[nodiscard]] std::shared_ptr<void> Use(const QString& studyUid, const QString& purpose);
    /// For what it is used now; "elsewhere" in another program; empty when it is free.
    QStringList UsesOf(const QString& studyUid) const;
    /// The same for who wants to delete: also "received", until some seconds after its last image.
    QStringList DeletionWaitsFor(const QString& studyUid) const;

    /// Series of several echoes, phases or stacks are shown as several.
    void SetSplitsSeries(bool splits);

    /// Tells of every change, whoever made it.
    StudyNotices& Notices() const;
    const ImageBox& Box() const;
    /// Which studies are not there as a whole. Never null; any thread may use it.
    std::shared_ptr<PartialStudies> Parts() const { return m_parts; }
    /// After images have come: whether these studies are whole now. Notices tell.
    void LookAgainAtParts(const QStringList& studyUids);

protected:
    void Finalize() override;

private:
    friend class TSingleton;
    Archive();
    ~Archive() override;

    /// Nothing when another program uses the study; none begins to while the answer lives.
    std::shared_ptr<void> Claim(const QString& studyUid);
    void ReadParts();
    SharedStudies Rows(const QStringList& studyUids) const;
    bool Changes(const char* what, const QString& study, const std::function<bool(TSQLiteAdapter&)>& change);

    std::unique_ptr<TSQLiteAdapter> m_database;
    std::shared_ptr<StudyUses> m_uses;
    std::shared_ptr<PartialStudies> m_parts;
    QObject m_context;  ///< of what workers read
};
