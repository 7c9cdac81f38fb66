#pragma once

#include <QList>
#include <QString>

#include "database/StudyInfo.h"
#include "database/StudyRecords.h"

class TSQLiteConnection;

/// What can be shown of an object.
enum class ObjectKind { Picture, Report, Nothing };

/// What can be shown of objects of this class. Older presentation objects, waveforms, raw measurements and
/// the like are neither pictures nor reports.
ObjectKind kindOfObject(const QString& sopClassUid);

/// One entry of a series list: an object and one of its frames.
struct ListedImage {
    const TImage* image;
    ObjectKind kind;
    int frame = 1;
};

/// What a series of the database shows, in display order: each picture, each frame of a multi-frame image,
/// each report. sequence -1: not split. Valid until the cache changes. Throws std::out_of_range for a
/// sub-sequence that does not exist.
QList<ListedImage> listSeries(TSQLiteConnection& connection, const QString& seriesUid, TSortDCMImage order,
                              int sequence);

/// Writes the HTML page of a report beside its file, for callers that need a file. Others use ReportPage.
void makeReportPage(const QString& reportFile);
