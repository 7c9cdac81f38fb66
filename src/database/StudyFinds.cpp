/*
 * Answers searches at study, series and image level from the connection's cached rows, and derives
 * small facts about a study or series from the same rows. A search with a DICOM data set is first
 * turned into a filter row and then takes the same path as a search with a row. Series and image
 * searches move the adapter's current selection and then test what the selection holds, so the
 * order is study, series, image, and the caller's earlier selection is lost. Series have to be
 * loaded for a study before they can be sorted or selected.
 */
#include <QFileInfo>

#include "core/Logger.h"
#include "database/ColumnValues.h"
#include "database/FindFilters.h"
#include "database/SQLiteAdapter.h"
#include "database/SQLiteConnection.h"
#include "database/SeriesListing.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/DcmSRObj.h"
#include "dicom/DicomDates.h"
#include "dicom/SopClasses.h"
#include "dicom/Tags.h"

// Finding studies, series and images, and small questions about them.

void TSQLiteAdapter::FillStudyLevelList(QStringList& List) {
    getAllSUIDsInDB(List);
}

void TSQLiteAdapter::getAllSUIDsInDB(QStringList& SUIDList) {
    // The UIDs are the keys of the cache, so no query runs here, and what the list held before is
    // replaced.
    SUIDList = FSQLiteConnection.ORMCache().KVListStudy.keys();
}

void TSQLiteAdapter::getAllSerInstUIDs(const QString& SUID, QStringList& SerInstUID, bool,
                                       bool ExcludeNonImageSeries) {
    // Cleared before the load, so that a failed load leaves an empty list and not the series of an
    // earlier study. The error is only logged: a caller can't tell it from a study without series.
    // The unnamed parameter has no effect.
    SerInstUID.clear();
    try {
        FSQLiteConnection.LoadSeriesFromDB(SUID);
        FSQLiteConnection.SortSeries(SUID, SerInstUID, ExcludeNonImageSeries);
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException("getAllSerInstUIDs", e);
    }
}

void TSQLiteAdapter::GetUIDsFromFilename(const QString& fn, QString& SUID, QString& SerInstUID,
                                         QString& SOPInstUID) {
    // A name can carry a frame besides the path. Only the file part is looked up, so the frames of
    // one file give the same three UIDs.
    const ImageBox::Uids uids = FSQLiteConnection.Box().uidsOf(FrameKey::parse(fn).file);
    SUID = uids.study;
    SerInstUID = uids.series;
    SOPInstUID = uids.sop;
}

void TSQLiteAdapter::StudyLevelFind(TdcmHdrObj& DataSet, QStringList& SUIDList) {
    StudyLevelFind(StudyFilterOf(DataSet), SUIDList);
}

void TSQLiteAdapter::StudyLevelFind(const TStudyInfo& Filter, QStringList& SUIDList) {
    FSQLiteConnection.BuildAndRunFilterQuery(Filter, SUIDList);
}

void TSQLiteAdapter::SeriesLevelFind(TdcmHdrObj& DataSet, QStringList& SerUIDList) {
    SeriesLevelFind(SeriesFilterOf(DataSet), DataSet.ReadTagValue(Tag::StudyInstanceUID), SerUIDList);
}

void TSQLiteAdapter::SeriesLevelFind(const TSeriesInfo& Filter, const QString& SUID,
                                     QStringList& SerUIDList) {
    // Without a study UID nothing is searched, and SerUIDList stays as it was. Hits are appended
    // to what the list already holds, so a caller who wants only new ones clears it first.
    if (SUID.isEmpty()) return;
    QStringList uids;
    // The last false keeps series without images in the search, so that reports and the like can
    // be found too.
    getAllSerInstUIDs(SUID, uids, false, false);
    SetStudyInstanceUID(SUID);
    for (const QString& uid : std::as_const(uids))
        if (SetSeriesInstanceUID(uid) && Fits(Filter, FSeriesInfo)) SerUIDList.append(uid);
}

void TSQLiteAdapter::ImageLevelFind(TdcmHdrObj& DataSet, QStringList& SOPUIDList) {
    ImageLevelFind(ImageFilterOf(DataSet), DataSet.ReadTagValue(Tag::StudyInstanceUID),
                   DataSet.ReadTagValue(Tag::SeriesInstanceUID), SOPUIDList);
}

void TSQLiteAdapter::ImageLevelFind(const TImageInfo& Filter, const QString& SUID, const QString& SerInstUID,
                                    QStringList& SOPUIDList) {
    if (SUID.isEmpty() || SerInstUID.isEmpty() || !SetStudyInstanceUID(SUID)) return;
    // The series are loaded before one of them is selected, and that selection has to succeed
    // before FSOPInstUIDs is read; otherwise the list could belong to another series.
    FSQLiteConnection.LoadSeriesFromDB(SUID);
    if (!SetSeriesInstanceUID(SerInstUID)) return;
    // SetSOPInstUID is called while this list is being walked, so it must not change FSOPInstUIDs.
    for (const QString& uid : std::as_const(FSOPInstUIDs))
        if (SetSOPInstUID(uid) && Fits(Filter, FImageInfo)) SOPUIDList.append(uid);
}

QString TSQLiteAdapter::GetFirstFilenameInStudy(const QString& StudyInstanceUID) {
    if (!SetStudyInstanceUID(StudyInstanceUID)) return {};
    QStringList series;
    getAllSerInstUIDs(StudyInstanceUID, series, true, false);
    for (const QString& uid : std::as_const(series)) {
        if (!SetSeriesInstanceUID(uid) || FSOPInstUIDs.isEmpty()) continue;
        const QString path = FSQLiteConnection.Box().imageFile(StudyInstanceUID, uid, FSOPInstUIDs.first());
        // The first series that has images decides. If its first file is missing on disk the
        // answer is empty, and later series are not tried.
        return QFileInfo::exists(path) ? path : QString();
    }
    return {};
}

void TSQLiteAdapter::GetImagesByPhaseIndex(const QString& SeriesInstanceUID, QStringList& FilePaths,
                                           int Index) {
    FilePaths.clear();
    const std::shared_ptr<TSeries> series = FSQLiteConnection.GetSeriesBySeriesIUID(SeriesInstanceUID);
    if (!series) return;
    for (const ListedImage& entry : listSeries(FSQLiteConnection, SeriesInstanceUID, FSortType, Index)) {
        const QString file =
            FSQLiteConnection.Box().imageFile(series->study_iuid, SeriesInstanceUID, entry.image->sop_iuid);
        // The page is made before its path is listed, since the caller gets the HTML page in place
        // of the report's own file. Other entries are given as file and frame, so a file of
        // several frames can appear more than once.
        if (entry.kind == ObjectKind::Report) makeReportPage(file);
        FilePaths.append(entry.kind == ObjectKind::Report
                             ? ImageBox::htmlPage(file)
                             : FrameKey{file, entry.frame}.text(entry.image->FrameCount()));
    }
}

void TSQLiteAdapter::UpdateSeriesLevelOfArrStudyInfo(TArrStudyInfo& StudyInfo, int AIndex) {
    TStudyInfo& study = StudyInfo[AIndex];
    QHash<QString, TSeriesInfo> before;
    // The old rows are kept by UID before the list is cleared, because the ticks of the user exist
    // only there.
    for (const TSeriesInfo& series : std::as_const(study.Series)) before.insert(series.SerInstUID, series);
    QStringList uids;
    // Series without images are left out here, so such rows vanish from the study, as do rows of
    // series that the cache no longer has.
    getAllSerInstUIDs(study.StudyInstanceUID, uids, true, true);
    study.Series.clear();
    for (const QString& uid : std::as_const(uids)) {
        const std::shared_ptr<TSeries> cached = FSQLiteConnection.GetSeriesBySeriesIUID(uid);
        if (!cached) continue;
        // Starting from the old row keeps what is not set below, such as the tick, the images and
        // the protocol name. A series that is new to the row is ticked only if the whole study is:
        // with Mix it starts unticked.
        TSeriesInfo series = before.value(uid);
        if (!before.contains(uid)) series.Checked = study.Checked == TriStateCheck::Checked;
        series.SerInstUID = uid;
        series.StudyInstanceUID = cached->study_iuid;
        series.SeriesNumber = cached->series_number;
        series.SerModality = cached->modality;
        series.BodyPart = cached->body_part;
        series.PatPosition = cached->patient_position;
        series.SerDesc = cached->series_description;
        series.SerDate = DateValueToText(cached->series_date);
        series.SerTime = TimeValueToText(cached->series_time);
        series.NumberOfFiles = QString::number(cached->NumberOfFiles);
        study.Series.append(series);
    }
}

// Small questions

int TSQLiteAdapter::GetHighestSeriesNumber(const QString& SUID) {
    return FSQLiteConnection.GetHighestSeriesNumber(SUID);
}

int TSQLiteAdapter::GetNumberOfFilesBySeriesInstanceUID(const QString& SeriesInstanceUID) {
    const std::shared_ptr<TSeries> series = FSQLiteConnection.GetSeriesBySeriesIUID(SeriesInstanceUID);
    // An unknown series counts as one without files.
    return series ? series->NumberOfFiles : 0;
}

int TSQLiteAdapter::GetNumberOfFilesByStudyInstanceUID(const QString& StudyInstanceUID) {
    return FSQLiteConnection.NumberOfFiles(StudyInstanceUID);
}

QString TSQLiteAdapter::GetBodyPartBySeriesIUID(const QString& SeriesInstanceUID) {
    const std::shared_ptr<TSeries> series = FSQLiteConnection.GetSeriesBySeriesIUID(SeriesInstanceUID);
    return series ? series->body_part : QString();
}

QString TSQLiteAdapter::GetPatientAgeBySUID(const QString& StudyInstanceUID) {
    const std::shared_ptr<TStudy> study = FSQLiteConnection.GetStudyBySUID(StudyInstanceUID);
    // The day that stands for unreadable dates is a valid QDate, so isValid alone would let it
    // through and an age would be reckoned from it.
    const auto isKnown = [](const QDate& date) { return date.isValid() && date != unreadableDate; };
    if (!study || !isKnown(study->Row->study_date) || !isKnown(study->Row->patient_birthdate)) return {};
    // The age is that on the day of the study, not today's.
    return CalcAge(study->Row->study_date.startOfDay(), study->Row->patient_birthdate.startOfDay());
}

bool TSQLiteAdapter::SeriesContainsEncapsulatedPDF(const QString& SeriesInstanceUID) {
    const std::shared_ptr<TSeries> series = FSQLiteConnection.GetSeriesBySeriesIUID(SeriesInstanceUID);
    // Only a series with exactly one object counts. The size is tested first, which also keeps
    // cbegin from being dereferenced on an empty series. Two PDFs in one series give false.
    return series && series->Images.size() == 1 &&
           (*series->Images.cbegin())->sop_cuid == "1.2.840.10008.5.1.4.1.1.104.1";
}

bool TSQLiteAdapter::SeriesContainsStructuredReport(const QString& SeriesInstanceUID) {
    const std::shared_ptr<TSeries> series = FSQLiteConnection.GetSeriesBySeriesIUID(SeriesInstanceUID);
    return series && series->Images.size() == 1 && IsSRSOPClass((*series->Images.cbegin())->sop_cuid);
}

bool TSQLiteAdapter::StudyContainsMultiSequenceSeries(const QString& StudyInstanceUID) {
    try {
        const std::shared_ptr<TStudy> study = FSQLiteConnection.GetStudyBySUID(StudyInstanceUID);
        if (!study) return false;
        const QStringList series = study->Series.keys();
        // Stops at the first series that fits. An exception from any of these calls is logged and
        // counts as no.
        return std::any_of(series.begin(), series.end(),
                           [&](const QString& uid) { return FSQLiteConnection.IsMultiSequenceSeries(uid); });
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException("StudyContainsMultiSequenceSeries", e);
        return false;
    }
}

TExtendedSRItem TSQLiteAdapter::CreateExtendedSRItem(const QString& SeriesInstanceUID) {
    TExtendedSRItem item;
    const std::shared_ptr<TSeries> series = FSQLiteConnection.GetSeriesBySeriesIUID(SeriesInstanceUID);
    if (!series || series->Images.isEmpty()) return item;
    // One header stands for the series: the values below come from the file of the first entry in
    // Images. If that can't be read, the item goes back with its default values.
    const TdcmHdrObj header(FSQLiteConnection.Box().imageFile(series->study_iuid, SeriesInstanceUID,
                                                              (*series->Images.cbegin())->sop_iuid));
    if (!header.IsValid()) return item;
    item.Modality = header.ReadTagValue({0x0008, 0x0060});
    item.Manufacturer = header.ReadTagValue({0x0008, 0x0070});
    item.InstitutionName = header.ReadTagValue({0x0008, 0x0080});
    item.SeriesDescription = header.ReadTagValue({0x0008, 0x103E});
    item.InstitutionalDepartmentName = header.ReadTagValue({0x0008, 0x1040});
    item.PerformingPhysiciansName = header.ReadTagValue({0x0008, 0x1050});
    item.ManufacturersModelName = header.ReadTagValue({0x0008, 0x1090});
    item.BodyPartExamined = header.ReadTagValue({0x0018, 0x0015});
    item.SeriesInstanceUID = header.ReadTagValue({0x0020, 0x000E});
    const bool isDocument =
        SeriesContainsStructuredReport(SeriesInstanceUID) || SeriesContainsEncapsulatedPDF(SeriesInstanceUID);
    // Objects are counted, not frames: a series of 120 single images gives 120, one file of 50
    // frames gives 1, and a lone report or PDF gives 0.
    item.NumberOfImagesInSeries = isDocument ? 0 : int(series->Images.size());
    return item;
}
