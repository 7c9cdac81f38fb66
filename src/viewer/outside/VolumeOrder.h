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

/// Orders the pictures of a series along their normal. Pictures without a position are left out, and so are
/// those that are not parallel to most of them; without such a majority there is no volume. Of several
/// pictures in a row at one position the last one counts. When the positions go along the normal, the volume
/// begins with the last picture. When no two positions differ, or none is known, all pictures are taken to be
/// `thickness` millimetres apart, if that is given.
VolumeOrder OrderVolume(const std::vector<VolumeSlice>& series, double thickness = 0);
