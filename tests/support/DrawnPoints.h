#pragma once

#include "picture/measuring/Kind.h"

/// The points that the mouse gives for a measurement of this kind, inside an image of 300 x 200 pixels.
inline QList<QPointF> DrawnBy(const MeasurementKind& kind) {
    switch (kind.facts.gesture) {
        case Gesture::OneLine:
        case Gesture::Text:
            return {{20.25, 30.5}, {120.75, 40}};
        case Gesture::TwoLines:
            return {{20.25, 90.5}, {60.75, 90}, {220.5, 120.5}, {180, 115}};
        case Gesture::LineAndPoint:
        case Gesture::TwoArms:
            return {{20.25, 30.5}, {120.75, 40}, {90, 160.5}};
        case Gesture::Box:
        case Gesture::Frame:
            return {{30, 40}, {200, 150}};
        case Gesture::Corners:
            return {{30, 40}, {200, 60}, {150, 150}};
        case Gesture::None:
            break;
    }
    return {};
}
