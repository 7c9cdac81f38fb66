#pragma once

#include <QList>
#include <QPointF>
#include <QString>
#include <optional>

/// What is measured: the number in stored texts, and of the mouse tool that measures it.
enum class Measurement {
    Distance = 5,
    Angle = 8,
    Rectangle = 9,
    Shutter = 12,
    Annotation = 13,
    CobbAngle = 14,
    Ellipse = 17,
    Calibration = 18,
    Polygon = 20,
    Ratio = 21,
    NorbergAngle = 22,  ///< of the tool; its entries are ellipses and angles with a part's number
    Perpendicular = 23,
    InteriorAngle = 24,
    BareCalibration = 26,
};

/// One measurement, annotation, drawn shutter or calibration of an image. Points are pixels of the stored
/// frame, in the order of the stored text; which point is what stands with its kind (Kind.h). Regions and
/// shutters end at the corners of pixels, all else anywhere.
struct MeasurementEntry {
    QString sopUid;
    int frame = 0;  ///< 0: the whole image, as with calibrations
    Measurement kind = Measurement::Distance;
    QString text;  ///< the value as shown, of a region its mean; empty while it has not been measured
    QString note;  ///< the result again of a ratio, the angle of a perpendicular
    QList<QPointF> points;
    double minimum = 0, maximum = 0, deviation = 0;  ///< of a region
    double area = 0;                                 ///< of a region, mm² by the file's own spacing
    double length = 0;    ///< of a distance; the known length of a calibration, both in mm
    QPointF spacing;      ///< of a calibration: mm per column, mm per row
    int norbergPart = 0;  ///< 1, 2: the femoral heads; 3, 4: the angle at each; 0: no part of a Norberg group
    bool pointToLine = false;  ///< a perpendicular from a point, not between two lines
    bool old = false;          ///< from a state of an older program: lengths are calculated anew

    bool IsRegion() const;
    bool IsCalibration() const;
    bool operator==(const MeasurementEntry&) const = default;
};

/// Reads the stored text of an entry, of this program or an older one. Nothing for a text that is none.
std::optional<MeasurementEntry> ReadEntry(const QString& text);
/// The stored text, with whole pixels: older programs stop at anything else. ReadEntry gives the same entry
/// back, but for the fractions of its points, which ExactPoints.h keeps.
QString WriteEntry(const MeasurementEntry& entry);
