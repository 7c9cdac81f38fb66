/*
 * Converts texts for display, so that "&" and markup appear as intended.
 */
#include "ui/Texts.h"

#include <QTextDocument>

QString WithoutAccessKey(const QString& caption) {
    QString plain;
    plain.reserve(caption.size());
    for (qsizetype i = 0; i < caption.size(); ++i) {
        // The character after "&" is copied unseen: "&Open..." gives "Open", "A && B" gives "A &
        // B", and a final "&" is dropped.
        if (caption[i] == '&' && ++i == caption.size()) break;
        plain += caption[i];
    }
    if (plain.endsWith(QLatin1String("..."))) plain.chop(3);
    return plain;
}

QString AsCaption(const QString& text) {
    return QString(text).replace('&', QLatin1String("&&"));
}

QString ToolTipText(const QString& text) {
    return Qt::mightBeRichText(text) ? text.toHtmlEscaped() : text;
}
