/*
 * Reads a site's tag rules into one table for each kind of query and answers from it where a key
 * is sent and read. A key without a rule stands for itself, so an unknown kind of query changes
 * nothing. Section names are put in small letters both when stored and when looked up.
 */
#include "network/TagExposition.h"

#include <QRegularExpression>

#include "core/Logger.h"
#include "platform/Folders.h"

namespace {

// Reads a tag such as "0008,0050", also with small letters. None for other texts.
std::optional<TTagArray> parseTag(const QString& text) {
    static const QRegularExpression form("^([0-9A-Fa-f]{4}),([0-9A-Fa-f]{4})$");
    const QRegularExpressionMatch match = form.match(text);
    if (!match.hasMatch()) return {};
    return TTagArray{match.captured(1).toInt(nullptr, 16), match.captured(2).toInt(nullptr, 16)};
}

}  // namespace

TagExposition::TagExposition() : TagExposition(IniFile(Folders::data() + "NetworkTagExposition.ini")) {}

TagExposition::TagExposition(const IniFile& file) {
    for (const QString& section : file.ReadSections()) {
        Rules& rules = m_queries[section.toLower()];
        for (const auto& [name, value] : file.ReadSectionValues(section)) {
            const std::optional<TTagArray> key = parseTag(name);
            if (!key) continue;
            const std::optional<TTagArray> replacement = parseTag(value);
            // For "0" an empty replacement is stored, which marks the key as not sent and differs
            // from having no entry. Of the other values only those as long as a tag, nine
            // characters, are worth a warning.
            if (replacement || value == "0")
                rules.m_rules.insert(Rules::Number(*key), replacement);
            else if (value.size() == 9)
                TLogger::getInstance()->Log(
                    LOG_WARNING, file.FileName(),
                    QStringLiteral("%1=%2 names no element and is ignored").arg(name, value));
        }
    }
}

const TagExposition::Rules& TagExposition::Of(const QString& query) const {
    // Static, because a reference to it is returned and must outlive the call.
    static const Rules none;
    const auto found = m_queries.constFind(query.toLower());
    return found == m_queries.constEnd() ? none : *found;
}

std::optional<TTagArray> TagExposition::Rules::SentAs(TTagArray key) const {
    return m_rules.value(Number(key), key);
}

TTagArray TagExposition::Rules::ReadFrom(TTagArray key) const {
    // A key that is not sent is still read from its own element.
    return SentAs(key).value_or(key);
}
