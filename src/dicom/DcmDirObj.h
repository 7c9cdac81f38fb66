#pragma once

#include <QHash>
#include <QStringList>
#include <functional>
#include <memory>
#include <vector>

#include "dicom/DcmHdrObj.h"
#include "dicom/DirectoryRecords.h"
#include "dicom/PatientIdentity.h"

/// A DICOMDIR: read, built file by file, and written. In memory it is a tree of patients, studies and series,
/// each with its directory record, and the records of the images in a series.
///
/// The GetListOf functions return keys: a Patient ID, with "#2" and so on behind it for others of the same
/// ID; a Study or Series Instance UID with "1" or "2" behind it; a SOP Instance UID with "3" behind it. The
/// functions for the records of one level take the same keys. The records hold the real UIDs. Records belong
/// to this object and live until it is cleared or loads another file.
class TdcmDirObj : public TdcmBaseObj {
public:
    void Clear();
    /// Reads a DICOMDIR. False, after a notification, when the file is none. Of a DICOMDIR with damaged
    /// offsets it reads the records that can be reached.
    bool LoadFromFile(const QString& fileName);
    /// Adds the records of one DICOM file. referencedFileId tells where it lies as seen from the DICOMDIR,
    /// with "\" between folders. What the object lacks is invented, with a notification; without its UIDs it
    /// is refused: false, and ErrorState is set.
    bool AddDatasetToDir(TdcmHdrObj& dataset, const QString& referencedFileId);
    /// False when the file could not be written; a former file then stays. OnError is called after a failure,
    /// and when the dataset added last was refused.
    bool WriteToFile(const QString& fileName);

    bool ErrorState() const { return m_error; }  ///< the dataset added last was refused
    std::function<void(TdcmDirObj*)> OnError;

    QStringList GetListOfPatIDs() const;
    QStringList GetListOfStudyUIDs(const QString& patientId) const;
    QStringList GetListOfSeriesUIDs(const QString& patientId, const QString& study) const;
    QStringList GetListOfSOPUIDs(const QString& patientId, const QString& study, const QString& series) const;
    /// Null when there is no such record. includePatLevel adds the patient's elements to the study record.
    TdcmHdrObj* GetPatLevelTags(const QString& patientId) const;
    TdcmHdrObj* GetStudyLevelTags(const QString& patientId, const QString& study, bool includePatLevel) const;
    TdcmHdrObj* GetSeriesLevelTags(const QString& patientId, const QString& study,
                                   const QString& series) const;
    TdcmHdrObj* GetImgLevelTags(const QString& patientId, const QString& study, const QString& series,
                                const QString& image) const;

    /// The file that a record of this directory names: plain components only, looked up below the directory's
    /// folder without regard to case and to the endings that some discs add. Empty when there is none.
    static QString FindReferencedFile(const QString& folder, const QString& referencedFileId);
    /// Like FindReferencedFile, but for a missing file the path where it should lie, so that the user can be
    /// told.
    static QString ReferencedFile(const QString& folder, const QString& referencedFileId);

private:
    /// A record with the records below it, in order, and a hash of their keys (lower case). The root has no
    /// record.
    struct Node {
        QString key;
        TdcmHdrObj* record = nullptr;
        std::vector<std::unique_ptr<Node>> children;
        QHash<QString, Node*> byKey;

        Node* Child(const QString& childKey) const { return byKey.value(childKey.toLower()); }
        Node* Add(const QString& childKey, TdcmHdrObj* childRecord);
        QStringList Keys() const;
    };
    /// The nodes above a record in the tree.
    struct Place {
        Node* patient = nullptr;
        Node* study = nullptr;
        Node* series = nullptr;
    };

    Node* FindNode(const QStringList& keys) const;
    TdcmHdrObj* RecordOf(const QStringList& keys) const;
    bool ReadDirectoryRecords();
    void FollowOffsets(const QHash<qint64, TdcmHdrObj*>& records, qint64 firstOffset);
    Node* PatientOf(TdcmHdrObj* record);
    Place AddRecord(TdcmHdrObj* record, Place place);
    Place AddImageRecord(TdcmHdrObj* record, Place place);
    void PrepareDirectoryDataset();
    void LinkRecords(const std::vector<TdcmHdrObj*>& records, qint64 position);
    TdcmHdrObj* RecordSequence();
    QString ChoosePatientId(const TdcmHdrObj& dataset);

    TdcmHdrObj m_directory;  ///< the directory as read or written last; its items are the records of the tree
    Node m_root;
    /// When the added studies were made, by their UIDs.
    QHash<QString, DirectoryRecords::StudyMoment> m_moments;
    std::vector<std::pair<PatientIdentity, QString>> m_inventedIds;
    bool m_error = false;
};
