/*
 * Selects, lists and finds studies, series and images in the text tables. ReadTable gives the
 * lines of a table, from the cache when the file has not changed, and the parsers turn them into
 * fields. Selection goes from the top down: the study must be set before the series, and the
 * series before the image, since each step looks into the folder of the one above. Selecting a
 * series also builds the lists of file names and UIDs. Finding series or images selects the
 * candidates one by one and so moves the current selection, whereas finding studies does not.
 */
#include "database/legacy/PacsDataBase.h"

#include <QFile>
#include <QThread>
#include <algorithm>

#include "core/FolderContents.h"
#include "core/Texts.h"
#include "database/FindFilters.h"
#include "database/SeriesListing.h"
#include "database/legacy/TableLines.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/Modalities.h"
#include "dicom/PersonNames.h"
#include "dicom/Tags.h"

// Reading the tables: selecting, listing and finding.

namespace {

constexpr int pauseMs = 100;
// With pauses of 100 ms this makes 10.1 seconds of waiting at most.
constexpr int maxUpdatePauses = 101;
// Each failed attempt is followed by a pause of 100 ms, so an unreadable table costs about two
// seconds.
constexpr int maxReadAttempts = 20;

// The key by which series are sorted; presentation states come last.
int seriesKey(const TSeriesDirFields& series) {
    return series.Modality == "PR" ? std::numeric_limits<int>::max() : StrDigitsToInt(series.SeriesNumber);
}

// Sorts by one key taken from each image. The sort is stable, so images with equal keys keep the
// order of the table, and stNone keeps that order for all.
void sortImages(QList<TImageDirFields>& images, TSortDCMImage order) {
    const auto by = [&](auto key) {
        std::stable_sort(images.begin(), images.end(),
                         [&](const auto& a, const auto& b) { return key(a) < key(b); });
    };
    switch (order) {
        case stNone:
            return;
        case stInstanceNo:
        case stRevInstanceNo:
            by([](const auto& image) { return StrDigitsToInt(image.ImageNumber); });
            break;
        case stAquisitionNo:
            by([](const auto& image) { return StrDigitsToInt(image.AcquisitionNumber); });
            break;
        case stInstanceTime:
        case stRevInstanceTime:
            by([](const auto& image) { return image.ImageTime; });
            break;
        // An image without a readable slice position counts as lying at 0.
        case stSlicePos:
        case stRevSlicePos:
            by([](const auto& image) { return ReadNumber(image.SliceLocation).value_or(0); });
            break;
    }
    // Relies on the order of TSortDCMImage: the reversed kinds must stand from stRevInstanceNo on,
    // after the others. They are sorted upwards first and then turned round, so 1, 2, 3 becomes 3,
    // 2, 1, and images with equal keys are turned round as well.
    if (order >= stRevInstanceNo) std::reverse(images.begin(), images.end());
}

// Family and given names are compared apart, and both must fit.
bool namesFit(const QString& filter, const QString& name) {
    return MatchesPattern(GetPNFamilyWildcard(filter.trimmed()), GetPNFamilyWildcard(name.trimmed())) &&
           MatchesPattern(GetPNGivenName(filter.trimmed()), GetPNGivenName(name.trimmed()));
}

// One common modality is enough: the filter "CT\MR" fits a study with "MR" alone. A filter without
// modalities fits every study.
bool modalitiesFit(const QString& filter, const QString& modalities) {
    const QStringList wanted = filter.split('\\', Qt::SkipEmptyParts);
    return wanted.isEmpty() || std::any_of(wanted.begin(), wanted.end(),
                                           [&](const QString& one) { return modalities.contains(one); });
}

// All conditions must hold together. The first group may contain patterns, while UID and birth
// date must be equal, and an empty filter value there fits everything.
bool fits(const TStudyInfo& filter, const TStudyInfo& study) {
    const std::pair<QString, QString> patterns[] = {{filter.PatientID, study.PatientID},
                                                    {filter.PatientSex, study.PatientSex},
                                                    {filter.StudyDescription, study.StudyDescription},
                                                    {filter.AccessionNumber, study.AccessionNumber}};
    const std::pair<QString, QString> equal[] = {{filter.StudyInstanceUID, study.StudyInstanceUID},
                                                 {filter.PatientBD, study.PatientBD}};
    return namesFit(filter.PatientName, study.PatientName) &&
           namesFit(filter.PhysiciansName, study.PhysiciansName) &&
           std::all_of(std::begin(patterns), std::end(patterns),
                       [](const auto& p) { return MatchesPattern(p.first.trimmed(), p.second.trimmed()); }) &&
           std::all_of(std::begin(equal), std::end(equal),
                       [](const auto& p) { return p.first.isEmpty() || p.first == p.second; }) &&
           modalitiesFit(filter.Modalities, study.Modalities) && FitsDate(filter.StudyDate, study.StudyDate);
}

// Names, descriptions and IDs go through ReadLegacyText, while UIDs, dates and flags are taken as
// they stand. Filters are therefore compared with the converted text, not with the raw line.
TStudyInfo studyOf(const QString& line) {
    const TStudyDirFields fields = ParseStudyDirLine(line);
    TStudyInfo study;
    study.StudyInstanceUID = fields.StudyInstanceUID;
    study.PatientName = ReadLegacyText(fields.PatientName);
    study.PatientID = ReadLegacyText(fields.PatientID);
    study.AccessionNumber = ReadLegacyText(fields.AccessionNumber);
    study.StudyDescription = ReadLegacyText(fields.StudyDescription);
    study.PhysiciansName = ReadLegacyText(fields.ReferringPhysician);
    study.PatientBD = fields.PatientBirthDate;
    study.PatientSex = fields.PatientSex;
    study.StudyDate = fields.StudyDate;
    study.StudyTime = fields.StudyTime;
    study.RegistrationDate = fields.RegistrationDate;
    study.Modalities = fields.Modalities;
    // Sorted on reading too, so the order does not depend on what wrote the line.
    TModalitySorter::Sort(study.Modalities);
    study.Locked = fields.LockFlag;
    study.Read = fields.ReadFlag;
    study.PresState = fields.HasPresentationState;
    return study;
}

}  // namespace

TPACSDatabaseClass::TPACSDatabaseClass(const QString& DBPath, const QString& IBPath)
    : m_tables(DBPath), m_images(IBPath) {}

// Finds a table whatever the case of its name, since other programs write it in capitals or small letters.
QString TPACSDatabaseClass::TableFile(const QString& folder, const char* name) const {
    const QString found = folder.isEmpty() ? QString() : FindEntryIgnoringCase(folder, {name});
    // When no entry is found, the path is built from the given name, so that SaveTable can create
    // the file. The folder must end with a separator for this. An empty folder gives an empty
    // path, which ReadTable treats as a missing table.
    return found.isEmpty() && !folder.isEmpty() ? folder + name : found;
}

// Returns nothing both for a table that does not exist and for one that stayed unreadable in all
// attempts; only the second is logged as an error. Although const, it fills m_cache, which has no
// lock.
std::optional<QStringList> TPACSDatabaseClass::ReadTable(const QString& folder, const char* name) const {
    const QString path = TableFile(folder, name);
    if (!QFile::exists(path)) return std::nullopt;
    // The age is taken before the file is read. If the file changes in between, the lines are kept
    // under the older age, and the next call reads them again instead of trusting the cache.
    const TFileAge age = ComputeFileAge(path);
    if (const TCacheList::Item* known = m_cache.Find(path); known && known->age == age) return known->lines;
    for (int attempt = 0; attempt < maxReadAttempts; ++attempt) {
        QFile file(path);
        if (file.open(QFile::ReadOnly)) {
            const QStringList lines = TableOf(file.readAll());
            // Checked after reading, since a file may open and still fail halfway. Incomplete
            // lines must not get into the cache.
            if (file.error() == QFile::NoError) {
                m_cache.AddList(path, age, lines);
                return lines;
            }
        }
        GetLogger()->Log(LOG_WARNING, "Database",
                         "Could not load " + path + ". Reason: " + file.errorString());
        QThread::msleep(pauseMs);
    }
    GetLogger()->LogError("LoadTable method failed.", "Database");
    return std::nullopt;
}

// Goes on after the last pause even if FUpdating is still set, so a transmission that never ends
// slows reading down but does not block it.
void TPACSDatabaseClass::WaitForUpdate() const {
    for (int pause = 0; FUpdating && pause < maxUpdatePauses; ++pause) QThread::msleep(pauseMs);
}

bool TPACSDatabaseClass::SetStudyInstanceUID(const QString& StudyInstanceUID) {
    WaitForUpdate();
    // Cleared before the search, so after a failure there is no current study and selecting a
    // series fails too. The current series and image are not touched and have to be selected anew.
    FStudyInfo.Clear();
    // The comma makes the whole UID count: "1.2.3," does not match a line that begins with
    // "1.2.34,".
    const QString key = StudyInstanceUID + ',';
    const QStringList lines = ReadTable(m_tables.folder(), studyTable).value_or(QStringList());
    const auto found =
        std::find_if(lines.begin(), lines.end(), [&](const QString& line) { return line.startsWith(key); });
    if (StudyInstanceUID.isEmpty() || found == lines.end()) return false;
    FStudyInfo = studyOf(*found);
    return true;
}

// Keeps the order of the table. A missing table gives an empty list.
QList<TImageDirFields> TPACSDatabaseClass::ImagesOf(const QString& study, const QString& series) const {
    QList<TImageDirFields> images;
    for (const QString& line :
         ReadTable(m_tables.seriesFolder(study, series), "Image.dir").value_or(QStringList()))
        images << ParseImageDirLine(line);
    return images;
}

QStringList TPACSDatabaseClass::ObjectsOf(const QString& StudyInstanceUID,
                                          const QString& SeriesInstanceUID) const {
    QStringList uids;
    // Reads the table directly, so neither the current selection nor the sort order plays a part.
    for (const TImageDirFields& image : ImagesOf(StudyInstanceUID, SeriesInstanceUID))
        uids << image.SOPInstanceUID;
    return uids;
}

bool TPACSDatabaseClass::SetSeriesInstanceUID(const QString& SeriesInstanceUID) {
    WaitForUpdate();
    FSeriesInfo.Clear();
    const QString study = FStudyInfo.StudyInstanceUID;
    // Needs a current study, because series are looked up in the table in its folder.
    if (study.isEmpty() || SeriesInstanceUID.isEmpty()) return false;
    for (const QString& line : ReadTable(m_tables.studyFolder(study), "Series.dir").value_or(QStringList())) {
        const TSeriesDirFields fields = ParseSeriesDirLine(line);
        if (fields.SeriesInstanceUID != SeriesInstanceUID) continue;
        FSeriesInfo.SerDate = fields.SeriesDate;
        FSeriesInfo.SerTime = fields.SeriesTime;
        FSeriesInfo.SerDesc = ReadLegacyText(fields.SeriesDescription);
        FSeriesInfo.BodyPart = fields.BodyPart;
        FSeriesInfo.SeriesNumber = fields.SeriesNumber;
        FSeriesInfo.SerModality = fields.Modality;
        FSeriesInfo.PatPosition = fields.PatientPosition;
        FSeriesInfo.FrameOfRefUID = fields.FrameOfRefUID;
        FSeriesInfo.SerInstUID = SeriesInstanceUID;
        FSeriesInfo.StudyInstanceUID = study;
        break;
    }
    // The UID is set only when a line has matched, so an empty one means that the series is not
    // listed.
    if (FSeriesInfo.SerInstUID.isEmpty()) return false;
    QList<TImageDirFields> images = ImagesOf(study, SeriesInstanceUID);
    if (images.isEmpty()) {
        GetLogger()->LogError(m_tables.seriesFolder(study, SeriesInstanceUID) + "Image.dir does not exist!",
                              "Database");
        return false;
    }
    // Sorted before listing, so that file names and UIDs come in the same order.
    sortImages(images, FSortType);
    FFileNameList.clear();
    FSOPInstUIDs.clear();
    for (const TImageDirFields& image : std::as_const(images)) ListFrames(image);
    return true;
}

// Adds one name for each frame but a single UID for each object: an image of 10 frames gives ten
// names and one UID. The two lists must not be matched by index.
void TPACSDatabaseClass::ListFrames(const TImageDirFields& image) {
    const ObjectKind kind = kindOfObject(image.SOPClassUID);
    // Objects of this kind, and below those without a path in the image box, get into neither
    // list.
    if (kind == ObjectKind::Nothing) return;
    const QString path =
        m_images.imageFile(FSeriesInfo.StudyInstanceUID, FSeriesInfo.SerInstUID, image.SOPInstanceUID);
    if (path.isEmpty()) return;
    const QString name = PathToFileNames ? path : image.SOPInstanceUID + ".dcm";
    const int frames = StrDigitsToInt(image.NumberOfFrames);
    if (kind == ObjectKind::Report) {
        // The page is made now, because the list names it instead of the DICOM file.
        makeReportPage(path);
        // Takes off the last four characters, as in "1.2.dcm", which becomes "1.2.HTM". The
        // extension must have that length.
        FFileNameList << name.chopped(4) + ".HTM";
    } else {
        // A frame count of 0 still gives one name.
        for (int frame = 1; frame <= qMax(1, frames); ++frame)
            FFileNameList << FrameKey{name, frame}.text(frames);
    }
    FSOPInstUIDs << image.SOPInstanceUID;
}

bool TPACSDatabaseClass::SetSOPInstUID(const QString& SOPInstanceUID) {
    WaitForUpdate();
    FImageInfo.Clear();
    const QString study = FStudyInfo.StudyInstanceUID, series = FSeriesInfo.SerInstUID;
    if (study.isEmpty() || series.isEmpty() || SOPInstanceUID.isEmpty()) return false;
    // Searches the table and not FSOPInstUIDs, so objects that ListFrames leaves out can be
    // selected as well, for example to delete them.
    for (const TImageDirFields& image : ImagesOf(study, series)) {
        if (image.SOPInstanceUID != SOPInstanceUID) continue;
        FImageInfo.ImageNumber = image.ImageNumber;
        FImageInfo.SopInstUID = SOPInstanceUID;
        FImageInfo.SopClassUID = image.SOPClassUID;
        FImageInfo.ImageType = image.ImageType;
        FImageInfo.SliceLocation = image.SliceLocation;
        FImageInfo.NumberOfFrames = image.NumberOfFrames;
        FImageInfo.ImOrPat = image.ImageOrientationPatient;
        FImageInfo.ImPosPat = image.ImagePositionPatient;
        // The path comes from the image box and is not in the table; DeleteImage removes the file
        // by it.
        FImageInfo.ImgFilename = m_images.imageFile(study, series, SOPInstanceUID);
        return true;
    }
    return false;
}

void TPACSDatabaseClass::SetImageSortType(TSortDCMImage Value) {
    FSortType = Value;
    // Selecting the series again builds its lists in the new order. The UID is copied because
    // SetSeriesInstanceUID takes a reference and clears FSeriesInfo first, which would empty its
    // own argument.
    if (!FSeriesInfo.SerInstUID.isEmpty()) SetSeriesInstanceUID(QString(FSeriesInfo.SerInstUID));
}

// Gives one name for each object, not for each frame, in the order of the tables. Reports keep
// their ".dcm" name here, and objects that cannot be shown are included, unlike in the list of the
// series.
QStringList TPACSDatabaseClass::getFileNamesInStudy() const {
    const QString study = FStudyInfo.StudyInstanceUID;
    QStringList files;
    for (const QString& line : ReadTable(m_tables.studyFolder(study), "Series.dir").value_or(QStringList())) {
        const QString series = ParseSeriesDirLine(line).SeriesInstanceUID;
        for (const QString& sop : ObjectsOf(study, series))
            files << (PathToFileNames ? m_images.imageFile(study, series, sop) : sop + ".dcm");
    }
    return files;
}

void TPACSDatabaseClass::FillStudyLevelList(QStringList& List) {
    List = ReadTable(m_tables.folder(), studyTable).value_or(QStringList());
}

void TPACSDatabaseClass::getAllSUIDsInDB(QStringList& SUIDList) {
    SUIDList.clear();
    // Lines without a UID are skipped, as no study could be selected by them.
    for (const QString& line : ReadTable(m_tables.folder(), studyTable).value_or(QStringList()))
        if (const QString uid = line.section(',', 0, 0); !uid.isEmpty()) SUIDList << uid;
}

void TPACSDatabaseClass::getAllSerInstUIDs(const QString& SUID, QStringList& SerInstUID, bool ForceNoSort,
                                           bool ExcludeNonImageSeries) {
    const std::optional<QStringList> lines = ReadTable(m_tables.studyFolder(SUID), "Series.dir");
    // Without a series table the caller's list stays as it was; otherwise its former contents are
    // replaced.
    if (!lines) return;
    QList<TSeriesDirFields> series;
    for (const QString& line : *lines) series << ParseSeriesDirLine(line);
    // Series are ordered by number, not as text, and those with equal numbers keep the order of
    // the table.
    if (!ForceNoSort)
        std::stable_sort(series.begin(), series.end(),
                         [](const auto& a, const auto& b) { return seriesKey(a) < seriesKey(b); });
    SerInstUID.clear();
    for (const TSeriesDirFields& one : std::as_const(series)) {
        // Presentation states, key object selections and audio are the series without images that
        // ExcludeNonImageSeries leaves out.
        const bool hasImages = one.Modality != "PR" && one.Modality != "KO" && one.Modality != "AU";
        if (hasImages || !ExcludeNonImageSeries) SerInstUID << one.SeriesInstanceUID;
    }
}

void TPACSDatabaseClass::GetUIDsFromFilename(const QString& fn, QString& SUID, QString& SerInstUID,
                                             QString& SOPInstUID) {
    // FrameKey splits off the frame first, so the name of a single frame leads to the same UIDs as
    // its file.
    const ImageBox::Uids uids = m_images.uidsOf(FrameKey::parse(fn).file);
    SUID = uids.study;
    SerInstUID = uids.series;
    SOPInstUID = uids.sop;
}

void TPACSDatabaseClass::StudyLevelFind(TdcmHdrObj& DataSet, QStringList& SUIDList) {
    StudyLevelFind(StudyFilterOf(DataSet), SUIDList);
}

// Adds to the list without clearing it, as the finds for series and images do. The current study
// stays, because each line is read into a row of its own.
void TPACSDatabaseClass::StudyLevelFind(const TStudyInfo& Filter, QStringList& SUIDList) {
    WaitForUpdate();
    for (const QString& line : ReadTable(m_tables.folder(), studyTable).value_or(QStringList()))
        if (const TStudyInfo study = studyOf(line); fits(Filter, study)) SUIDList << study.StudyInstanceUID;
}

void TPACSDatabaseClass::SeriesLevelFind(TdcmHdrObj& DataSet, QStringList& SerUIDList) {
    // The study's UID comes from the query itself; a query without it finds nothing, since no
    // study can be selected.
    SeriesLevelFind(SeriesFilterOf(DataSet), DataSet.ReadTagValue(Tag::StudyInstanceUID), SerUIDList);
}

void TPACSDatabaseClass::SeriesLevelFind(const TSeriesInfo& Filter, const QString& SUID,
                                         QStringList& SerUIDList) {
    QStringList uids;
    // The UIDs are asked for in sorted order and with presentation states and the like, so the
    // results come in that order and may include them.
    getAllSerInstUIDs(SUID, uids, false, false);
    if (!SetStudyInstanceUID(SUID)) return;
    for (const QString& uid : std::as_const(uids))
        if (SetSeriesInstanceUID(uid) && Fits(Filter, FSeriesInfo)) SerUIDList << uid;
}

void TPACSDatabaseClass::ImageLevelFind(TdcmHdrObj& DataSet, QStringList& SOPUIDList) {
    ImageLevelFind(ImageFilterOf(DataSet), DataSet.ReadTagValue(Tag::StudyInstanceUID),
                   DataSet.ReadTagValue(Tag::SeriesInstanceUID), SOPUIDList);
}

void TPACSDatabaseClass::ImageLevelFind(const TImageInfo& Filter, const QString& SUID,
                                        const QString& SerInstUID, QStringList& SOPUIDList) {
    if (!SetStudyInstanceUID(SUID) || !SetSeriesInstanceUID(SerInstUID)) return;
    // Goes through the objects that ListFrames has listed, so others in the table are not found.
    // SetSOPInstUID changes FImageInfo but not this list, which makes it possible to call it
    // inside the loop.
    for (const QString& uid : std::as_const(FSOPInstUIDs))
        if (SetSOPInstUID(uid) && Fits(Filter, FImageInfo)) SOPUIDList << uid;
}
