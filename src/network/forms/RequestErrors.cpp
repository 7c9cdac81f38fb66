#include "network/forms/RequestErrors.h"

#include <QRegularExpression>

#include "ui/language/Language.h"

QString LocalizedReason(const QString& reason) {
    // The language files have "%1" in place of a number, such as a time limit.
    static const QRegularExpression number("\\b\\d+\\b");
    const QRegularExpressionMatch match = number.match(reason);
    if (!match.hasMatch()) return TNyLocalize::Localize(reason, reason);
    const QString key = QString(reason).replace(match.capturedStart(), match.capturedLength(), "%1");
    return TNyLocalize::Localize(key, key).replace("%1", match.captured());
}

QString LocalizedNodeReason(const QString& nodeAndReason) {
    const qsizetype end = nodeAndReason.indexOf("): ");
    if (end < 0) return LocalizedReason(nodeAndReason);
    return nodeAndReason.left(end + 3) + LocalizedReason(nodeAndReason.mid(end + 3));
}
