#pragma once

#include <QStringList>

#include "database/StudyInfo.h"

/// The text tables in which older installations keep their studies, beside the image box:
///
///     LRStudy.dir                         a line for each study
///     STUDY UID/Series.dir                a line for each of its series
///     STUDY UID/SERIES UID/Image.dir      a line for each object
///
/// Lines are in Windows-1252 and end with CR LF. Fields are divided by ",", which they cannot contain.

struct TStudyDirFields {
    QString StudyInstanceUID, StudyDate, StudyTime, PatientID, PatientBirthDate, PatientName,
        ReferringPhysician, AccessionNumber, Modalities, StudyDescription, PatientSex, RegistrationDate;
    bool ReadFlag = false, LockFlag = false, HasPresentationState = false;
};

struct TSeriesDirFields {
    QString SeriesNumber, SeriesInstanceUID, Modality, SeriesDate, SeriesTime, SeriesDescription,
        PatientPosition, BodyPart, Manufacturer, FrameOfRefUID, Protocol, UpdateFlag;
};

struct TImageDirFields {
    QString AcquisitionNumber, ImageNumber, SOPInstanceUID, ImageDate, ImageTime, EchoNumber, NumberOfFrames,
        SliceLocation, SOPClassUID, ImagePosition, ImageOrientationPatient, ImagePositionPatient, ImageType;
};

/// Read a line of a table. Fields that the line lacks are empty.
TStudyDirFields ParseStudyDirLine(const QString& line);
TSeriesDirFields ParseSeriesDirLine(const QString& line);
TImageDirFields ParseImageDirLine(const QString& line);

/// Whether a study's line has this mark. Marks come after the fields.
bool HasReadMark(const QString& line);
bool HasLockMark(const QString& line);
bool HasPresStateMark(const QString& line);

/// Turns a free text or name of a line back into its original form.
QString ReadLegacyText(const QString& field);

/// The line of a study, registered today. `rewritten`: with its marks, in the form that a change of marks
/// writes.
QString StudyDirLine(const TStudyInfo& study, bool rewritten);
QString SeriesDirLine(const TSeriesInfo& series);
QString ImageDirLine(const TImageInfo& image);

/// Divide a table into lines, without the blank ones, and join them again.
QStringList TableOf(const QByteArray& content);
QByteArray ContentOf(const QStringList& lines);
