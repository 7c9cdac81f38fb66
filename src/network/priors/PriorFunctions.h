#pragma once

#include "database/StudyInfo.h"
#include "network/priors/PriorQueryParams.h"

/// The reference is the study whose earlier ones are wanted. A study that is at most this much later belongs
/// to the same visit.
constexpr int SubsequentSeconds = 30 * 60;

/// What a reader should know before comparing a found study with the reference. All flags but the first say
/// that it may be another patient's. A value that one of the two studies lacks counts as equal.
enum PriorFlag { pfSubsequent = 1, pfOtherName = 2, pfOtherSex = 4, pfOtherBirthDate = 8, pfOtherID = 16 };
int PriorFlagsOf(const TStudyInfo& Study, const TPriorQueryParams& Reference);

/// False at exactly midnight, which stands for an unknown time.
bool HasTime(const QDateTime& Date);

class TPriorHelperFunctions {
public:
    TPriorHelperFunctions() = delete;
    /// Whether the study is part of the same visit: at most 30 minutes later than the reference.
    static bool StudyIsRelevantPostStudy(const TStudyInfo& Study, const TPriorQueryParams& Reference);
    /// The description; the body part when there is none.
    static QString AdditionalStudyInformation(const TStudyInfo& Study);
};

/// Chooses the studies that are loaded without asking the reader.
class TDownloadFilter {
public:
    TDownloadFilter(int MaxNumberOfPriors, bool LocalStudiesOnly)
        : FMaxNumberOfPriors(MaxNumberOfPriors), FLocalStudiesOnly(LocalStudiesOnly) {}

    /// Chooses from the first study on, until there are enough. Subsequent studies do not count for this.
    /// With LocalStudiesOnly studies of the archive are counted but not chosen. A chosen study has the
    /// patient's ID, or his name and birth date. It never has another sex or birth date.
    TArrStudyInfo DetermineDownloadStudies(const TArrStudyInfo& InputStudies,
                                           const TPriorQueryParams& Reference) const;

private:
    int FMaxNumberOfPriors;
    bool FLocalStudiesOnly;
};

/// Finds names that may be one name, written in two ways.
class TStringDistanceFilter {
public:
    TStringDistanceFilter() = delete;
    /// How many letters must be put in, left out or exchanged to make one text the other.
    static int EditDistance(const QString& A, const QString& B);
    /// Keeps the studies whose patient's name differs from `PatientName` by at most `Threshold` letters.
    static void Filter(TArrStudyInfo& Studies, const QString& PatientName, int Threshold);
};
