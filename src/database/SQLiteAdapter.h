#pragma once

#include <functional>

#include "database/DatabaseInterface.h"

class TMultiSequenceIndex;
class TSQLiteConnection;
struct TExtendedSRItem;
struct TSeries;

/// A facade of the local study database. All adapters share one connection and one cache; each has its own
/// current study, series and image. Many operations change these, so select again before use, or better ask a
/// SeriesSource. For the UI thread.
class TSQLiteAdapter : public IDatabase {
public:
    /// Opens the database of DBPath; with an empty DBPath it is opened by SetDBDirectory. Throws when the
    /// file cannot be opened. Server: for writing rows only, without cache.
    explicit TSQLiteAdapter(const QString& DBPath = {}, const QString& IBPath = {}, bool Server = false);
    ~TSQLiteAdapter() override;

    // Folders
    /// Opens the database in this folder, which is made when it is missing. "" and "direct" are refused.
    /// Nothing happens for the folder that is open already. Throws when the file cannot be opened.
    void SetDBDirectory(const QString& Value);
    QString DBDirectory() const { return FDatabaseDir; }
    void SetIBDirectory(const QString& Value);
    QString IBDirectory() const { return FImageBoxDir; }

    // Registration
    QString Filename;             ///< what the next RegisterImage registers
    bool DecompressImage = true;  ///< RegisterImage stores compressed files decompressed
    /// The path in the image box of the file that was registered last.
    QString FilenameInDatabase() const { return FOutFn; }
    bool RegisterImage() override;
    /// Copies a presentation state of this program into the study folder ImageBoxDir: see
    /// PresentationStateFiles::copyInto.
    static bool HandlePresentationStates(const QString& Filename, const QString& ImageBoxDir,
                                         const QString& SerInstUID);
    /// Enters the patient and study rows of a study without files.
    void LegacyImportStudy(const TStudyInfo& StudyInfo);
    /// Refresh derived values of a cached study or series.
    void UpdateStudyModalities(const QString& StudyInstanceUID);
    void UpdateStudyInstitutionNames(const QString& StudyInstanceUID);
    void UpdateStudyFileCount(const QString& StudyInstanceUID);
    void UpdateSeriesFileCount(const QString& SeriesInstanceUID);

    // Deleting and flags
    bool DeleteImage(const QString& StudyInstanceUID, const QString& SeriesInstanceUID,
                     const QString& SOPInstanceUID) override;
    bool DeleteSeries(const QString& StudyInstanceUID, const QString& SeriesInstanceUID) override;
    bool DeleteStudy(const QString& StudyInstanceUID) override;
    void UpdateLockFlag(const QString& SUID, bool LockStudy) override;
    void UpdateReadFlag(const QString& SUID, bool MarkAsRead) override;
    /// The text that names a study in the log.
    QString StudyToLogString(const QString& SUID);
    /// Deletes the studies that are older than so many days and not locked; `mayDelete` can keep more of
    /// them.
    void ManageStudyOverflow(unsigned NumberOfDays, const std::function<void(int NewMaxValue)>& OnProgressMax,
                             const std::function<void()>& OnProgressUpdate,
                             const std::function<bool(const QString& study)>& mayDelete = {});

    // Current study, series and image
    bool SetStudyInstanceUID(const QString& StudyInstanceUID) override;
    bool SetSeriesInstanceUID(const QString& SeriesInstanceUID) override;
    /// IgnoreAutoSplit: all images of a split series, not the current sub-sequence only.
    bool SetSeriesInstanceUID(const QString& SeriesInstanceUID, bool IgnoreAutoSplit);
    bool SetSOPInstUID(const QString& SOPInstanceUID) override;
    const TStudyInfo& getStudyInfo() const { return FStudyInfo; }
    const TSeriesInfo& getSeriesInfo() const { return FSeriesInfo; }
    const TImageInfo& getImageInfo() const { return FImageInfo; }
    /// Names of the files in the current series, one for each frame. A report is named by its HTML page
    /// (".HTM"). Full paths when PathToFileNames is set.
    const QStringList& getFileNamesInSeries() const { return FFileNameList; }
    const QStringList& SOPInstUIDsInSeriesList() const { return FSOPInstUIDs; }
    /// Paths of all files of the current study; also sets NumberOfSeriesInStudy.
    const QStringList& getFileNamesInStudy();
    int NumberOfSeriesInStudy() const { return FNrOfSerInStd; }
    bool PathToFileNames = false;
    TSortDCMImage ImageSortType() const { return FSortType; }
    /// Sets the order of images, and selects the current series again in it.
    void SetImageSortType(TSortDCMImage Value);
    /// The current sub-sequence of split series; belongs to the view, which keeps it alive. May be null.
    TMultiSequenceIndex* MultiSequenceIndex = nullptr;
    /// Called at every SetSeriesInstanceUID before anything else, also for an unknown series.
    std::function<void(TSQLiteAdapter&)> OnSetSeriesInstanceUID;
    /// Writes the current values into a header.
    void ApplyDataTo(TdcmHdrObj& DataSet) const;

    // Finding
    void FillStudyLevelList(QStringList& List) override;
    void getAllSUIDsInDB(QStringList& SUIDList) override;
    void getAllSerInstUIDs(const QString& SUID, QStringList& SerInstUID, bool ForceNoSort,
                           bool ExcludeNonImageSeries) override;
    void GetUIDsFromFilename(const QString& fn, QString& SUID, QString& SerInstUID,
                             QString& SOPInstUID) override;
    void ImageLevelFind(TdcmHdrObj& DataSet, QStringList& SOPUIDList) override;
    void ImageLevelFind(const TImageInfo& Filter, const QString& SUID, const QString& SerInstUID,
                        QStringList& SOPUIDList) override;
    void SeriesLevelFind(TdcmHdrObj& DataSet, QStringList& SerUIDList) override;
    void SeriesLevelFind(const TSeriesInfo& Filter, const QString& SUID, QStringList& SerUIDList) override;
    void StudyLevelFind(TdcmHdrObj& DataSet, QStringList& SUIDList) override;
    /// Appends the studies that fit the filter as people type it: "*" and "?" are wildcards, patient ID and
    /// accession number also match as beginnings.
    void StudyLevelFind(const TStudyInfo& Filter, QStringList& SUIDList) override;
    /// The first file of the first series; empty when it does not exist.
    QString GetFirstFilenameInStudy(const QString& StudyInstanceUID);
    /// The paths of the files in one sub-sequence of a series.
    void GetImagesByPhaseIndex(const QString& SeriesInstanceUID, QStringList& FilePaths, int Index);
    /// Fills the series of one row from the database; ticks stay.
    void UpdateSeriesLevelOfArrStudyInfo(TArrStudyInfo& StudyInfo, int AIndex);
    /// The study as a row of the study list, without moving the current study. False when it is unknown.
    /// NumberOfFiles can be empty: ask GetNumberOfFilesByStudyInstanceUID when the row is painted.
    bool GetStudyRow(const QString& StudyInstanceUID, TStudyInfo& Row);

    /// Small questions; unknown UIDs give 0, false or an empty text
    int GetHighestSeriesNumber(const QString& SUID);  ///< -1 without series
    int GetNumberOfFilesBySeriesInstanceUID(const QString& SeriesInstanceUID);
    int GetNumberOfFilesByStudyInstanceUID(const QString& StudyInstanceUID);
    QString GetBodyPartBySeriesIUID(const QString& SeriesInstanceUID);
    QString GetPatientAgeBySUID(const QString& StudyInstanceUID);
    bool SeriesContainsEncapsulatedPDF(const QString& SeriesInstanceUID);
    bool SeriesContainsStructuredReport(const QString& SeriesInstanceUID);
    bool StudyContainsMultiSequenceSeries(const QString& StudyInstanceUID);
    TExtendedSRItem CreateExtendedSRItem(const QString& SeriesInstanceUID);

    void BeginTransmission() override {}
    void EndTransmission() override {}
    TSQLiteConnection& Connection() const { return FSQLiteConnection; }

    // Conversions
    /// The digits of a text, filled up with zeros to ten or cut to the last ten.
    static QString AllowNumbersOnlyAndPad(const QString& inputNr);
    static bool EqualOrEmpty(const QString& Filter, const QString& FileIs);

private:
    void ListCurrentSeries(const TSeries& series, int sequence);

    TSQLiteConnection& FSQLiteConnection;
    QString FDatabaseDir, FImageBoxDir;
    QString FOutFn;
    TSortDCMImage FSortType = stInstanceNo;
    TStudyInfo FStudyInfo;
    TSeriesInfo FSeriesInfo;
    TImageInfo FImageInfo;
    QStringList FFileNameList, FAllFileNameList, FSOPInstUIDs;
    int FNrOfSerInStd = 0;
};
