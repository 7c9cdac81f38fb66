#pragma once

#include "codec/FrameLayout.h"
#include "dicom/DcmHdrObj.h"

/// The bytes of one frame as they come out of the file or the decoder, little endian.
struct StoredFrame {
    QByteArray bytes;
    QString colorModel;
    bool isSubsampled = false;  ///< whether two pixels are stored as Y0 Y1 Cb Cr
    int firstBit = 0;           ///< with one bit for each pixel: where the frame begins in the first byte
};

/// What the header says of its frames, checked; nothing, with a reason, when no picture can be made of it.
std::optional<FrameLayout> CheckedLayout(const TdcmHdrObj& header, QString& reason);

/// Reads a frame, counted from 0. `dataset` is only used when header.NeedsToolkitForPixels(). Empty bytes,
/// with a reason, on failure; never fewer than the layout needs.
StoredFrame ReadStoredFrame(const TdcmHdrObj& header, IDcmDataset* dataset, const FrameLayout& layout,
                            quint32 frame, QString& reason);
