/*
 * Names the DICOM elements, labels and marker texts that the reading and writing of presentation
 * states share, so that both sides use the same tags. PresentationGraphics.cpp writes annotations,
 * shutter and layer with them, and PresentationReader.cpp looks up references, areas, windows,
 * tables and private values. Elements with odd group numbers are private and belong to PRCreator,
 * which is why each private group has its own creator element. A change to a value here changes
 * what stored files mean when they are read again.
 */
#pragma once

#include <QByteArray>

#include "core/Tags.h"
#include "picture/states/PresentationState.h"

/// The creator of this system's private elements, in both of their groups.
inline const QByteArray PRCreator = QByteArrayLiteral("ORV_TESSARO");
/// Separates the stored texts of measurements.
inline const QString PRMeasurementSeparator = QStringLiteral("<<esc>>");

/// Window Explanation of a window that nobody recorded: the image's own, written for other programs.
inline constexpr char PROwnWindow[] = "OWN WINDOW";
/// Window Explanation of a window that follows from the reader's change of the whole series.
inline constexpr char PRChangedWindow[] = "CHANGED WINDOW";

/// The Content Label of a state that holds this group of values alone, or all groups.
struct PRLabel {
    PRGroup group;
    const char* text;
};
// A label read from a file selects the group beside it, except UNNAMED: LabelledGroups passes over
// the entry for All and judges such a state by its contents.
inline constexpr PRLabel PRLabels[] = {
    {PRGroup::Measurements, "MEASUREMENTS"}, {PRGroup::Area, "AREA"},   {PRGroup::Window, "WINDOW"},
    {PRGroup::Turn, "ORIENTATION"},          {PRGroup::All, "UNNAMED"},
};

/// Whether the picture is one of several frames of its file.
inline bool IsFrameOfMany(const PRImage& image) {
    // A key that is nothing but the file name has no frame part.
    return FrameKey::parse(image.key).file != image.key;
}

/// A decimal value with no more digits than fit an element.
inline QByteArray PRNumberText(double value) {
    // Ten significant digits keep even a negative number with a two-digit exponent, such as
    // -1.234567891e-10, at 16 characters, the limit of a DICOM decimal string.
    return QByteArray::number(value, 'g', 10);
}

/// The elements of a grayscale softcopy presentation state.
namespace PRTag {
// Group 0002 is the file meta information, which stands before the dataset and is always encoded
// as explicit little endian.
inline constexpr TTagArray MediaVersion{0x0002, 0x0001};
inline constexpr TTagArray MediaSopClassUid{0x0002, 0x0002};
inline constexpr TTagArray MediaSopInstanceUid{0x0002, 0x0003};
inline constexpr TTagArray TransferSyntaxUid{0x0002, 0x0010};
inline constexpr TTagArray ImplementationClassUid{0x0002, 0x0012};
inline constexpr TTagArray ImplementationVersionName{0x0002, 0x0013};

inline constexpr TTagArray SpecificCharacterSet{0x0008, 0x0005};
inline constexpr TTagArray InstanceCreationDate{0x0008, 0x0012};
inline constexpr TTagArray InstanceCreationTime{0x0008, 0x0013};
inline constexpr TTagArray SopClassUid{0x0008, 0x0016};
inline constexpr TTagArray SopInstanceUid{0x0008, 0x0018};
inline constexpr TTagArray Modality{0x0008, 0x0060};
inline constexpr TTagArray Manufacturer{0x0008, 0x0070};
inline constexpr TTagArray SeriesDescription{0x0008, 0x103E};
inline constexpr TTagArray StudyInstanceUid{0x0020, 0x000D};
inline constexpr TTagArray SeriesInstanceUid{0x0020, 0x000E};
inline constexpr TTagArray SeriesNumber{0x0020, 0x0011};
inline constexpr TTagArray InstanceNumber{0x0020, 0x0013};
inline constexpr TTagArray Laterality{0x0020, 0x0060};

// Series items hold image items; the same image sequence also stands within areas, windows and
// annotations to limit them to the images it names.
inline constexpr TTagArray ReferencedSeriesSequence{0x0008, 0x1115};
inline constexpr TTagArray ReferencedImageSequence{0x0008, 0x1140};
inline constexpr TTagArray ReferencedSopClassUid{0x0008, 0x1150};
inline constexpr TTagArray ReferencedSopInstanceUid{0x0008, 0x1155};
// Can hold several numbers, separated by backslashes. When it is missing, the reader takes frame 1
// in this system's own files and all frames in others.
inline constexpr TTagArray ReferencedFrameNumber{0x0008, 0x1160};

inline constexpr TTagArray ShutterShape{0x0018, 0x1600};
inline constexpr TTagArray ShutterLeft{0x0018, 0x1602};
inline constexpr TTagArray ShutterRight{0x0018, 0x1604};
inline constexpr TTagArray ShutterUpper{0x0018, 0x1606};
inline constexpr TTagArray ShutterLower{0x0018, 0x1608};
inline constexpr TTagArray ShutterValue{0x0018, 0x1622};

inline constexpr TTagArray WindowCenter{0x0028, 0x1050};
inline constexpr TTagArray WindowWidth{0x0028, 0x1051};
inline constexpr TTagArray RescaleIntercept{0x0028, 0x1052};
inline constexpr TTagArray RescaleSlope{0x0028, 0x1053};
inline constexpr TTagArray RescaleType{0x0028, 0x1054};
inline constexpr TTagArray WindowExplanation{0x0028, 0x1055};
inline constexpr TTagArray VoiLutFunction{0x0028, 0x1056};
inline constexpr TTagArray ModalityLutSequence{0x0028, 0x3000};
// Three values: number of entries, first stored value mapped, bits per entry. The number is 16
// bits wide, so a table of 65536 entries is written as 0.
inline constexpr TTagArray LutDescriptor{0x0028, 0x3002};
inline constexpr TTagArray ModalityLutType{0x0028, 0x3004};
inline constexpr TTagArray LutData{0x0028, 0x3006};
inline constexpr TTagArray VoiLutSequence{0x0028, 0x3010};
inline constexpr TTagArray SoftcopyVoiLutSequence{0x0028, 0x3110};
inline constexpr TTagArray PresentationLutSequence{0x2050, 0x0010};
inline constexpr TTagArray PresentationLutShape{0x2050, 0x0020};

inline constexpr TTagArray GraphicAnnotationSequence{0x0070, 0x0001};
inline constexpr TTagArray GraphicLayer{0x0070, 0x0002};
inline constexpr TTagArray BoundingBoxUnits{0x0070, 0x0003};
inline constexpr TTagArray AnchorPointUnits{0x0070, 0x0004};
inline constexpr TTagArray GraphicUnits{0x0070, 0x0005};
inline constexpr TTagArray TextValue{0x0070, 0x0006};
inline constexpr TTagArray TextObjectSequence{0x0070, 0x0008};
inline constexpr TTagArray GraphicObjectSequence{0x0070, 0x0009};
inline constexpr TTagArray BoundingBoxTopLeft{0x0070, 0x0010};
inline constexpr TTagArray BoundingBoxBottomRight{0x0070, 0x0011};
inline constexpr TTagArray BoundingBoxJustification{0x0070, 0x0012};
inline constexpr TTagArray AnchorPoint{0x0070, 0x0014};
inline constexpr TTagArray AnchorPointVisibility{0x0070, 0x0015};
inline constexpr TTagArray GraphicDimensions{0x0070, 0x0020};
// Counts points, not numbers: GraphicData holds two numbers, x and y, for each.
inline constexpr TTagArray NumberOfGraphicPoints{0x0070, 0x0021};
inline constexpr TTagArray GraphicData{0x0070, 0x0022};
inline constexpr TTagArray GraphicType{0x0070, 0x0023};
inline constexpr TTagArray GraphicFilled{0x0070, 0x0024};
inline constexpr TTagArray ImageHorizontalFlip{0x0070, 0x0041};
inline constexpr TTagArray ImageRotation{0x0070, 0x0042};
// The corners are pixel positions that count from 1, column before row; the reader moves the top
// left one to count from 0.
inline constexpr TTagArray AreaTopLeft{0x0070, 0x0052};
inline constexpr TTagArray AreaBottomRight{0x0070, 0x0053};
inline constexpr TTagArray DisplayedAreaSequence{0x0070, 0x005A};
inline constexpr TTagArray GraphicLayerSequence{0x0070, 0x0060};
inline constexpr TTagArray GraphicLayerOrder{0x0070, 0x0062};
inline constexpr TTagArray GraphicLayerGrayscale{0x0070, 0x0066};
inline constexpr TTagArray ContentLabel{0x0070, 0x0080};
inline constexpr TTagArray ContentDescription{0x0070, 0x0081};
inline constexpr TTagArray PresentationCreationDate{0x0070, 0x0082};
inline constexpr TTagArray PresentationCreationTime{0x0070, 0x0083};
inline constexpr TTagArray ContentCreatorName{0x0070, 0x0084};
inline constexpr TTagArray SizeMode{0x0070, 0x0100};
// Both this and the aspect ratio give the vertical value first, then the horizontal one.
inline constexpr TTagArray PresentationPixelSpacing{0x0070, 0x0101};
inline constexpr TTagArray PresentationPixelAspectRatio{0x0070, 0x0102};
inline constexpr TTagArray Magnification{0x0070, 0x0103};

inline constexpr TTagArray PrivateCreator9{0x0009, 0x0010};
inline constexpr int FirstFilter = 0x0100;  ///< (0009,0100) to (0009,0105), by kind
inline constexpr TTagArray ColorScheme{0x0009, 0x0200};
inline constexpr TTagArray ReferencedFilename{0x0009, 0x1010};
// Its absence in an own file makes the reader use the older rules for turns, areas and windows.
inline constexpr TTagArray Conventions{0x0009, 0x1020};   ///< absent in files of older programs
inline constexpr TTagArray TableWindow{0x0009, 0x1021};   ///< centre and width after the image's VOI table
inline constexpr TTagArray FreeRotation{0x0009, 0x1022};  ///< degrees beyond the quarter turns
inline constexpr TTagArray ImageWindow{0x0009, 0x1023};   ///< centre and width in the image's own values
inline constexpr TTagArray SeriesWindow{0x0009, 0x1024};  ///< window of the series, with the reader's change
inline constexpr TTagArray PrivateCreator71{0x0071, 0x0010};
// When it is missing, all measurements of the file are marked as old, whatever Conventions says.
inline constexpr TTagArray VersionNumber{0x0071, 0x0020};
inline constexpr TTagArray PrivateFilename{0x0071, 0x0030};
// Either this or SpecificScope with the text 1 sets the scope of the state.
inline constexpr TTagArray NoSeriesScope{0x0071, 0x0090};
inline constexpr TTagArray MeasurementDescriptor{0x0071, 0x0110};
inline constexpr TTagArray MeasurementData{0x0071, 0x0120};
inline constexpr TTagArray SpecificScope{0x0071, 0x0130};
inline constexpr TTagArray ExactPoints{0x0071, 0x1040};
}  // namespace PRTag
