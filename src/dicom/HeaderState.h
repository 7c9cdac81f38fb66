#pragma once

#include "core/Files.h"
#include "dicom/DICOM.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/HeaderReader.h"

// What a header object keeps besides its elements. Sequences, items and headers built in memory do without.
struct TdcmHdrObj::FileState {
    QString fileName;
    TFileAge age;
    bool forceReload = false;
    bool withPreamble = false;
    HeaderReader::Options options;
    HeaderReader::PixelPlace pixels;

    DatasetPtr dataset;
    bool isDatasetLoaded = false;
    FrameTable frames;
    QString colorModel;

    void ForgetPixels() {
        dataset.reset();
        isDatasetLoaded = false;
        frames.reset();
        colorModel.clear();
    }
};
