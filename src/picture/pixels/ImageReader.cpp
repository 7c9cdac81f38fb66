/*
 * Fills a LoadedImage from a file and picks the way by the file's suffix: documents are taken as
 * bytes, plain pictures go through Qt, and the rest is read as DICOM. The DICOM way first makes
 * sure that the kept header and pixel access belong to the file as it is on disk, then settles the
 * kind of object before it asks for pixels. Failures travel in the result's problem, and a
 * standard exception from any of these steps ends in Read. The header and pixel access change from
 * call to call, so one reader serves one call at a time.
 */
#include "picture/pixels/ImageReader.h"

#include <QFile>
#include <QFileInfo>
#include <QImageReader>
#include <algorithm>

#include "core/Logger.h"
#include "database/ReportPages.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/DcmPDFObj.h"
#include "dicom/HeaderReader.h"
#include "dicom/SopClasses.h"
#include "picture/HeaderData.h"
#include "picture/pixels/ColorSchemes.h"
#include "picture/pixels/CommonWindow.h"

namespace {

void log(TLogLevel level, const QString& message) {
    TLogger::getInstance()->Log(level, QStringLiteral("TdView"), message);
}

// Replaces each 8-bit index by three colour bytes, so the result has three times the bytes. The
// overlay can go along because columns and rows stay the same.
PixelFramePtr inColors(const PixelFrame& frame, const ColorTable& palette) {
    auto result = std::make_shared<PixelFrame>();
    result->columns = frame.columns;
    result->rows = frame.rows;
    result->samples = 3;
    result->highest = 255;
    result->overlay = frame.overlay;
    result->bytes.resize(frame.bytes.size() * 3);
    char* out = result->bytes.data();
    for (char index : frame.bytes) {
        // A char may have a sign: without the cast, index 200 would look up entry -56.
        const QRgb color = palette[quint8(index)];
        *out++ = char(qRed(color));
        *out++ = char(qGreen(color));
        *out++ = char(qBlue(color));
    }
    return result;
}

PixelFramePtr frameOf(const QImage& picture) {
    const QImage rgb = picture.convertToFormat(QImage::Format_RGB888);
    auto frame = std::make_shared<PixelFrame>();
    frame->columns = rgb.width();
    frame->rows = rgb.height();
    frame->samples = 3;
    frame->highest = 255;
    frame->bytes.reserve(qsizetype(rgb.width()) * rgb.height() * 3);
    // Qt pads each scan line to a multiple of four bytes, while a frame has no gaps between its
    // rows. At a width of 5, only 15 of the 16 bytes are copied.
    for (int y = 0; y < rgb.height(); ++y)
        frame->bytes.append(reinterpret_cast<const char*>(rgb.constScanLine(y)), qsizetype(rgb.width()) * 3);
    return frame;
}

// A file that cannot be opened and one without content both give an empty array; Read reports
// either as missing.
QByteArray contentOf(const QString& name) {
    QFile file(name);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

}  // namespace

bool PixelAttributesAreCompatible(const DICOMdata& data) {
    const QString& model = data.PhotometricInterpretation;
    if (model == QLatin1String("MONOCHROME1") || model == QLatin1String("MONOCHROME2") ||
        model == QLatin1String("PALETTE COLOR"))
        return data.SamplesPerPixel == 1;
    return data.SamplesPerPixel == 3 && (model == QLatin1String("RGB") || data.Monochrome == 4);
}

LoadedImagePtr ImageReader::Read(const FrameKey& key) {
    auto image = std::make_shared<LoadedImage>();
    image->key = key;
    const QFileInfo info(key.file);
    image->fileTime = info.lastModified();
    image->fileSize = info.size();
    // Upper case makes "pdf" and "PDF" the same. A file with an unknown suffix, or with none, is
    // taken for DICOM.
    const QString type = info.suffix().toUpper();
    try {
        if (type == "HTM" || type == "HTML" || type == "PDF") {
            image->kind = type == "PDF" ? LoadedImage::Kind::Pdf : LoadedImage::Kind::Report;
            image->document = contentOf(key.file);
            if (image->document.isEmpty()) image->problem = LoadedImage::Problem::Missing;
        } else if (type == "JPG" || type == "JPEG" || type == "BMP") {
            readPicture(*image);
        } else {
            readDicom(key, *image);
        }
    } catch (const std::exception& e) {
        log(LOG_ERROR, QStringLiteral("Unable to read ") + key.text(key.frame) + ": " + e.what());
        // The frame is already set when the palette is read, so an exception there would otherwise
        // leave pixels in a result that reports a problem.
        image->frame = image->picture = nullptr;
        image->problem = LoadedImage::Problem::Undecodable;
    }
    return image;
}

bool ImageReader::open(const QString& name) {
    const QFileInfo info(name);
    // Time and size are compared as well, so that a file overwritten under the same name is read
    // anew.
    if (m_header && name == m_file && info.lastModified() == m_fileTime && info.size() == m_fileSize)
        return true;
    m_pixels.Close();
    m_file = name;
    m_fileTime = info.lastModified();
    m_fileSize = info.size();
    auto read = std::make_shared<TdcmHdrObj>();
    HeaderReader::ReadUpToPixels(*read, name);
    if (!read->IsValid()) {
        // Without a header the test at the top fails, so the next call tries the same file again.
        m_header = nullptr;
        return false;
    }
    read->Frames();  // made here, so that the threads that share the header only read it
    // This has to come before the header is stored, because m_header points to a const object.
    GiveFramesAWindow(*read, m_pixels);
    m_header = std::move(read);
    return true;
}

void ImageReader::readDicom(const FrameKey& key, LoadedImage& image) {
    if (!open(key.file)) {
        image.problem =
            QFile::exists(key.file) ? LoadedImage::Problem::NoDicom : LoadedImage::Problem::Missing;
        log(LOG_ERROR, QStringLiteral("Unable to read the header of ") + key.file);
        return;
    }
    image.header = m_header;
    image.frameCount = m_header->FrameCount();
    // Frames count from 1. A request for frame 12 of 10 gives frame 10, and the key in the result
    // then says 10.
    image.key.frame = std::clamp(key.frame, 1, image.frameCount);
    LoadHeaderData(*m_header, image.key.frame, image.data);
    // The table may be shorter than the frame count: frame 5 with three entries takes the last
    // one, index 2.
    if (const FrameTable table = m_header->Frames(); table && !table->empty())
        image.info = (*table)[std::min<size_t>(size_t(image.key.frame), table->size()) - 1];

    // Documents and reports are settled before rows and columns are tested, since they need no
    // pixels.
    if (image.data.IsEncapsulatedPDF) {
        image.kind = LoadedImage::Kind::Pdf;
        image.document = TdcmPDFObj::DocumentOf(*m_header);
        if (image.document.isEmpty()) image.problem = LoadedImage::Problem::NoPicture;
        return;
    }
    if (IsSRSOPClass(image.data.SopClassUID)) {
        image.kind = LoadedImage::Kind::Report;
        image.document = ReportPage(key.file);
        if (image.document.isEmpty()) image.problem = LoadedImage::Problem::Undecodable;
        return;
    }
    if (image.data.Rows < 1 || image.data.Cols < 1) {
        image.problem = LoadedImage::Problem::NoPicture;
        return;
    }
    // These tags are Float Pixel Data and Double Float Pixel Data, while the frames here are
    // handled as whole numbers of 8 or 16 bits.
    if (m_header->TagExists({0x7FE0, 0x0008}) || m_header->TagExists({0x7FE0, 0x0009})) {
        image.problem = LoadedImage::Problem::FloatValues;
        return;
    }
    if (!PixelAttributesAreCompatible(image.data)) {
        log(LOG_ERROR,
            QStringLiteral("Unable to display the image. The image pixel attributes descriptions are "
                           "incompatible (Photometric Interpretation: %1, Samples per Pixel: %2).")
                .arg(image.data.PhotometricInterpretation)
                .arg(image.data.SamplesPerPixel));
        image.problem = LoadedImage::Problem::Undecodable;
        return;
    }
    image.frame = m_pixels.ReadFrame(*m_header, image.key.frame);
    if (!image.frame) {
        image.problem = LoadedImage::Problem::Undecodable;
        return;
    }
    // Both pointers share one frame unless a palette applies. Then `picture` has the colours and
    // `frame` keeps the stored indices. Indices of 16 bits are not replaced.
    image.picture = image.frame;
    if (image.data.PhotometricInterpretation == QLatin1String("PALETTE COLOR") && image.frame->samples == 1 &&
        image.frame->bitsAllocated == 8)
        if (const auto palette = PaletteOf(*m_header)) image.picture = inColors(*image.frame, *palette);
}

void ImageReader::readPicture(LoadedImage& image) const {
    // Cameras make pictures beyond Qt's own limit of 128 MB; damaged files still cannot ask for everything.
    constexpr int largestPictureInMB = 1024;
    // The limit holds for the whole process. A static initialiser runs once, even when several
    // threads arrive together.
    static const bool limited = (QImageReader::setAllocationLimit(largestPictureInMB), true);
    Q_UNUSED(limited)
    QImageReader reader(image.key.file);
    // The content decides, not the suffix: a JPEG file named .bmp is still read.
    reader.setDecideFormatFromContent(true);
    // Applies the orientation stored in the file, which can swap width and height. The sizes
    // further down therefore come from the turned picture.
    reader.setAutoTransform(true);
    const QImage picture = reader.read();
    if (picture.isNull()) {
        log(LOG_ERROR,
            QStringLiteral("Error reading image %1: %2").arg(image.key.file, reader.errorString()));
        image.problem =
            QFile::exists(image.key.file) ? LoadedImage::Problem::Undecodable : LoadedImage::Problem::Missing;
        return;
    }
    image.frame = image.picture = frameOf(picture);
    // There is no header to read these from, so they are set to match what frameOf makes: three
    // samples of 8 bits.
    image.data.SamplesPerPixel = 3;
    image.data.PhotometricInterpretation = QStringLiteral("RGB");
    image.data.Monochrome = 3;
    image.data.Allocbits_per_pixel = image.data.Storedbits_per_pixel = 8;
    image.data.Cols = picture.width();
    image.data.Rows = picture.height();
    image.data.XYZdim = {picture.width(), picture.height(), 1, 1};
    image.data.XYZori = {picture.width(), picture.height(), 0};
    image.data.WindowWidth = image.data.WindowCenter = NoWindow;
}
