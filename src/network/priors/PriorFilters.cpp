/*
 * Decides which found studies matter for the study on the screen. The factory turns a
 * configuration into a list of conditions, and TRelevanceFilter asks them in that order for each
 * study, stopping at the first that fails. A study matters when none fails, so an empty list lets
 * everything through. Each condition also writes the reason for its answer, which goes to the
 * debug log. The conditions take their reference values when they are made and are const
 * afterwards, so one list serves for many studies.
 */
#include "network/priors/PriorFilters.h"

#include "dicom/Modalities.h"
#include "network/priors/MatchExpression.h"
#include "network/priors/PriorFunctions.h"

namespace {

// Also the separator at which TMatchBodyPartFilter splits the composite body parts, so it is more
// than log layout.
const QString lineEnd = QStringLiteral("\r\n");

QString answer(bool isTrue) {
    return isTrue ? QStringLiteral("True") : QStringLiteral("False");
}

QString linesOf(const QStringList& terms) {
    QString lines;
    for (const QString& term : terms) lines += term + lineEnd;
    return lines;
}

// Keeps the study on the screen from being listed as a prior of itself. The factory makes this
// condition only when the reference UID is not empty.
class TStudyUIDFilter : public IPriorConfigFilter {
public:
    explicit TStudyUIDFilter(const QString& referenceUid) : FReferenceUID(referenceUid) {}

    bool DataPassesFilter(const TStudyInfo& Study, QString& LogMessage) const override {
        const bool passes = Study.StudyInstanceUID != FReferenceUID;
        LogMessage = passes ? "TRUE Study UID Filter passed. Reference UID differs from Source UID."
                            : "FALSE Study UID Filter did not pass. The queried study is the source study.";
        return passes;
    }

private:
    QString FReferenceUID;
};

class TModalityFilter : public IPriorConfigFilter {
public:
    // Blanks and backslashes both separate, and empty parts are dropped: "CT MR\\PT" gives CT, MR
    // and PT. An empty text gives an empty list, which no study passes.
    explicit TModalityFilter(QString modalities)
        : FValidModalities(modalities.replace(' ', '\\').split('\\', Qt::SkipEmptyParts)) {}

    bool DataPassesFilter(const TStudyInfo& Study, QString& LogMessage) const override {
        const QString main = SortModalityList(Study.Modalities);
        // The sorted text is compared as a whole with each entry, ignoring case. An empty one
        // never matches, because the list has no empty entries. Search::ReadSeries therefore fills
        // in missing modalities before the studies are divided.
        const bool passes = FValidModalities.contains(main, Qt::CaseInsensitive);
        LogMessage = (passes ? "TRUE Modality Filter passed." : "FALSE Modality Filter did not pass.") +
                     lineEnd + "Main modality (" + main + ") is " + (passes ? "" : "not ") +
                     "in list of defined modalities (" + FValidModalities.join('\\') + ")";
        return passes;
    }

private:
    QStringList FValidModalities;
};

class TAccNumberFilter : public IPriorConfigFilter {
public:
    explicit TAccNumberFilter(const QString& accNumber) : FAccNumber(accNumber) {}

    bool DataPassesFilter(const TStudyInfo& Study, QString& LogMessage) const override {
        // A blank reference number fails every study. Otherwise all studies without a number would
        // count as belonging together.
        const bool passes = !FAccNumber.trimmed().isEmpty() && Study.AccessionNumber == FAccNumber;
        const QString reference = "Reference Accession Number (" + FAccNumber + ")";
        const QString query = " Accession Number (" + Study.AccessionNumber + ")";
        LogMessage = passes ? "TRUE Acc Number Filter passed. " + reference + " = Query" + query
                            : "FALSE Acc Number Filter did not pass. " + reference + " <> Qeury" + query;
        return passes;
    }

private:
    QString FAccNumber;
};

// Passes studies that are at most `maxNumberOfDays` older than the study on the screen, and at most 30
// minutes later.
class TAgeFilter : public IPriorConfigFilter {
public:
    TAgeFilter(int maxNumberOfDays, const QDateTime& sourceStudyDate)
        : FMaxNumberOfDays(maxNumberOfDays), FSourceStudyDate(sourceStudyDate) {}

    bool DataPassesFilter(const TStudyInfo& Study, QString& LogMessage) const override {
        QDateTime query;
        QString reason;
        // The order matters: isNotLater reads `query`, which is set only when the conversion
        // succeeds. A study whose date cannot be read fails here with an empty reason.
        const bool passes = Study.ConvertStudyDateToDateTime(query) && isNotLater(query, reason) &&
                            isYoungEnough(query, reason);
        LogMessage =
            (passes ? "TRUE Age Filter passed." : "FALSE Age Filter did not pass.") + lineEnd + reason;
        return passes;
    }

private:
    static QString text(const QDateTime& date, bool withTime) {
        return date.toString(withTime ? "yyyyMMdd HH:mm:ss" : "yyyyMMdd");
    }

    // Times are compared only if both studies have one; otherwise the day decides, and any study
    // of the same day passes.
    bool isNotLater(const QDateTime& query, QString& reason) const {
        const bool withTime = HasTime(query) && HasTime(FSourceStudyDate);
        bool passes = withTime ? query <= FSourceStudyDate : query.date() <= FSourceStudyDate.date();
        const QString kind = withTime ? "DateTime" : "Date";
        reason = (withTime ? "Both dates have a time which we can compare. "
                           : "We do not have times for both dates. Hence we can compare only the dates.") +
                 lineEnd + "Q: Is Query " + kind + " (" + text(query, withTime) + ") <= SourceStudy " + kind +
                 " (" + text(FSourceStudyDate, withTime) + ")? A: " + answer(passes);
        // The second chance for studies of the same visit. With the source at 10:00, a study at
        // 10:20 fails the first question and passes this one, and one at 10:31 fails both.
        if (withTime && !passes) {
            passes = query <= FSourceStudyDate.addSecs(SubsequentSeconds);
            reason += lineEnd + "Q: Is Query DateTime within the subsequent study range of 30 minutes? A: " +
                      answer(passes);
        }
        return passes;
    }

    // Runs only after isNotLater has passed, and replaces its reason, so that the log shows the
    // question that decided.
    bool isYoungEnough(const QDateTime& query, QString& reason) const {
        // A negative number of days means no age limit. The reason from isNotLater then stays in
        // the log.
        if (FMaxNumberOfDays < 0) return true;
        // The limit keeps the source's time of day. With 30 days and a source of 20240131 10:00 it
        // is 20240101 10:00: a study of that day at 09:00 is too old, while one without a time is
        // compared by date and passes.
        const QDateTime limit = FSourceStudyDate.addDays(-FMaxNumberOfDays);
        const bool withTime = HasTime(query) && HasTime(limit);
        const bool passes = withTime ? query >= limit : query.date() >= limit.date();
        reason = QStringLiteral("There are %1 days defined for relevance.").arg(FMaxNumberOfDays) + lineEnd +
                 "Q: Is Query Date (" + text(query, withTime) + ") >= Date Limit (" + text(limit, withTime) +
                 ")? A: " + answer(passes);
        return passes;
    }

    int FMaxNumberOfDays;
    QDateTime FSourceStudyDate;
};

// Compares a text of an earlier study with that of the study on the screen.
class TMatchBaseFilter : public IPriorConfigFilter {
public:
    // FMatchExpression is built from the trimmed FSourceTerm, not from the parameter. This relies
    // on FSourceTerm being declared first, since members are initialized in the order of their
    // declaration.
    TMatchBaseFilter(const QString& sourceTerm, const QString& rules)
        : FSourceTerm(sourceTerm.trimmed()), FMatchExpression(rules, FSourceTerm) {}

protected:
    // Appends to `log`, so the caller's heading stays in front. Equal texts pass at once, and the
    // excluded terms are asked only for a match by synonym. An empty text on either side never
    // matches.
    bool isLikeSource(const QString& description, QString& log) const {
        if (description.isEmpty() || FSourceTerm.isEmpty()) return false;
        const bool identical = isSource(description);
        log += lineEnd + "Q: Are the source and query descriptions identical? A: " + answer(identical);
        return identical || hasSynonym(description, log);
    }
    bool isSource(const QString& text) const { return text.toUpper() == FSourceTerm.toUpper(); }

    const QString FSourceTerm;
    const MatchExpression FMatchExpression;

private:
    // Looks for a synonym inside the description. With the synonym "HEAD" and the excluded term
    // "NECK", "CT Head" passes and "CT Head Neck" does not.
    bool hasSynonym(const QString& description, QString& log) const {
        // Finds parts of words too, in any case: "arm" is found in "Forearm". The same test serves
        // for synonyms and excluded terms.
        const auto holds = [&](const QString& term) {
            return description.contains(term, Qt::CaseInsensitive);
        };
        const QStringList& excluded = FMatchExpression.excluded;
        for (const QString& synonym : FMatchExpression.synonyms) {
            log += lineEnd + "Checking synonym (" + synonym + ") against description (" + description + ")";
            log += lineEnd +
                   (holds(synonym) ? "Synonym matches description" : "Synonym does not match description");
            if (!holds(synonym)) continue;
            // The excluded terms are tested against the description alone, not against the
            // synonym. Once one of them is found, no later synonym can pass either, and the
            // remaining rounds only add to the log.
            if (std::none_of(excluded.begin(), excluded.end(), holds)) return true;
            log += lineEnd + "Synonym rejected because it is in the list of excluded terms (" +
                   linesOf(excluded) + ")";
        }
        return false;
    }
};

class TMatchStudyDescrFilter : public TMatchBaseFilter {
public:
    using TMatchBaseFilter::TMatchBaseFilter;

    bool DataPassesFilter(const TStudyInfo& Study, QString& LogMessage) const override {
        LogMessage = "Checking study description for query (" + Study.StudyDescription +
                     ") against source (" + FSourceTerm + ")";
        // Two missing descriptions do not count as equal.
        if (Study.StudyDescription.isEmpty() || FSourceTerm.isEmpty()) return false;
        const bool passes = isLikeSource(Study.StudyDescription, LogMessage);
        LogMessage += lineEnd + (passes ? "TRUE Study Description Filter passed."
                                        : "FALSE Study Description Filter did not pass");
        return passes;
    }
};

class TMatchSeriesDescrFilter : public TMatchBaseFilter {
public:
    using TMatchBaseFilter::TMatchBaseFilter;

    bool DataPassesFilter(const TStudyInfo& Study, QString& LogMessage) const override {
        // Stays false for a study without series, so the series must have been read before this
        // condition is asked.
        bool passes = false;
        for (const TSeriesInfo& series : Study.Series) {
            if (!LogMessage.isEmpty()) LogMessage += lineEnd;
            LogMessage += "Checking series description for query (" + series.SerDesc + ") against source (" +
                          FSourceTerm + ")";
            passes = isLikeSource(series.SerDesc, LogMessage);
            // One matching series is enough for the whole study.
            if (passes) break;
        }
        LogMessage += lineEnd + (passes ? "TRUE Series Description Filter passed."
                                        : "FALSE Series Description Filter did not pass");
        return passes;
    }
};

// Compares body parts as whole codes, and ignores the excluded words.
class TMatchBodyPartFilter : public TMatchBaseFilter {
public:
    using TMatchBaseFilter::TMatchBaseFilter;

    // Uses only the synonyms of the match expression. Parts are compared in full, so "HAND" does
    // not match "HANDS" unless that is a synonym, too.
    bool DataPassesFilter(const TStudyInfo& Study, QString& LogMessage) const override {
        if (FSourceTerm.isEmpty()) return false;
        const QStringList& synonyms = FMatchExpression.synonyms;
        // A study can have several body parts; the first that equals the source or a synonym
        // decides.
        for (const QString& part : Study.GetCompositeBodyParts().split(lineEnd, Qt::SkipEmptyParts)) {
            const bool isSame = isSource(part);
            if (!isSame && !synonyms.contains(part, Qt::CaseInsensitive)) continue;
            LogMessage = "TRUE BodyPartFilter passed." + lineEnd + "Queried BodyPart (" + part + ") " +
                         (isSame ? "equals source BodyPart (" + FSourceTerm
                                 : "matches a synonym (" + linesOf(synonyms)) +
                         ")";
            return true;
        }
        LogMessage = "FALSE BodyPartFilter did not pass. No match found.";
        return false;
    }
};

template <class Filter>
void addMatchFilter(PriorFilterList& filters, const QString& sourceTerm, const TPriorConfig& config) {
    // Without a text to compare with, the condition is left out, since it would reject every
    // study.
    if (!sourceTerm.isEmpty())
        filters.push_back(std::make_unique<Filter>(sourceTerm, config.MatchExpression()));
}

}  // namespace

// The conditions on the study's own values come first and the matching of texts last.
// Search::ReadSeries relies on this function, too: with the tag mtNone it gets only the conditions
// that need no series.
PriorFilterList TPriorFilterFactory::CreateFilterList(const TPriorConfig& Config) {
    const TPriorQueryParams& source = Config.QueryParams();
    PriorFilterList filters;
    if (!source.StudyInstanceUID.isEmpty())
        filters.push_back(std::make_unique<TStudyUIDFilter>(source.StudyInstanceUID));
    if (Config.FilterByModality)
        filters.push_back(std::make_unique<TModalityFilter>(Config.GetModalityFilter()));
    // Added even if the reference has no accession number; then no study passes.
    if (Config.SameAccessionNumber)
        filters.push_back(std::make_unique<TAccNumberFilter>(source.AccessionNumber));
    // If the reference date cannot be read there is nothing to measure from, and MaxAge has no
    // effect. With a date the condition is added even for a negative MaxAge, because it also
    // rejects later studies.
    if (QDateTime date; source.StudyDateToDateTime(date))
        filters.push_back(std::make_unique<TAgeFilter>(Config.MaxAge, date));
    if (Config.MatchingTag() == mtStudyDesc)
        addMatchFilter<TMatchStudyDescrFilter>(filters, source.StudyDescription, Config);
    else if (Config.MatchingTag() == mtBodyPart)
        addMatchFilter<TMatchBodyPartFilter>(filters, source.BodyPart, Config);
    else if (Config.MatchingTag() == mtSeriesDesc)
        addMatchFilter<TMatchSeriesDescrFilter>(filters, source.SeriesDescription, Config);
    return filters;
}

TRelevanceFilter::TRelevanceFilter(PriorFilterList FilterList) : FFilters(std::move(FilterList)) {
    GetLogger()->Log(LOG_DEBUG, "PRIOR", "Start checking prior relevance");
    // Asks the member for its size, since the parameter has been moved from.
    GetLogger()->Log(LOG_DEBUG, "PRIOR", QStringLiteral("Number of active filters %1").arg(FFilters.size()));
}

// Starts with empty lists, so it can be called again with other studies. Each study lands in
// exactly one of the two.
void TRelevanceFilter::Process(const TArrStudyInfo& SourceStudies) {
    FRelevantStudies.clear();
    FIrrelevantStudies.clear();
    for (const TStudyInfo& study : SourceStudies)
        (IsRelevant(study) ? FRelevantStudies : FIrrelevantStudies).append(study);
    GetLogger()->Log(LOG_DEBUG, "PRIOR", "Stop checking prior relevance");
}

bool TRelevanceFilter::IsRelevant(const TStudyInfo& study) const {
    const auto log = [this](const QString& text) { GetLogger()->Log(LOG_DEBUG, "PRIOR", text); };
    log("-- -- -- -- -- -- -- -- -- -- -- -- -- --");
    log("Checking relevance for study [" + study.PatientID + ";" + study.AccessionNumber + ";" +
        study.Modalities + ";" + study.GetCompositeBodyParts() + ", " + study.StudyDescription + ", " +
        study.StudyInstanceUID + "]");
    for (const auto& filter : FFilters) {
        // A new text for each condition, because the one for series descriptions appends to what
        // it is given.
        QString message;
        const bool passes = filter->DataPassesFilter(study, message);
        if (!message.isEmpty()) log(message);
        if (!passes) {
            log("Study is NOT classified as relevant");
            return false;
        }
    }
    log("Study is >>> RELEVANT <<<");
    return true;
}
