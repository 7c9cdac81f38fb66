#include "core/Logger.h"
#include "database/ColumnValues.h"
#include "database/MultiSequenceIndex.h"
#include "database/SQLiteAdapter.h"
#include "database/SQLiteConnection.h"
#include "database/SeriesListing.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/DicomDates.h"
#include "dicom/TextFields.h"

// The facade's current study, series and image.

namespace {

// Dates and times of the current records are as people read them.
QByteArray dicomDate(const QString& text) {
    return LocalDateToDicomDate(text).toLatin1();
}

QByteArray dicomTime(const QString& text) {
    QTime time;
    return TryDicomTimeToTime(text, time) ? time.toString("HHmmss").toLatin1() : QByteArray();
}

}  // namespace

bool TSQLiteAdapter::GetStudyRow(const QString& StudyInstanceUID, TStudyInfo& Row) {
    const std::shared_ptr<TStudy> study = FSQLiteConnection.GetStudyBySUID(StudyInstanceUID);
    if (study) Row = makeStudyRow(*study);
    return study != nullptr;
}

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

bool TSQLiteAdapter::SetSeriesInstanceUID(const QString& SeriesInstanceUID, bool IgnoreAutoSplit) {
    const std::shared_ptr<TSeries> series = FSQLiteConnection.GetSeriesBySeriesIUID(SeriesInstanceUID);
    if (OnSetSeriesInstanceUID) OnSetSeriesInstanceUID(*this);
    if (!series) return false;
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

    const bool isIndexed = MultiSequenceIndex && MultiSequenceIndex->SerInstUID() == SeriesInstanceUID;
    const int sequence = isIndexed ? MultiSequenceIndex->CurrentSequenceID() : 0;
    try {
        ListCurrentSeries(*series, IgnoreAutoSplit ? -1 : sequence);
        return true;
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException("SetSeriesInstanceUID", e);
        return false;
    }
}

void TSQLiteAdapter::ListCurrentSeries(const TSeries& series, int sequence) {
    FFileNameList.clear();
    FSOPInstUIDs.clear();
    const QString folder = FSQLiteConnection.Box().seriesFolder(series.study_iuid, series.series_iuid);
    const QString prefix = PathToFileNames ? folder : QString();
    const TImage* last = nullptr;
    for (const ListedImage& entry : listSeries(FSQLiteConnection, series.series_iuid, FSortType, sequence)) {
        const QString& uid = entry.image->sop_iuid;
        if (entry.image != last) FSOPInstUIDs.append(uid);
        last = entry.image;
        if (entry.kind == ObjectKind::Report) {
            makeReportPage(folder + uid + ".dcm");
            FFileNameList.append(prefix + uid + ".HTM");
        } else {
            FFileNameList.append(
                FrameKey{prefix + uid + ".dcm", entry.frame}.text(entry.image->FrameCount()));
        }
    }
}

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
    if (!FStudyInfo.StudyInstanceUID.isEmpty() && !FSeriesInfo.SerInstUID.isEmpty())
        SetSeriesInstanceUID(QString(FSeriesInfo.SerInstUID));
}

void TSQLiteAdapter::ApplyDataTo(TdcmHdrObj& DataSet) const {
    const std::pair<TTagArray, QString> texts[] = {
        {{0x0010, 0x0010}, FStudyInfo.PatientName},      {{0x0010, 0x0020}, FStudyInfo.PatientID},
        {{0x0008, 0x1030}, FStudyInfo.StudyDescription}, {{0x0008, 0x0080}, FStudyInfo.InstitutionName},
        {{0x0008, 0x0090}, FStudyInfo.PhysiciansName},   {{0x0008, 0x0050}, FStudyInfo.AccessionNumber},
        {{0x0008, 0x103E}, FSeriesInfo.SerDesc}};
    const bool isLatin = std::all_of(std::begin(texts), std::end(texts),
                                     [](const auto& text) { return IsLatin1Text(text.second); });
    const QString characterSet = isLatin ? "ISO_IR 100" : "ISO_IR 192";
    DataSet.AddTag({0x0008, 0x0005}, characterSet.toLatin1());
    for (const auto& [tag, text] : texts) DataSet.AddTagUnicode(tag, text, characterSet);

    const std::pair<TTagArray, QByteArray> codes[] = {
        {{0x0010, 0x0030}, dicomDate(FStudyInfo.PatientBD)},
        {{0x0010, 0x0040}, FStudyInfo.PatientSex.toLatin1()},
        {{0x0008, 0x0020}, dicomDate(FStudyInfo.StudyDate)},
        {{0x0008, 0x0030}, dicomTime(FStudyInfo.StudyTime)},
        {{0x0020, 0x0010}, FStudyInfo.StudyID.toLatin1()},
        {{0x0020, 0x000D}, FStudyInfo.StudyInstanceUID.toLatin1()},
        {{0x0008, 0x0061}, FStudyInfo.Modalities.toLatin1()},
        {{0x0008, 0x0021}, dicomDate(FSeriesInfo.SerDate)},
        {{0x0008, 0x0031}, dicomTime(FSeriesInfo.SerTime)},
        {{0x0008, 0x0060}, FSeriesInfo.SerModality.toLatin1()},
        {{0x0018, 0x0015}, FSeriesInfo.BodyPart.toLatin1()},
        {{0x0018, 0x1030}, FSeriesInfo.ProtocolName.toLatin1()},
        {{0x0018, 0x5100}, FSeriesInfo.PatPosition.toLatin1()},
        {{0x0020, 0x000E}, FSeriesInfo.SerInstUID.toLatin1()},
        {{0x0020, 0x0011}, FSeriesInfo.SeriesNumber.toLatin1()},
        {{0x0020, 0x0052}, FSeriesInfo.FrameOfRefUID.toLatin1()},
        {{0x0008, 0x0016}, FImageInfo.SopClassUID.toLatin1()},
        {{0x0008, 0x0018}, FImageInfo.SopInstUID.toLatin1()},
        {{0x0020, 0x0013}, FImageInfo.ImageNumber.toLatin1()},
        {{0x0008, 0x0008}, FImageInfo.ImageType.toLatin1()},
        {{0x0020, 0x1041}, FImageInfo.SliceLocation.toLatin1()},
        {{0x0028, 0x0008}, FImageInfo.NumberOfFrames.toLatin1()}};
    for (const auto& [tag, value] : codes) DataSet.AddTag(tag, value);
}
