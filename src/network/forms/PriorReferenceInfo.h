#pragma once

#include "network/priors/PriorConfig.h"

/// What the window of previous studies says about the study on the screen and about how its earlier ones are
/// chosen.
class TPriorReferenceInfoFormatter {
public:
    explicit TPriorReferenceInfoFormatter(const TPriorConfig& Config) : FConfig(Config) {}

    QString PatientAge() const;        ///< on the day of the study: "56Y"; "N/A" without one of the dates
    QString ModalityCaption() const;   ///< the modality, with those that count as the same: "MR (+ CT)"
    QString StudyDateCaption() const;  ///< with the age limit: "14/05/2023 - 14/05/2025 09:41 (730d)"
    QString MatchExpression() const;   ///< the text that earlier studies are compared with
    bool HasStudyDate() const { return !params().StudyDate.isEmpty(); }

private:
    const TPriorQueryParams& params() const { return FConfig.QueryParams(); }

    TPriorConfig FConfig;
};
