// Output of a view as a file or picture.

#include <QFileInfo>
#include <cmath>

#include "core/Files.h"
#include "imageview/DocumentPanel.h"
#include "imageview/View.h"
#include "picture/PictureFile.h"
#include "picture/RenderView.h"

namespace {

// The stored pixels, 16-bit ones as unsigned modality values.
QByteArray rawPixels(const LoadedImage& image) {
    const PixelFrame& frame = *image.frame;
    // 8-bit samples go out as stored, without the modality conversion below.
    if (frame.bitsAllocated == 8) return frame.bytes;
    QByteArray raw;
    raw.reserve(frame.bytes.size());
    for (int y = 0; y < frame.rows; ++y)
        for (int x = 0; x < frame.columns; ++x) {
            const double value = ModalityValue(frame, image.info, frame.value(x, y));
            // Values outside 16 bits are cut off and do not wrap: -1000 becomes 0, and 70000
            // becomes 65535.
            const auto word = quint16(std::clamp(std::nearbyint(value), 0.0, 65535.0));
            // Low byte first, whatever the machine: 1000 (0x03E8) is written as E8 03.
            raw.append(char(word & 0xFF)).append(char(word >> 8));
        }
    return raw;
}

}  // namespace

void TdView::SaveToFile(const QString& fileName) const {
    // Upper case makes the comparison independent of how the extension is written.
    const QString type = QFileInfo(fileName).suffix().toUpper();
    if (type == "HTM" || type == "HTML") {
        // A web page is written for a report only; for an image this extension creates no file.
        if (IsReportActive()) WriteFile(fileName, m_document->Content());
    } else if (HasImage()) {
        if (type == "JPG" || type == "JPEG" || type == "BMP")
            SavePicture(RenderView(StateOf(*this), State().client, ~ViewLayers(ViewLayer::Texts)), fileName);
        else
            WriteFile(fileName, rawPixels(*State().image));
    }
}

QPoint TdView::CalculateFOVDimension(int x, int y, int& width, int& height) const {
    const QSize picture = Geometry().turnedSize();
    // Reduced before the clamps below, whose upper limit would otherwise be negative. In a picture
    // 1000 wide, a field of 200 around x = 50 starts at 0, and around x = 980 at 800.
    width = std::min(width, picture.width());
    height = std::min(height, picture.height());
    const QPointF point = (QPointF(x, y) - Geometry().position()) / Geometry().zoom();
    return {std::clamp(int(std::nearbyint(point.x() - width / 2.0)), 0, picture.width() - width),
            std::clamp(int(std::nearbyint(point.y() - height / 2.0)), 0, picture.height() - height)};
}

QImage TdView::GetFOVBitmap(int zoomPct, int x, int y, int width, int height) const {
    if (!HasImage() || width < 1 || height < 1) return {};
    const QPoint corner = CalculateFOVDimension(x, y, width, height);
    ViewState part = StateOf(*this);
    part.fitInZoom = false;
    part.zoomPct = std::clamp(zoomPct, SmallestZoomPct, LargestZoomPct);
    const double zoom = part.zoomPct / 100.0;
    // Moves the corner of the field to the origin of the new area: corner (300, 200) at 200 %
    // gives (-600, -400).
    part.position = -QPointF(corner) * zoom;
    part.client = QSize(int(std::nearbyint(width * zoom)), int(std::nearbyint(height * zoom)));
    return RenderView(part, part.client, ViewLayer::Picture | ViewLayer::Overlay | ViewLayer::Shutters);
}
