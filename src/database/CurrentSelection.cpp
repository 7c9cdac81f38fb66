/*
 * Copies what the connection knows of a study, a series and an image into three records of the
 * adapter, and from there into the header of a dataset. Selecting by UID fills the record of that
 * level and leaves those of the other two alone. ApplyDataTo takes the records as they stand, so
 * study, series and image that belong together have to be selected before it. Selecting a series
 * also builds the lists of its files and objects, in the order last given to SetImageSortType.
 */
#include "core/Logger.h"
#include "database/ColumnValues.h"
#include "database/MultiSequenceIndex.h"
#include "database/SQLiteAdapter.h"
#include "database/SQLiteConnection.h"
#include "database/SeriesListing.h"
#include "database/StudyElements.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/DicomDates.h"
#include "dicom/Tags.h"

// The current study, series and image of TSQLiteAdapter.

namespace {

// Turns a date of a current record, which is in the form that people read, into DICOM's form.
QByteArray dicomDate(const QString& text) {
    return LocalDateToDicomDate(text).toLatin1();
}

// Text that is no time gives an empty value. Fractions of a second are dropped: nine seconds and a
// half after 14:05 becomes "140509".
QByteArray dicomTime(const QString& text) {
    QTime time;
    return TryDicomTimeToTime(text, time) ? time.toString("HHmmss").toLatin1() : QByteArray();
}

}  // namespace

// Leaves the current study as it is. When the study is unknown, Row keeps its former content, so
// look at the result first.
bool TSQLiteAdapter::GetStudyRow(const QString& StudyInstanceUID, TStudyInfo& Row) {
    const std::shared_ptr<TStudy> study = FSQLiteConnection.GetStudyBySUID(StudyInstanceUID);
    if (study) Row = makeStudyRow(*study);
    return study != nullptr;
}

// The record is assigned last, so an unknown UID or an exception leaves the former study selected.
bool TSQLiteAdapter::SetStudyInstanceUID(const QString& StudyInstanceUID) {
    try {
        const std::shared_ptr<TStudy> study = FSQLiteConnection.GetStudyBySUID(StudyInstanceUID);
        if (!study) return false;
        FSQLiteConnection.NumberOfFiles(StudyInstanceUID);
        FStudyInfo = makeStudyRow(*study);
        return true;
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException("SetStudyInstanceUID", e);
        return false;
    }
}

bool TSQLiteAdapter::SetSeriesInstanceUID(const QString& SeriesInstanceUID) {
    return SetSeriesInstanceUID(SeriesInstanceUID, false);
}

// The handler runs even for an unknown series, and before FSeriesInfo changes, so it still sees
// the series selected before.
bool TSQLiteAdapter::SetSeriesInstanceUID(const QString& SeriesInstanceUID, bool IgnoreAutoSplit) {
    const std::shared_ptr<TSeries> series = FSQLiteConnection.GetSeriesBySeriesIUID(SeriesInstanceUID);
    if (OnSetSeriesInstanceUID) OnSetSeriesInstanceUID(*this);
    if (!series) return false;
    FSQLiteConnection.ReadSequences(SeriesInstanceUID);
    // Fields that are not set below, such as ProtocolName and FrameOfRefUID, must not keep values
    // of the former series, as ApplyDataTo would write them into the header.
    FSeriesInfo = {};
    FSeriesInfo.SerDate = DateValueToText(series->series_date);
    FSeriesInfo.SerTime = TimeValueToText(series->series_time);
    FSeriesInfo.SerDesc = series->series_description;
    FSeriesInfo.BodyPart = series->body_part;
    FSeriesInfo.InstitutionName = series->institution_name;
    FSeriesInfo.SerInstUID = series->series_iuid;
    FSeriesInfo.SeriesNumber = series->series_number;
    FSeriesInfo.StudyInstanceUID = series->study_iuid;
    FSeriesInfo.SerModality = series->modality;
    FSeriesInfo.PatPosition = series->patient_position;
    FSeriesInfo.NumberOfFiles = QString::number(series->NumberOfFiles);

    // The index may have been built for another series; its current sequence then means nothing
    // here, and 0 is used. With IgnoreAutoSplit the listing gets -1 instead, whatever the index
    // says.
    const bool isIndexed = MultiSequenceIndex && MultiSequenceIndex->SerInstUID() == SeriesInstanceUID;
    const int sequence = isIndexed ? MultiSequenceIndex->CurrentSequenceID() : 0;
    // FSeriesInfo already describes the new series when the listing fails, and the two lists can
    // be empty or incomplete. The result false therefore does not mean that the former selection
    // is still there.
    try {
        ListCurrentSeries(*series, IgnoreAutoSplit ? -1 : sequence);
        return true;
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException("SetSeriesInstanceUID", e);
        return false;
    }
}

// The two lists can differ in length. If listSeries gives three frames of one image and then a
// single image, there are four file names, but two UIDs.
void TSQLiteAdapter::ListCurrentSeries(const TSeries& series, int sequence) {
    FFileNameList.clear();
    FSOPInstUIDs.clear();
    const QString folder = FSQLiteConnection.Box().seriesFolder(series.study_iuid, series.series_iuid);
    const QString prefix = PathToFileNames ? folder : QString();
    const TImage* last = nullptr;
    for (const ListedImage& entry : listSeries(FSQLiteConnection, series.series_iuid, FSortType, sequence)) {
        const QString& uid = entry.image->sop_iuid;
        // Compares with the entry just before, which is enough as long as the frames of an image
        // follow one another.
        if (entry.image != last) FSOPInstUIDs.append(uid);
        last = entry.image;
        // The page is made from the full path, even when the list gets bare file names because
        // PathToFileNames is off.
        if (entry.kind == ObjectKind::Report) {
            makeReportPage(folder + uid + ".dcm");
            FFileNameList.append(prefix + uid + ".HTM");
        } else {
            FFileNameList.append(
                FrameKey{prefix + uid + ".dcm", entry.frame}.text(entry.image->FrameCount()));
        }
    }
}

// Needs the image with its series in the cache. Otherwise it logs an error and keeps the former
// FImageInfo.
bool TSQLiteAdapter::SetSOPInstUID(const QString& SOPInstanceUID) {
    const std::shared_ptr<TImage> image = FSQLiteConnection.GetImageBySopIUID(SOPInstanceUID);
    if (!image || !image->Series) {
        TLogger::getInstance()->LogError("No object found in cache for sop instance uid: " + SOPInstanceUID);
        return false;
    }
    const TSeries& series = *image->Series;
    FImageInfo = {};
    FImageInfo.ImageNumber = image->instance_number;
    FImageInfo.AcqNumber = image->acquisition_number;
    FImageInfo.ImageType = image->image_type;
    FImageInfo.SliceLocation = image->slice_location;
    FImageInfo.NumberOfFrames = image->number_of_frames;
    FImageInfo.SopInstUID = image->sop_iuid;
    FImageInfo.SopClassUID = image->sop_cuid;
    FImageInfo.SerInstUID = image->series_iuid;
    FImageInfo.StudyInstUID = series.study_iuid;
    FImageInfo.SeriesNumber = series.series_number;
    FImageInfo.AcqDate = DateValueToText(image->acquisition_date);
    FImageInfo.AcqTime = TimeValueToText(image->acquisition_time);
    FImageInfo.ImageDate = DateValueToText(image->instance_creation_date);
    FImageInfo.ImageTime = TimeValueToText(image->instance_creation_time);
    FImageInfo.ImOrPat = image->image_orientation_patient;
    FImageInfo.ImPosPat = image->image_position_patient;
    FImageInfo.ImgFilename =
        FSQLiteConnection.Box().imageFile(series.study_iuid, series.series_iuid, image->sop_iuid);
    return true;
}

// Returns the member itself, so a later call changes what the caller holds. After an error, which
// is logged, the list is as the failed call left it.
const QStringList& TSQLiteAdapter::getFileNamesInStudy() {
    try {
        FNrOfSerInStd =
            FSQLiteConnection.Get_FNInStudy(FStudyInfo.StudyInstanceUID, FImageBoxDir, FAllFileNameList);
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException("Get_FNInStudy", e);
    }
    return FAllFileNameList;
}

void TSQLiteAdapter::SetImageSortType(TSortDCMImage Value) {
    FSortType = Value;
    FSQLiteConnection.SelectedSortType = Value;
    // The UID is passed as a copy because SetSeriesInstanceUID clears FSeriesInfo and reads its
    // argument again afterwards. A reference to the field would be empty by then, and the
    // comparison with the index would fail.
    if (!FStudyInfo.StudyInstanceUID.isEmpty() && !FSeriesInfo.SerInstUID.isEmpty())
        SetSeriesInstanceUID(QString(FSeriesInfo.SerInstUID));
}

void TSQLiteAdapter::ApplyDataTo(TdcmHdrObj& DataSet) const {
    // Unicode can write every text; WriteStudyElements then chooses one character set for all of them.
    const QString unicode = "ISO_IR 192";
    DataSet.ConvertCharacterSet(unicode);
    // Has to come before WriteStudyElements, so that the description is among the texts for which
    // the final character set is chosen.
    DataSet.AddTagUnicode(Tag::SeriesDescription, FSeriesInfo.SerDesc, unicode);
    WriteStudyElements(DataSet, FStudyInfo);
    const std::pair<TTagArray, QByteArray> codes[] = {
        {Tag::ModalitiesInStudy, FStudyInfo.Modalities.toLatin1()},
        {Tag::SeriesDate, dicomDate(FSeriesInfo.SerDate)},
        {Tag::SeriesTime, dicomTime(FSeriesInfo.SerTime)},
        {Tag::Modality, FSeriesInfo.SerModality.toLatin1()},
        {Tag::BodyPartExamined, FSeriesInfo.BodyPart.toLatin1()},
        {Tag::ProtocolName, FSeriesInfo.ProtocolName.toLatin1()},
        {Tag::PatientPosition, FSeriesInfo.PatPosition.toLatin1()},
        {Tag::SeriesInstanceUID, FSeriesInfo.SerInstUID.toLatin1()},
        {Tag::SeriesNumber, FSeriesInfo.SeriesNumber.toLatin1()},
        {Tag::FrameOfReferenceUID, FSeriesInfo.FrameOfRefUID.toLatin1()},
        {Tag::SOPClassUID, FImageInfo.SopClassUID.toLatin1()},
        {Tag::SOPInstanceUID, FImageInfo.SopInstUID.toLatin1()},
        {Tag::InstanceNumber, FImageInfo.ImageNumber.toLatin1()},
        {Tag::ImageType, FImageInfo.ImageType.toLatin1()},
        {Tag::SliceLocation, FImageInfo.SliceLocation.toLatin1()},
        {Tag::NumberOfFrames, FImageInfo.NumberOfFrames.toLatin1()}};
    // Empty fields are passed on as well, so a record that was never filled leads to calls with
    // empty values.
    for (const auto& [tag, value] : codes) DataSet.AddTag(tag, value);
}
