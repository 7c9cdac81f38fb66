#pragma once

#include "database/StudyInfo.h"

/// The interface by which the report writer uses the window that shows the study. The diagnostic window
/// implements it.
class IReportedStudy {
public:
    virtual ~IReportedStudy() = default;
    virtual TStudyInfo ActiveStudy() const = 0;
    /// The image or report in the active view; may be empty.
    virtual QString ShownFile() const = 0;
    /// Called when a report was stored. `sent`: it is already being sent to the study's archive.
    virtual void ReportStored(const QString& file, const QString& studyUid, bool sent) = 0;
    /// Shows a line that disappears by itself.
    virtual void Tell(const QString& text) = 0;
};
