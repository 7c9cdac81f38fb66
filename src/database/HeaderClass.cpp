/*
 * Fills study, series and image records from DICOM headers, either from one file or from the
 * records of a DICOMDIR. Tables pair each element with the field that receives it; values that the
 * tables cannot supply, such as the links between the three levels, are set afterwards.
 * ReadSetupCFG collects the classes and transfer syntaxes of the server's profile, and MarkOf
 * compares each object with them. Read the profile before the headers, since until then every
 * object is marked as readable.
 */
#include "database/HeaderClass.h"

#include <QFileInfo>

#include "core/IniFile.h"
#include "core/Logger.h"
#include "dicom/DcmDirObj.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/DicomDates.h"
#include "dicom/PersonNames.h"
#include "dicom/SopClassNames.h"

namespace {

// The SOP class of raw data. ReadImageHeader turns it away, while ReadObjectHeader lets it
// through.
const char* const rawData = "1.2.840.10008.5.1.4.1.1.66";

// Joins a tag to a member pointer, so that a further element needs only a line in a table. The
// record type is part of the template, so a table cannot be used on a record of another level.
template <class Record>
struct Element {
    TTagArray tag;
    QString Record::*field;
};

// A file knows only its own modality, so the element Modality goes into the study's Modalities
// here.
const Element<TStudyInfo> studyElements[] = {
    {{0x0010, 0x0010}, &TStudyInfo::PatientName},      {{0x0010, 0x0020}, &TStudyInfo::PatientID},
    {{0x0010, 0x1010}, &TStudyInfo::PatientAge},       {{0x0010, 0x0040}, &TStudyInfo::PatientSex},
    {{0x0010, 0x0030}, &TStudyInfo::PatientBD},        {{0x0008, 0x0020}, &TStudyInfo::StudyDate},
    {{0x0008, 0x0030}, &TStudyInfo::StudyTime},        {{0x0020, 0x0010}, &TStudyInfo::StudyID},
    {{0x0008, 0x1030}, &TStudyInfo::StudyDescription}, {{0x0020, 0x000D}, &TStudyInfo::StudyInstanceUID},
    {{0x0008, 0x0080}, &TStudyInfo::InstitutionName},  {{0x0008, 0x0090}, &TStudyInfo::PhysiciansName},
    {{0x0008, 0x0060}, &TStudyInfo::Modalities},       {{0x0008, 0x0050}, &TStudyInfo::AccessionNumber}};

// The study's UID is not in this table. Whoever reads a series must copy it from the study. The
// institution is read here as well as for the study, because studyOfDirectory falls back on it.
const Element<TSeriesInfo> seriesElements[] = {
    {{0x0008, 0x0021}, &TSeriesInfo::SerDate},      {{0x0008, 0x0031}, &TSeriesInfo::SerTime},
    {{0x0008, 0x103E}, &TSeriesInfo::SerDesc},      {{0x0020, 0x0011}, &TSeriesInfo::SeriesNumber},
    {{0x0020, 0x000E}, &TSeriesInfo::SerInstUID},   {{0x0018, 0x0015}, &TSeriesInfo::BodyPart},
    {{0x0008, 0x0060}, &TSeriesInfo::SerModality},  {{0x0018, 0x5100}, &TSeriesInfo::PatPosition},
    {{0x0018, 0x1030}, &TSeriesInfo::ProtocolName}, {{0x0008, 0x0080}, &TSeriesInfo::InstitutionName},
    {{0x0020, 0x0052}, &TSeriesInfo::FrameOfRefUID}};

// File name, series number and the UIDs of series and study have no entry here; ReadHeader and
// imageOfRecord set them.
const Element<TImageInfo> imageElements[] = {{{0x0008, 0x0012}, &TImageInfo::ImageDate},
                                             {{0x0008, 0x0013}, &TImageInfo::ImageTime},
                                             {{0x0020, 0x0013}, &TImageInfo::ImageNumber},
                                             {{0x0008, 0x0022}, &TImageInfo::AcqDate},
                                             {{0x0008, 0x0032}, &TImageInfo::AcqTime},
                                             {{0x0020, 0x0012}, &TImageInfo::AcqNumber},
                                             {{0x0008, 0x0018}, &TImageInfo::SopInstUID},
                                             {{0x0008, 0x0016}, &TImageInfo::SopClassUID},
                                             {{0x0008, 0x0008}, &TImageInfo::ImageType},
                                             {{0x0020, 0x1041}, &TImageInfo::SliceLocation},
                                             {{0x0028, 0x0008}, &TImageInfo::NumberOfFrames},
                                             {{0x0018, 0x0081}, &TImageInfo::EchoTime},
                                             {{0x0018, 0x0080}, &TImageInfo::RepetitionTime},
                                             {{0x0018, 0x0086}, &TImageInfo::EchoNumber},
                                             {{0x0018, 0x9087}, &TImageInfo::DiffusionBValue},
                                             {{0x0018, 0x9089}, &TImageInfo::DiffusionGradientOrientation},
                                             {{0x0020, 0x0100}, &TImageInfo::TemporalPositionIdentifier},
                                             {{0x0018, 0x1060}, &TImageInfo::TriggerTime},
                                             {{0x0020, 0x0037}, &TImageInfo::ImOrPat},
                                             {{0x0020, 0x0032}, &TImageInfo::ImPosPat}};

// Assigns only elements that exist, so a missing one does not wipe out a value that the record
// already has. The array is taken by reference to let the compiler deduce its length.
template <class Record, size_t count>
void readElements(const TdcmHdrObj& header, const Element<Record> (&elements)[count], Record& record) {
    for (const Element<Record>& element : elements)
        if (header.TagExists(element.tag)) record.*element.field = header.ReadTagValue(element.tag);
}

// The date as people read it. Empty for "00000000" and whatever else is no date.
QString dateForPeople(const QString& text) {
    QDate date;
    return TryDicomDateToDate(text.trimmed(), date) ? FormatDicomDate(text) : QString();
}

void showToPeople(TStudyInfo& study) {
    study.PatientName = PNToDisplayName(study.PatientName);
    study.PhysiciansName = PNToDisplayName(study.PhysiciansName);
    study.PatientBD = dateForPeople(study.PatientBD);
    study.StudyDate = dateForPeople(study.StudyDate);
}

// Needs a series whose number and UIDs are already filled in, since the image copies them.
TImageInfo imageOfRecord(const TdcmHdrObj& record, const QString& folder, const TSeriesInfo& series) {
    TImageInfo image;
    readElements(record, imageElements, image);
    // A directory record names the file's instance and class in elements of group 0004, not in the
    // ones that the table reads. These lines must therefore follow readElements, or it could
    // overwrite them.
    image.SopInstUID = record.ReadTagValue({0x0004, 0x1511});
    image.SopClassUID = record.ReadTagValue({0x0004, 0x1510});
    image.ImageDate = FormatDicomDate(image.ImageDate);
    image.SeriesNumber = series.SeriesNumber;
    image.SerInstUID = series.SerInstUID;
    image.StudyInstUID = series.StudyInstanceUID;
    image.ImgFilename = TdcmDirObj::ReferencedFile(folder, record.ReadTagValue({0x0004, 0x1500}));
    return image;
}

// Gives the class from an entry of a presentation context: "CTImageStorage\Uncompressed" becomes
// "ctimagestorage". Lower case matches the look-up in SOPClassSupported.
QString beforeBackslash(const QString& value) {
    return value.section('\\', 0, 0).trimmed().toLower();
}

}  // namespace

// Follows the profile in three steps: "Default" names a section of contexts, each context has the
// form class\list, and each list is a section of transfer syntaxes. The entry
// "CTImageStorage\Uncompressed" adds "ctimagestorage" to the classes and has the section
// "Uncompressed" read. All syntaxes end up in one set, so one that is listed for any class counts
// as supported for every class.
void THeaderClass::ReadSetupCFG(const QString& Filename) {
    FHasProfile = QFileInfo::exists(Filename);
    if (!FHasProfile) return;
    const IniFile profile(Filename);
    const QString contexts = profile.ReadString("Default", "PresentationContexts", "GenericStorageSCP");
    // This list is read even if no context names it. Being a set, it has a section that several
    // contexts share read only once.
    QSet<QString> lists{"AnyTransferSyntax"};
    for (const auto& [key, value] : profile.ReadSectionValues(contexts)) {
        if (key.startsWith('#')) continue;
        FSOPCList.insert(beforeBackslash(value));
        // The list keeps its case because it serves as a section name, not as an entry to compare.
        lists.insert(value.section('\\', 1).trimmed());
    }
    for (const QString& list : std::as_const(lists))
        for (const auto& [key, value] : profile.ReadSectionValues(list))
            if (!key.startsWith('#')) FTSList.insert(value.toLower());
}

// The profile may give a class by name or by UID, so both are looked up. A UID consists of digits
// and dots and is not altered by the lower case of the set.
bool THeaderClass::SOPClassSupported(const QString& Uid) const {
    if (!FHasProfile) return true;
    const QString name = SOPClassUIDToName(Uid);
    if (FSOPCList.contains(name.toLower()) || FSOPCList.contains(Uid)) return true;
    TLogger::getInstance()->Log(LOG_WARNING, "Unsupported SOPClass encountered: " + Uid + " (" + name + ")");
    return false;
}

bool THeaderClass::TSIsSupported(const QString& Uid) const {
    const QString uid = Uid.endsWith('.') ? Uid.chopped(1) : Uid;
    if (!FHasProfile) return true;
    const QString name = SOPClassUIDToName(uid);
    if (FTSList.contains(name.toLower()) || FTSList.contains(uid)) return true;
    // An entry may hold more text after the UID. The space keeps "1.2.840.10008.1.2" from matching
    // an entry that begins with "1.2.840.10008.1.2.1".
    for (const QString& entry : FTSList)
        if (entry.contains(uid + ' ')) return true;
    TLogger::getInstance()->Log(LOG_WARNING,
                                "Unsupported TransferSyntax encountered: " + uid + " (" + name + ")");
    return false;
}

// An empty class or syntax raises no objection. The class is checked first so that its warning is
// logged even when the syntax is unknown, too; the mark then names the syntax.
Readable THeaderClass::MarkOf(const QString& sopClass, const QString& syntax) const {
    const bool isKnownClass = sopClass.isEmpty() || SOPClassSupported(sopClass);
    if (!syntax.isEmpty() && !TSIsSupported(syntax)) return Readable::UnknownSyntax;
    return isKnownClass ? Readable::Yes : Readable::UnknownClass;
}

bool THeaderClass::ReadImageHeader(const QString& Filename, TStudyInfo& Study, bool ReplaceCommas) const {
    return ReadImageHeader(TdcmHdrObj(Filename), Study, ReplaceCommas);
}

// Goes past the test for raw data, and leaves names and dates in their DICOM form.
bool THeaderClass::ReadObjectHeader(const QString& Filename, TStudyInfo& Study) const {
    return ReadHeader(TdcmHdrObj(Filename), Study, false);
}

bool THeaderClass::ReadImageHeader(const TdcmHdrObj& Header, TStudyInfo& Study, bool ReplaceCommas) const {
    return Header.ReadTagValue({0x0008, 0x0016}) != rawData && ReadHeader(Header, Study, ReplaceCommas);
}

bool THeaderClass::ReadHeader(const TdcmHdrObj& Header, TStudyInfo& Study, bool ReplaceCommas) const {
    const QString sopClass = Header.ReadTagValue({0x0008, 0x0016});
    // Must come before the first write to Study, which is to stay unchanged when the file is not
    // DICOM.
    if (!Header.IsValid()) return false;
    if (Study.Series.isEmpty()) Study.Series.append(TSeriesInfo());
    // These references point into the lists, so nothing may be appended to Series or Images while
    // they are in use.
    TSeriesInfo& series = Study.Series.first();
    if (series.Images.isEmpty()) series.Images.append(TImageInfo());
    TImageInfo& image = series.Images.first();

    readElements(Header, studyElements, Study);
    readElements(Header, seriesElements, series);
    readElements(Header, imageElements, image);
    // The count replaces the text of the element, but only where the element was present. Other
    // images keep an empty field.
    if (!image.NumberOfFrames.isEmpty()) image.NumberOfFrames = QString::number(Header.FrameCount());
    if (ReplaceCommas) showToPeople(Study);
    Study.IsReadable = MarkOf(sopClass, Header.ReadTagValue({0x0002, 0x0010}));
    Study.Local = false;
    series.StudyInstanceUID = Study.StudyInstanceUID;
    image.SerInstUID = series.SerInstUID;
    image.StudyInstUID = Study.StudyInstanceUID;
    image.SeriesNumber = series.SeriesNumber;
    image.ImgFilename = Header.FileName();
    image.Compressed = true;
    return true;
}

// Leaves lout as it was when the directory cannot be loaded. File names in the records are
// relative to the folder of the DICOMDIR.
void THeaderClass::DicomDir(const QString& Filename, TArrStudyInfo& lout) const {
    TdcmDirObj directory;
    if (!directory.LoadFromFile(Filename)) return;
    const QString folder = QFileInfo(Filename).absolutePath();
    for (const QString& patient : directory.GetListOfPatIDs())
        for (const QString& study : directory.GetListOfStudyUIDs(patient))
            lout.append(studyOfDirectory(directory, folder, patient, study));
}

// Builds the tree from the top down, because each level copies UIDs from the one above. A missing
// study or series record leaves its fields empty; an image without a record is left out.
TStudyInfo THeaderClass::studyOfDirectory(const TdcmDirObj& directory, const QString& folder,
                                          const QString& patientKey, const QString& studyKey) const {
    TStudyInfo study;
    study.Server = "Filesystem";
    if (const TdcmHdrObj* record = directory.GetStudyLevelTags(patientKey, studyKey, true))
        readElements(*record, studyElements, study);
    showToPeople(study);
    QList<Readable> marks;  // whether the server would take each image
    for (const QString& seriesKey : directory.GetListOfSeriesUIDs(patientKey, studyKey)) {
        TSeriesInfo series;
        if (const TdcmHdrObj* record = directory.GetSeriesLevelTags(patientKey, studyKey, seriesKey))
            readElements(*record, seriesElements, series);
        series.SerDate = FormatDicomDate(series.SerDate);
        series.StudyInstanceUID = study.StudyInstanceUID;
        for (const QString& imageKey : directory.GetListOfSOPUIDs(patientKey, studyKey, seriesKey)) {
            const TdcmHdrObj* record = directory.GetImgLevelTags(patientKey, studyKey, seriesKey, imageKey);
            if (!record) continue;
            series.Images.append(imageOfRecord(*record, folder, series));
            marks << MarkOf(series.Images.last().SopClassUID, record->ReadTagValue({0x0004, 0x1512}));
        }
        // The first series that names an institution supplies it when the study's record does not.
        if (study.InstitutionName.isEmpty()) study.InstitutionName = series.InstitutionName;
        study.Series.append(series);
    }
    // One readable image is enough to leave the study unmarked. If the marks are UnknownSyntax and
    // UnknownClass, the study gets UnknownSyntax, the first one. A study without images is not
    // marked.
    if (!marks.isEmpty() && !marks.contains(Readable::Yes)) study.IsReadable = marks.first();
    study.SetDerivedValues();
    return study;
}
