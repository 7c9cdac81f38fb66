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
    /// Called when a report was stored. `mayBeSent`: it is approved, and not being sent to the study's
    /// archive already. Many archives keep the first form of an object, so that they must not get a draft.
    virtual void ReportStored(const QString& file, const QString& studyUid, bool mayBeSent) = 0;
    /// Shows a line that disappears by itself.
    virtual void Tell(const QString& text) = 0;
};
