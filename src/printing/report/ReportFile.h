#pragma once

#include <QString>
#include <vector>

#include "dicom/DcmSRObj.h"

/// The content of a report as the physician has written it.
struct ReportText {
    QString technique, observation, summary;
    QString observer, verifier, institution;
    bool isComplete = false, isVerified = false;

    bool IsLocked() const { return isComplete && isVerified; }
    bool operator==(const ReportText&) const = default;
};

/// Reports as objects of their study. Any thread.
namespace ReportFile {

/// Whether the file is a Basic Text report, the kind that can be changed here.
bool IsReport(const QString& file);
/// Whether another program has written the report: changed here, it would lose what this program does not
/// know.
bool IsForeignReport(const QString& file);
ReportText Read(const QString& file);

struct Order {
    ReportText text;
    QString base;          ///< an image of the study, which names patient and study
    int seriesNumber = 1;  ///< for a new report
    QString characterSet;
    QString captions[3];  ///< "Technique", "Observation", "Summary" as the physician sees them
    QString report{};     ///< the report whose text is replaced; empty: a new one is made
    /// The study's series, for programs that make documents of reports.
    std::vector<TExtendedSRItem> series{};
    ReportText began{};  ///< what `report` held when the physician began to write on it
};
/// Writes the report. A changed one keeps its UIDs, but gets the patient that the image names now. When
/// somebody else has changed or approved it meanwhile, that text stays, and this one becomes a report of its
/// own. Texts that do not fit the character set bring the whole object into UTF-8. Throws Error.
void Write(const Order& order, const QString& file);

}  // namespace ReportFile
