/*
 * Turns the first frame of a stored image into a small 24-bit bitmap. The data goes from the
 * loaded file through a check of its pixel header to a rendered frame, which is given a grey
 * window, scaled and written. A failure at any step ends in a log entry and no new bitmap, so the
 * caller learns nothing of it.
 */
#include "Server/Thumbnail.h"

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmimage/diregist.h>  // makes the toolkit read colour images
#include <dcmtk/dcmimgle/dcmimage.h>

#include <cstdio>
#include <memory>

#include "ServerLib/Loggers.h"
#include "codec/Codecs.h"

namespace {

constexpr int bilinear = 3;

// Grey images need a window to map their values to brightness, and colour images are left as they
// are. The file's first window is preferred. Without one, the window spans the smallest to the
// largest pixel value.
void chooseWindow(DicomImage& image) {
    const EP_Interpretation colours = image.getPhotometricInterpretation();
    if (colours != EPI_Monochrome1 && colours != EPI_Monochrome2) return;
    if (image.getWindowCount() > 0)
        image.setWindow(0);
    else
        image.setMinMaxWindow(0);
}

// Writes under a temporary name and renames at the end, so that a half-written bitmap never stands
// under the final path.
bool writeBitmap(DicomImage& image, const std::string& path) {
    const std::string temporary = path + ".part";
    FILE* file = fopen(temporary.c_str(), "wb");
    if (!file) return false;
    const bool written = image.writeBMP(file, 24) != 0;
    // The file is closed first, even when writing failed, and an error on closing counts as a
    // failure, since buffered data may only reach the disk then.
    if ((fclose(file) == 0) && written && rename(temporary.c_str(), path.c_str()) == 0) return true;
    remove(temporary.c_str());
    return false;
}

}  // namespace

void CreateThumbnail(uint32_t associationId, const std::string& dicomFile, const std::string& thumbnailFile,
                     int width) {
    SCP_LOG(TRACE, associationId, "Create thumbnail at " << thumbnailFile);
    const auto failed = [&](const char* reason) {
        SCP_LOG(WARN, associationId,
                "Failed to create thumbnail for '" << dicomFile << "' (" << reason << ")");
    };
    DcmFileFormat file;
    const OFCondition loaded = Codecs::loadFile(file, dicomFile);
    if (loaded.bad()) return failed(loaded.text());
    // The toolkit does not check what a header says about its pixels.
    if (!FrameLayout::check(Codecs::readFrameHeader(*file.getDataset())))
        return failed(DicomImage::getString(EIS_InvalidValue));
    // Only the first frame comes into memory.
    DicomImage image(&file, file.getDataset()->getOriginalXfer(), CIF_UsePartialAccessToPixelData, 0UL, 1UL);
    if (image.getStatus() != EIS_Normal) return failed(DicomImage::getString(image.getStatus()));
    chooseWindow(image);
    // Height 0 lets the toolkit derive the height from the width: 1000 x 500 square pixels at
    // width 100 become 100 x 50.
    const std::unique_ptr<DicomImage> scaled(
        image.createScaledImage(static_cast<unsigned long>(width), 0, bilinear, 1));
    if (!scaled)
        SCP_LOG(WARN, associationId, "Could not scale image (out of memory)");
    else if (writeBitmap(*scaled, thumbnailFile))
        SCP_LOG(TRACE, associationId, "Thumbnail file '" << thumbnailFile << "' created");
    else
        failed("writing bitmap failed");
}
