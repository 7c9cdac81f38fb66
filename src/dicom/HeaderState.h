#pragma once

#include "core/Files.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/HeaderReader.h"
#include "dicom/PixelAccess.h"

/// What a header object keeps besides its elements. Sequences, items and headers built in memory do without.
struct TdcmHdrObj::FileState {
    QString fileName;
    TFileAge age;
    bool forceReload = false;
    bool withPreamble = false;
    HeaderReader::Options options;
    HeaderReader::PixelPlace pixels;

    PixelAccess access;
    FrameTable frames;
};
