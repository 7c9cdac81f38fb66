#pragma once

#include <QObject>
#include <QStringList>
#include <functional>

#include "viewer/ViewerParts.h"

/// Files for an outside program: each file once, however many of its frames are shown.
struct ChosenFiles {
    QStringList files;
    QString studyUid;  ///< of the images on screen: results belong to it, whatever is shown by then
};

/// The files of the marked images; an empty list without any.
ChosenFiles TickedFiles(const ViewerParts& parts);
/// The files of the series in the active view, or of its whole study.
ChosenFiles ShownFiles(const ViewerParts& parts, bool wholeStudy = false);
/// The files of the marked images, or without any those of the series in the active view.
ChosenFiles TickedFilesOrSeries(const ViewerParts& parts);

/// Starts a program in its own folder. `ended` is called when it has ended, or with the reason why it could
/// not be started; not when `owner` has been deleted by then. The program goes on when the viewer ends.
void RunProgram(QObject* owner, const QString& file, const QStringList& arguments,
                const std::function<void(const QString& problem)>& ended);
