#pragma once

#include "database/StudyInfo.h"

/// Writes a made-up study into the folder, for when there is no other to look at: the head of Shepp and
/// Logan, made of ellipsoids, as three CT series.
TArrStudyInfo MakeHeadStudy(const QString& folder);
