#pragma once

#include <QJsonObject>
#include <array>

#include "network/priors/PriorQueryParams.h"

/// What an earlier study must have in common with the one on the screen, beside patient and age.
enum TPriorMatchTag : quint8 { mtNone, mtStudyDesc, mtBodyPart, mtSeriesDesc };

/// Which earlier studies matter, and how many of them are loaded unasked. These are the rules for one
/// modality, or, under the name "Default", for all that have none of their own.
class TPriorConfig {
public:
    static const QString DefaultName;
    static constexpr int AllPriors = 999;

    explicit TPriorConfig(const QString& BaseModality = DefaultName);

    bool AutoLoad = false;
    bool LoadOnlyLocal = false;  ///< no study is fetched from the archive unasked
    bool SameAccessionNumber = false;
    bool FilterByModality = false;
    /// Modality that the rules are for; "Default" takes that of the study on the screen.
    QString BasedOnModality;
    QString EqualModalities;  ///< other modalities that count as the same, joined by "\"
    int MaxAge = 730;         ///< days before the study on the screen; negative: any age
    int MaxNumberOfPriors = 3;

    QString Name() const { return FName; }
    void SetName(const QString& Value);  ///< a blank one becomes "Default"
    TPriorMatchTag MatchingTag() const { return FMatchingTag; }
    void SetMatchingTag(int Value);
    /// The rules of the matching tag, one a line; each tag keeps its own. See MatchExpression.h.
    QString MatchExpression() const { return m_expressions[FMatchingTag]; }
    void SetMatchExpression(const QString& Value);

    /// The limits as texts for the dialog's fields. Empty for no limit.
    QString MaxAgeAsText() const;
    void SetMaxAgeAsText(const QString& Value);
    QString MaxPriorsAsText() const;
    void SetMaxPriorsAsText(const QString& Value);

    const TPriorQueryParams& QueryParams() const { return FQueryParams; }
    void AssignQueryParams(const TPriorQueryParams& QueryParams);

    QString GetModalityFilter() const;
    /// Whether the series must be read: body parts and series descriptions are not in the answers of a study
    /// search.
    bool NeedsQueryOnSeriesLevel() const;

    QJsonObject AsJSON() const;
    void UpdateValuesBy(const QJsonObject& JSONObject);

private:
    QString FName;
    TPriorMatchTag FMatchingTag = mtNone;
    std::array<QString, 4> m_expressions;  ///< indexed by TPriorMatchTag
    TPriorQueryParams FQueryParams;
};
