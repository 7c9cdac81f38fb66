/*
 * Collects the image files that are to go to an outside program and starts such programs. The
 * active view decides which study is meant and, unless images are marked, which series. Image keys
 * can name single frames, so each list is reduced to distinct files before it is returned.
 */
#include "viewer/outside/ChosenFiles.h"

#include <QFileInfo>
#include <QProcess>

#include "viewer/ActiveView.h"
#include "viewer/ImageSelection.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/StudyModel.h"

ChosenFiles TickedFiles(const ViewerParts& parts) {
    ChosenFiles chosen{{}, parts.placement.PlaceOf(parts.active.View()).studyUid};
    for (const FrameKey& key : MarkedImages(parts)) chosen.files << key.file;
    // Ten marked frames of one multi-frame file give ten equal paths, of which one remains.
    chosen.files.removeDuplicates();
    return chosen;
}

ChosenFiles ShownFiles(const ViewerParts& parts, bool wholeStudy) {
    const SeriesPlace shown = parts.placement.PlaceOf(parts.active.View());
    ChosenFiles chosen{{}, shown.studyUid};
    for (const SeriesPlace& place : parts.studies.Places(parts.studies.IndexOf(shown.studyUid))) {
        // Without wholeStudy only the series on the screen passes; with it, each series of the
        // study does.
        if (!wholeStudy && place.seriesUid != shown.seriesUid) continue;
        for (const SeriesEntry& entry : parts.studies.Files(place)->entries)
            chosen.files << FrameKey::parse(entry.key).file;
    }
    chosen.files.removeDuplicates();
    return chosen;
}

ChosenFiles TickedFilesOrSeries(const ViewerParts& parts) {
    const ChosenFiles ticked = TickedFiles(parts);
    return ticked.files.isEmpty() ? ShownFiles(parts) : ticked;
}

void RunProgram(QObject* owner, const QString& file, const QStringList& arguments,
                const std::function<void(const QString& problem)>& ended) {
    auto* process = new QProcess;  // has no parent, since destroying it would end the program
    process->setWorkingDirectory(QFileInfo(file).path());
    // With null devices the program gets no input to wait for, cannot block on a full pipe that
    // nobody reads, and does not lose its streams when the viewer ends.
    process->setStandardInputFile(QProcess::nullDevice());
    process->setStandardOutputFile(QProcess::nullDevice());
    process->setStandardErrorFile(QProcess::nullDevice());
    // Tied to owner, so `ended` is not called after owner has been deleted. The exit code is not
    // looked at: any end counts as an end without a problem.
    QObject::connect(process, &QProcess::finished, owner, [ended] { ended({}); });
    QObject::connect(process, &QProcess::finished, process, &QObject::deleteLater);
    QObject::connect(process, &QProcess::errorOccurred, owner,
                     [process, ended](QProcess::ProcessError error) {
                         // QProcess sends finished() after all other errors.
                         if (error != QProcess::FailedToStart) return;
                         // A program that failed to start sends no finished(), so the process
                         // object is released here.
                         process->deleteLater();
                         ended(process->program() + ": " + process->errorString());
                     });
    process->start(file, arguments);
}
