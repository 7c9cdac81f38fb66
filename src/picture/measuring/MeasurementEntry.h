#pragma once

#include <QList>
#include <QPointF>
#include <QString>
#include <optional>

/// The values are in Measurement.h, for code that tells measurements apart.
enum class Measurement : int;

/// One measurement, annotation, drawn shutter or calibration of an image. Points are pixels of the stored
/// frame, in the order of the stored text; the source of each kind (kinds/) says which point is what. Regions
/// and shutters end at the corners of pixels, all else anywhere.
struct MeasurementEntry {
    QString sopUid;
    int frame = 0;  ///< 0: the whole image, as with calibrations
    Measurement kind{};
    QString text;  ///< the value as shown, for a region the mean; empty until it is measured
    QString note;  ///< a second text: for a ratio the result again, for a perpendicular the angle
    QList<QPointF> points;
    double minimum = 0, maximum = 0, deviation = 0;  ///< values of a region's pixels
    double area = 0;                                 ///< of a region, in mm² by the file's own spacing
    double length = 0;    ///< length of a distance, or known length of a calibration, in mm
    QPointF spacing;      ///< mm per column and mm per row that a calibration gives
    int norbergPart = 0;  ///< 1, 2: the femoral heads; 3, 4: the angle at each; 0: no part of a Norberg group
    bool pointToLine = false;  ///< a perpendicular from a point, not between two lines
    bool old = false;          ///< from a state of an older program: lengths are calculated anew

    bool IsRegion() const;
    bool IsCalibration() const;
    bool operator==(const MeasurementEntry&) const = default;
};

/// Reads the stored text of an entry, of this program or an older one. Nothing for any other text.
std::optional<MeasurementEntry> ReadEntry(const QString& text);
/// The stored text, with whole pixels, since older programs read nothing else. ReadEntry gives the same entry
/// back without the fractions of its points, which ExactPoints.h keeps.
QString WriteEntry(const MeasurementEntry& entry);
