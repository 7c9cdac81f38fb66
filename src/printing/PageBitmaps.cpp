/*
 * Adjusts the channels of images, turns images into grey bytes and reads bitmap files into memory.
 * Contrast and brightness differ only in the function that fills one table of 256 values. The
 * reader goes through the file once, in order: 14 bytes of file header, the header up to the pixel
 * offset, the rows. ToImage builds those 14 bytes anew so that Qt can decode the result.
 */
#include "printing/PageBitmaps.h"

#include <QFile>
#include <QtEndian>
#include <algorithm>
#include <cstdlib>

namespace {

constexpr int fileHeader = 14, coreHeader = 12, infoHeader = 40, leastBits = 32;

// The image is RGB888 afterwards, whatever it was before. Results are clamped, so a change may
// overshoot 0 to 255.
template <class Change>
void changeChannels(QImage& bitmap, const Change& change) {
    bitmap.convertTo(QImage::Format_RGB888);
    uchar table[256];
    for (int value = 0; value < 256; ++value) table[value] = uchar(std::clamp(change(value), 0, 255));
    for (int y = 0; y < bitmap.height(); ++y) {
        uchar* line = bitmap.scanLine(y);
        // Rows are padded to multiples of four bytes, so the loop stops at 3 * width.
        for (int i = 0; i < 3 * bitmap.width(); ++i) line[i] = table[line[i]];
    }
}

template <class Number>
Number numberAt(const QByteArray& bytes, int place) {
    return qFromLittleEndian<Number>(bytes.constData() + place);
}

}  // namespace

void BitmapContrast(QImage& Bitmap, int Amount) {
    changeChannels(Bitmap, [Amount](int value) {
        // With amount 51, 177 becomes 187 and 77 becomes 67; 127 stays.
        const int difference = std::abs(value - 127) * Amount / 255;
        return value > 127 ? value + difference : value - difference;
    });
}

void BitmapBrightness(QImage& Bitmap, int Amount) {
    changeChannels(Bitmap, [Amount](int value) {
        return Amount >= 0 ? value + (255 - value) * Amount / 255 : value - value * -Amount / 255;
    });
}

QByteArray ConvertBitmapToMonochrome2(const QImage& Bitmap) {
    const QImage colours = Bitmap.convertToFormat(QImage::Format_RGB32);
    QByteArray grey(qsizetype(colours.width()) * colours.height(), Qt::Uninitialized);
    char* out = grey.data();
    for (int y = 0; y < colours.height(); ++y) {
        const auto* line = reinterpret_cast<const QRgb*>(colours.constScanLine(y));
        // The weights add up to 256, so white is still 255 after the shift.
        for (int x = 0; x < colours.width(); ++x)
            *out++ = char((qRed(line[x]) * 77 + qGreen(line[x]) * 151 + qBlue(line[x]) * 28) >> 8);
    }
    return grey;
}

std::optional<TDIB> ReadDIBFromStream(QIODevice& stream) {
    const QByteArray start = stream.read(fileHeader);
    if (start.size() != fileHeader || !start.startsWith("BM")) return {};
    const qint64 headerSize = qint64(numberAt<quint32>(start, 10)) - fileHeader;
    if (headerSize < coreHeader || headerSize >= stream.bytesAvailable()) return {};
    TDIB dib;
    dib.Header = stream.read(headerSize);
    qint64 width = 0, height = 0, depth = 0, size = 0;
    bool isPacked = false;
    const quint32 kind = numberAt<quint32>(dib.Header, 0);
    if (kind == coreHeader) {
        width = numberAt<quint16>(dib.Header, 4);
        height = numberAt<quint16>(dib.Header, 6);
        depth = numberAt<quint16>(dib.Header, 10);
    } else if (kind == infoHeader && headerSize >= infoHeader) {
        width = numberAt<qint32>(dib.Header, 4);
        // Rows stored from the top have a negative height. It is widened first, since the least
        // 32-bit number has no positive counterpart.
        height = std::abs(qint64(numberAt<qint32>(dib.Header, 8)));
        depth = numberAt<quint16>(dib.Header, 14);
        isPacked = numberAt<quint32>(dib.Header, 16) != 0;
        size = numberAt<quint32>(dib.Header, 20);
    }
    // Other kinds of header left the width at 0 and end here.
    if (width < 1 || height < 1 || height > INT_MAX) return {};
    // Rows are filled up to 32 bits: 5 pixels of 24 bits take 16 bytes, not 15.
    const qint64 line = (width * depth + 31) / 32 * 4, left = stream.bytesAvailable();
    // Dividing avoids an overflow of line * height; left + 1 then fails the check below.
    const qint64 needed = isPacked ? size : line > left / height ? left + 1 : line * height;
    if (needed < leastBits || needed > left) return {};
    dib.Bits = stream.read(needed);
    dib.Width = int(width);
    dib.Height = int(height);
    return dib;
}

std::optional<TDIB> LoadBitmapFileAsDIB(const QString& FileName) {
    QFile file(FileName);
    return file.open(QIODevice::ReadOnly) ? ReadDIBFromStream(file) : std::nullopt;
}

QImage TDIB::ToImage() const {
    QByteArray start(fileHeader, 0);
    start.replace(0, 2, "BM");
    qToLittleEndian(quint32(fileHeader + Header.size() + Bits.size()), start.data() + 2);
    qToLittleEndian(quint32(fileHeader + Header.size()), start.data() + 10);
    return QImage::fromData(start + Header + Bits, "BMP");
}
