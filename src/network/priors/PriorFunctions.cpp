/*
 * Compares found studies with the reference study: to warn the reader about differences, to choose
 * what is loaded without asking, and to find similar names. Missing values are treated in two
 * ways. For a warning a missing value is no difference, but for loading it is no proof of identity
 * either. Names are normalized and birth dates brought into one form before they are compared.
 */
#include "network/priors/PriorFunctions.h"

#include <QHash>
#include <algorithm>
#include <numeric>
#include <vector>

#include "dicom/DicomDates.h"
#include "dicom/PatientIdentity.h"

namespace {

// Not the opposite of areKnownAndEqual: when a value is missing, both give false.
bool differ(const QString& a, const QString& b) {
    return !a.isEmpty() && !b.isEmpty() && a != b;
}

// The birth date in one form, since archives, database and headers write it in several. Empty when it is not
// known.
QString birthOf(const QString& text) {
    QDate date;
    // A date that cannot be read or is not accepted as a birth date counts as unknown, so it
    // neither warns nor identifies.
    return TryDicomDateToDate(text, date) && IsBirthDate(date) ? date.toString(Qt::ISODate) : QString();
}

bool areKnownAndEqual(const QString& a, const QString& b) {
    return !a.isEmpty() && a == b;
}

bool hasSameId(const TStudyInfo& study, const TPriorQueryParams& reference) {
    return areKnownAndEqual(study.PatientID.trimmed(), reference.PatientID.trimmed());
}

}  // namespace

bool HasTime(const QDateTime& Date) {
    return Date.time() != QTime(0, 0);
}

int PriorFlagsOf(const TStudyInfo& Study, const TPriorQueryParams& Reference) {
    int flags = 0;
    if (TPriorHelperFunctions::StudyIsRelevantPostStudy(Study, Reference)) flags |= pfSubsequent;
    // AreNamesakes is a separate reason for the flag and is asked when the normalized names do not
    // differ. DetermineDownloadStudies therefore checks this flag as well as the equality of the
    // names.
    if (differ(TStudyInfo::NormalizedPatientName(Study.PatientName),
               TStudyInfo::NormalizedPatientName(Reference.PatientName)) ||
        AreNamesakes({Study.PatientName, Study.PatientID, {}},
                     {Reference.PatientName, Reference.PatientID, {}}))
        flags |= pfOtherName;
    // Values that differ as text get a second comparison, which decides whether they mean
    // different sexes.
    if (differ(Study.PatientSex, Reference.PatientSex) && !Study.HasEqualPatientSex(Reference.PatientSex))
        flags |= pfOtherSex;
    if (differ(birthOf(Study.PatientBD), birthOf(Reference.PatientBirthDate))) flags |= pfOtherBirthDate;
    if (differ(Study.PatientID.trimmed(), Reference.PatientID.trimmed())) flags |= pfOtherID;
    return flags;
}

// Needs a time on both sides, since a date alone cannot show a distance of minutes. For a
// reference at 10:00:00 the range runs from 10:00:00 to 10:30:00, both included, and it may cross
// midnight.
bool TPriorHelperFunctions::StudyIsRelevantPostStudy(const TStudyInfo& Study,
                                                     const TPriorQueryParams& Reference) {
    QDateTime study, reference;
    if (!Study.ConvertStudyDateToDateTime(study) || !Reference.StudyDateToDateTime(reference)) return false;
    if (!HasTime(study) || !HasTime(reference)) return false;
    return study >= reference && reference.secsTo(study) <= SubsequentSeconds;
}

QString TPriorHelperFunctions::AdditionalStudyInformation(const TStudyInfo& Study) {
    const bool isBlank = Study.StudyDescription.trimmed().isEmpty();
    // Only the first series is asked for its body part. Without series the blank description is
    // returned.
    return isBlank && !Study.Series.isEmpty() ? Study.Series.first().BodyPart : Study.StudyDescription;
}

TArrStudyInfo TDownloadFilter::DetermineDownloadStudies(const TArrStudyInfo& InputStudies,
                                                        const TPriorQueryParams& Reference) const {
    TArrStudyInfo chosen;
    if (FMaxNumberOfPriors < 1) return chosen;
    // The number of studies at which the loop stops. A subsequent study raises it by one and so
    // takes no place. An archive study that may not be loaded lowers it by one and so uses a place
    // without being chosen. With 2 places and local studies only, the order archive, local, local
    // gives just the first local one.
    int places = FMaxNumberOfPriors;
    for (const TStudyInfo& study : InputStudies) {
        const int flags = PriorFlagsOf(study, Reference);
        const bool isSamePerson =
            !(flags & pfOtherName) &&
            areKnownAndEqual(TStudyInfo::NormalizedPatientName(study.PatientName),
                             TStudyInfo::NormalizedPatientName(Reference.PatientName)) &&
            areKnownAndEqual(birthOf(study.PatientBD), birthOf(Reference.PatientBirthDate));
        // Studies skipped here leave `places` unchanged. An equal ID is enough even when the names
        // differ, but a known difference in sex or birth date always excludes.
        if (flags & (pfOtherSex | pfOtherBirthDate) || !(hasSameId(study, Reference) || isSamePerson))
            continue;
        if (flags & pfSubsequent) ++places;
        if (FLocalStudiesOnly && !study.Local)
            --places;
        else
            chosen << study;
        if (chosen.size() >= places) break;
    }
    return chosen;
}

// The usual table of edit distances, kept as a single row. "MEIER" and "MAYER" give 2, for two
// exchanged letters. If A is empty, the first row already holds the answer, the length of B.
int TStringDistanceFilter::EditDistance(const QString& A, const QString& B) {
    std::vector<int> row(size_t(B.size()) + 1);  // distances of the part of A so far to each beginning of B
    std::iota(row.begin(), row.end(), 0);
    for (qsizetype a = 0; a < A.size(); ++a) {
        // Keeps the old value for the first exchange, then counts one more letter of A against the
        // empty beginning of B.
        int diagonal = row[0]++;
        for (size_t b = 1; b < row.size(); ++b) {
            const int exchanged = diagonal + (A[a] == B[qsizetype(b) - 1] ? 0 : 1);
            // Saves the value of the previous row before the next line overwrites it; the next
            // column needs it as its diagonal.
            diagonal = row[b];
            row[b] = std::min({exchanged, row[b] + 1, row[b - 1] + 1});
        }
    }
    return row.back();
}

void TStringDistanceFilter::Filter(TArrStudyInfo& Studies, const QString& PatientName, int Threshold) {
    const QString reference = TStudyInfo::NormalizedPatientName(PatientName);
    QHash<QString, bool> similar{{reference, true}};  // results by name, since a patient has several studies
    Studies.removeIf([&](const TStudyInfo& study) {
        const QString name = TStudyInfo::NormalizedPatientName(study.PatientName);
        // The difference in length is a lower bound for the distance, so names of 5 and 9 letters
        // are rejected at a threshold of 3 without computing it.
        if (!similar.contains(name))
            similar.insert(name, std::abs(name.size() - reference.size()) <= Threshold &&
                                     EditDistance(reference, name) <= Threshold);
        return !similar[name];
    });
}
