#pragma once

#include <memory>

#include "dicom/PixelAccess.h"
#include "picture/ViewState.h"

/// Reads files for views: images, reports, PDF documents and plain pictures. Keeps the file that it read last
/// open, so that its next frame needs no search. Every thread has a reader of its own.
class ImageReader {
public:
    /// Never null and never throws: without a picture the result tells the problem, and the log the reason.
    LoadedImagePtr Read(const FrameKey& key);

private:
    void readDicom(const FrameKey& key, LoadedImage& image);
    void readPicture(LoadedImage& image) const;
    bool open(const QString& file);

    QString m_file;
    QDateTime m_fileTime;
    qint64 m_fileSize = 0;
    std::shared_ptr<const TdcmHdrObj> m_header;
    PixelAccess m_pixels;
};

/// Whether photometric interpretation and samples per pixel agree; a colour model of the YBR family has three
/// samples.
bool PixelAttributesAreCompatible(const DICOMdata& data);
