#pragma once

#include <QList>
#include <QPointF>
#include <QString>
#include <optional>

#include "picture/DicomData.h"
#include "picture/measuring/PlanarMath.h"

class TdcmHdrObj;
class ViewState;

/// An area of an ultrasound image whose axes have units of their own: a Doppler curve, an M-mode.
struct UltrasoundCurve {
    QRectF place;                ///< image pixels
    double perColumn, perRow;    ///< size of a pixel in the units below
    QString acrossUnit, upUnit;  ///< empty: the axis has none
};

/// Size of a pixel and the name of its unit: "mm", or "pxl" where it is not known and its shorter side counts
/// as 1.
struct PixelUnit {
    double x = 1, y = 1;
    QString name = QStringLiteral("pxl");
    std::optional<UltrasoundCurve> curve{};  ///< the curve that holds the points; lengths mean nothing in it

    /// Convert image points to this unit and back. In this unit right angles and lengths are those of the
    /// patient.
    TPlanarVect FromImage(QPointF point) const { return {point.x() * x, point.y() * y}; }
    QPointF ToImage(TPlanarVect place) const { return {place.X / x, place.Y / y}; }
    TPlanarVect Vector(QPointF from, QPointF to) const { return FromImage(to - from); }
    double Length(QPointF from, QPointF to) const { return Vector(from, to).Length(); }
};

/// Which size of a pixel holds for a measurement: the calibration, else the ultrasound region that holds all
/// its points, else the header's spacing. Inside a curve none holds, even when the image is calibrated.
class MeasurementScale {
public:
    MeasurementScale() = default;
    explicit MeasurementScale(const ViewState& state);
    /// Without `header` the scale knows no curves.
    MeasurementScale(const DICOMdata& data, std::optional<QPointF> calibration,
                     const TdcmHdrObj* header = nullptr);

    PixelUnit For(const QList<QPointF>& points) const;

private:
    TUSRegionArray m_regions;
    QList<UltrasoundCurve> m_curves;
    PixelUnit m_pixels, m_general;
};

/// The distance of two points in image pixels, in millimetres.
double PixelDistanceMM(QPointF p1, QPointF p2, double spacingX, double spacingY);
/// How much two lengths differ: 0 when equal, towards 1 the more they do; 0 unless both are positive.
double RatioDeviation(double a, double b);
