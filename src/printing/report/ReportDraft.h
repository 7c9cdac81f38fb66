#pragma once

#include <QList>
#include <optional>

#include "printing/report/ReportFile.h"

/// The text of a report that is being written, in a file that only the user can read. The file is deleted
/// when the report is saved or discarded, and stays when the program ends in any other way. UI thread.
struct ReportDraft {
    QString studyUid;
    QString study;   ///< patient and study for people
    QString report;  ///< the stored report that is changed; empty: a new one
    ReportText text;
    ReportText began;  ///< what the stored report held before

    /// Writes the file, in place of the study's earlier draft. A failure is a line in the log.
    void Keep() const;
    static void Remove(const QString& studyUid);
    static std::optional<ReportDraft> Of(const QString& studyUid);
    /// The drafts that earlier sessions have left, the latest first.
    static QList<ReportDraft> All();
};
