#pragma once

#include <functional>
#include <memory>
#include <thread>

#include "core/Singleton.h"
#include "database/ImageBox.h"
#include "database/Registration.h"
#include "database/StudyNotices.h"
#include "database/StudyRecords.h"

class CacheLoader;
class DatabaseFile;
struct StudyChange;

enum class TDeletion {
    Done,
    Unknown,    ///< the database has no such object
    FilesStay,  ///< its files cannot be moved, so nothing has changed
};

/// The process's one connection to the study database, and the cache of its rows.
///
/// All studies are in the cache from the start; what lies below a study is read with the first question about
/// it. Other processes write the same file: LoadModelFromDB and LoadSeriesFromDB bring in what they changed.
/// Every change is one transaction, and after its commit Notices tells of it. Errors of the database are
/// logged and thrown on (std::exception).
///
/// In the viewer all of it belongs to the thread that called InitializeDB (the UI thread); calls from others
/// throw. A process that only registers leaves InitializeDB out and may call from changing threads, one at a
/// time.
class TSQLiteConnection : public TSingleton {
public:
    static TSQLiteConnection* GetInstance() { return TSingleton::Of<TSQLiteConnection>(); }

    // Opening
    /// Opens, or makes, the database in this folder; nothing happens when it is open already. "" and "direct"
    /// throw.
    void InitializeConnection(const QString& DatabaseDir);
    /// Fills the cache. Call once for each database that was opened.
    void InitializeDB();
    QString DatabaseDir() const { return FDatabaseDir; }
    void SetImageBoxDir(const QString& Path);
    QString ImageBoxDir() const { return FImageBox.folder(); }
    const ImageBox& Box() const { return FImageBox; }
    StudyNotices* Notices() { return &FNotices; }

    // Cache
    const TSQLiteORMCache& ORMCache() const { return FORMCache; }
    /// Reads all studies anew from the file. Notices reports what other processes have changed.
    void LoadModelFromDB();
    /// Like LoadModelFromDB, but without blocking: a worker calls the returned function, and TakeChanges gets
    /// its result.
    std::function<std::vector<StudyChange>()> ChangesInDB() const;
    void TakeChanges(const std::vector<StudyChange>& changes);
    void LoadStudyFromDB(const QString& StudyInstanceUID);
    /// Reads series and images of a study anew from the file.
    void LoadSeriesFromDB(const QString& StudyInstanceUID);
    /// Brings in one image that was registered, here or by another process.
    void DoImageImport(const QString& StudyInstanceUID, const QString& SeriesInstanceUID,
                       const QString& SOPInstanceUID);
    /// Refresh a cached study's modalities, institutions and number of files, or a cached series' number of
    /// files.
    void RefreshStudy(const QString& StudyInstanceUID);
    void RefreshSeries(const QString& SeriesInstanceUID);
    /// Null when the database has no such study.
    std::shared_ptr<TStudy> GetStudyBySUID(const QString& StudyInstanceUID);
    /// These two look into the cache only. Call LoadSeriesFromDB for the study before.
    std::shared_ptr<TSeries> GetSeriesBySeriesIUID(const QString& SeriesInstanceUID) const;
    std::shared_ptr<TImage> GetImageBySopIUID(const QString& SOPInstanceUID) const;
    /// Grows with every change that this process makes.
    quint64 OwnChanges() const { return FOwnChanges; }
    /// Changes when another process has written. Each caller keeps its own last value.
    qint64 DataVersion();

    // Writing
    EnteredRows EnterRows(const TStudyInfo& study, const QString& path);
    /// Enters several objects in one transaction, and returns an answer for each. Throws, and changes
    /// nothing, when one fails.
    QList<EnteredRows> EnterRows(const QList<PlacedFile>& files);
    /// Makes the rows of a study anew from the files in the image box: see ObjectRows::renewStudy.
    void RenewStudy(const QString& StudyInstanceUID, const QList<PlacedFile>& objects);
    /// Replaces rows in one transaction: see ObjectRows::replace.
    void ReplaceRows(const QStringList& sopUids, const QList<PlacedFile>& objects);
    /// Takes a study's series out of database and image box, to be sent to the server again; the study itself
    /// and its marks stay. Returns the folder with its files, or an empty text when nothing has changed.
    /// ResentFiles::settle and RenewStudy must follow; after a crash the next start does both.
    QString PutAside(const QString& StudyInstanceUID);
    /// Enters patient and study rows alone.
    void InsertStudy(const TStudyInfo& study);
    /// -1 when there is no such patient.
    int GetLocalPatientID(const QString& APatientID, const QString& APatientName);
    /// Delete rows and files together: the files are put aside within the transaction and erased after it.
    TDeletion DeleteImage(const QString& StudyInstanceUID, const QString& SeriesInstanceUID,
                          const QString& SOPInstanceUID);
    TDeletion DeleteSeries(const QString& StudyInstanceUID, const QString& SeriesInstanceUID);
    TDeletion DeleteStudy(const QString& StudyInstanceUID);
    void UpdateLockFlag(const QString& SUID, bool LockStudy);
    void UpdateReadFlag(const QString& SUID, bool MarkAsRead);
    /// The archive that the study was fetched from, by its name in the settings; empty when it came another
    /// way.
    void SetArchiveOf(const QString& StudyInstanceUID, const QString& archive);
    QString ArchiveOf(const QString& StudyInstanceUID);
    /// Deletes all rows; files stay.
    void ClearSQLiteDB();

    // Searching
    /// Appends the studies that fit the filter as typed: "*" and "?" are wildcards, patient ID and accession
    /// number also match as beginnings, StudyDate may be a range. With OnlyStudy no others are looked at.
    void BuildAndRunFilterQuery(const TStudyInfo& Filter, QStringList& SUIDList,
                                const QString& OnlyStudy = {});
    QStringList FindStudies(const TStudyKeys& Keys);
    /// Studies that are not locked and have got nothing for so many whole days.
    QStringList GetStudiesForOverflowManagement(int NumberOfDays);

    // Studies and series
    /// Appends the series by series number.
    void SortSeries(const QString& StudyInstanceUID, QStringList& SerInstUID, bool ExcludeNonImageSeries);
    QString StudyOf(const QString& SeriesInstanceUID);  ///< empty for an unknown series
    int GetFileCountSeries(const QString& SeriesInstanceUID);
    int GetFileCountStudy(const QString& StudyInstanceUID);
    /// The number of a study's files, counted when it is first asked for; 0 for an unknown study. A list of
    /// many studies asks when it paints a row.
    int NumberOfFiles(const QString& StudyInstanceUID);
    /// The number of presentation states among a study's files, counted at each call.
    int NumberOfStates(const QString& StudyInstanceUID);
    /// Counts the files of all studies at once, for a list that is sorted by them.
    void CountFilesOfAllStudies();
    QString GetInstitutionNames(const QString& StudyInstanceUID);
    QString GetModalities(const QString& StudyInstanceUID);
    int GetHighestSeriesNumber(const QString& StudyInstanceUID);  ///< -1 without series
    /// Paths of all files of a study; returns the number of its series.
    int Get_FNInStudy(const QString& StudyInstanceUID, const QString& ImageBoxDir,
                      QStringList& AllFileNameList);

    // Images in order, and the sub-sequences of split series
    bool AutoSplitMultiSequenceEnabled = true;  ///< series of several echoes, phases or stacks are split
    TSortDCMImage SelectedSortType = stInstanceNo;
    /// Appends the series' images in this order; of a split series the entries of sub-sequence
    /// CurrentPhaseIndex only, unless IgnoreAutoSplit. Throws std::out_of_range for a sub-sequence that does
    /// not exist.
    void SortImagesBySortType(const QString& SeriesInstanceUID, TSortDCMImage SortType,
                              QStringList& SopInstUIDs, int CurrentPhaseIndex, bool IgnoreAutoSplit);
    /// The sub-sequences of a cached series: SOP instance UIDs, or frame references "SOP UID.dcm#FRMn". Empty
    /// while splitting is off and for an unknown series. A file of several frames counts as one until it has
    /// been read: a SeriesSource has a worker do it.
    QList<QStringList> MultiSequences(const QString& SeriesInstanceUID, TSortDCMImage SortType);
    void LearnSequences(const QString& SOPInstanceUID, const std::vector<int>& starts);
    /// Reads where the files of a series are divided into sub-sequences, for callers that can wait.
    void ReadSequences(const QString& SeriesInstanceUID);
    bool IsMultiSequenceSeries(const QString& SeriesInstanceUID);
    int GetSeriesSequenceCount(const QString& SeriesInstanceUID);  ///< 1 for a series that is not split
    /// The number of pictures in a series with multi-frame images; -1 for any other series.
    int GetSeriesMultiFrameCount(const QString& SeriesInstanceUID);
    bool SequenceContainsMultiFrame(const QString& SeriesInstanceUID, int SequenceID);

protected:
    void Finalize() override;

private:
    friend class TSingleton;
    TSQLiteConnection();
    ~TSQLiteConnection() override;

    DatabaseFile& File() const;
    CacheLoader Loader();
    void Changed(const QString& studyUid);
    void TellOfOthers(const CacheLoader& loader);
    static void CopyState(const TStudyInfo& study, const QString& path);
    void ReadAnew(const QString& studyUid);
    void TakeIn(const TStudyInfo& study, const QString& path);
    void SettleLeftovers();
    void FinishCorrections();
    void SetFlag(const char* update, const QString& study, bool value, bool StudyRow::*flag);

    QString FDatabaseDir;
    ImageBox FImageBox;
    std::unique_ptr<DatabaseFile> FFile;
    TSQLiteORMCache FORMCache;
    StudyNotices FNotices;
    quint64 FOwnChanges = 0;
    bool FInitialized = false;
    std::thread::id FOwnerThread;  ///< set by InitializeDB
};
