/*
 * Translates the attributes of a query object into the same record types that hold database rows,
 * and compares series and image rows with such filters field by field. Each comparison lets an
 * empty filter field pass, so a query limits only what it fills in. Descriptive texts are matched
 * as patterns, numbers by value, identifiers and geometry exactly, and dates as single days or
 * ranges.
 */
#include "database/FindFilters.h"

#include <QRegularExpression>

#include "core/Texts.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/DicomDates.h"
#include "dicom/Tags.h"

namespace {

// Compares the integers that StrDigitsToInt makes of both texts, so a number that is written
// differently can still match.
bool sameNumber(const QString& filter, const QString& value) {
    return filter.isEmpty() || StrDigitsToInt(filter) == StrDigitsToInt(value);
}

// Exact and case-sensitive, without wildcards. This suits UIDs, where a partial match would mean
// another object.
bool equals(const QString& filter, const QString& value) {
    return filter.isEmpty() || filter == value;
}

}  // namespace

TStudyInfo StudyFilterOf(const TdcmHdrObj& query) {
    TStudyInfo filter;
    filter.PatientName = query.ReadTagValue(Tag::PatientName);
    filter.PatientID = query.ReadTagValue(Tag::PatientID);
    filter.PatientBD = query.ReadTagValue(Tag::PatientsBirthDate);
    filter.PatientSex = query.ReadTagValue(Tag::PatientsSex);
    filter.StudyDate = query.ReadTagValue(Tag::StudyDate);
    filter.StudyTime = query.ReadTagValue(Tag::StudyTime);
    filter.StudyID = query.ReadTagValue(Tag::StudyID);
    filter.StudyDescription = query.ReadTagValue(Tag::StudyDescription);
    filter.StudyInstanceUID = query.ReadTagValue(Tag::StudyInstanceUID);
    filter.InstitutionName = query.ReadTagValue(Tag::InstitutionName);
    filter.PhysiciansName = query.ReadTagValue(Tag::ReferringPhysiciansName);
    // A study can hold several modalities, so its filter comes from ModalitiesInStudy, while
    // SeriesFilterOf reads the Modality of the single series.
    filter.Modalities = query.ReadTagValue(Tag::ModalitiesInStudy);
    filter.AccessionNumber = query.ReadTagValue(Tag::AccessionNumber);
    return filter;
}

TSeriesInfo SeriesFilterOf(const TdcmHdrObj& query) {
    TSeriesInfo filter;
    filter.SerDate = query.ReadTagValue(Tag::SeriesDate);
    filter.SerTime = query.ReadTagValue(Tag::SeriesTime);
    filter.SerDesc = query.ReadTagValue(Tag::SeriesDescription);
    filter.BodyPart = query.ReadTagValue(Tag::BodyPartExamined);
    filter.SerInstUID = query.ReadTagValue(Tag::SeriesInstanceUID);
    filter.ProtocolName = query.ReadTagValue(Tag::ProtocolName);
    filter.SerModality = query.ReadTagValue(Tag::Modality);
    filter.PatPosition = query.ReadTagValue(Tag::PatientPosition);
    filter.FrameOfRefUID = query.ReadTagValue(Tag::FrameOfReferenceUID);
    return filter;
}

TImageInfo ImageFilterOf(const TdcmHdrObj& query) {
    TImageInfo filter;
    // The creation date is the element that THeaderClass stores as ImageDate, so filter and row
    // speak of the same date.
    filter.ImageDate = query.ReadTagValue(Tag::InstanceCreationDate);
    filter.ImageTime = query.ReadTagValue(Tag::InstanceCreationTime);
    filter.ImageNumber = query.ReadTagValue(Tag::InstanceNumber);
    filter.AcqDate = query.ReadTagValue(Tag::AcquisitionDate);
    filter.AcqTime = query.ReadTagValue(Tag::AcquisitionTime);
    filter.AcqNumber = query.ReadTagValue(Tag::AcquisitionNumber);
    filter.SopInstUID = query.ReadTagValue(Tag::SOPInstanceUID);
    filter.SopClassUID = query.ReadTagValue(Tag::SOPClassUID);
    filter.SliceLocation = query.ReadTagValue(Tag::SliceLocation);
    filter.ImageType = query.ReadTagValue(Tag::ImageType);
    filter.NumberOfFrames = query.ReadTagValue(Tag::NumberOfFrames);
    filter.ImOrPat = query.ReadTagValue(Tag::ImageOrientationPatient);
    filter.ImPosPat = query.ReadTagValue(Tag::ImagePositionPatient);
    return filter;
}

bool Fits(const TSeriesInfo& filter, const TSeriesInfo& series) {
    return MatchesPattern(filter.SerDesc, series.SerDesc) &&
           MatchesPattern(filter.BodyPart, series.BodyPart) &&
           MatchesPattern(filter.PatPosition, series.PatPosition) &&
           sameNumber(filter.SeriesNumber, series.SeriesNumber) &&
           equals(filter.SerInstUID, series.SerInstUID) &&
           MatchesPattern(filter.ProtocolName, series.ProtocolName) &&
           FitsDate(filter.SerDate, series.SerDate);
}

// Slice location, orientation and position are compared as text, not as numbers: a filter "10"
// does not fit a stored "10.0".
bool Fits(const TImageInfo& filter, const TImageInfo& image) {
    return MatchesPattern(filter.ImageType, image.ImageType) &&
           equals(filter.SliceLocation, image.SliceLocation) && equals(filter.ImOrPat, image.ImOrPat) &&
           equals(filter.ImPosPat, image.ImPosPat) && sameNumber(filter.ImageNumber, image.ImageNumber) &&
           sameNumber(filter.AcqNumber, image.AcqNumber) && equals(filter.SopClassUID, image.SopClassUID) &&
           equals(filter.SopInstUID, image.SopInstUID) && FitsDate(filter.ImageDate, image.ImageDate) &&
           FitsDate(filter.AcqDate, image.AcqDate);
}

// Both sides are brought to the form yyyymmdd, whose fixed width makes the order of the texts the
// order of the days. The filter "20240101-20240131" takes "20240115" and refuses "20240201";
// "20240101-" has no upper end, and "-" alone fits every date.
bool FitsDate(const QString& filter, const QString& date) {
    // A date as people write it here can hold "-", too.
    static const QRegularExpression range(R"(^(\d{8})?-(\d{8})?$)");
    if (filter.isEmpty()) return true;
    const QString day = LocalDateToDicomDate(date);
    const QRegularExpressionMatch ends = range.match(filter);
    // A text such as "2024-01-15" lacks the eight digits beside the hyphen, so it is no range and
    // is converted as a single date.
    if (!ends.hasMatch()) return LocalDateToDicomDate(filter) == day;
    const QString from = ends.captured(1), to = ends.captured(2);
    return (from.isEmpty() || day >= from) && (to.isEmpty() || day <= to);
}
