#include "network/forms/RequestErrors.h"

#include <QRegularExpression>

#include "ui/language/Language.h"

namespace {

// The values that a film printer may refuse, as they are named in its reason.
constexpr const char* printValues[] = {"copies", "film size", "orientation", "image size",
                                       "decimate/crop behavior"};

}  // namespace

QString LocalizedReason(const QString& reason) {
    // A comment of the node follows in brackets. It stays as it is.
    if (const qsizetype comment = reason.indexOf(" ("); comment > 0)
        return LocalizedReason(reason.left(comment)) + reason.mid(comment);
    if (const qsizetype end = reason.indexOf(": "); end > 0) {
        QString values = reason.mid(end);
        for (const char* name : printValues) values.replace(name, TNyLocalize::Localize(name, name));
        return LocalizedReason(reason.left(end)) + values;
    }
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
