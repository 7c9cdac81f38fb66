#pragma once

#include <QHash>
#include <atomic>
#include <optional>

#include "core/Files.h"
#include "core/LoggableObject.h"
#include "database/DatabaseInterface.h"
#include "database/ImageBox.h"

struct TImageDirFields;

/// Keeps the lines of tables that were read, with the age of each file, so that a table is read again only
/// after a change. The letter case of paths is ignored.
class TCacheList {
public:
    struct Item {
        TFileAge age;
        QStringList lines;
    };
    void AddList(const QString& path, const TFileAge& age, const QStringList& lines) {
        m_items[path.toLower()] = {age, lines};
    }
    const Item* Find(const QString& path) const {
        const auto found = m_items.constFind(path.toLower());
        return found == m_items.cend() ? nullptr : &*found;
    }

private:
    QHash<QString, Item> m_items;
};

/// The study database of older installations: text tables (TableLines.h) beside an image box. It is read when
/// its studies are taken over. One thread at a time may use an object. Only BeginTransmission and
/// EndTransmission may be called from other threads; reading waits ten seconds at most for the changes
/// between them.
class TPACSDatabaseClass : public TLoggableObject, public IDatabase {
public:
    static constexpr const char* studyTable = "LRStudy.dir";

    TPACSDatabaseClass(const QString& DBPath, const QString& IBPath);

    void BeginTransmission() override { FUpdating = true; }
    void EndTransmission() override { FUpdating = false; }

    // Current study, series and image
    bool SetStudyInstanceUID(const QString& StudyInstanceUID) override;
    bool SetSeriesInstanceUID(const QString& SeriesInstanceUID) override;
    bool SetSOPInstUID(const QString& SOPInstanceUID) override;
    const TStudyInfo& getStudyInfo() const { return FStudyInfo; }
    const TSeriesInfo& getSeriesInfo() const { return FSeriesInfo; }
    const TImageInfo& getImageInfo() const { return FImageInfo; }
    /// Names of the files in the current series, one for each frame. A report is named by its HTML page
    /// (".HTM"). Full paths when PathToFileNames is set.
    const QStringList& getFileNamesInSeries() const { return FFileNameList; }
    /// UIDs of the objects in the current series that can be shown.
    const QStringList& SOPInstUIDsInSeriesList() const { return FSOPInstUIDs; }
    QStringList getFileNamesInStudy() const;
    bool PathToFileNames = false;
    void SetImageSortType(TSortDCMImage Value);

    // Finding
    /// Gives the lines of the study table, not only UIDs.
    void FillStudyLevelList(QStringList& List) override;
    void getAllSUIDsInDB(QStringList& SUIDList) override;
    void getAllSerInstUIDs(const QString& SUID, QStringList& SerInstUID, bool ForceNoSort,
                           bool ExcludeNonImageSeries) override;
    /// All objects in the table of the series, also those without a picture.
    QStringList ObjectsOf(const QString& StudyInstanceUID, const QString& SeriesInstanceUID) const;
    void GetUIDsFromFilename(const QString& fn, QString& SUID, QString& SerInstUID,
                             QString& SOPInstUID) override;
    void ImageLevelFind(TdcmHdrObj& DataSet, QStringList& SOPUIDList) override;
    void ImageLevelFind(const TImageInfo& Filter, const QString& SUID, const QString& SerInstUID,
                        QStringList& SOPUIDList) override;
    void SeriesLevelFind(TdcmHdrObj& DataSet, QStringList& SerUIDList) override;
    void SeriesLevelFind(const TSeriesInfo& Filter, const QString& SUID, QStringList& SerUIDList) override;
    void StudyLevelFind(TdcmHdrObj& DataSet, QStringList& SUIDList) override;
    void StudyLevelFind(const TStudyInfo& Filter, QStringList& SUIDList) override;

    // Changes
    QString Filename;
    bool DecompressImage = true;
    QString FilenameInDatabase() const { return FOutFn; }
    bool RegisterImage() override;
    /// Adds the first image of the first series in `Object`, with its series and study, to the tables that
    /// lack them.
    bool RegisterImage(const TStudyInfo& Object);
    bool DeleteImage(const QString& StudyInstanceUID, const QString& SeriesInstanceUID,
                     const QString& SOPInstanceUID) override;
    bool DeleteSeries(const QString& StudyInstanceUID, const QString& SeriesInstanceUID) override;
    bool DeleteStudy(const QString& StudyInstanceUID) override;
    void UpdateLockFlag(const QString& SUID, bool LockStudy) override;
    void UpdateReadFlag(const QString& SUID, bool MarkAsRead) override;
    /// Writes the study's line anew from the row.
    bool UpdateStudyRecord(const QString& StudyInstanceUID, const TStudyInfo& Study);

private:
    QString TableFile(const QString& folder, const char* name) const;
    std::optional<QStringList> ReadTable(const QString& folder, const char* name) const;
    void SaveTable(const QString& folder, const char* name, const QStringList& lines) const;
    bool SaveStudies(const QStringList& lines) const;
    QList<TImageDirFields> ImagesOf(const QString& study, const QString& series) const;
    void WaitForUpdate() const;
    void ListFrames(const TImageDirFields& image);
    void WriteLines(const TStudyInfo& object) const;
    void EnterStudyLine(const TStudyInfo& object, const QString& modality) const;
    bool EraseFolders(const QString& study, const QString& series) const;

    const ImageBox m_tables;  ///< an ImageBox, since the tables are in folders of the same names
    const ImageBox m_images;
    mutable TCacheList m_cache;
    std::atomic<bool> FUpdating = false;
    TSortDCMImage FSortType = stInstanceNo;
    TStudyInfo FStudyInfo;
    TSeriesInfo FSeriesInfo;
    TImageInfo FImageInfo;
    QStringList FFileNameList, FSOPInstUIDs;
    QString FOutFn;
};
