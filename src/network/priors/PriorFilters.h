#pragma once

#include <memory>
#include <vector>

#include "core/LoggableObject.h"
#include "database/StudyInfo.h"
#include "network/priors/PriorConfig.h"

/// One condition that an earlier study must meet to matter.
class IPriorConfigFilter {
public:
    virtual ~IPriorConfigFilter() = default;
    /// `LogMessage` gets the reason, for people who wonder why a study is listed where it is.
    virtual bool DataPassesFilter(const TStudyInfo& Study, QString& LogMessage) const = 0;
};
using PriorFilterList = std::vector<std::unique_ptr<IPriorConfigFilter>>;

/// Makes the conditions of a configuration. A condition that needs the series of a study comes last.
class TPriorFilterFactory {
public:
    TPriorFilterFactory() = delete;
    static PriorFilterList CreateFilterList(const TPriorConfig& Config);
};

/// Divides found studies into those that matter and the others; both keep their order.
class TRelevanceFilter : public TLoggableObject {
public:
    explicit TRelevanceFilter(PriorFilterList FilterList);

    void Process(const TArrStudyInfo& SourceStudies);
    const TArrStudyInfo& GetRelevantStudies() const { return FRelevantStudies; }
    const TArrStudyInfo& GetIrrelevantStudies() const { return FIrrelevantStudies; }

private:
    bool IsRelevant(const TStudyInfo& study) const;

    PriorFilterList FFilters;
    TArrStudyInfo FRelevantStudies, FIrrelevantStudies;
};
