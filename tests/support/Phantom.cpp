/*
 * Builds DICOM images from simple formulas and saves them, so that a test can ask the same
 * formulas what a reader must find. Phantom::write() fills a fresh dataset for one file after
 * another: patient and study, series, the part that depends on the kind, then the pixels from
 * value(). The helpers pass DCMTK's results to check(), which turns a failure into an exception. A
 * file is saved uncompressed first, and a DCMTK program then converts it in place when another
 * transfer syntax is wanted. The public fields steer both the files and the answers of value() and
 * position(), so they must stay the same between writing and comparing.
 */
#include "support/Phantom.h"

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dctk.h>

#include <QDir>
#include <QProcess>
#include <stdexcept>
#include <vector>

namespace {

// The syntax in which write() saves. It must name the same one as EXS_LittleEndianExplicit there,
// because write() calls convert() for any other text, and converterFor() has no entry for this
// one.
constexpr const char* explicitLittleEndian = "1.2.840.10008.1.2.1";

// The bits of one stored sample. The highest bit is not kept here, because putPixels() derives it
// as stored - 1.
struct Depth {
    int allocated, stored;
    bool isSigned;
};

// The stored bits must hold the results of value() and markerValue() for the same kind: 14 bits
// end at 16383, 12 bits at 4095, and 8 bits at 255. CT is signed because its pattern begins at
// -1000.
Depth depthOf(Phantom::Kind kind) {
    switch (kind) {
        case Phantom::CT:
            return {16, 16, true};
        case Phantom::Radiograph:
            return {16, 14, false};
        case Phantom::MR:
        case Phantom::EnhancedMR:
            return {16, 12, false};
        default:
            return {8, 8, false};
    }
}

void check(const OFCondition& condition, const QString& what) {
    if (condition.bad()) throw std::runtime_error(what.toStdString() + ": " + condition.text());
}

// A UID may have 64 characters. The cut at 58 leaves room for what is appended later:
// sopInstanceUid() adds a dot and the slice number, so numbers of up to five digits fit (58 + 1 +
// 5 = 64).
QString newUid(const char* root) {
    char uid[100];
    return QString::fromLatin1(dcmGenerateUniqueIdentifier(uid, root)).left(58);
}

// A number as text for DICOM, which allows 16 characters.
QString decimal(double value) {
    // Ten significant digits keep within the limit: the sign, "1.234567891" and "e-05" make 1 + 11
    // + 4 = 16 characters.
    return QString::number(value, 'g', 10);
}

// The backslash separates the values of one DICOM element, so {1.25, 0.8} becomes "1.25\0.8".
QString decimals(std::initializer_list<double> values) {
    QStringList texts;
    for (double value : values) texts << decimal(value);
    return texts.join('\\');
}

// The text goes in as UTF-8, which the default characterSet, ISO_IR 192, declares. An element that
// is already there is replaced.
void put(DcmItem& item, const DcmTagKey& tag, const QString& value) {
    check(item.putAndInsertString(tag, value.toUtf8().constData()), "element");
}

void putNumber(DcmItem& item, const DcmTagKey& tag, int value) {
    check(item.putAndInsertUint16(tag, Uint16(value)), "element");
}

// Finds the item or creates it, so repeated calls with the same number give the same item. Numbers
// count from 0. The parent owns the item, and the reference is valid only as long as the parent
// keeps it.
DcmItem& itemOf(DcmItem& parent, const DcmTagKey& sequence, int number = 0) {
    DcmItem* item = nullptr;
    check(parent.findOrCreateSequenceItem(sequence, item, number), "sequence");
    return *item;
}

void putCode(DcmItem& parent, const DcmTagKey& sequence, const char* value, const char* scheme,
             const char* meaning) {
    DcmItem& item = itemOf(parent, sequence);
    put(item, DCM_CodeValue, value);
    put(item, DCM_CodingSchemeDesignator, scheme);
    put(item, DCM_CodeMeaning, meaning);
}

// Depends on the phantom alone and not on the slice, so the files of one series agree on their
// patient and study. Phantoms with a copied studyUid need the other study fields copied as well to
// agree in the same way.
void putPatientAndStudy(DcmItem& d, const Phantom& p) {
    put(d, DCM_SpecificCharacterSet, p.characterSet);
    put(d, DCM_PatientName, p.patientName);
    put(d, DCM_PatientID, p.patientId);
    put(d, DCM_PatientBirthDate, p.birthDate);
    put(d, DCM_PatientSex, p.sex);
    put(d, DCM_StudyInstanceUID, p.studyUid);
    put(d, DCM_StudyDate, p.studyDate);
    put(d, DCM_StudyTime, p.studyTime);
    put(d, DCM_StudyID, p.studyId);
    put(d, DCM_AccessionNumber, p.accessionNumber);
    put(d, DCM_ReferringPhysicianName, "");
    put(d, DCM_StudyDescription, p.studyDescription);
}

// For a multi-frame kind write() calls this once with slice 0, which gives the instance number 1.
// Otherwise slice 3 becomes instance number 4, and its SOP instance UID ends in ".4" too.
void putSeries(DcmItem& d, const Phantom& p, int slice) {
    put(d, DCM_SOPClassUID, p.sopClassUid());
    put(d, DCM_SOPInstanceUID, p.sopInstanceUid(slice));
    put(d, DCM_SeriesInstanceUID, p.seriesUid);
    put(d, DCM_Modality, p.modality());
    put(d, DCM_SeriesNumber, QString::number(p.seriesNumber));
    put(d, DCM_SeriesDescription, p.seriesDescription);
    put(d, DCM_SeriesDate, p.studyDate);
    put(d, DCM_SeriesTime, p.studyTime);
    put(d, DCM_Manufacturer, "Phantom");
    // A body part without sides needs no Laterality.
    put(d, DCM_BodyPartExamined, p.kind == Phantom::MR || p.kind == Phantom::EnhancedMR ? "HEAD" : "CHEST");
    put(d, DCM_InstanceNumber, QString::number(slice + 1));
    put(d, DCM_ContentDate, p.studyDate);
    put(d, DCM_ContentTime, p.studyTime);
    put(d, DCM_AcquisitionNumber, "1");
}

// DICOM wants the direction of a row first and that of a column second. The default is
// "1\0\0\0\1\0".
QString orientation(const Phantom& p) {
    return decimals({p.rowDirection[0], p.rowDirection[1], p.rowDirection[2], p.columnDirection[0],
                     p.columnDirection[1], p.columnDirection[2]});
}

// The image position is the centre of the first pixel, not its outer corner, which is why column 0
// and row 0 go in without a shift of half a pixel. Slice 2 of a default phantom gives
// "-30\-40\56".
QString positionText(const Phantom& p, int slice) {
    const Phantom::Point corner = p.position(0, 0, slice);
    return decimals({corner[0], corner[1], corner[2]});
}

// Used where each slice is a file of its own. Pixel spacing names the distance between rows first,
// so the default is "1.25\0.8" and a swap would stretch the picture. The thickness equals the
// slice distance, which means that neighbouring slices touch without a gap.
void putPlane(DcmItem& d, const Phantom& p, int slice) {
    put(d, DCM_FrameOfReferenceUID, p.frameOfReferenceUid);
    put(d, DCM_PositionReferenceIndicator, "");
    put(d, DCM_ImageOrientationPatient, orientation(p));
    put(d, DCM_ImagePositionPatient, positionText(p, slice));
    put(d, DCM_PixelSpacing, decimals({p.rowSpacing, p.columnSpacing}));
    put(d, DCM_SliceThickness, decimal(p.sliceDistance));
    put(d, DCM_PatientPosition, "HFS");
}

void putWindow(DcmItem& d, const Phantom& p) {
    put(d, DCM_WindowCenter, decimal(p.windowCenter));
    put(d, DCM_WindowWidth, decimal(p.windowWidth));
}

// Slope and intercept reach the file for CT and enhanced MR only, as the other kinds do not call
// this. They change what a reader calculates from the pixels, never the stored values that value()
// returns.
void putRescale(DcmItem& d, const Phantom& p, const char* type) {
    put(d, DCM_RescaleIntercept, decimal(p.intercept));
    put(d, DCM_RescaleSlope, decimal(p.slope));
    if (type) put(d, DCM_RescaleType, type);
}

void putCt(DcmItem& d, const Phantom& p, int slice) {
    put(d, DCM_ImageType, "ORIGINAL\\PRIMARY\\AXIAL");
    put(d, DCM_KVP, "120");
    putPlane(d, p, slice);
    putRescale(d, p, "HU");
    putWindow(d, p);
}

void putMr(DcmItem& d, const Phantom& p, int slice) {
    put(d, DCM_ImageType, "ORIGINAL\\PRIMARY\\OTHER");
    put(d, DCM_ScanningSequence, "SE");
    put(d, DCM_SequenceVariant, "NONE");
    put(d, DCM_ScanOptions, "");
    put(d, DCM_MRAcquisitionType, "2D");
    put(d, DCM_RepetitionTime, "500");
    put(d, DCM_EchoTime, "15");
    put(d, DCM_EchoTrainLength, "1");
    putPlane(d, p, slice);
    putWindow(d, p);
}

void putUltrasound(DcmItem& d, const Phantom& p) {
    put(d, DCM_ImageType, "ORIGINAL\\PRIMARY");
    put(d, DCM_PatientOrientation, "");
    put(d, DCM_LossyImageCompression, "00");
    // A single picture ends here. A clip also needs its timing: 40 ms for a frame, which is 25
    // frames in a second, and a pointer that tells readers which element holds this time.
    if (p.kind != Phantom::UltrasoundClip) return;
    put(d, DCM_FrameTime, "40");
    check(d.putAndInsertTagKey(DCM_FrameIncrementPointer, DCM_FrameTime), "element");
}

// Writes no orientation or position, so a reader cannot place this picture in space. The spacing
// stands as imager pixel spacing, which is measured at the detector and not in the patient.
void putRadiograph(DcmItem& d, const Phantom& p) {
    put(d, DCM_ImageType, "ORIGINAL\\PRIMARY");
    put(d, DCM_PatientOrientation, "");
    put(d, DCM_ViewPosition, "PA");
    put(d, DCM_KVP, "");
    put(d, DCM_PlateID, "");
    put(d, DCM_ImagerPixelSpacing, decimals({p.rowSpacing, p.columnSpacing}));
    putWindow(d, p);
}

// Holds what is equal for all frames. The orientation belongs here because the frames are
// parallel; their positions differ and come from putFrameGroups(). The frame type repeats the
// image type that putEnhancedMr() writes, and the two must be changed together.
void putSharedMrGroups(DcmItem& d, const Phantom& p) {
    DcmItem& shared = itemOf(d, DCM_SharedFunctionalGroupsSequence);
    put(itemOf(shared, DCM_PlaneOrientationSequence), DCM_ImageOrientationPatient, orientation(p));
    DcmItem& anatomy = itemOf(shared, DCM_FrameAnatomySequence);
    put(anatomy, DCM_FrameLaterality, "U");
    putCode(anatomy, DCM_AnatomicRegionSequence, "12738006", "SCT", "Brain");
    DcmItem& type = itemOf(shared, DCM_MRImageFrameTypeSequence);
    put(type, DCM_FrameType, "DERIVED\\PRIMARY\\T1\\NONE");
    put(type, DCM_PixelPresentation, "MONOCHROME");
    put(type, DCM_VolumetricProperties, "VOLUME");
    put(type, DCM_VolumeBasedCalculationTechnique, "NONE");
    put(type, DCM_ComplexImageComponent, "MAGNITUDE");
    put(type, DCM_AcquisitionContrast, "T1");
}

// Fills the item of one frame; the item number is the frame counted from 0, so the items stand in
// the order in which putPixels() stores the frames.
void putFrameGroups(DcmItem& d, const Phantom& p, int frame) {
    DcmItem& groups = itemOf(d, DCM_PerFrameFunctionalGroupsSequence, frame);
    DcmItem& content = itemOf(groups, DCM_FrameContentSequence);
    put(content, DCM_FrameAcquisitionDateTime, p.studyDate + p.studyTime);
    put(content, DCM_FrameReferenceDateTime, p.studyDate + p.studyTime);
    check(content.putAndInsertFloat64(DCM_FrameAcquisitionDuration, 20), "element");
    put(content, DCM_StackID, "1");
    check(content.putAndInsertUint32(DCM_InStackPositionNumber, Uint32(frame + 1)), "element");
    // One index for each pointer in putDimensions(), in the same order: the stack, then the place
    // in it. Both count from 1, so frame 2 gets {1, 3}.
    const Uint32 index[] = {1, Uint32(frame + 1)};
    check(content.putAndInsertUint32Array(DCM_DimensionIndexValues, index, 2), "element");
    put(itemOf(groups, DCM_PlanePositionSequence), DCM_ImagePositionPatient, positionText(p, frame));
    DcmItem& measures = itemOf(groups, DCM_PixelMeasuresSequence);
    put(measures, DCM_PixelSpacing, decimals({p.rowSpacing, p.columnSpacing}));
    put(measures, DCM_SliceThickness, decimal(p.sliceDistance));
    putRescale(itemOf(groups, DCM_PixelValueTransformationSequence), p, "US");
    // A window of its own for each frame: the width grows by one.
    DcmItem& window = itemOf(groups, DCM_FrameVOILUTSequence);
    put(window, DCM_WindowCenter, decimal(p.windowCenter));
    // With the default width of 2000, frame 3 gets 2003. A reader that takes the window of the
    // wrong frame therefore shows a different number.
    put(window, DCM_WindowWidth, decimal(p.windowWidth + frame));
}

// Declares the two dimensions by which the frames are sorted. The same UID ties both index items
// to the organization item. Both pointers name elements of the frame content sequence, which is
// where putFrameGroups() puts them.
void putDimensions(DcmItem& d, const Phantom& p) {
    const QString uid = p.frameOfReferenceUid + ".1";
    put(itemOf(d, DCM_DimensionOrganizationSequence), DCM_DimensionOrganizationUID, uid);
    const DcmTagKey pointers[] = {DCM_StackID, DCM_InStackPositionNumber};
    for (int i = 0; i < 2; ++i) {
        DcmItem& index = itemOf(d, DCM_DimensionIndexSequence, i);
        put(index, DCM_DimensionOrganizationUID, uid);
        check(index.putAndInsertTagKey(DCM_DimensionIndexPointer, pointers[i]), "element");
        check(index.putAndInsertTagKey(DCM_FunctionalGroupPointer, DCM_FrameContentSequence), "element");
    }
}

// Position, spacing, rescale and window are missing at this level on purpose: they stand in the
// groups of the frames, and a reader has to look there.
void putEnhancedMr(DcmItem& d, const Phantom& p) {
    put(d, DCM_ImageType, "DERIVED\\PRIMARY\\T1\\NONE");
    put(d, DCM_PixelPresentation, "MONOCHROME");
    put(d, DCM_VolumetricProperties, "VOLUME");
    put(d, DCM_VolumeBasedCalculationTechnique, "NONE");
    put(d, DCM_ComplexImageComponent, "MAGNITUDE");
    put(d, DCM_AcquisitionContrast, "T1");
    put(d, DCM_AcquisitionDateTime, p.studyDate + p.studyTime);
    check(d.putAndInsertFloat64(DCM_AcquisitionDuration, 100), "element");
    put(d, DCM_ManufacturerModelName, "Phantom");
    put(d, DCM_DeviceSerialNumber, "1");
    put(d, DCM_SoftwareVersions, "1");
    put(d, DCM_ContentQualification, "RESEARCH");
    put(d, DCM_ResonantNucleus, "1H");
    put(d, DCM_KSpaceFiltering, "NONE");
    check(d.putAndInsertFloat64(DCM_MagneticFieldStrength, 1.5), "element");
    put(d, DCM_ApplicableSafetyStandardAgency, "IEC");
    put(d, DCM_BurnedInAnnotation, "NO");
    put(d, DCM_LossyImageCompression, "00");
    put(d, DCM_PresentationLUTShape, "IDENTITY");
    put(d, DCM_FrameOfReferenceUID, p.frameOfReferenceUid);
    put(d, DCM_PositionReferenceIndicator, "");
    put(d, DCM_PatientPosition, "HFS");
    check(d.insertEmptyElement(DCM_AcquisitionContextSequence), "sequence");
    putDimensions(d, p);
    putSharedMrGroups(d, p);
    for (int frame = 0; frame < p.slices; ++frame) putFrameGroups(d, p, frame);
}

// Stores the slices from firstSlice to lastSlice, both included, in one pixel element. The loops
// fix the order: slice, row, column, then sample. The colour samples of a pixel thus lie side by
// side, as planar configuration 0 says.
void putPixels(DcmItem& d, const Phantom& p, int firstSlice, int lastSlice) {
    const Depth depth = depthOf(p.kind);
    const int samples = p.isColour() ? 3 : 1;
    putNumber(d, DCM_Rows, p.rows);
    putNumber(d, DCM_Columns, p.columns);
    putNumber(d, DCM_SamplesPerPixel, samples);
    put(d, DCM_PhotometricInterpretation, samples == 3 ? "RGB" : "MONOCHROME2");
    if (samples == 3) putNumber(d, DCM_PlanarConfiguration, 0);
    putNumber(d, DCM_BitsAllocated, depth.allocated);
    putNumber(d, DCM_BitsStored, depth.stored);
    putNumber(d, DCM_HighBit, depth.stored - 1);
    putNumber(d, DCM_PixelRepresentation, depth.isSigned);
    if (p.isMultiFrame()) put(d, DCM_NumberOfFrames, QString::number(p.slices));

    std::vector<Uint16> words;
    std::vector<Uint8> bytes;
    for (int slice = firstSlice; slice <= lastSlice; ++slice)
        for (int row = 0; row < p.rows; ++row)
            for (int column = 0; column < p.columns; ++column)
                for (int sample = 0; sample < samples; ++sample) {
                    // A negative CT value keeps its bits in the cast: -1000 is stored as 64536,
                    // and the signed pixel representation makes a reader see -1000 again.
                    const int value = p.value(column, row, slice, sample);
                    if (depth.allocated == 16)
                        words.push_back(Uint16(value));
                    else
                        bytes.push_back(Uint8(value));
                }
    // A DICOM value has an even length. One RGB frame of 3 x 3 pixels has 27 bytes and gets one
    // more; for 16 bits this vector is empty and stays so.
    if (bytes.size() % 2) bytes.push_back(0);
    check(depth.allocated == 16 ? d.putAndInsertUint16Array(DCM_PixelData, words.data(), words.size())
                                : d.putAndInsertUint8Array(DCM_PixelData, bytes.data(), bytes.size()),
          "pixels");
}

// The slice matters only for CT and MR, which have a position in each file.
void putModality(DcmItem& d, const Phantom& p, int slice) {
    switch (p.kind) {
        case Phantom::CT:
            putCt(d, p, slice);
            break;
        case Phantom::MR:
            putMr(d, p, slice);
            break;
        case Phantom::Ultrasound:
        case Phantom::UltrasoundClip:
            putUltrasound(d, p);
            break;
        case Phantom::EnhancedMR:
            putEnhancedMr(d, p);
            break;
        case Phantom::Radiograph:
            putRadiograph(d, p);
            break;
    }
}

// DCMTK's program that writes a transfer syntax, and its arguments.
QStringList converterFor(const QString& syntax) {
    // The first text is the program, the rest are its options. "+un" keeps the SOP instance UID in
    // the lossy conversions; with a new one the file would no longer match sopInstanceUid().
    const QString base = "1.2.840.10008.1.2";
    if (syntax == base) return {"dcmconv", "+ti"};
    if (syntax == base + ".2") return {"dcmconv", "+tb"};
    if (syntax == base + ".1.99") return {"dcmconv", "+td"};
    if (syntax == base + ".5") return {"dcmcrle"};
    if (syntax == base + ".4.50") return {"dcmcjpeg", "+eb", "+un"};
    if (syntax == base + ".4.51") return {"dcmcjpeg", "+ee", "+un"};
    if (syntax == base + ".4.57") return {"dcmcjpeg", "+el"};
    if (syntax == base + ".4.70") return {"dcmcjpeg", "+e1"};
    if (syntax == base + ".4.80") return {"dcmcjpls", "+el"};
    if (syntax == base + ".4.81") return {"dcmcjpls", "+en", "+un"};
    throw std::runtime_error("The phantom maker cannot write " + syntax.toStdString());
}

// The file is both input and output, so its path stays valid. The call waits for the program. A
// program that cannot be started or that crashes gives a negative result and so throws as well.
void convert(const QString& file, const QString& syntax) {
    QStringList arguments = converterFor(syntax);
    const QString program = arguments.takeFirst();
    if (QProcess::execute(program, arguments << file << file) != 0)
        throw std::runtime_error(program.toStdString() + " could not convert " + file.toStdString());
}

}  // namespace

Phantom::Phantom(Kind kind)
    : kind(kind),
      studyUid(newUid(SITE_STUDY_UID_ROOT)),
      seriesUid(newUid(SITE_SERIES_UID_ROOT)),
      frameOfReferenceUid(newUid(SITE_INSTANCE_UID_ROOT)) {
    // With a single slice the marker has to move to slice 0, or no pixel would show it. The window
    // reaches from 0 to 16000 and so covers the whole pattern.
    if (kind == Radiograph) {
        columns = 300;
        rows = 400;
        slices = 1;
        markerSlice = 0;
        windowCenter = 8000;
        windowWidth = 16000;
    }
    // This window covers the pattern, which ends at 1999. The marker of 4095 lies above it.
    if (kind == MR || kind == EnhancedMR) {
        windowCenter = 1000;
        windowWidth = 2000;
    }
}

// Lies above everything that the pattern in value() can reach, so the marker is the only maximum:
// the patterns end at 1999 for CT and MR, 15999 for the radiograph and 249 for colour. A change to
// a pattern must keep this.
int Phantom::markerValue() const {
    switch (kind) {
        case CT:
            return 3000;
        case MR:
        case EnhancedMR:
            return 4095;
        case Radiograph:
            return 16383;
        default:
            return 255;
    }
}

int Phantom::value(int column, int row, int slice, int sample) const {
    // The default marker covers columns 19 to 21 and rows 11 to 13 of slice 2. All samples of a
    // colour pixel get the value, which makes the block white.
    if (slice == markerSlice && std::abs(column - markerColumn) <= 1 && std::abs(row - markerRow) <= 1)
        return markerValue();
    switch (kind) {
        case CT:
            // Column 7, row 9, slice 3 gives 49 + 99 + 300 = 448, so the stored value is -552.
            // Columns, rows and slices have different factors, so swapped axes show up as wrong
            // values.
            return -1000 + (7 * column + 11 * row + 100 * slice) % 3000;
        case MR:
        case EnhancedMR:
            return (5 * column + 3 * row + 50 * slice) % 2000;
        case Radiograph:
            return (9 * column + 13 * row) % 16000;
        default:
            break;
    }
    // Column 7, row 9, slice 3 gives 21 + 30 = 51 for sample 0, 36 + 60 = 96 for sample 1 and 16
    // for sample 2. The last one does not depend on the slice.
    if (sample == 0) return (3 * column + 10 * slice) % 250;
    return sample == 1 ? (4 * row + 20 * slice) % 250 : (column + row) % 250;
}

// Goes from the origin along the row, the column and their cross product. The directions must be
// perpendicular and of length 1, since nothing is normalized here. The default marker lies at -30
// + 20 * 0.8 = -14, -40 + 12 * 1.25 = -25 and 50 + 2 * 3 = 56. Fractions are allowed, so column
// -0.5 is the outer edge of the first pixel.
Phantom::Point Phantom::position(double column, double row, int slice) const {
    const Point &r = rowDirection, &c = columnDirection;
    const Point normal = {r[1] * c[2] - r[2] * c[1], r[2] * c[0] - r[0] * c[2], r[0] * c[1] - r[1] * c[0]};
    Point point = origin;
    for (int i = 0; i < 3; ++i)
        point[i] +=
            r[i] * column * columnSpacing + c[i] * row * rowSpacing + normal[i] * slice * sliceDistance;
    return point;
}

QString Phantom::sopClassUid() const {
    switch (kind) {
        case CT:
            return UID_CTImageStorage;
        case MR:
            return UID_MRImageStorage;
        case Ultrasound:
            return UID_UltrasoundImageStorage;
        case UltrasoundClip:
            return UID_UltrasoundMultiframeImageStorage;
        case EnhancedMR:
            return UID_EnhancedMRImageStorage;
        default:
            return UID_ComputedRadiographyImageStorage;
    }
}

// The frames of a multi-frame file share one object, so every slice gives the same UID there.
QString Phantom::sopInstanceUid(int slice) const {
    return seriesUid + '.' + QString::number(isMultiFrame() ? 1 : slice + 1);
}

QString Phantom::modality() const {
    switch (kind) {
        case CT:
            return "CT";
        case MR:
        case EnhancedMR:
            return "MR";
        case Radiograph:
            return "CR";
        default:
            return "US";
    }
}

// Calling this again writes the same UIDs, and in the same folder it replaces the files. A folder
// that cannot be made shows up as an exception when the first file is saved.
QStringList Phantom::write(const QString& folder) const {
    QDir().mkpath(folder);
    QStringList files;
    for (int i = 0; i < (isMultiFrame() ? 1 : slices); ++i) {
        DcmFileFormat file;
        DcmDataset& dataset = *file.getDataset();
        putPatientAndStudy(dataset, *this);
        putSeries(dataset, *this, i);
        putModality(dataset, *this, i);
        // A multi-frame file takes all slices in its only pass, any other file just its own.
        putPixels(dataset, *this, i, isMultiFrame() ? slices - 1 : i);
        files << QDir(folder).filePath(QString("IM%1.dcm").arg(i + 1, 4, 10, QChar('0')));
        check(file.saveFile(files.last().toUtf8().constData(), EXS_LittleEndianExplicit, EET_ExplicitLength),
              files.last());
        // Comes after saving, because the converters read the finished file.
        if (transferSyntax != explicitLittleEndian) convert(files.last(), transferSyntax);
    }
    return files;
}
