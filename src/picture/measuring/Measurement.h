#pragma once

/// The kinds of measurement, by their number in stored texts, which is also that of their mouse tool. Other
/// mouse tools are in MouseTool.h.
enum class Measurement : int {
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
    NorbergAngle = 22,  ///< number of the tool, which makes ellipses and angles with a norbergPart
    Perpendicular = 23,
    InteriorAngle = 24,
    BareCalibration = 26,
};
