/*
 * Checks, loads and stores the layouts offered to the user, and turns the names of film sizes into
 * inches. Text becomes numbers only after IsValidPrintLayout has accepted it, both in
 * PrintLayout::Of and for the lines of the file. Saving an empty list deletes the file, which
 * makes the next loading return the usual layouts.
 */
#include "printing/PrintLayouts.h"

#include <QFile>
#include <QHash>
#include <algorithm>

#include "core/Error.h"
#include "core/Files.h"

namespace {

bool isSide(QChar digit) {
    return digit >= '1' && digit <= '7';
}

}  // namespace

bool IsValidPrintLayout(const QString& text) {
    // The length is tested first, so the three indexes exist; "10x2" fails by its four characters.
    return text.size() == 3 && isSide(text[0]) && text[1] == 'x' && isSide(text[2]);
}

PrintLayout PrintLayout::Of(const QString& text) {
    if (!IsValidPrintLayout(text)) return {};
    return {text[0].digitValue(), text[2].digitValue()};
}

QStringList LoadPrintLayouts(const QString& fileName) {
    QStringList layouts;
    QFile file(fileName);
    // Trimming removes the carriage returns that SavePrintLayouts writes. Lines that are no
    // layouts are skipped, and duplicates stay.
    if (file.open(QIODevice::ReadOnly))
        for (const QString& line : QString::fromLatin1(file.readAll()).split('\n'))
            if (IsValidPrintLayout(line.trimmed())) layouts << line.trimmed();
    if (layouts.isEmpty())
        return {"1x1", "1x2", "2x1", "2x2", "2x3", "3x1", "3x2", "3x3",
                "3x4", "3x5", "4x2", "4x4", "4x5", "5x5", "5x6", "6x6"};
    layouts.sort();
    return layouts;
}

void SavePrintLayouts(const QString& fileName, QStringList layouts) {
    if (layouts.isEmpty()) {
        if (QFile::exists(fileName) && !QFile::remove(fileName)) throw Error("Cannot delete " + fileName);
        return;
    }
    layouts.sort();
    WriteFile(fileName, (layouts.join("\r\n") + "\r\n").toLatin1());
}

const QStringList& FilmSizes() {
    static const QStringList sizes{"8INX10IN",  "8_5INX11IN", "8_5INX35IN", "8_5INX47IN", "10INX12IN",
                                   "10INX14IN", "11INX14IN",  "11INX17IN",  "12INX35IN",  "12INX47IN",
                                   "13INX18IN", "13INX35IN",  "13INX47IN",  "14INX14IN",  "14INX17IN",
                                   "24CMX24CM", "24CMX30CM",  "A4",         "A3",         "A3 NOBI"};
    return sizes;
}

QSizeF FilmInches(const QString& filmSize) {
    static const QHash<QString, QSizeF> others{{"24CMX24CM", {9.44882, 9.44882}},
                                               {"24CMX30CM", {9.44882, 11.811}},
                                               {"A4", {8.2677165354, 11.6929133858}},
                                               {"A3", {11.6929133858, 16.5354330709}},
                                               {"A3 NOBI", {12.913, 17.835}}};
    if (const auto found = others.find(filmSize); found != others.end()) return *found;
    // For "8_5INX11IN", part 0 is "8.5IN" and gives 8.5, part 1 is "11IN" and gives 11. Names in
    // centimetres or without an X need the table above.
    const auto side = [&](int part) {
        return QString(filmSize).replace('_', '.').section('X', part, part).chopped(2).toDouble();
    };
    return filmSize.count('X') == 1 && filmSize.endsWith("IN") ? QSizeF(side(0), side(1)) : QSizeF();
}
