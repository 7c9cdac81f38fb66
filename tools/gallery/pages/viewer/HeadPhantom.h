#pragma once

#include "database/StudyInfo.h"

/// Writes a study of no patient into the folder, to look at when there is no other: the head of Shepp and
/// Logan, made of ellipsoids, as three CT series.
TArrStudyInfo MakeHeadStudy(const QString& folder);
