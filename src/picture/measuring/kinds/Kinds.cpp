/*
 * Gathers the measurement kinds into one list, built on the first call and shared by all later
 * ones.
 */
#include "picture/measuring/Kind.h"

// KIND(Distance) calls the function DistanceKind, which kinds/Distance.cpp defines.
#define KIND(name)                                  \
    [] {                                            \
        extern const MeasurementKind& name##Kind(); \
        return &name##Kind();                       \
    }()

// The pointers stay valid because each function shown here returns a static object. A new kind
// needs its function and a line in this list; a line without the function fails at linking.
const std::vector<const MeasurementKind*>& MeasurementKinds() {
    // clang-format off
    static const std::vector kinds{
        KIND(Distance),
        KIND(Angle),
        KIND(Rectangle),
        KIND(Ellipse),
        KIND(Polygon),
        KIND(CobbAngle),
        KIND(InteriorAngle),
        KIND(NorbergAngle),
        KIND(Ratio),
        KIND(Perpendicular),
        KIND(PointToLine),
        KIND(Shutter),
        KIND(Annotation),
        KIND(Calibration),
        KIND(BareCalibration),
    };
    // clang-format on
    return kinds;
}
