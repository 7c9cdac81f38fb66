/*
 * Converts strings between plain text and what Qt widgets read as marks, and limits their length.
 */
#include "ui/language/Texts.h"

#include <QRegularExpression>
#include <QTextDocument>

QString WithoutAccessKey(const QString& caption) {
    QString plain;
    plain.reserve(caption.size());
    for (qsizetype i = 0; i < caption.size(); ++i) {
        // Drops the ampersand and takes the next character unchecked, so "&&" leaves one "&".
        if (caption[i] == '&' && ++i == caption.size()) break;
        plain += caption[i];
    }
    if (plain.endsWith(QLatin1String("..."))) plain.chop(3);
    return plain;
}

QString AsCaption(const QString& text) {
    return QString(text).replace('&', QLatin1String("&&"));
}

QString Shortened(const QString& text) {
    constexpr qsizetype longest = 300;
    return text.size() <= longest ? text : text.first(longest) + QChar(0x2026);
}

QString ToolTipText(const QString& text) {
    QStringList lines = text.split('\n');
    for (QString& line : lines) line = Shortened(line);
    const QString whole = lines.join('\n');
    // Escaping follows the cutting, so an entity such as "&lt;" is never cut in two.
    return Qt::mightBeRichText(whole) ? whole.toHtmlEscaped() : whole;
}

QString FillPlaceholders(const QString& text, const QStringList& values) {
    static const QRegularExpression mark("%[sd]");
    QString filled;
    qsizetype done = 0;
    for (const QString& value : values) {
        // Searches `text`, not `filled`, so marks inside values stay: "%s of %d" with "%d" and "5"
        // gives "%d of 5".
        const QRegularExpressionMatch match = mark.match(text, done);
        if (!match.hasMatch()) break;
        filled += text.mid(done, match.capturedStart() - done) + value;
        done = match.capturedEnd();
    }
    return filled + text.mid(done);
}
