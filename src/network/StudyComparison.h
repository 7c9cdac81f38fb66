#pragma once

#include <functional>

#include "network/DCMNetClass.h"

class PartialStudies;
class QObject;

/// Compares what an archive has of a study with what is here. Every retrieve decides by this what to fetch,
/// and whether all has arrived. The archive's numbers of images count. For a series that is partly here, the
/// archive's list of images counts when there is no number, or fewer images are here.
struct StudyComparison {
    QStringList lacking;    ///< series with images that are not here
    int here = 0;           ///< images of all these series that are here, in whichever study
    int missing = 0;        ///< images that are not here
    bool isCounted = true;  ///< false when the number of images is unknown for some series
};

/// Compares `series`, which the archive has named, with the images stored here. If the images of a series had
/// to be listed, their number is written into it. A series that was deleted after a correction had moved it
/// to another study counts as lacking only when it is ticked.
///
/// Call on a worker thread, between two requests of the client.
StudyComparison CompareWithHere(TDCMNetClass& client, const PartialStudies& parts, const QString& study,
                                QList<TSeriesInfo>& series);

/// How many images each series has. Empty when the number of one of them is unknown.
QMap<QString, int> NumbersOfImages(const QList<TSeriesInfo>& series);

/// The answer of FindMissing: the rows whose archives have images that are not here.
struct MissingStudies {
    TArrStudyInfo rows;
    QStringList silent;   ///< archives that have not answered, each with the reason
    QStringList givenUp;  ///< names of the archives that were silent for too long
};
/// Asks the archives beside the UI thread, and gives up one that is silent for some seconds. `then` is called
/// once, later, unless the owner or the returned object has been deleted.
QObject* FindMissing(QObject* owner, const TArrStudyInfo& rows,
                     std::function<void(const MissingStudies&)> then);
