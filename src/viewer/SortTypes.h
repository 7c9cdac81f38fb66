#pragma once

#include "database/StudyInfo.h"

/// The order in which all series open, from the setting ImageSortOrder; stNone for an unknown text.
TSortDCMImage SortTypeOfSettings();
void KeepSortType(TSortDCMImage type);
