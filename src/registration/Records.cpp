/*
 * Converts the header record of one stored object into a study that holds one series with one
 * image. The three levels are filled separately from the record's UTF-16 fields and joined at the
 * end. Values stay text, and an empty field becomes an empty string.
 */
#include "registration/Records.h"

#include "dicom/DcmHdrObj.h"

namespace {

// The value must end with a null character, as no length is given. Trimming removes the spaces
// with which DICOM pads values to an even length.
QString text(const char16_t* value) {
    return QString::fromUtf16(value).trimmed();
}

// The number of frames. A header can claim any number, so a large one is checked in the file. To save time,
// the files of other objects are not opened.
QString framesOf(const DcmStoredObject& data) {
    constexpr qint64 unsuspicious = 1000;
    const QString claimed = text(data.numberOfFrames);
    // An empty or unreadable number converts to 0 and is returned as it stands. "1000" is still
    // kept too, while "1001" makes the file itself give the count. The file name is not trimmed,
    // since spaces can belong to it.
    return claimed.toLongLong() <= unsuspicious
               ? claimed
               : QString::number(TdcmHdrObj(QString::fromUtf16(data.fileName)).FrameCount());
}

}  // namespace

TStudyInfo studyOf(const DcmStoredObject& data) {
    TImageInfo image;
    image.SopClassUID = text(data.sopClassUid);
    image.SopInstUID = text(data.sopInstanceUid);
    image.AcqNumber = text(data.acquisitionNumber);
    image.ImageNumber = text(data.instanceNumber);
    image.ImageDate = text(data.instanceCreationDate);
    image.ImageTime = text(data.instanceCreationTime);
    image.EchoNumber = text(data.echoNumbers);
    image.NumberOfFrames = framesOf(data);
    image.SliceLocation = text(data.sliceLocation);
    image.ImOrPat = text(data.imageOrientationPatient);
    image.ImPosPat = text(data.imagePositionPatient);
    image.ImageType = text(data.imageType);
    image.EchoTime = text(data.echoTime);
    image.RepetitionTime = text(data.repetitionTime);
    image.DiffusionBValue = text(data.diffusionBValue);
    image.DiffusionGradientOrientation = text(data.diffusionGradientOrientation);
    image.TemporalPositionIdentifier = text(data.temporalPositionIdentifier);
    image.TriggerTime = text(data.triggerTime);

    TSeriesInfo series;
    series.SerInstUID = text(data.seriesInstanceUid);
    series.SeriesNumber = text(data.seriesNumber);
    series.SerModality = text(data.modality);
    series.SerDate = text(data.seriesDate);
    series.SerTime = text(data.seriesTime);
    series.SerDesc = text(data.seriesDescription);
    series.PatPosition = text(data.patientPosition);
    series.BodyPart = text(data.bodyPartExamined);
    series.InstitutionName = text(data.institutionName);

    TStudyInfo study;
    study.PatientID = text(data.patientId);
    study.PatientName = text(data.patientName);
    study.PatientBD = text(data.patientBirthDate);
    study.PatientSex = text(data.patientSex);
    study.StudyInstanceUID = text(data.studyInstanceUid);
    study.StudyDate = text(data.studyDate);
    study.StudyTime = text(data.studyTime);
    study.PhysiciansName = text(data.referringPhysicianName);
    study.AccessionNumber = text(data.accessionNumber);
    study.StudyDescription = text(data.studyDescription);

    study.StudyID = text(data.studyId);
    image.AcqDate = text(data.acquisitionDate);
    image.AcqTime = text(data.acquisitionTime);
    // The order counts: append stores a copy, so the image must be complete before it enters the
    // series, and the series must have its image before it enters the study.
    series.Images.append(image);
    study.Series.append(series);
    return study;
}
