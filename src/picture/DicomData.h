#pragma once

#include <QList>
#include <QPoint>
#include <QRect>
#include <QString>
#include <array>

#include "picture/PixelSpacing.h"

/// A calibrated area of an ultrasound image.
struct TUSRegion {
    QRect RegionRect;  ///< image pixels, both corners included
    double SpacingX = 0, SpacingY = 0;
    QString PhysicalUnit;
};
using TUSRegionArray = QList<TUSRegion>;

/// What a view needs of an image's header, for the frame that it shows. A fresh record has the defaults of an
/// image without any attribute.
struct DICOMdata {
    std::array<int, 4> XYZdim{1, 1, 1, 1};  ///< columns, rows, frames, and always 1
    std::array<int, 3> XYZori{};            ///< stored columns and rows, before any turn

    int Rows = 0, Cols = 0;
    int SamplesPerPixel = 1;
    int PlanarConfig = 0;
    int Allocbits_per_pixel = 16, Storedbits_per_pixel = 16;
    bool SignedPixelData = false;
    int Monochrome = 2;  ///< 1 MONOCHROME1, 2 MONOCHROME2, 3 RGB or not given, 4 the YBR family
    QString PhotometricInterpretation;
    QString TransferSyntax = QStringLiteral("unknown");
    int LossyCompression = 0;

    double IntenScale = 1.0, IntenIntercept = 0.0;  ///< rescale slope and intercept
    double WindowWidth = 0, WindowCenter = 0;       ///< -666 in both: the file has no window
    TPixelSpacing PixelSpacing;
    bool PixelSpacingPresent = false;
    QPoint AspectRatio;  ///< Pixel Aspect Ratio times 100: X vertical, Y horizontal size; 0 when not given

    int ScrPosX = -1, ScrPosY = -1;  ///< the pixel under the pointer; -1 outside the image

    double kV = 0, mA = 0, TR = 0, TE = 0, FocalSpot = 0, sValue = 0;
    int SeriesNum = 1, AcquNum = 0, ImageNum = 1;
    int FrameRate = 0;  ///< milliseconds between two frames

    QString PatientName = QStringLiteral("NO NAME"), PatientID = QStringLiteral("NO ID");
    QString Birthdate, Sex = QStringLiteral("O");
    QString AccessNo, StudyID = QStringLiteral("0001");
    QString SUID = QStringLiteral("666"), SerInstUID;
    QString SopInstUID = QStringLiteral("666"), SopClassUID;
    QString StudyDate, StudyTime, SeriesDate, SeriesTime, ImgDate, ImgTime, AcqDate, AcqTime, ContDate,
        ContTime;
    QString ImgType, ImageType = QStringLiteral("Unknown"), BodyPart, ImageComment, AdmDiagnosis;
    QString StudyDescr, SerDescr, ProtocolName;
    QString InstName, modality, RefPhys, PerfPhys, Manufacturer, ModelName, Contrast;
    QString Dose = QStringLiteral("0"), ExposureTime = QStringLiteral("0"), Exposure;
    QString PatientOrient, PatientPos, ViewPosition;
    QString ImagePosPat, ImageOrientPat, FrameOfRefUID, SliceLocation, SliceThickness;

    /// The shutters: what stays visible, in columns and rows counted from 1, the edges included.
    QString ShutterShape;  ///< may hold "RECTANGULAR", "CIRCULAR" and "POLYGONAL"
    QRect ShutterRect;     ///< edges as given: left, top, right and bottom in the order of QRect::setCoords
    QPoint ShutterCircleCenter;
    int ShutterCircleRadius = 0;
    QList<QPoint> ShutterPolygon;
    int ShutterGrey = 0;  ///< grey that covers the rest, 0 to 255

    TUSRegionArray USRegion;
    bool HasUSRegion = false;

    bool IsStructuredReport = false, IsEncapsulatedPDF = false;

    /// Whether a pixel's value can be measured and windowed. False for colours, also for those of a palette,
    /// whose values are places in a table. A colour scheme of the view does not count.
    bool HasGreyValues() const {
        return SamplesPerPixel == 1 && PhotometricInterpretation != QLatin1String("PALETTE COLOR");
    }
};

/// The mark for a window that the file does not have.
inline constexpr double NoWindow = -666.0;

/// Sets every field back to its default.
inline void ClearDicomData(DICOMdata& data) {
    data = {};
}

/// The patient whose study was opened, and whether the shown image belongs to another one.
struct TPatientMixInfo {
    QString PatientDOB, PatientName, PatientSex, PatientID, StudyInstanceUID;
    QString Caption = QStringLiteral("Potential patient mix!");
    bool PatientDiffers = false;
    bool ShowWarning = true;
    bool operator==(const TPatientMixInfo&) const = default;
};
inline void ClearPatientMixInfo(TPatientMixInfo& info) {
    info = {};
}

/// Corner texts for one SOP class, or for all with "{ALL}", in the template language of the text layer.
struct TdcmOverlay {
    QString SOPClassUID;
    std::array<QString, 4> LTLabel, RTLabel, LBLabel, RBLabel;  ///< lines 1 to 4 of each corner
    QString MTLabel, MBLabel1, MBLabel2;
    int Color = 0;
};
using TdcmOverlayArray = QList<TdcmOverlay>;
