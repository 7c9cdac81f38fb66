#pragma once

#include "database/StudyInfo.h"

/// A study that belongs to nobody, to look at where no other is: the head of Shepp and Logan, made of
/// ellipsoids, as three series of a CT. Written into the folder.
TArrStudyInfo MakeHeadStudy(const QString& folder);
