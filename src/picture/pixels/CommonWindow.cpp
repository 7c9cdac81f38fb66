#include "picture/pixels/CommonWindow.h"

#include <algorithm>

#include "dicom/PixelAccess.h"
#include "picture/pixels/GreyTable.h"
#include "picture/pixels/WindowChoice.h"

namespace {

// The most that is read before the first picture appears.
constexpr qint64 plainBytes = 16'000'000, compressedBytes = 4'000'000;
constexpr qint64 mostFrames = 16;

bool hasWindow(const FrameInfo& info) {
    return info.windowWidth > 0 || info.voiTable;
}

}  // namespace

void GiveFramesAWindow(const TdcmHdrObj& header, PixelAccess& pixels) {
    const qint64 count = header.FrameCount();
    if (count < 2 || !header.ReadTagValue(0x0028, 0x0004).startsWith("MONOCHROME")) return;
    // No other thread has the table yet, so it can be changed.
    const auto table = std::const_pointer_cast<std::vector<FrameInfo>>(header.Frames());
    if (!table || table->empty() || std::any_of(table->cbegin(), table->cend(), hasWindow)) return;

    const qint64 bytes = header.ReadTagValue(0x0028, 0x0010).toLongLong() *
                         header.ReadTagValue(0x0028, 0x0011).toLongLong() *
                         (header.ReadTagValue(0x0028, 0x0100).toInt() / 8);
    if (bytes < 1) return;  // single bits are black and white
    const qint64 most = header.NeedsToolkitForPixels() ? compressedBytes : plainBytes;
    const qint64 looks = std::clamp<qint64>(most / bytes, 1, std::min(mostFrames, count));
    double lowest = 0, highest = 0;
    for (qint64 i = 0; i < looks; ++i) {
        const qint64 frame = looks > 1 ? i * (count - 1) / (looks - 1) : count / 2;
        const PixelFramePtr picture = pixels.ReadFrame(header, int(frame) + 1);
        if (!picture && i > 0) break;  // the file ends before this frame
        if (!picture || picture->samples != 1) return;
        const FrameInfo& info = (*table)[std::min(size_t(frame), table->size() - 1)];
        GreyScale grey;
        if (info.slope != 0) grey.slope = info.slope;
        grey.intercept = info.intercept;
        grey.modalityTable = info.modalityTable;
        if (HoldsGreys(*picture, grey)) return;
        const GreyWindow own = ComputedWindow(*picture, grey, false);
        const double low = own.center - own.width / 2;
        const double high = low + (own.width < 1 ? own.width : own.width - 1);
        lowest = i == 0 ? low : std::min(lowest, low);
        highest = i == 0 ? high : std::max(highest, high);
    }
    // Like the window of a single frame: values that span less than 1, such as those of diffusion maps, get a
    // width of just that span, also when one of the frames is empty.
    const double span = highest - lowest;
    for (FrameInfo& info : *table) {
        info.windowWidth = span > 0 && span < 1 ? span : span + 1;
        info.windowCenter = lowest + info.windowWidth / 2;
    }
}
