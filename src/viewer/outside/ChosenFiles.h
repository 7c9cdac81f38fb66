#pragma once

#include <QObject>
#include <QStringList>
#include <functional>

#include "viewer/ViewerParts.h"

/// What goes to a program that reads files: each file once, however many frames of it are shown.
struct ChosenFiles {
    QStringList files;
    QString studyUid;  ///< of the images on screen: results belong to it, whatever is shown by then
};

/// Those of the ticked images; without any an empty list.
ChosenFiles TickedFiles(const ViewerParts& parts);
/// Those of the series on screen, or of its whole study.
ChosenFiles ShownFiles(const ViewerParts& parts, bool wholeStudy = false);
/// Those of the ticked images, or of the series on screen when nothing is ticked.
ChosenFiles TickedFilesOrSeries(const ViewerParts& parts);

/// Starts a program in its own folder and tells when it has ended, or why it could not be started. It goes on
/// when the owner, who hears nothing of it then, or the viewer ends first.
void RunProgram(QObject* owner, const QString& file, const QStringList& arguments,
                const std::function<void(const QString& problem)>& ended);
