#pragma once

#include <QString>
#include <QStringList>

/// Words by which descriptions count as alike. Each line is a rule, whose words are separated by "\":
///
///     CHEST\THORAX $> LUNG\RIB $- ABDOMEN
///
/// For a study whose description has one of the words before "$>", an earlier one matches with any of the
/// words up to "$-", and with none of those behind it. Without "$>" the words stand for each other. The first
/// line that fits the study counts. Letter case is ignored.
struct MatchExpression {
    MatchExpression(const QString& rules, const QString& sourceTerm);

    QStringList synonyms, excluded;  ///< both empty when no line fits
};
