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
    /// A copy of the working state, with references to all images. After writing, the state that is in the
    /// file.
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

/// A writer for each file. It adds the reader's changes to what the states in the study's folder say when it
/// runs, and gives the new state its number. The writers run one after the other, since each has to see the
/// files of those before. The first one takes the lock: without it, what a colleague stores before the new
/// states are in the study's folder would be missing in them. Keep the lock until the last one has written.
QList<ObjectWriter> StateWriters(const std::shared_ptr<std::vector<StateFile>>& files,
                                 const StateFileOptions& options, InstanceLock& lock);
