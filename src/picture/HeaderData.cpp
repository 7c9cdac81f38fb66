/*
 * Fills an image record from a DICOM header. LoadHeaderData first copies plain elements by three
 * tables that pair a tag with a member of the record, then derives the rest: frame time, colour
 * model, plane, shutters and ultrasound regions. The tables must come first, because the later
 * steps read what they set, such as modality, rows and patient orientation. Numbers pass through
 * helpers that refuse text, infinite values and values too large for an int, so a bad element
 * leaves the field as it was. ReadShutters differs: it replaces the former shutters completely.
 */
#include "picture/HeaderData.h"

#include <QRegularExpression>
#include <QStringList>
#include <algorithm>
#include <cmath>

#include "dicom/DcmHdrObj.h"

namespace {

// Pairs an element with the text member that receives it, so a further plain text needs one more
// line in the table and no code.
struct TextField {
    TTagArray tag;
    QString DICOMdata::*field;
};

const TextField texts[] = {
    {{0x0002, 0x0010}, &DICOMdata::TransferSyntax},
    {{0x0008, 0x0008}, &DICOMdata::ImgType},
    {{0x0008, 0x0012}, &DICOMdata::ImgDate},
    {{0x0008, 0x0013}, &DICOMdata::ImgTime},
    {{0x0008, 0x0016}, &DICOMdata::SopClassUID},
    {{0x0008, 0x0018}, &DICOMdata::SopInstUID},
    {{0x0008, 0x0020}, &DICOMdata::StudyDate},
    {{0x0008, 0x0021}, &DICOMdata::SeriesDate},
    {{0x0008, 0x0022}, &DICOMdata::AcqDate},
    {{0x0008, 0x0023}, &DICOMdata::ContDate},
    {{0x0008, 0x0030}, &DICOMdata::StudyTime},
    {{0x0008, 0x0031}, &DICOMdata::SeriesTime},
    {{0x0008, 0x0032}, &DICOMdata::AcqTime},
    {{0x0008, 0x0033}, &DICOMdata::ContTime},
    {{0x0008, 0x0050}, &DICOMdata::AccessNo},
    {{0x0008, 0x0060}, &DICOMdata::modality},
    {{0x0008, 0x0070}, &DICOMdata::Manufacturer},
    {{0x0008, 0x0080}, &DICOMdata::InstName},
    {{0x0008, 0x0090}, &DICOMdata::RefPhys},
    {{0x0008, 0x1030}, &DICOMdata::StudyDescr},
    {{0x0008, 0x103E}, &DICOMdata::SerDescr},
    {{0x0008, 0x1050}, &DICOMdata::PerfPhys},
    {{0x0008, 0x1080}, &DICOMdata::AdmDiagnosis},
    {{0x0008, 0x1090}, &DICOMdata::ModelName},
    {{0x0010, 0x0010}, &DICOMdata::PatientName},
    {{0x0010, 0x0020}, &DICOMdata::PatientID},
    {{0x0010, 0x0030}, &DICOMdata::Birthdate},
    {{0x0010, 0x0040}, &DICOMdata::Sex},
    {{0x0018, 0x0010}, &DICOMdata::Contrast},
    {{0x0018, 0x0015}, &DICOMdata::BodyPart},
    {{0x0018, 0x1030}, &DICOMdata::ProtocolName},
    {{0x0018, 0x1150}, &DICOMdata::ExposureTime},
    {{0x0018, 0x1152}, &DICOMdata::Exposure},
    {{0x0018, 0x115E}, &DICOMdata::Dose},
    {{0x0018, 0x5100}, &DICOMdata::PatientPos},
    {{0x0018, 0x5101}, &DICOMdata::ViewPosition},
    {{0x0020, 0x000D}, &DICOMdata::SUID},
    {{0x0020, 0x000E}, &DICOMdata::SerInstUID},
    {{0x0020, 0x0010}, &DICOMdata::StudyID},
    {{0x0020, 0x0020}, &DICOMdata::PatientOrient},
    {{0x0020, 0x0052}, &DICOMdata::FrameOfRefUID},
    {{0x0020, 0x4000}, &DICOMdata::ImageComment},
    {{0x0028, 0x0004}, &DICOMdata::PhotometricInterpretation},
};

struct NumberField {
    TTagArray tag;
    double DICOMdata::*field;
};

const NumberField numbers[] = {
    {{0x0018, 0x0060}, &DICOMdata::kV},        {{0x0018, 0x0080}, &DICOMdata::TR},
    {{0x0018, 0x0081}, &DICOMdata::TE},        {{0x0018, 0x1151}, &DICOMdata::mA},
    {{0x0018, 0x1190}, &DICOMdata::FocalSpot}, {{0x0018, 0x6000}, &DICOMdata::sValue},
};

struct CountField {
    TTagArray tag;
    int DICOMdata::*field;
};

// These go through readCount, so decimal text is rounded and a missing element leaves the member
// unchanged.
const CountField counts[] = {
    {{0x0018, 0x1063}, &DICOMdata::FrameRate},
    {{0x0020, 0x0011}, &DICOMdata::SeriesNum},
    {{0x0020, 0x0012}, &DICOMdata::AcquNum},
    {{0x0020, 0x0013}, &DICOMdata::ImageNum},
    {{0x0028, 0x0002}, &DICOMdata::SamplesPerPixel},
    {{0x0028, 0x0006}, &DICOMdata::PlanarConfig},
    {{0x0028, 0x0010}, &DICOMdata::Rows},
    {{0x0028, 0x0011}, &DICOMdata::Cols},
    {{0x0028, 0x0100}, &DICOMdata::Allocbits_per_pixel},
    {{0x0028, 0x0101}, &DICOMdata::Storedbits_per_pixel},
    {{0x0028, 0x2110}, &DICOMdata::LossyCompression},
};

std::optional<double> number(const TdcmHdrObj& header, TTagArray tag, int value = 1) {
    bool ok = false;
    const double result = header.ReadTagValue(tag, value).toDouble(&ok);
    return ok && std::isfinite(result) ? std::optional(result) : std::nullopt;
}

void readCount(const TdcmHdrObj& header, TTagArray tag, int& field, int value = 1) {
    // The bound keeps the conversion within the range of int. Since the field is untouched on
    // failure, callers must give it a starting value.
    if (const auto n = number(header, tag, value); n && std::abs(*n) < 1e9) field = int(std::nearbyint(*n));
}

// The time of a frame in milliseconds for a header without Frame Time: the mean of the Frame Time Vector,
// whose first value belongs to no step; else by Cine Rate or Recommended Display Frame Rate.
int meanFrameTime(const TdcmHdrObj& header) {
    const QStringList times = header.ReadTagValue({0x0018, 0x1065}).split('\\');
    double sum = 0;
    for (qsizetype i = 1; i < times.size(); ++i) sum += times[i].toDouble();
    // "0\33\33\34" gives 100 / 3, which becomes 33 ms. A split text has at least one part, so a
    // single or missing value would divide by 0 without the max.
    double mean = sum / double(std::max<qsizetype>(1, times.size() - 1));
    // Cine Rate comes first, and the second rate counts just when the mean is still 0. 25 frames
    // per second give 40 ms.
    for (const TTagArray rate : {TTagArray{0x0018, 0x0040}, TTagArray{0x0008, 0x2144}})
        if (const double perSecond = header.ReadTagValue(rate).toDouble(); mean <= 0 && perSecond > 0)
            mean = 1000 / perSecond;
    // 0 stands for an unknown frame time, also when the mean is out of range.
    return mean > 0 && mean < 1e9 ? int(std::nearbyint(mean)) : 0;
}

TUSRegionArray readUSRegions(const TdcmHdrObj& header) {
    constexpr int Centimetres = 3;
    TUSRegionArray regions;
    for (int i = 1; const TdcmHdrObj* item = header.GetSubSequenceItem({0x0018, 0x6011}, i); ++i) {
        // A missing unit compares unequal as well, so a region is taken only when both axes are in
        // centimetres. Regions with time or another quantity on an axis are passed over.
        if (number(*item, {0x0018, 0x6024}) != Centimetres || number(*item, {0x0018, 0x6026}) != Centimetres)
            continue;
        // These are set anew for each item, because readCount leaves them alone when an element is
        // missing; an edge of the region before would otherwise remain.
        int left = 0, top = 0, right = 0, bottom = 0;
        readCount(*item, {0x0018, 0x6018}, left);
        readCount(*item, {0x0018, 0x601A}, top);
        readCount(*item, {0x0018, 0x601C}, right);
        readCount(*item, {0x0018, 0x601E}, bottom);
        TUSRegion region;
        region.RegionRect.setCoords(left, top, right, bottom);
        // Physical Delta has a sign that tells the direction of the axis.
        region.SpacingX = 10 * std::abs(number(*item, {0x0018, 0x602C}).value_or(0));
        // The factor turns centimetres into millimetres: a delta of -0.05 cm becomes 0.5 mm.
        // Without a delta the spacing is 0, and the region is still listed.
        region.SpacingY = 10 * std::abs(number(*item, {0x0018, 0x602E}).value_or(0));
        region.PhysicalUnit = QStringLiteral("mm");
        regions.append(region);
    }
    return regions;
}

// Gives 1 and 2 for the two grey models, 3 when nothing is recorded and 4 for names that begin
// with Y, such as YBR_FULL. Others, such as RGB, keep the value from before.
int colorModel(const QString& photometricInterpretation, int before) {
    if (photometricInterpretation == QLatin1String("MONOCHROME1")) return 1;
    if (photometricInterpretation == QLatin1String("MONOCHROME2")) return 2;
    if (photometricInterpretation.isEmpty()) return 3;
    return photometricInterpretation.startsWith('Y') ? 4 : before;
}

// Whether the image is an X-ray that enlarges the patient. Slices that are made from X-rays have a plane.
bool isProjection(const DICOMdata& record) {
    static const QStringList modalities{"CR", "DX", "DR", "MG", "RF", "RG", "XA", "PX", "IO"};
    // Reads the orientation from the record, so readPlane must have stored that of the present
    // frame before it asks.
    return modalities.contains(record.modality) && record.ImageOrientPat.isEmpty();
}

void readPlane(const TdcmHdrObj& header, int frame, DICOMdata& record) {
    const FrameTable table = header.Frames();
    // Without a frame table the plane, window and spacing keep what the caller set.
    if (!table || table->empty()) return;
    // A frame number out of range takes the nearest frame: with 10 frames, 0 gives the first and
    // 12 the last.
    const FrameInfo& info = (*table)[std::min<size_t>(size_t(std::max(1, frame)), table->size()) - 1];
    record.ImagePosPat = info.position;
    record.ImageOrientPat = info.orientation;
    record.SliceLocation = info.sliceLocation;
    record.SliceThickness = info.sliceThickness;
    // A slope of 0 would map all stored values to one, so it is read as 1.
    record.IntenScale = info.slope != 0 ? info.slope : 1;
    record.IntenIntercept = info.intercept;
    // A window without a positive width is marked as missing by NoWindow in both fields, so width
    // and centre are valid or missing together.
    const bool hasWindow = info.windowWidth > 0;
    record.WindowWidth = hasWindow ? info.windowWidth : NoWindow;
    record.WindowCenter = hasWindow ? info.windowCenter : NoWindow;
    // Images without grey values are not rescaled. If a rescale was recorded, the window is
    // replaced too, by one of width 255 around 127; otherwise the recorded window stays.
    if (!record.HasGreyValues()) {
        if (record.IntenScale != 1 || record.IntenIntercept != 0) {
            record.WindowWidth = 255;
            record.WindowCenter = 127;
        }
        record.IntenScale = 1;
        record.IntenIntercept = 0;
    }
    QString imager = header.ReadTagValue({0x0018, 0x1164});
    // A value that belongs to the frame itself takes precedence over the one at the top of the
    // header.
    if (QString own; header.GetEnhPixSpacing(frame, {0x0018, 0x1164}, own)) imager = own;
    record.PixelSpacing = ChoosePixelSpacing(ParsePixelSpacing(info.pixelSpacing, "PixelSpacing"),
                                             ParsePixelSpacing(imager, "ImagerPixelSpacing"));
    record.PixelSpacingPresent = record.PixelSpacing.HasValidPixelSpacing();
    // Plate readers give the size of a pixel on the plate as Pixel Spacing.
    const bool isCalibrated = !imager.isEmpty() || !header.ReadTagValue({0x0028, 0x0A02}).isEmpty();
    // The numbers stay the same and just the name changes, so the spacing counts as measured at
    // the detector. An Imager Pixel Spacing or a calibration type in the header prevents this.
    if (record.PixelSpacingPresent && isProjection(record) && !isCalibrated)
        record.PixelSpacing.Identifier = "ImagerPixelSpacing";
}

}  // namespace

TPixelSpacing ParsePixelSpacing(const QString& text, const QString& identifier) {
    const QStringList parts = text.split('\\');
    TPixelSpacing spacing;
    bool okX = false, okY = false;
    const double y = parts.value(0).trimmed().toDouble(&okY), x = parts.value(1).trimmed().toDouble(&okX);
    // Both numbers must be readable, so a single number gives the default spacing. "0.5\0.25"
    // gives Y = 0.5 and X = 0.25.
    if (!okX || !okY) return spacing;
    spacing.X = x;
    spacing.Y = y;
    spacing.TagString = text;
    spacing.Identifier = identifier;
    return spacing;
}

TPixelSpacing ChoosePixelSpacing(const TPixelSpacing& pixelSpacing, const TPixelSpacing& imagerPixelSpacing) {
    if (!pixelSpacing.HasValidPixelSpacing())
        return imagerPixelSpacing.HasValidPixelSpacing() ? imagerPixelSpacing : TPixelSpacing();
    // Two valid spacings that differ mean that Pixel Spacing was corrected, so it is preferred.
    return imagerPixelSpacing.HasValidPixelSpacing() && imagerPixelSpacing == pixelSpacing
               ? imagerPixelSpacing
               : pixelSpacing;
}

TPixelSpacing PixelShape(const DICOMdata& record) {
    if (record.PixelSpacing.HasValidPixelSpacing()) return record.PixelSpacing;
    TPixelSpacing shape;
    // LoadHeaderData stores the ratio times 100, so "4\3" gives Y = 400 and X = 300. These are no
    // millimetres: just their proportion has a meaning. If one half is missing or 0, the default
    // shape is returned.
    if (record.AspectRatio.x() > 0 && record.AspectRatio.y() > 0) {
        shape.Y = record.AspectRatio.x();  // the vertical size comes first
        shape.X = record.AspectRatio.y();
    }
    return shape;
}

void ReadShutters(const TdcmHdrObj& header, DICOMdata& record) {
    // Starts from 0 for each element, so a missing one clears the former value instead of keeping
    // it.
    const auto count = [&header](int element, int value = 1) {
        int result = 0;
        readCount(header, {0x0018, element}, result, value);
        return result;
    };
    record.ShutterShape = header.ReadTagValue({0x0018, 0x1600});
    // setCoords takes left, top, right, bottom, whereas the elements are numbered left, right,
    // upper, lower; hence 1606 before 1604.
    record.ShutterRect.setCoords(count(0x1602), count(0x1606), count(0x1604), count(0x1608));
    record.ShutterCircleCenter = {count(0x1610, 2), count(0x1610, 1)};  // row before column
    record.ShutterCircleRadius = count(0x1612);
    record.ShutterPolygon.clear();
    const QStringList corners = header.ReadTagValue({0x0018, 0x1620}).split('\\', Qt::SkipEmptyParts);
    // Corners come as row and column, so "10\20" becomes x = 20, y = 10. An odd number at the end
    // has no partner and is dropped.
    for (qsizetype i = 0; i + 1 < corners.size(); i += 2)
        record.ShutterPolygon += QPoint(corners[i + 1].toInt(), corners[i].toInt());
    // Brings a 16-bit grey to 8 bits: 0xFFFF becomes 255 and 0x8000 becomes 128. Clamping first
    // keeps values out of range from wrapping.
    record.ShutterGrey = std::clamp(count(0x1622), 0, 0xFFFF) >> 8;
}

void LoadHeaderData(const TdcmHdrObj& header, int frame, DICOMdata& record) {
    // An element that exists replaces the text even when its value is empty, unlike the numbers
    // below, which need a readable value.
    for (const TextField& field : texts)
        if (header.TagExists(field.tag)) record.*field.field = header.ReadTagValue(field.tag);
    for (const NumberField& field : numbers)
        if (const auto value = number(header, field.tag)) record.*field.field = *value;
    for (const CountField& field : counts) readCount(header, field.tag, record.*field.field);

    // In spite of its name this member holds milliseconds per frame. A positive value from the
    // caller also prevents the search for a mean.
    if (record.FrameRate <= 0) record.FrameRate = meanFrameTime(header);
    record.XYZdim = {record.Cols, record.Rows, header.FrameCount(), 1};
    record.XYZori = {record.Cols, record.Rows, 0};
    record.SignedPixelData = number(header, {0x0028, 0x0103}).value_or(0) != 0;
    record.Monochrome = colorModel(record.PhotometricInterpretation, record.Monochrome);
    // Each half is read separately and kept with two decimals as an integer: 1.2 becomes 120. The
    // bound of 1e6 keeps the product within int.
    for (int value : {1, 2})
        if (const auto ratio = number(header, {0x0028, 0x0034}, value); ratio && *ratio > 0 && *ratio < 1e6)
            (value == 1 ? record.AspectRatio.rx() : record.AspectRatio.ry()) =
                int(std::nearbyint(*ratio * 100));

    // Needs the modality from the tables and decides by it whether the spacing is that of the
    // detector.
    readPlane(header, frame, record);
    ReadShutters(header, record);
    // ViewGeometry recognises an animal by codes that people do not have, or by "QUADRUPED" as a third value.
    // This value is not added when the device describes the animal like a person: A, P, H and F alone are no
    // codes of animals.
    static const QRegularExpression ofPeople("[HF]|(?<!P)A|P(?![ALR])");
    // "CR\V" matches nothing in the expression and becomes "CR\V\QUADRUPED", and PA passes as a
    // code of animals. "A\F" matches and stays as it is. An empty orientation stays empty, as the
    // addition would not be its third value.
    if (header.ReadTagValue({0x0010, 0x2210}) == QLatin1String("QUADRUPED") &&
        !record.PatientOrient.isEmpty() && !record.PatientOrient.contains(ofPeople))
        record.PatientOrient += QLatin1String("\\QUADRUPED");
    record.USRegion = readUSRegions(header);
    record.HasUSRegion = !record.USRegion.isEmpty();
    // The final dot matters: it restricts the match to the classes below this root and excludes a
    // longer number that merely begins with 88.
    record.IsStructuredReport = record.SopClassUID.startsWith(QLatin1String("1.2.840.10008.5.1.4.1.1.88."));
    record.IsEncapsulatedPDF = record.SopClassUID == QLatin1String("1.2.840.10008.5.1.4.1.1.104.1");
}
