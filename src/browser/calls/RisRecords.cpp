/*
 * Translates between Qt values and the fixed byte layouts shared with information systems. Each
 * text fills a slot of 256 bytes, so fields sit at constant offsets whatever their length.
 */
#include "browser/calls/RisRecords.h"

#include <QtEndian>

#include "core/Texts.h"

namespace {

constexpr qsizetype shortStringSize = 256;

QString shortString(const QByteArray& data, qsizetype offset) {
    // Reads at most 255 bytes after the length byte, so it stays within its slot. The caller must
    // make sure that the offset exists.
    return DecodeAnsi(data.mid(offset + 1, quint8(data[offset])));
}

int number(const QByteArray& data, qsizetype offset) {
    return qFromLittleEndian<qint32>(data.constData() + offset);
}

QByteArray asShortString(const QString& text) {
    // Cut to 255 bytes, the largest length that one byte can hold.
    QByteArray bytes = EncodeAnsi(text).left(shortStringSize - 1);
    bytes.prepend(char(bytes.size()));
    return bytes.leftJustified(shortStringSize, '\0');
}

QByteArray asNumber(qint32 value) {
    QByteArray bytes(sizeof value, Qt::Uninitialized);
    qToLittleEndian(value, bytes.data());
    return bytes;
}

}  // namespace

std::optional<TRisStudyRecord> TRisStudyRecord::FromBytes(const QByteArray& data) {
    // This check covers all the reads below: the last slot ends at 1298 + 256 = 1554. Further
    // bytes are ignored.
    if (data.size() < Size) return std::nullopt;
    TRisStudyRecord record;
    record.PatientID = shortString(data, 0);
    record.AccessionNumber = shortString(data, 256);
    record.StudyInstanceUID = shortString(data, 512);
    record.Append = data[1281] != 0;
    record.Rows = number(data, 1282);
    record.Columns = number(data, 1286);
    record.LeftToolBarIndex = number(data, 1290);
    record.KeepLayout = data[1294] != 0;
    record.SearchNetwork = data[1296] != 0;
    record.Archive = shortString(data, 1298);
    return record;
}

QByteArray RisStudyOpenRecord(const TStudyInfo& study) {
    // The size is 4 + 12 * 256 + 4 = 3080 bytes, so adding or dropping a text shifts all that
    // follows.
    QByteArray bytes = asNumber(0);
    for (const QString& text :
         {study.PatientID, study.PatientName, study.PatientBD, study.PatientSex, study.AccessionNumber,
          study.Modalities, study.StudyDate, study.StudyTime, study.StudyDescription, study.PhysiciansName,
          QString(), study.StudyInstanceUID})
        bytes += asShortString(text);
    // Bit flags: a study both read and locked gives 3.
    return bytes + asNumber((study.Read ? 1 : 0) + (study.Locked ? 2 : 0));
}
