#pragma once

#include <functional>

#include "network/DCMNetClass.h"

class PartialStudies;
class QObject;

/// What an archive has of a study, beside what is here of it. This alone decides what is fetched, and whether
/// it has come: by the archive's numbers of images, without them by its list of images.
struct StudyComparison {
    QStringList lacking;    ///< series with images that are not here
    int here = 0;           ///< images of all these series that are here, in whichever study
    int missing = 0;        ///< images that are not
    bool isCounted = true;  ///< false: of some series the archive tells neither the number nor a list
};

/// `series`: as the archive has named them; those that it counts by a list get their number. In a worker,
/// between two requests of the client. What a correction took away and somebody deleted then is lacking only
/// when its series is ticked.
StudyComparison CompareWithHere(TDCMNetClass& client, const PartialStudies& parts, const QString& study,
                                QList<TSeriesInfo>& series);

/// How many images each series has; nothing when one of them is not counted: then nobody knows the whole.
QMap<QString, int> NumbersOfImages(const QList<TSeriesInfo>& series);

/// Which of these rows, each from the archive that it names, have images that are not here.
struct MissingStudies {
    TArrStudyInfo rows;
    QStringList silent;   ///< archives that have not answered, each with the reason
    QStringList givenUp;  ///< those of them that have let all the time pass: their names
};
/// Asks the archives beside the UI thread, and gives one up that is silent for some seconds. `then` is called
/// once, later, unless the owner has gone or the answer was deleted.
QObject* FindMissing(QObject* owner, const TArrStudyInfo& rows,
                     std::function<void(const MissingStudies&)> then);
