#pragma once

#include <memory>

#include "dicom/Frames.h"

class TprivatePRContainer;
struct TStudyInfo;

/// The presentation states that readers have stored for a study. For a worker.
std::shared_ptr<const TprivatePRContainer> StoredStates(const TStudyInfo& study);

/// Saves a frame as a JPEG file in its full size, turned as `states` say, with its side at the top. It has
/// the window in which a view first shows it, since people outside cannot change the one that a reader has
/// chosen for a finding. Any thread. Throws Error.
void SaveWholePicture(const FrameKey& frame, const TprivatePRContainer& states, const QString& fileName);
