/*
 * Reads a script of corner texts into records, one for each BEGIN line. LoadOverlayMapping goes
 * through the lines, and readLine changes the last record, finding the member for a key through
 * tables of member pointers. Label texts are appended, so several lines can build one label,
 * whereas class UID and colour are replaced. A line that is refused is logged, and reading goes
 * on.
 */
#include "picture/OverlayMapping.h"

#include <QFile>

#include "core/Logger.h"
#include "core/Texts.h"

namespace {

// The four lines of a corner, and the name of their keys without the number.
struct Corner {
    // The key lacks its number, which labelOf adds: "LeftTopLabel3" leads to LTLabel[2]. The keys
    // of the edges below are complete.
    const char* key;
    std::array<QString, 4> TdcmOverlay::*lines;
};
constexpr Corner corners[] = {{"LeftTopLabel", &TdcmOverlay::LTLabel},
                              {"RightTopLabel", &TdcmOverlay::RTLabel},
                              {"LeftBottomLabel", &TdcmOverlay::LBLabel},
                              {"RightBottomLabel", &TdcmOverlay::RBLabel}};
struct Edge {
    const char* key;
    QString TdcmOverlay::*text;
};
constexpr Edge edges[] = {{"MiddleTopLabel", &TdcmOverlay::MTLabel},
                          {"MiddleBottomLabel1", &TdcmOverlay::MBLabel1},
                          {"MiddleBottomLabel2", &TdcmOverlay::MBLabel2}};

TdcmOverlay newRecord() {
    // readLine appends to this mark and does not remove it, so "LeftTopLabel1=abc;" leaves
    // "[EMPTY]abc;" in the label.
    const QString keep = QStringLiteral("[EMPTY]");
    TdcmOverlay record;
    for (const Corner& corner : corners) (record.*corner.lines).fill(keep);
    for (const Edge& edge : edges) record.*edge.text = keep;
    return record;
}

// The pointer leads into the given record and must be used before the array of records grows,
// which can move them.
QString* labelOf(TdcmOverlay& record, const QString& line) {
    for (const Corner& corner : corners)
        for (int i = 0; i < 4; ++i)
            if (line.contains(QLatin1String(corner.key) + QString::number(i + 1)))
                return &(record.*corner.lines)[size_t(i)];
    for (const Edge& edge : edges)
        if (line.contains(QLatin1String(edge.key))) return &(record.*edge.text);
    return nullptr;
}

// Reads a number: decimal, or hexadecimal behind "$" or "0x", with or without a sign.
bool readColor(QString text, int& color) {
    text = text.trimmed();
    const bool negative = text.startsWith('-');
    // The sign is removed before the base is recognised, so "-$10" gives -16.
    if (negative || text.startsWith('+')) text.remove(0, 1);
    bool ok = false;
    const bool dollar = text.startsWith('$'),
               hex = dollar || text.startsWith(QLatin1String("0x"), Qt::CaseInsensitive);
    // Parsed with 64 bits, because a 32-bit int would refuse eight digits such as $FFFFFFFF.
    const qint64 value = hex ? text.mid(dollar ? 1 : 2).toLongLong(&ok, 16) : text.toLongLong(&ok, 10);
    if (ok) color = int(negative ? -value : value);
    return ok;
}

// Reads a line into the last record. False for a key before the first record and for a wrong colour.
bool readLine(const QString& line, TdcmOverlayArray& records) {
    const bool uid = line.contains(QLatin1String("SOPClassUID"));
    TdcmOverlay none;
    // Before the first BEGIN there is no record to write to, so lines with a known key are refused
    // and others pass. The empty record just lets labelOf search for the key.
    if (records.isEmpty()) return !uid && !labelOf(none, line) && !line.contains(QLatin1String("Color"));
    TdcmOverlay& record = records.last();
    const QString value = ParseOverlayValue(line);
    if (uid) {
        // ParseOverlayValue keeps the ";", which belongs to labels but not to a UID or colour. An
        // empty value has none to cut off.
        record.SOPClassUID = value.chopped(value.isEmpty() ? 0 : 1).trimmed();
    } else if (QString* label = labelOf(record, line)) {
        *label += value;
    } else if (line.contains(QLatin1String("Color"))) {
        return readColor(value.chopped(value.isEmpty() ? 0 : 1), record.Color);
    }
    // Within a record, lines without a known key are accepted silently.
    return true;
}

}  // namespace

QString ParseOverlayValue(const QString& line) {
    // Without "//" indexOf gives -1, for which left() returns the whole line. A "//" before the
    // ";" hides it, and the value is then empty.
    const QString text = line.left(line.indexOf(QLatin1String("//")));
    const auto equals = text.indexOf('='), end = text.indexOf(';', equals);
    // The length includes the ";": "Key = A; // note" gives " A;" with its leading space.
    return equals < 0 || end < 0 ? QString() : text.mid(equals + 1, end - equals);
}

TdcmOverlayArray LoadOverlayMapping(const QString& fileName) {
    TdcmOverlayArray records;
    QFile file(fileName);
    if (!file.open(QIODevice::ReadOnly)) return records;
    int number = 0;
    for (QString line : DecodeFileText(file.readAll()).split('\n')) {
        // Blank lines are counted too, so the logged number is that of the line in the file.
        ++number;
        // BEGIN is compared exactly, so a carriage return left at the end would keep a record from
        // starting.
        if (line.endsWith('\r')) line.chop(1);
        if (line.trimmed().isEmpty()) continue;
        if (line == QLatin1String("BEGIN"))
            records += newRecord();
        else if (!readLine(line, records))
            TLogger::getInstance()->LogError(
                QStringLiteral("%1, line %2 is not understood").arg(fileName).arg(number),
                QStringLiteral("OverlayMapping"));
    }
    return records;
}
