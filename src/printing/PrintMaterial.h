#pragma once

#include <QList>

#include "database/StudyInfo.h"
#include "picture/DisplayRules.h"

/// The studies and images for the preview, set when it opens. They are copies, so that the viewer may go on
/// to other studies, and changes to a page never reach its views.
struct PrintMaterial {
    struct Series {
        QString uid;
        QList<FrameKey> images;   ///< all images of the series, in the order shown
        bool isDocument = false;  ///< the series has reports or PDF documents
    };
    struct Study {
        TStudyInfo info;  ///< the study's caption is printed above its images
        QList<Series> series;
    };
    QList<Study> studies;  ///< all open studies, since selected images may come from several

    QString shownStudy, shownSeries;
    FrameKey shownImage;
    QList<FrameKey> selection;
    DisplayRules rules;

    /// An HTML page that is printed in place of images, on as many pages as it needs. `studies` then holds
    /// only the report's study.
    QString report;
};
