#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "core/LocalSettings.h"
#include "database/Registration.h"
#include "picture/states/PresentationState.h"

/// A copy of a working state on its way into the study database.
struct StateFile {
    std::unique_ptr<TdcmPRObj> state;
    TStudyInfo study;
    QString seriesUid;
    QString what;                      ///< study and series, for people
    std::optional<PlacedFile> placed;  ///< nothing: it was not written, the reason is in the log

    QString Name() const { return TdcmPRObj::FileNameOf(state->Number); }
};

/// What the settings say, as they were when the reader asked.
struct StateFileOptions {
    QString workFolder, version;
    TLocalSettings texts;  ///< for the character set
    PlacingOptions placing;
};

/// Writes each state under a name of its own and puts the files into their places; their rows follow. States
/// without a number get the lowest free one. Takes its time: for a worker, and one at a time, as the next one
/// must see the files of the one before.
void PlaceStates(std::vector<StateFile>& files, const StateFileOptions& options);
