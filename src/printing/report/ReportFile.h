#pragma once

#include <QString>
#include <vector>

#include "dicom/DcmSRObj.h"

/// What a physician has written, apart from any window.
struct ReportText {
    QString technique, observation, summary;
    QString observer, verifier, institution;
    bool isComplete = false, isVerified = false;

    bool IsLocked() const { return isComplete && isVerified; }
    bool operator==(const ReportText&) const = default;
};

/// Reports as objects of their study. Any thread.
namespace ReportFile {

/// Whether the file is a report of this kind, which can be written on.
bool IsReport(const QString& file);
/// A report of any kind that another program has written: it would lose what this one does not know.
bool IsForeignReport(const QString& file);
ReportText Read(const QString& file);

struct Order {
    ReportText text;
    QString base;          ///< an object of the study, or the report that is written on
    int seriesNumber = 1;  ///< of a new report
    QString characterSet;
    QString captions[3];    ///< "Technique", "Observation", "Summary" as the physician sees them
    bool writesOn = false;  ///< `base` gets this text in place of its own
    std::vector<TExtendedSRItem> series{};  ///< of the study, for programs that make documents of reports
    ReportText began{};                     ///< what `base` held when the physician began to write on it
};
/// Writes the object; one that is written on keeps its UIDs. Where somebody else has changed or approved it
/// meanwhile, his text stays, and this one becomes a report of its own. Texts that do not fit the character
/// set bring the whole object into UTF-8. Throws Error.
void Write(const Order& order, const QString& file);

}  // namespace ReportFile
