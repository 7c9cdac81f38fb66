#pragma once

#include <QDateTime>
#include <QString>

/// The study whose earlier ones are wanted, and where to look for them.
struct TPriorQueryParams {
    QString PatientName;  ///< as people read it: "Doe, John"
    QString PatientID;    ///< the key of the search
    QString PatientBirthDate;
    QString PatientSex;
    QString Modality;  ///< the study's main modality; it chooses the configuration
    QString StudyDate, StudyTime;
    QString AccessionNumber;
    QString BodyPart;
    QString StudyDescription, SeriesDescription;
    QString StudyInstanceUID;

    QString PriorArchive;  ///< name of the node; empty: only the local database is searched
    QString RemoteIP, RemotePort, RemoteAET;
    QString LocalAET;
    QString CharacterSet;
    QString DBFolder, ImageboxFolder;  ///< folders of the local database: another one has other studies

    int PNSimilarityThreshold = 3;            ///< letters by which two names may differ and count as similar
    bool IncludeSimilarPatientNames = false;  ///< also patients of the same birth date and a similar name

    bool operator==(const TPriorQueryParams&) const = default;
    bool RemoteArchiveIsSet() const { return !PriorArchive.isEmpty(); }
    /// Gives the study's date and time, midnight when the time cannot be read. False, with ConvertedDate
    /// unchanged, when the date cannot be read.
    bool StudyDateToDateTime(QDateTime& ConvertedDate) const;
};
