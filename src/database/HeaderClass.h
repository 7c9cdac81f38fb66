#pragma once

#include <QSet>

#include "database/StudyInfo.h"

class TdcmDirObj;
class TdcmHdrObj;

/// Reads what the study list shows of a DICOM file, and marks rows that the storage server would not accept.
/// Reading is const: several threads can share one object once the profile is read.
class THeaderClass {
public:
    /// Reads the server's association profile. Without one everything counts as supported.
    void ReadSetupCFG(const QString& Filename);
    bool SOPClassSupported(const QString& Uid) const;
    bool TSIsSupported(const QString& Uid) const;

    /// Reads a file's header into Study, its first series and that series' first image. A missing element
    /// leaves its field as it is, so use a new record for each file. ReplaceCommas: names and dates are in
    /// the form that people read. Study.IsReadable says whether the profile has the file's class and transfer
    /// syntax. False, with Study unchanged, for raw data and for files that are not DICOM.
    bool ReadImageHeader(const QString& Filename, TStudyInfo& Study, bool ReplaceCommas) const;
    /// Like ReadImageHeader, but reads raw data, too: they have rows like all objects that the server stores.
    bool ReadObjectHeader(const QString& Filename, TStudyInfo& Study) const;
    /// Like the first ReadImageHeader, for a header that has been read already.
    bool ReadImageHeader(const TdcmHdrObj& Header, TStudyInfo& Study, bool ReplaceCommas) const;

    /// Appends one row for each study that a DICOMDIR references. Its IsReadable is Yes unless the profile
    /// supports none of its images.
    void DicomDir(const QString& Filename, TArrStudyInfo& lout) const;

private:
    Readable MarkOf(const QString& sopClass, const QString& syntax) const;
    bool ReadHeader(const TdcmHdrObj& Header, TStudyInfo& Study, bool ReplaceCommas) const;
    TStudyInfo studyOfDirectory(const TdcmDirObj& directory, const QString& folder, const QString& patientKey,
                                const QString& studyKey) const;

    bool FHasProfile = false;
    QSet<QString> FSOPCList, FTSList;  ///< what the server supports: names and UIDs in lower case
};
