/*
 * Computes a head from ellipsoids and writes it as three DICOM series, which are then read back.
 * MakeHeadStudy fills one header object per series with the elements its slices share. writeSlice
 * then adds the elements and pixels of a single slice to that object and writes the file, so the
 * shared elements have to be in place first. Each pixel is turned into a place in millimetres and
 * hounsfield gives its value there, so all three series cut through the same head.
 */
#include "HeadPhantom.h"

#include <QDir>
#include <QtEndian>
#include <array>
#include <cmath>

#include "database/ReadStudies.h"
#include "database/StudyElements.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/Tags.h"
#include "dicom/Uids.h"

namespace {

using Vector = std::array<double, 3>;

// A part of the head. `density` is added to that of the parts around it. Half axes and middle are shares of
// half the head's size, the turn is in degrees.
struct Ellipsoid {
    double density;
    Vector axes, middle;
    double turn;
};
// The densities add up. The first ellipsoid gives 1 and the second, inside it, takes off .8, which
// leaves a dense shell as the skull and about .2 within. The two turned ones bring that down to
// about 0.
constexpr Ellipsoid head[] = {
    {1, {.69, .92, .81}, {0, 0, 0}, 0},        {-.8, {.6624, .874, .78}, {0, -.0184, 0}, 0},
    {-.2, {.11, .31, .22}, {.22, 0, 0}, -18},  {-.2, {.16, .41, .28}, {-.22, 0, 0}, 18},
    {.1, {.21, .25, .41}, {0, .35, -.15}, 0},  {.1, {.046, .046, .05}, {0, .1, .25}, 0},
    {.1, {.046, .046, .05}, {0, -.1, .25}, 0}, {.1, {.046, .023, .05}, {-.08, -.605, 0}, 0},
    {.1, {.023, .023, .02}, {0, -.606, 0}, 0}, {.1, {.023, .046, .02}, {.06, -.605, 0}, 0}};
constexpr double halfSize = 110;  // millimetres

// Returns the CT value at a place in millimetres, counted from the centre of the head. It sums the
// densities of the ellipsoids that contain the place. A place in none of them is air, at -1000.
int hounsfield(const Vector& place) {
    double density = 0;
    bool isHead = false;
    for (const Ellipsoid& part : head) {
        const double angle = part.turn * M_PI / 180;
        // In DICOM patient coordinates y grows towards the back, and the table counts it the other
        // way, hence the minus sign.
        const double x = place[0] / halfSize - part.middle[0], y = -place[1] / halfSize - part.middle[1],
                     z = place[2] / halfSize - part.middle[2];
        // The place is turned back by the angle of the ellipsoid, so that it can be compared with
        // the half axes directly.
        const Vector turned{x * std::cos(angle) + y * std::sin(angle),
                            y * std::cos(angle) - x * std::sin(angle), z};
        double distance = 0;
        for (size_t i = 0; i < 3; ++i) distance += std::pow(turned[i] / part.axes[i], 2);
        // The sum of squares is at most 1 inside the ellipsoid and on its surface.
        if (distance > 1) continue;
        density += part.density;
        isHead = true;
    }
    if (!isHead) return -1000;
    // Densities above .6 occur in the skull and become 900. The others are scaled by 200 and cut
    // towards zero: 1 - .8 is a hair under .2 in binary and gives 39.
    return density > .6 ? 900 : int(density * 200);
}

struct Series {
    const char* description;
    // Directions in patient coordinates: along a row, down a column, and from one slice to the
    // next.
    Vector row, column, normal;
    int slices;
    double distance;
};
constexpr Series series[] = {{"Axial", {1, 0, 0}, {0, 1, 0}, {0, 0, 1}, 32, 5},
                             {"Coronal", {1, 0, 0}, {0, 0, -1}, {0, 1, 0}, 24, 7},
                             {"Sagittal", {0, 1, 0}, {0, 0, -1}, {1, 0, 0}, 24, 5}};
constexpr int side = 320;
// The picture is 231 mm wide, a little more than the 220 mm of the head's box, so a pixel measures
// 231 / 320 = 0.721875 mm.
constexpr double spacing = 2.1 * halfSize / side;

// DICOM separates the values of an element with a backslash. Eight significant digits keep each
// number within the 16 characters of a decimal string.
QByteArray joined(std::initializer_list<double> numbers) {
    QByteArrayList texts;
    for (const double number : numbers) texts << QByteArray::number(number, 'g', 8);
    return texts.join('\\');
}

void writeSlice(TdcmHdrObj& object, const Series& own, int slice, const QString& file) {
    // Gives the place of a pixel's centre. For axial slice 0, column 0 and row 0 lie at -160 *
    // 0.721875 = -115.5 mm, and the slice at -16 * 5 = -80 mm.
    const auto placeOf = [&](double column, double row) {
        Vector place;
        for (size_t i = 0; i < 3; ++i)
            place[i] = own.row[i] * (column - side / 2.) * spacing +
                       own.column[i] * (row - side / 2.) * spacing +
                       own.normal[i] * (slice - own.slices / 2.) * own.distance;
        return place;
    };
    // The bytes need no initial value, because the loops write two of them for each pixel, row by
    // row.
    QByteArray pixels(side * side * 2, Qt::Uninitialized);
    for (int row = 0; row < side; ++row)
        for (int column = 0; column < side; ++column)
            qToLittleEndian(qint16(hounsfield(placeOf(column, row))),
                            pixels.data() + 2 * (row * side + column));
    // The image position is the centre of the first pixel. Taking it from the same function as the
    // pixels keeps header and picture in agreement.
    const Vector corner = placeOf(0, 0);
    const std::pair<TTagArray, QByteArray> elements[] = {
        {Tag::SOPInstanceUID, GenerateUID(4).toLatin1()},
        {Tag::InstanceNumber, QByteArray::number(slice + 1)},
        {Tag::ImagePositionPatient, joined({corner[0], corner[1], corner[2]})}};
    for (const auto& [tag, value] : elements) object.AddTag(tag, value);
    object.AddTag(Tag::PixelData, pixels, "OW", "PixelData");
    object.WriteDCMHeader(file, true);
}

}  // namespace

TArrStudyInfo MakeHeadStudy(const QString& folder) {
    QDir().mkpath(folder);
    TStudyInfo study;
    study.PatientName = "Phantom^Head";
    study.PatientID = "4711-0098";
    study.PatientBD = "19680311";
    study.StudyDate = "20250514";
    study.StudyTime = "094107";
    study.StudyDescription = "Head without contrast";
    study.StudyInstanceUID = GenerateUID(2);
    // The three series share one frame of reference, which tells a viewer that their positions can
    // be compared.
    const QByteArray frame = GenerateUID(3).toLatin1();
    QStringList files;
    int number = 0;
    for (const Series& own : series) {
        // A new object for each series keeps elements of the previous one from being carried over.
        TdcmHdrObj object;
        object.SetWriteWithPreamble(true);
        WriteStudyElements(object, study);
        const std::pair<TTagArray, QByteArray> elements[] = {
            {Tag::SOPClassUID, "1.2.840.10008.5.1.4.1.1.2"},
            {Tag::Modality, "CT"},
            {Tag::ImageType, "ORIGINAL\\PRIMARY"},
            {Tag::SeriesInstanceUID, GenerateUID(3).toLatin1()},
            {Tag::SeriesNumber, QByteArray::number(++number)},
            {Tag::SeriesDescription, own.description},
            {Tag::FrameOfReferenceUID, frame},
            {Tag::ImageOrientationPatient,
             joined({own.row[0], own.row[1], own.row[2], own.column[0], own.column[1], own.column[2]})},
            {Tag::PixelSpacing, joined({spacing, spacing})},
            {Tag::SamplesPerPixel, "1"},
            {Tag::PhotometricInterpretation, "MONOCHROME2"},
            {Tag::Rows, QByteArray::number(side)},
            {Tag::Columns, QByteArray::number(side)},
            {Tag::BitsAllocated, "16"},
            {Tag::BitsStored, "16"},
            {Tag::HighBit, "15"},
            {Tag::PixelRepresentation, "1"},
            {Tag::RescaleIntercept, "0"},
            {Tag::RescaleSlope, "1"},
            {Tag::WindowCenter, "40"},
            {Tag::WindowWidth, "120"}};
        for (const auto& [tag, value] : elements) object.AddTag(tag, value);
        for (int slice = 0; slice < own.slices; ++slice) {
            // The slice is padded to three digits, so the axial files run from 1-000.dcm to
            // 1-031.dcm. File names count slices from 0, instance numbers from 1.
            files << folder + QStringLiteral("/%1-%2.dcm").arg(number).arg(slice, 3, 10, QChar('0'));
            writeSlice(object, own, slice, files.last());
        }
    }
    return ReadStudies(files, true);
}
