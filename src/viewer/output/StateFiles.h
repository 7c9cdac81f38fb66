#pragma once

#include <memory>
#include <vector>

#include "core/LocalSettings.h"
#include "database/ImageBox.h"
#include "database/NewObjects.h"
#include "picture/states/PresentationState.h"

/// A copy of a working state on its way into the study database.
struct StateFile {
    std::unique_ptr<TdcmPRObj> state;
    TStudyInfo study;
    QString seriesUid;
    QString what;  ///< study and series, for people

    QString Name() const { return TdcmPRObj::FileNameOf(state->Number); }
};

/// What the settings say, as they were when the reader asked.
struct StateFileOptions {
    QString version;
    TLocalSettings texts;  ///< for the character set
    ImageBox box;
};

/// Writers that give each state a name of its own. States without a number get the lowest free one, so that
/// they go one at a time: the next one must see the files of the one before. The list stays until the last
/// has written.
QList<ObjectWriter> StateWriters(const std::shared_ptr<std::vector<StateFile>>& files,
                                 const StateFileOptions& options);
