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

/// The local study database for all other parts of the program: lists and searches studies, takes them in,
/// renews, deletes and marks them. There is one for the process, and its rows are copies. What a window shows
/// of a study that is open comes from a SeriesSource.
///
/// Without a database ("direct", or a file that cannot be opened) answers are empty and changes return false.
/// For the UI thread, except Use, UsesOf and Box.
class Archive : public TSingleton {
public:
    static Archive& Instance() { return *TSingleton::Of<Archive>(); }

    /// Opens the database in the folders of the server settings. Returns an empty text, or the folder and its
    /// problem.
    QString Open();
    bool IsOpen() const { return m_database != nullptr; }
    bool IsEmpty() const;

    // Finding. Rows hold texts as people read them; TStudyInfo::StudyDay and the like return dates as values
    /// The studies that fit the filter, which is typed as in the search mask. `onlyStudy` restricts the
    /// search to one study.
    SharedStudies Find(const TStudyInfo& filter, const QString& onlyStudy = {}) const;
    SharedStudies Find(const TStudyKeys& keys) const;  ///< compares whole values, without wildcards
    std::optional<TStudyInfo> Row(const QString& studyUid) const;
    std::optional<SharedStudy> Listed(const QString& studyUid) const;  ///< the study's row as Find returns it
    /// The study to which the series belongs now, as the database itself says. An empty text when it has no
    /// such series; nothing when it cannot tell.
    std::optional<QString> StudyOf(const QString& seriesUid) const;
    /// The study's series in the order of their numbers, also those without pictures.
    QList<TSeriesInfo> SeriesOf(const QString& studyUid) const;
    QList<TImageInfo> ImagesOf(const QString& studyUid, const QString& seriesUid) const;
    int NextSeriesNumber(const QString& studyUid) const;  ///< a free number, at least 1
    /// The number of a study's files, counted at the first call. Rows from Find lack it; lists ask for it
    /// when they paint.
    int NumberOfFiles(const QString& studyUid) const;
    int NumberOfStates(const QString& studyUid) const;  ///< the presentation states among a study's files
    void CountFilesOfAllStudies() const;  ///< quicker than one by one, for a list sorted by these numbers
    /// Sets Local, Partial, Locked, Read and PresState of a row, whatever its source.
    void ApplyFlags(TStudyInfo& row) const;
    /// Reads what other processes have written of these studies.
    void Refresh(const QStringList& studyUids) const;

    // Taking in. PlaceFile comes first, in a worker
    /// Enters the rows of placed files. Returns the sources that were not stored.
    QStringList Enter(const QList<PlacedFile>& files);
    /// Deletes the rows of these images and enters those of the files, all or none, after studies were
    /// corrected, divided or joined. Studies keep their marks; a new study gets the marks of the study that
    /// its images come from. Files stay where they are.
    bool Replace(const QStringList& sopUids, const QList<PlacedFile>& files);

    // Deleting and marks. When one of these returns false, nothing has changed, and the log has the reason
    /// Deletes the whole study, one series of it, or one image.
    bool Delete(const QString& studyUid, const QString& seriesUid = {}, const QString& sopUid = {});
    bool SetRead(const QString& studyUid, bool read);
    bool SetLocked(const QString& studyUid, bool locked);
    /// Takes a study's series out of database and image box, to be sent to the server again: see
    /// TSQLiteConnection::PutAside. Returns the folder with its files; empty when nothing has changed.
    QString PutAside(const QString& studyUid);
    struct StudyCount {
        qsizetype due = 0, all = 0;
    };
    /// Counts the studies that are not locked, and how many of them (`due`) got nothing for so many days.
    StudyCount CountOldStudies(int days);
    /// Deletes the studies whose last image came more than so many days ago, but for those that are locked or
    /// in use. Returns name and date of each deleted study.
    QStringList ManageStudyOverflow(int days, const std::function<void(int count)>& begun,
                                    const std::function<void()>& deletedOne);

    /// Keeps others from deleting or changing the study while the returned object lives. The purpose is one
    /// English word, which the study browser translates: "shown", "sent", "retrieved", "burnt", "modified".
    /// Other users' programs on this computer see the use, too.
    [[nodiscard]] std::shared_ptr<void> Use(const QString& studyUid, const QString& purpose);
    /// The purposes for which the study is used now, "elsewhere" for another program. Empty when it is free.
    QStringList UsesOf(const QString& studyUid) const;
    /// Why the study cannot be deleted now: what UsesOf returns, and "received" until some seconds after the
    /// last image. Empty when it can.
    QStringList DeletionWaitsFor(const QString& studyUid) const;

    /// Sets whether series of several echoes, phases or stacks are shown as several series.
    void SetSplitsSeries(bool splits);

    /// Reports every change, whoever made it.
    StudyNotices& Notices() const;
    const ImageBox& Box() const;
    /// Knows which studies are incomplete. Never null; any thread may use it.
    std::shared_ptr<PartialStudies> Parts() const { return m_parts; }
    /// Call after images have come: a worker checks whether these studies are complete now. Notices reports
    /// those whose state has changed.
    void LookAgainAtParts(const QStringList& studyUids);

protected:
    void Finalize() override;

private:
    friend class TSingleton;
    Archive();
    ~Archive() override;

    /// Keeps other programs from using the study while the result lives. Null when another program uses it
    /// already.
    std::shared_ptr<void> Claim(const QString& studyUid);
    void ReadParts();
    SharedStudies Rows(const QStringList& studyUids) const;
    bool Changes(const char* what, const QString& study, const std::function<bool(TSQLiteAdapter&)>& change);

    std::unique_ptr<TSQLiteAdapter> m_database;
    std::shared_ptr<StudyUses> m_uses;
    std::shared_ptr<PartialStudies> m_parts;
    QObject m_context;  ///< workers deliver their results only while it lives
};
