#pragma once

#include <memory>
#include <vector>

#include "core/LocalSettings.h"
#include "database/ImageBox.h"
#include "database/NewObjects.h"
#include "picture/measuring/Findings.h"
#include "picture/states/PresentationState.h"

class InstanceLock;

/// The reader's changes in a series that are being stored in the study database. Findings are stored together
/// with all that was stored before, so that no other state of the series goes on showing the former ones.
struct StateFile {
    /// A copy of the working state, with references to all images. After writing it is the state in the file.
    std::unique_ptr<TdcmPRObj> state;
    Findings findings;
    PRGroups groups;  ///< the kinds of values to be stored
    TStudyInfo study;
    QString seriesUid;
    QString what;  ///< study and series, as people read them

    QString Name() const { return TdcmPRObj::FileNameOf(state->Number); }
};

/// The settings at the time when the reader asked for storing.
struct StateFileOptions {
    QString version;
    TLocalSettings texts;  ///< decide on the character set
    ImageBox box;
};

/// A writer for each file. It adds the reader's changes to the states that are in the study's folder when it
/// runs, and gives the new state its number. The writers run one after the other, since each needs the files
/// of the former ones. The first one takes `lock`, since states that a colleague stores meanwhile would be
/// missing in the new ones. Keep the lock until the last writer has ended.
QList<ObjectWriter> StateWriters(const std::shared_ptr<std::vector<StateFile>>& files,
                                 const StateFileOptions& options, InstanceLock& lock);
