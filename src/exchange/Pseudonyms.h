#pragma once

#include <QHash>
#include <QMutex>
#include <QString>

class IDcmDataset;

/// Other names for the patients of studies that leave the house. All objects of a study get the same ones for
/// as long as this object lives. Any thread.
class Pseudonyms {
public:
    /// Replaces names and numbers of patient, physicians and institution in a DICOM file, and of its dates
    /// all but the year; what else names the patient is removed. UIDs stay. Throws Error, and the file is as
    /// it was.
    void Apply(const QString& file);

private:
    struct TAnonymizedData {
        QString PatientName, PatientID, PatientBirthDate, StudyDate, AccessionNumber, InstitutionName,
            ReferringPhysicianName, PerformingPhysician, OperatorsName;
    };
    TAnonymizedData DataFor(IDcmDataset& object);

    QMutex m_lock;
    QHash<QString, TAnonymizedData> FAnonDataList;  ///< by the study's UID
};
