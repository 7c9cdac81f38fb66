#pragma once

#include <QObject>
#include <QStringList>
#include <functional>

#include "viewer/ViewerParts.h"

/// Files for an outside program: each file once, however many of its frames are shown.
struct ChosenFiles {
    QStringList files;
    QString studyUid;  ///< the study on the screen when the program starts; it gets the results
};

/// The files of the marked images; empty when none are marked.
ChosenFiles TickedFiles(const ViewerParts& parts);
/// The files of the series in the active view, or of its whole study.
ChosenFiles ShownFiles(const ViewerParts& parts, bool wholeStudy = false);
/// The files of the marked images or, when none are marked, of the series in the active view.
ChosenFiles TickedFilesOrSeries(const ViewerParts& parts);

/// Starts a program in its own folder. Calls `ended` when it has ended, or with the reason why it could not
/// be started, unless `owner` has been deleted by then. The program goes on when the viewer ends.
void RunProgram(QObject* owner, const QString& file, const QStringList& arguments,
                const std::function<void(const QString& problem)>& ended);
