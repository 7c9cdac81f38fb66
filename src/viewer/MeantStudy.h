#pragma once

#include <QString>

struct ViewerParts;

/// Returns the study for a report or a dictation: the one that is being read. When a newer study of the
/// patient is open, which is easily forgotten after a look at the prior one, asks which of them is meant.
/// Empty when the reader cancels.
QString AskForMeantStudy(const ViewerParts& parts);
