/*
 * Converts names between DICOM's caret form and the comma form, makes texts ready to be shown and
 * makes up anonymous patient data. For display, ShownName goes through PNToDisplayName, which has
 * StripTrailingCarets remove the empty end first, and hands the result to ShownText. No function
 * keeps state of its own; the random numbers come from Qt's global generator.
 */
#include "dicom/PersonNames.h"

#include <QRandomGenerator>
#include <algorithm>

#include "core/Dates.h"
#include "dicom/EncodedTexts.h"

namespace {

QString randomNumber() {
    return QString::number(QRandomGenerator::global()->bounded(1000));
}

}  // namespace

QString StripTrailingCarets(const QString& text) {
    QString result = TrimmedValue(text);
    while (result.endsWith('^')) {
        // Blanks between carets go too, so "Doe^John^ ^" ends as "Doe^John".
        result.chop(1);
        while (!result.isEmpty() && result.back().unicode() <= 32) result.chop(1);
    }
    return result;
}

QString PNToDisplayName(const QString& name) {
    // "^ " is replaced first; otherwise "Doe^ John" would get two blanks.
    return name.contains('^') ? StripTrailingCarets(name).replace("^ ", ", ").replace("^", ", ") : name;
}

QString ShownText(const QString& text) {
    static constexpr QChar begin(0x2068), end(0x2069);  // the text between them has its own direction
    QString shown = text;
    // Direction marks in the text go first, so that none can end the added pair early.
    shown.removeIf([](QChar c) {
        return (c >= QChar(0x202A) && c <= QChar(0x202E)) || (c >= QChar(0x2066) && c <= end);
    });
    const bool isTurned = std::any_of(shown.cbegin(), shown.cend(), [](QChar c) {
        return c.direction() == QChar::DirR || c.direction() == QChar::DirAL;
    });
    return isTurned ? begin + shown + end : shown;
}

QString ShownName(const QString& name) {
    QStringList parts = PNToDisplayName(name).split(", ");
    parts.removeIf([](const QString& part) { return part.trimmed().isEmpty(); });
    return ShownText(parts.join(", "));
}

QString DisplayNameToPN(const QString& name) {
    // The longer pattern comes first, or the given name would keep a leading blank.
    return QString(name).replace(", ", "^").replace(",", "^");
}

QString GetPNFamilyWildcard(const QString& name) {
    const qsizetype end = name.indexOf('^');
    return end < 0 ? name : name.left(end) + '*';
}

QString GetPNGivenName(const QString& name) {
    return name.section('^', 1, 1);
}

QString GenerateAnonymousName() {
    return "Anonymous^" + randomNumber();
}

QString GenerateAnonymousID() {
    return "ANON-" + randomNumber() + '-' + randomNumber() + '-' + randomNumber();
}

QString AnonymizeBirthDate(const QString& dateText) {
    QDate date;
    return TryParseDateText(dateText, date) ? FormatSettings().DateToStr(QDate(date.year(), 1, 1))
                                            : QString();
}
