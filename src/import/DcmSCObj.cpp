/*
 * Builds DICOM secondary capture objects from a picture or from raw pixels and writes them to a
 * file. Both ways of loading clear the dataset through InitializeDataset, which sets new UIDs and
 * the elements that describe the pixel format; SetPixels then adds the size and the pixels.
 * CreateDcmImage runs the whole sequence for a picture of a known study: load, add the study's
 * elements, add the values of its place in the study, save. The order matters, because loading
 * throws away what the dataset held before.
 */
#include "import/DcmSCObj.h"

#include <QFile>
#include <QFileInfo>
#include <QImageReader>
#include <QRandomGenerator>
#include <QtEndian>
#include <algorithm>

#include "core/Logger.h"
#include "database/StudyElements.h"
#include "dicom/MetaInformation.h"
#include "dicom/Tags.h"
#include "dicom/Uids.h"

namespace {

constexpr const char* secondaryCapture = "1.2.840.10008.5.1.4.1.1.7";
constexpr int highest12 = 4095;

int mean(QRgb pixel) {
    return (qRed(pixel) + qGreen(pixel) + qBlue(pixel)) / 3;
}

// Writes one pixel. High grey values are dark, as in MONOCHROME1.
void putPixel(TSCType type, QRgb pixel, char* target) {
    // White gives the lowest grey value and black the highest: with 16 bits a mean of 255 is
    // stored as 65535 - 65280 = 255 and a mean of 0 as 65535. The 8-bit case reads the green
    // channel alone, which equals the mean when the picture is grey.
    switch (type) {
        case SC_8bit:
            *target = char(255 - qGreen(pixel));
            break;
        case SC_12bit: {
            // A picture has 8 bits of grey. Noise in the other four bits hides the steps between its grey
            // values.
            const int value = highest12 - 16 * mean(pixel) + int(QRandomGenerator::global()->bounded(16));
            // Black needs the clamp: 4095 plus noise of up to 15 would reach 4110, beyond the 12
            // bits declared in BitsStored. White lies between 15 and 30.
            qToLittleEndian(quint16(std::clamp(value, 0, highest12)), target);
            break;
        }
        case SC_16bit:
            qToLittleEndian(quint16(65535 - 256 * mean(pixel)), target);
            break;
        case SC_24bit:
            target[0] = char(qRed(pixel));
            target[1] = char(qGreen(pixel));
            target[2] = char(qBlue(pixel));
            break;
    }
}

}  // namespace

int BytesPerPixel(TSCType type) {
    return type == SC_8bit ? 1 : type == SC_24bit ? 3 : 2;
}

TdcmSCObj::TdcmSCObj() {
    Dataset.SetWriteWithPreamble(true);
}

void TdcmSCObj::InitializeDataset(TSCType type, const char* greyInterpretation) {
    Dataset.Clear();
    const std::pair<TTagArray, QByteArray> common[] = {
        {Tag::SpecificCharacterSet, "ISO_IR 100"},
        {Tag::ImageType, "ORIGINAL\\PRIMARY\\OTHER"},
        {Tag::SOPClassUID, secondaryCapture},
        {Tag::SOPInstanceUID, GenerateUID(4).toLatin1()},
        {Tag::StudyInstanceUID, GenerateUID(2).toLatin1()},
        {Tag::SeriesInstanceUID, GenerateUID(3).toLatin1()},
        {Tag::Modality, "OT"},
        {Tag::Manufacturer, InstallationManufacturer().toLatin1()},
        {Tag::ConversionType, "WSD"},
        {Tag::Laterality, {}},
        {Tag::PatientOrientation, {}},
        {Tag::PixelRepresentation, "0"},
        {Tag::RescaleIntercept, "0"},
        {Tag::RescaleSlope, "1"},
        {Tag::RescaleType, "US"},
    };
    for (const auto& [tag, value] : common) Dataset.AddTag(tag, value);
    WriteDayOfMaking(Dataset);

    const bool isColour = type == SC_24bit;
    // Twelve bits are kept in two bytes: BitsAllocated 16, BitsStored 12, HighBit 11. Colour has 8
    // bits in each of its three samples, so SC_24bit falls into the last case.
    const int stored = type == SC_12bit ? 12 : type == SC_16bit ? 16 : 8;
    Dataset.AddTag(Tag::SamplesPerPixel, isColour ? "3" : "1");
    Dataset.AddTag(Tag::PhotometricInterpretation, isColour ? "RGB" : greyInterpretation);
    Dataset.AddTag(Tag::BitsAllocated, stored == 8 ? "8" : "16");
    Dataset.AddTag(Tag::BitsStored, QByteArray::number(stored));
    Dataset.AddTag(Tag::HighBit, QByteArray::number(stored - 1));
    if (!isColour) return;
    Dataset.AddTag(Tag::PlanarConfiguration, "0");
    Dataset.AddTag(Tag::WindowCenter, "127");
    Dataset.AddTag(Tag::WindowWidth, "256");
}

void TdcmSCObj::SetPixels(const QByteArray& pixels, TSCType type, int rows, int columns) {
    Dataset.AddTag(Tag::Rows, QByteArray::number(rows));
    Dataset.AddTag(Tag::Columns, QByteArray::number(columns));
    Dataset.AddTag(Tag::PixelData, pixels, type == SC_8bit || type == SC_24bit ? "OB" : "OW", "PixelData");
}

bool TdcmSCObj::LoadImage(const QImage& picture, TSCType type) {
    InitializeDataset(type, "MONOCHROME1");
    // The dataset is cleared before this test, so after a null picture it has no PixelData and
    // SaveSCObject refuses to write it.
    if (picture.isNull()) return false;
    const QImage source = picture.convertToFormat(QImage::Format_RGB32);
    const int size = BytesPerPixel(type);
    // Rows follow each other without padding and target moves on by one pixel's bytes at each
    // step, so the loops fill the whole uninitialized buffer.
    QByteArray pixels(qsizetype(source.width()) * source.height() * size, Qt::Uninitialized);
    char* target = pixels.data();
    for (int row = 0; row < source.height(); ++row) {
        const auto* line = reinterpret_cast<const QRgb*>(source.constScanLine(row));
        for (int column = 0; column < source.width(); ++column, target += size)
            putPixel(type, line[column], target);
    }
    SetPixels(pixels, type, source.height(), source.width());
    return true;
}

bool TdcmSCObj::LoadImage(const QString& fileName, TSCType type, int rows, int columns) {
    const QString extension = QFileInfo(fileName).suffix().toUpper();
    if (extension == "BMP") return LoadImage(QImageReader(fileName, "bmp").read(), type);
    if (extension != "RAW" || rows <= 0 || columns <= 0) return false;

    // Widened before the multiplication: 40000 rows by 30000 columns in 16 bits are 2.4 billion
    // bytes, more than an int holds. A longer file is accepted, and the bytes after this length
    // are ignored.
    const qint64 length = qint64(rows) * columns * BytesPerPixel(type);
    QFile file(fileName);
    if (!file.open(QFile::ReadOnly) || file.size() < length) {
        TLogger::getInstance()->LogError(
            QStringLiteral("%1 holds %2 of %3 bytes").arg(fileName).arg(file.size()).arg(length),
            "TdcmSCObj.LoadImage");
        return false;
    }
    const QByteArray pixels = file.read(length);
    if (pixels.size() != length) return false;
    InitializeDataset(type, "MONOCHROME2");
    SetPixels(pixels, type, rows, columns);
    return true;
}

bool TdcmSCObj::SaveSCObject(const QString& fileName) const {
    return Dataset.TagExists(Tag::PixelData) && Dataset.WriteDCMHeader(fileName, true);
}

bool CreateDcmImage(const QImage& picture, TSCType type, const TStudyInfo& study, const NewImagePlace& place,
                    const QString& outputFile) {
    // If the capture failed, an older file of this name would pass for the new one.
    if (QFile::exists(outputFile) && !QFile::remove(outputFile)) return false;
    TdcmSCObj capture;
    if (!capture.LoadImage(picture, type)) return false;
    TdcmHdrObj& dataset = capture.Dataset;
    WriteStudyElements(dataset, study);
    // When the description cannot be added in the dataset's present character set, the dataset is
    // converted to UTF-8 (ISO_IR 192) and the description is added again.
    if (!dataset.AddTagUnicode(Tag::SeriesDescription, place.seriesDescription, dataset.GetRootCharset())) {
        dataset.ConvertCharacterSet("ISO_IR 192");
        dataset.AddTagUnicode(Tag::SeriesDescription, place.seriesDescription, "ISO_IR 192");
    }
    if (place.isCapture) dataset.AddTag(Tag::ImageType, "DERIVED\\SECONDARY");
    dataset.AddTag(Tag::PatientOrientation, place.patientOrientation.toLatin1());
    if (place.isLossy) dataset.AddTag(TTagArray{0x0028, 0x2110}, "01");
    // The caller's UIDs are written here over those that InitializeDataset generated.
    dataset.AddTag(Tag::SeriesInstanceUID, place.seriesUid.toLatin1());
    dataset.AddTag(Tag::SeriesNumber, QByteArray::number(place.seriesNumber));
    dataset.AddTag(Tag::SOPInstanceUID, place.sopUid.toLatin1());
    dataset.AddTag(Tag::InstanceNumber, QByteArray::number(place.imageNumber));
    return capture.SaveSCObject(outputFile);
}
