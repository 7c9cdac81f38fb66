#pragma once

#include <QList>
#include <vector>

#include "database/SeriesSource.h"

/// A picture that may belong to a volume, and where it lies in the patient.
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

/// Orders the pictures of a series along their normal. Those that do not tell their place are left out, and
/// so are those that do not lie like most of them; without such a majority they are no volume. Of several at
/// one place in a row the last one counts. The volume begins with the last picture when the series goes along
/// the normal. Pictures of one place only lie `thickness` millimetres apart, when that is known.
VolumeOrder OrderVolume(const std::vector<VolumeSlice>& series, double thickness = 0);
