#pragma once

#include <QSet>

#include "database/SeriesSource.h"

/// Functions for both kinds of SeriesSource: studies of the database, and studies in files.

FramePlane makePlane(const QString& orientation, const QString& position);
/// The plane of one frame, counted from 1.
FramePlane makePlane(const FrameTable& frames, int frame);

struct SlicePlace {
    QString location, orientation, position;  ///< as the file has them
};
/// The positions of images along their series: their slice locations or, when one image has none, the places
/// of their planes. The two are never mixed, since they count from different points.
std::vector<double> slicePositions(const std::vector<SlicePlace>& slices);

/// The series that are ticked while others are not; empty when all are to be shown.
QSet<QString> tickedSeries(const TStudyInfo& study);

/// The parameters of SeriesSource::Files and Planes, under which a source keeps its answers.
struct SeriesRequest {
    QString series;
    int sequence;
    TSortDCMImage order;

    bool operator==(const SeriesRequest&) const = default;
};
inline size_t qHash(const SeriesRequest& request, size_t seed = 0) {
    return qHashMulti(seed, request.series, request.sequence, int(request.order));
}

struct SeriesAnswer {
    std::shared_ptr<const SeriesFiles> files;
    std::shared_ptr<const std::vector<FramePlane>> planes;
};
