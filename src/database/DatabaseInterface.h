#pragma once

#include <memory>

#include "database/StudyInfo.h"

class TdcmHdrObj;

/// What every study database of the viewer offers. Users hold it by std::shared_ptr.
///
/// Lists are filled by the operations; where nothing else is said they are emptied first. Changes log their
/// failures and never throw; finds can throw. For the UI thread.
class IDatabase {
public:
    virtual ~IDatabase() = default;

    /// Registers the file that was set before; true when file and rows are in their places.
    virtual bool RegisterImage() = 0;
    /// Delete rows and files. False when they are not there or could not be deleted.
    virtual bool DeleteImage(const QString& StudyInstanceUID, const QString& SeriesInstanceUID,
                             const QString& SOPInstanceUID) = 0;
    virtual bool DeleteSeries(const QString& StudyInstanceUID, const QString& SeriesInstanceUID) = 0;
    virtual bool DeleteStudy(const QString& StudyInstanceUID) = 0;
    /// Select the current series, image or study. False for an unknown one.
    virtual bool SetSeriesInstanceUID(const QString& SeriesInstanceUID) = 0;
    virtual bool SetSOPInstUID(const QString& SOPInstanceUID) = 0;
    virtual bool SetStudyInstanceUID(const QString& StudyInstanceUID) = 0;
    /// Call before and after a batch of registrations. Readers may wait for its end.
    virtual void BeginTransmission() = 0;
    virtual void EndTransmission() = 0;
    /// Fills in the UIDs of all studies, in no order.
    virtual void FillStudyLevelList(QStringList& List) = 0;
    /// Fills in the UIDs of a study's series, ordered by series number.
    virtual void getAllSerInstUIDs(const QString& SUID, QStringList& SerInstUID, bool ForceNoSort,
                                   bool ExcludeNonImageSeries) = 0;
    virtual void getAllSUIDsInDB(QStringList& SUIDList) = 0;
    /// Reads the UIDs from a path of the image box, whether the file exists or not.
    virtual void GetUIDsFromFilename(const QString& fn, QString& SUID, QString& SerInstUID,
                                     QString& SOPInstUID) = 0;
    /// The following functions append what matches. An empty field of the filter matches everything.
    virtual void ImageLevelFind(TdcmHdrObj& DataSet, QStringList& SOPUIDList) = 0;
    virtual void ImageLevelFind(const TImageInfo& Filter, const QString& SUID, const QString& SerInstUID,
                                QStringList& SOPUIDList) = 0;
    virtual void SeriesLevelFind(TdcmHdrObj& DataSet, QStringList& SerUIDList) = 0;
    virtual void SeriesLevelFind(const TSeriesInfo& Filter, const QString& SUID, QStringList& SerUIDList) = 0;
    virtual void StudyLevelFind(TdcmHdrObj& DataSet, QStringList& SUIDList) = 0;
    virtual void StudyLevelFind(const TStudyInfo& Filter, QStringList& SUIDList) = 0;
    /// A locked study is spared when old studies are removed.
    virtual void UpdateLockFlag(const QString& SUID, bool LockStudy) = 0;
    virtual void UpdateReadFlag(const QString& SUID, bool MarkAsRead) = 0;
};
