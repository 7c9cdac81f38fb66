/*
 * Converts between records and the comma-separated lines of the legacy tables, and between those
 * lines and a table's bytes. When reading, TableOf splits the bytes into lines and a parser
 * assigns the fields by position; free texts stay encoded until ReadLegacyText is called on them.
 * When writing, the line functions encode free texts, since a comma inside one would shift the
 * fields behind it, and ContentOf joins the lines. Nothing in a line names its fields, so the
 * member list of a parser and the order in its writer must change together.
 */
#include "database/legacy/TableLines.h"

#include <QDate>

#include "core/Error.h"
#include "core/Texts.h"
#include "database/SQLiteAdapter.h"
#include "dicom/DicomDates.h"
#include "dicom/TextFields.h"

namespace {

constexpr QChar codeSeparator = '\\';
constexpr QChar sectionSign(0xA7);
// Takes the place of a comma in free text: "Knee, left" is stored with 0x7F behind "Knee".
constexpr QChar commaStandIn(0x7F);
// Each mark brings its own leading comma, so it counts as a further field behind the twelfth, and
// `fill` passes over it.
const QString lockMark = ",markedbylorimer", readMark = ",%StudyMarkedAsRead%", stateMark = ",%NyPresState%";

// The record's fields in the order of the line.
template <class Record>
void fill(Record& record, const QString& line, std::initializer_list<QString Record::*> fields) {
    QStringList items;
    SplitToStrings(items, line, ',');
    qsizetype next = 0;
    // QStringList::value gives an empty string past the end, so a short line leaves its last
    // fields empty.
    for (QString Record::*field : fields) record.*field = items.value(next++);
}

QString joined(const QStringList& fields) {
    QString line = fields.join(',');
    // A line break inside a field would cut the record in two when TableOf splits the table.
    RemoveLineBreaks(line);
    return line;
}

QString firstWriteText(const QString& text) {
    return IsLatin1Text(text) ? QString(text).replace(',', commaStandIn)
                              : EncodeAsCharCodes(text, codeSeparator);
}

QString name(const QString& text) {
    return EncodeNameField(text, codeSeparator);
}

QString number(const QString& text) {
    return TSQLiteAdapter::AllowNumbersOnlyAndPad(text);
}

}  // namespace

TStudyDirFields ParseStudyDirLine(const QString& line) {
    using F = TStudyDirFields;
    F fields;
    fill(fields, line,
         {&F::StudyInstanceUID, &F::StudyDate, &F::StudyTime, &F::PatientID, &F::PatientBirthDate,
          &F::PatientName, &F::ReferringPhysician, &F::AccessionNumber, &F::Modalities, &F::StudyDescription,
          &F::PatientSex, &F::RegistrationDate});
    fields.PatientSex = fields.PatientSex.trimmed().toUpper();
    // " f" has become "F" by now and "W" becomes "O", while an empty field stays empty.
    if (!fields.PatientSex.isEmpty() && fields.PatientSex != "M" && fields.PatientSex != "F")
        fields.PatientSex = "O";
    const qsizetype sign = fields.RegistrationDate.indexOf(sectionSign);
    // "§20240131" gives "20240131". A field without the sign, such as a mark in a line that lacks
    // the date, gives an empty date.
    fields.RegistrationDate = sign < 0 ? QString() : fields.RegistrationDate.mid(sign + 1);
    fields.ReadFlag = HasReadMark(line);
    fields.LockFlag = HasLockMark(line);
    fields.HasPresentationState = HasPresStateMark(line);
    return fields;
}

TSeriesDirFields ParseSeriesDirLine(const QString& line) {
    using F = TSeriesDirFields;
    F fields;
    fill(fields, line,
         {&F::SeriesNumber, &F::SeriesInstanceUID, &F::Modality, &F::SeriesDate, &F::SeriesTime,
          &F::SeriesDescription, &F::PatientPosition, &F::BodyPart, &F::Manufacturer, &F::FrameOfRefUID,
          &F::Protocol, &F::UpdateFlag});
    return fields;
}

TImageDirFields ParseImageDirLine(const QString& line) {
    using F = TImageDirFields;
    F fields;
    fill(fields, line,
         {&F::AcquisitionNumber, &F::ImageNumber, &F::SOPInstanceUID, &F::ImageDate, &F::ImageTime,
          &F::EchoNumber, &F::NumberOfFrames, &F::SliceLocation, &F::SOPClassUID, &F::ImagePosition,
          &F::ImageOrientationPatient, &F::ImagePositionPatient, &F::ImageType});
    return fields;
}

bool HasReadMark(const QString& line) {
    return line.contains(readMark);
}

bool HasLockMark(const QString& line) {
    return line.contains(lockMark);
}

bool HasPresStateMark(const QString& line) {
    return line.contains(stateMark);
}

QString ReadLegacyText(const QString& field) {
    try {
        // Undoes both forms of firstWriteText, so the caller need not know which one was used.
        // Commas come back only after decoding.
        return DecodeNameField(field, codeSeparator).replace(commaStandIn, ',');
    } catch (const Error&) {
        return field;  // damaged codes: better seen than lost
    }
}

QString StudyDirLine(const TStudyInfo& study, bool rewritten) {
    // Both functions have the same signature, so one pointer selects the form of the number, the
    // accession number and the description. The two names are encoded by `name` in either case.
    const auto text = rewritten ? name : firstWriteText;
    QString line =
        joined({SanitizeFieldText(study.StudyInstanceUID), SanitizeFieldText(study.StudyDate),
                SanitizeFieldText(study.StudyTime), text(study.PatientID), SanitizeFieldText(study.PatientBD),
                name(study.PatientName), name(study.PhysiciansName), text(study.AccessionNumber),
                SanitizeFieldText(study.Modalities), text(study.StudyDescription), study.PatientSex,
                sectionSign + DateToDicomDate(QDate::currentDate())});
    // Marks are added after `joined`, behind the twelve fields where the Has...Mark functions look
    // for them.
    if (rewritten && study.Locked) line += lockMark;
    if (rewritten && study.Read) line += readMark;
    return line;
}

QString SeriesDirLine(const TSeriesInfo& series) {
    // The empty ninth item holds the place of Manufacturer, so that FrameOfRefUID stays the tenth.
    // Protocol and UpdateFlag are not written and are read back as empty.
    return joined({number(series.SeriesNumber),
                   series.SerInstUID,
                   series.SerModality,
                   series.SerDate,
                   series.SerTime,
                   firstWriteText(series.SerDesc),
                   SanitizeFieldText(series.PatPosition),
                   SanitizeFieldText(series.BodyPart),
                   {},
                   series.FrameOfRefUID});
}

QString ImageDirLine(const TImageInfo& image) {
    // The empty tenth item holds the place of ImagePosition, which keeps the three values behind
    // it in the positions that ImageDirFields are read from.
    return joined({number(image.AcqNumber),
                   number(image.ImageNumber),
                   image.SopInstUID,
                   image.ImageDate,
                   image.ImageTime,
                   image.EchoNumber,
                   image.NumberOfFrames,
                   image.SliceLocation,
                   image.SopClassUID,
                   {},
                   image.ImOrPat,
                   image.ImPosPat,
                   image.ImageType});
}

QStringList TableOf(const QByteArray& content) {
    QStringList lines;
    // Splitting at LF and dropping one CR accepts both line ends. Blank lines are left out, but
    // kept lines are not trimmed.
    for (const QString& line : DecodeAnsi(content).split('\n'))
        if (const QString text = line.endsWith('\r') ? line.chopped(1) : line; !text.trimmed().isEmpty())
            lines << text;
    return lines;
}

QByteArray ContentOf(const QStringList& lines) {
    QString text;
    // The last line gets its CR LF too, so a line can be appended to the bytes directly. An empty
    // list gives empty content.
    for (const QString& line : lines) text += line + "\r\n";
    return EncodeAnsi(text);
}
