#pragma once

#include <memory>
#include <vector>

#include "core/LocalSettings.h"
#include "database/ImageBox.h"
#include "database/NewObjects.h"
#include "picture/measuring/Findings.h"
#include "picture/states/PresentationState.h"

class InstanceLock;

/// What the reader has changed in a series, on its way into the study database.
struct StateFile {
    /// A copy of the working state, which refers to all images; the writer leaves the state of the file.
    std::unique_ptr<TdcmPRObj> state;
    Findings findings;
    PRGroups groups;  ///< to be stored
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

/// Writers that put the changes on what the states in the study's folder say by then, and give each new state
/// a name of its own. They go one at a time: the next one must see the files of the one before. The list
/// stays until the last has written. So does the lock, which the first one takes: what a colleague stores
/// before the new states are in the study's folder would be missing in them.
QList<ObjectWriter> StateWriters(const std::shared_ptr<std::vector<StateFile>>& files,
                                 const StateFileOptions& options, InstanceLock& lock);
