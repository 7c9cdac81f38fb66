#pragma once

#include <memory>

#include "dicom/DcmHdrObj.h"

/// The look-up table that this object has for its modality or VOI values; null without a usable one.
/// `canBeNegative`: the values to look up can be, so the first value mapped is a signed number.
std::shared_ptr<const ValueTable> ReadValueTable(const TdcmHdrObj& object, TTagArray sequence,
                                                 bool canBeNegative);

/// The colour table of a "PALETTE COLOR" image, segmented ones included.
struct ColorPalette {
    int first = 0;                         ///< pixel value of the first entry
    std::vector<quint8> red, green, blue;  ///< of equal length, never empty

    /// Null when the object has none.
    static std::shared_ptr<const ColorPalette> Read(const TdcmHdrObj& object);
    /// The number of the entry for a pixel value; beyond an end, the entry at that end.
    size_t Place(int value) const;
};
