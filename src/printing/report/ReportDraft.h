#pragma once

#include <QList>
#include <optional>

#include "printing/report/ReportFile.h"

/// The text of a report that is being written, in a file that only the user can read. It goes when the report
/// is saved or discarded, and outlives whatever else ends the program. UI thread.
struct ReportDraft {
    QString studyUid;
    QString study;   ///< for people: whose it is
    QString report;  ///< the stored report that is changed; empty: a new one
    ReportText text;
    ReportText began;  ///< what that report held before

    /// Takes the place of the study's draft. A failure is a line in the log.
    void Keep() const;
    static void Remove(const QString& studyUid);
    static std::optional<ReportDraft> Of(const QString& studyUid);
    /// What earlier sessions have left, the latest first.
    static QList<ReportDraft> All();
};
