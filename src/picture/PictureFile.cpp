#include "picture/PictureFile.h"

#include <QBuffer>
#include <QFileInfo>
#include <QImageWriter>
#include <atomic>

#include "core/Error.h"
#include "core/Files.h"
#include "picture/pixels/Rows.h"

namespace {

constexpr int jpegQuality = 90;  // so that lines and texts stay readable

// Qt's name for the format of this ending; null for endings that are not supported.
const char* formatOf(const QString& extension) {
    static constexpr std::pair<const char*, const char*> formats[] = {
        {".JPG", "jpeg"}, {".JPEG", "jpeg"}, {".BMP", "bmp"}, {".TIF", "tiff"}, {".TIFF", "tiff"}};
    for (const auto& [ending, format] : formats)
        if (extension.compare(QLatin1String(ending), Qt::CaseInsensitive) == 0) return format;
    return nullptr;
}

// Gives grey pictures one byte for each pixel: a quarter of the work, and a third of the file. Others stay as
// they are.
QImage withoutColour(const QImage& picture) {
    if (picture.format() != QImage::Format_RGB32) return picture;
    QImage grey(picture.size(), QImage::Format_Grayscale8);
    uchar* const lines = grey.bits();
    std::atomic<bool> hasColour = false;
    ForRows(0, picture.height(), [&](int begin, int end) {
        for (int y = begin; y < end && !hasColour; ++y) {
            const auto* in = reinterpret_cast<const QRgb*>(picture.constScanLine(y));
            uchar* out = lines + y * grey.bytesPerLine();
            QRgb differences = 0;  // bits in which red, green and blue differ
            for (int x = 0; x < picture.width(); ++x) {
                differences |= (in[x] ^ in[x] >> 8) & 0xFFFF;
                out[x] = uchar(in[x]);
            }
            if (differences) hasColour = true;
        }
    });
    return hasColour ? picture : grey;
}

}  // namespace

bool IsSupportedExportExtension(const QString& extension) {
    return formatOf(extension) != nullptr;
}

void SavePicture(const QImage& picture, const QString& fileName) {
    const QString extension = "." + QFileInfo(fileName).suffix();
    const char* format = formatOf(extension);
    if (!format)
        throw Error("File extension (" + extension.toUpper() + ") is not a supported export format.");
    if (picture.isNull()) throw Error(fileName + " was not written: there is no picture");
    // Written into memory first, since Qt's writers of pictures do not notice a full disc.
    const QImage written = withoutColour(picture);
    QBuffer content;
    content.buffer().reserve(written.sizeInBytes() + 4096);
    content.open(QIODevice::WriteOnly);
    QImageWriter writer(&content, format);
    writer.setQuality(jpegQuality);
    if (!writer.write(written)) throw Error(fileName + ": " + writer.errorString());
    WriteFile(fileName, content.data());
}
