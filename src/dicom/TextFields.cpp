/*
 * Writes and reads text fields of comma-separated tables. Latin-1 names stay readable, others
 * become a list of character codes between double braces, and DecodeNameField tells the two apart
 * by the opening braces. Both directions need the same separator.
 */
#include "dicom/TextFields.h"

#include <algorithm>

#include "core/Error.h"
#include "core/Texts.h"

bool IsLatin1Text(const QString& text) {
    return std::all_of(text.begin(), text.end(), [](QChar c) { return c.unicode() <= 255; });
}

QString EncodeAsCharCodes(const QString& text, QChar separator) {
    QString result = QStringLiteral("{{");
    for (const QChar c : text) result += QString::number(c.unicode()) + separator;
    return result + "}}";
}

QString EncodeNameField(const QString& text, QChar separator) {
    // A comma would end the field, so "Doe,John" becomes "Doe^John"; in the coded form it is just
    // code 44.
    return IsLatin1Text(text) ? QString(text).replace(',', '^') : EncodeAsCharCodes(text, separator);
}

QString DecodeNameField(const QString& text, QChar separator) {
    if (!text.startsWith("{{")) return text;
    QString codes = text.mid(2);
    if (const qsizetype end = codes.indexOf("}}"); end >= 0) codes.remove(end, 2);
    QStringList parts;
    SplitToStrings(parts, codes, separator);
    QString result;
    for (const QString& part : parts) {
        bool isNumber = false;
        result += QChar(part.toUShort(&isNumber));
        if (!isNumber) throw Error(QStringLiteral("\"%1\" is no character code").arg(part));
    }
    return result;
}

QString SanitizeFieldText(const QString& text) {
    QString result;
    for (const QChar c : text)
        if (c.unicode() >= 31) result += c == ',' ? QChar('^') : c;
    return result;
}
