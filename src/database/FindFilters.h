#pragma once

#include "database/StudyInfo.h"

class TdcmHdrObj;

/// What the finds of all study databases share: the filter that a query object stands for, and when a row
/// fits a filter. An empty field fits everything.
TStudyInfo StudyFilterOf(const TdcmHdrObj& query);
TSeriesInfo SeriesFilterOf(const TdcmHdrObj& query);
TImageInfo ImageFilterOf(const TdcmHdrObj& query);

bool Fits(const TSeriesInfo& filter, const TSeriesInfo& series);
bool Fits(const TImageInfo& filter, const TImageInfo& image);
/// `filter`: a date, or a range "yyyymmdd-yyyymmdd" open at either end. `date`: as people read it here.
bool FitsDate(const QString& filter, const QString& date);
