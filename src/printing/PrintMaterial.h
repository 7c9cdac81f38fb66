#pragma once

#include <QList>

#include "database/StudyInfo.h"
#include "picture/DisplayRules.h"

/// What the preview prints from, handed over when it opens: copies, so that the viewer may go on to other
/// studies, and nothing that is done to a page comes back to its views.
struct PrintMaterial {
    struct Series {
        QString uid;
        QList<FrameKey> images;   ///< all of them, in the order shown
        bool isDocument = false;  ///< reports or PDF documents
    };
    struct Study {
        TStudyInfo info;  ///< its caption stands above its images
        QList<Series> series;
    };
    QList<Study> studies;  ///< all that are open: the selection may come from several

    QString shownStudy, shownSeries;
    FrameKey shownImage;
    QList<FrameKey> selection;
    DisplayRules rules;

    /// An HTML page. It is printed in place of images, on as many pages as it needs; `studies` then holds the
    /// one that it tells of.
    QString report;
};
