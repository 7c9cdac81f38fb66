/*
 * Finds the first rule line that fits a description and keeps its terms, split at the backslash,
 * as synonyms and excluded words.
 */
#include "network/priors/MatchExpression.h"

#include <algorithm>

namespace {

QStringList termsOf(const QString& text) {
    QStringList terms;
    for (const QString& part : text.split('\\')) {
        QString term = part.trimmed();
        // Quotes preserve blanks at the ends of a term, which trimming would remove. A lone quote
        // mark is too short for this and stays as it is.
        if (term.size() > 1 && term.startsWith('"') && term.endsWith('"'))
            term = term.mid(1, term.size() - 2);
        if (!term.isEmpty()) terms << term;
    }
    return terms;
}

// Cuts the text at the mark and returns the part behind it.
QString takeBehind(QString& text, const QString& mark) {
    const qsizetype place = text.indexOf(mark);
    if (place < 0) return {};
    const QString behind = text.mid(place + mark.size());
    text.truncate(place);
    return behind;
}

}  // namespace

MatchExpression::MatchExpression(const QString& rules, const QString& sourceTerm) {
    const auto holds = [&](const QString& term) { return sourceTerm.contains(term, Qt::CaseInsensitive); };
    for (QString line : rules.split('\n')) {
        // The part behind "$-" goes first, so the rest holds no excluded words; cutting at "$>"
        // then leaves just the reference terms in the line.
        const QStringList excludedTerms = termsOf(takeBehind(line, "$-"));
        const bool hasReference = line.contains("$>");
        const QStringList synonymTerms = termsOf(hasReference ? takeBehind(line, "$>") : line);
        const QStringList referenceTerms = hasReference ? termsOf(line) : QStringList();
        // With nothing before "$>" the synonyms decide. A blank line has no terms, so none_of is
        // true and the line is skipped.
        const QStringList& deciding = referenceTerms.isEmpty() ? synonymTerms : referenceTerms;
        if (std::none_of(deciding.begin(), deciding.end(), holds)) continue;
        synonyms = synonymTerms + referenceTerms;
        excluded = excludedTerms;
        return;
    }
}
