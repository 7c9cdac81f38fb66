#pragma once

#include <QList>
#include <vector>

#include "database/SeriesSource.h"

/// A picture that may belong to a volume, and its position in the patient.
struct VolumeSlice {
    FrameKey key;
    FramePlane plane;
};

/// The slices of a volume from its first to its last.
struct VolumeOrder {
    QList<FrameKey> slices;
    double spacing = 0;  ///< in tenths of a millimetre; 0: the pictures are no volume
    bool isUniform = true;
};

/// Orders the pictures of a series along their normal. Leaves out pictures without a position, and those that
/// are not parallel to most of them. When no normal has a majority, there is no volume. Of several successive
/// pictures at one position the last one counts. When the positions go along the normal, the volume
/// begins with the last picture. When all positions are equal or unknown, all pictures are taken to be
/// `thickness` millimetres apart, if that is given.
VolumeOrder OrderVolume(const std::vector<VolumeSlice>& series, double thickness = 0);
