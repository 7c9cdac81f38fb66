/*
 * Holds the rules for choosing earlier studies and converts them to and from dialog texts and
 * JSON. The name decides where BasedOnModality comes from: a modality's own rules take it from the
 * name, the default ones from the query parameters. FMatchingTag selects which of the stored
 * expressions is read and written, so the tag has to be set before its expression.
 */
#include "network/priors/PriorConfig.h"

namespace {

struct TagNames {
    const char *tag, *expression;  // keys of the settings file
};
// Indexed by TPriorMatchTag, so the order must follow the enum. The first entry has no expression
// key, and the loops over the keys therefore start at mtStudyDesc.
constexpr TagNames tagNames[] = {{"None", nullptr},
                                 {"StudyDescription", "MatchingStudy"},
                                 {"BodyPart", "MatchingBodyPart"},
                                 {"SeriesDescription", "MatchingSeries"}};

int numberOr(const QString& text, int otherwise) {
    bool isNumber = false;
    const int number = text.toInt(&isNumber);
    return isNumber ? number : otherwise;
}

}  // namespace

const QString TPriorConfig::DefaultName = QStringLiteral("Default");

TPriorConfig::TPriorConfig(const QString& BaseModality) {
    SetName(BaseModality);
}

void TPriorConfig::SetName(const QString& Value) {
    FName = Value.trimmed().isEmpty() ? DefaultName : Value;
    if (FName != DefaultName) BasedOnModality = FName;
}

void TPriorConfig::SetMatchingTag(int Value) {
    // A number outside the enum becomes mtNone, which keeps the tag usable as an index.
    FMatchingTag = Value >= mtNone && Value <= mtSeriesDesc ? TPriorMatchTag(Value) : mtNone;
}

void TPriorConfig::SetMatchExpression(const QString& Value) {
    // Without a tag the text is dropped, so the entry for mtNone stays empty.
    if (FMatchingTag != mtNone) m_expressions[FMatchingTag] = Value;
}

QString TPriorConfig::MaxAgeAsText() const {
    return MaxAge < 0 ? QString() : QString::number(MaxAge);
}

void TPriorConfig::SetMaxAgeAsText(const QString& Value) {
    // An empty or unreadable text gives -1, which stands for any age.
    MaxAge = numberOr(Value, -1);
}

QString TPriorConfig::MaxPriorsAsText() const {
    return MaxNumberOfPriors < 0 || MaxNumberOfPriors == AllPriors ? QString()
                                                                   : QString::number(MaxNumberOfPriors);
}

void TPriorConfig::SetMaxPriorsAsText(const QString& Value) {
    // An empty field gives 999, which shows as empty again. A text that is no number gives -1,
    // which shows as empty too but is a different value.
    MaxNumberOfPriors = Value.isEmpty() ? AllPriors : numberOr(Value, -1);
}

void TPriorConfig::AssignQueryParams(const TPriorQueryParams& QueryParams) {
    FQueryParams = QueryParams;
    if (FName == DefaultName) BasedOnModality = QueryParams.Modality;
}

QString TPriorConfig::GetModalityFilter() const {
    // CT with the equal modalities MR\PT gives CT\MR\PT, the DICOM form of a list of values.
    return EqualModalities.isEmpty() ? BasedOnModality : BasedOnModality + "\\" + EqualModalities;
}

bool TPriorConfig::NeedsQueryOnSeriesLevel() const {
    return FMatchingTag == mtBodyPart || FMatchingTag == mtSeriesDesc;
}

QJsonObject TPriorConfig::AsJSON() const {
    QJsonObject object{{"Modality", FName},
                       {"AutoLoad", AutoLoad},
                       {"LoadOnlyLocal", LoadOnlyLocal},
                       {"SameAccessionNumber", SameAccessionNumber},
                       {"EqualModalities", EqualModalities},
                       {"FilterByModality", FilterByModality},
                       {"MaxAge", MaxAge},
                       {"MaxNumberOfPriors", MaxNumberOfPriors},
                       {"MatchingTag", tagNames[FMatchingTag].tag}};
    // Expressions of the tags not selected are saved too, so switching back finds them.
    for (int tag = mtStudyDesc; tag <= mtSeriesDesc; ++tag)
        object.insert(tagNames[tag].expression, m_expressions[size_t(tag)]);
    return object;
}

void TPriorConfig::UpdateValuesBy(const QJsonObject& JSONObject) {
    if (JSONObject.contains("Modality")) SetName(JSONObject["Modality"].toString());
    // These values stay as they are when their key is missing or of another type, whereas the
    // equal modalities, the tag and the expressions are reset.
    AutoLoad = JSONObject["AutoLoad"].toBool(AutoLoad);
    LoadOnlyLocal = JSONObject["LoadOnlyLocal"].toBool(LoadOnlyLocal);
    SameAccessionNumber = JSONObject["SameAccessionNumber"].toBool(SameAccessionNumber);
    FilterByModality = JSONObject["FilterByModality"].toBool(FilterByModality);
    MaxAge = JSONObject["MaxAge"].toInt(MaxAge);
    MaxNumberOfPriors = JSONObject["MaxNumberOfPriors"].toInt(MaxNumberOfPriors);
    EqualModalities = JSONObject["EqualModalities"].toString();
    FMatchingTag = mtNone;
    for (int tag = mtStudyDesc; tag <= mtSeriesDesc; ++tag) {
        if (JSONObject["MatchingTag"].toString() == tagNames[tag].tag) SetMatchingTag(tag);
        m_expressions[size_t(tag)] = JSONObject[QLatin1String(tagNames[tag].expression)].toString();
    }
}
