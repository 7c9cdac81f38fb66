#pragma once

#include <QList>
#include <QPoint>
#include <QSize>
#include <QString>
#include <optional>

#include "picture/DicomData.h"
#include "picture/measuring/MeasurementStore.h"

enum TScoutLineMode { slPlaneProjection = 0, slPlaneIntersection = 1, slBoth = 2 };

/// The image that the user works in, as the other views need it to show where it lies.
struct ScoutPilot {
    QString frameOfReferenceUid;
    QSize size;  ///< columns and rows
    QString orientation, position;
    TPixelSpacing spacing;
    QPoint pointed;  ///< the pixel under the pointer

    ScoutPilot() = default;
    explicit ScoutPilot(const DICOMdata& image);
};

/// What is drawn above the picture of one frame: a copy, so that it can be painted anywhere at any time.
struct ViewMarks {
    struct Mark {
        MeasurementStore::Id id = 0;
        MeasurementEntry entry;
    };
    QList<Mark> entries;              ///< marks of this frame and of the whole image, in order of drawing
    MeasurementStore::Id active = 0;  ///< the mark that a tool has grabbed or would delete; 0: none

    std::optional<ScoutPilot> pilot;
    TScoutLineMode scoutMode = slBoth;
    int scoutThickness = 2;
    bool cursor3D = false;  ///< a cross-hair at the pointed place instead of scout lines
};

/// Millimetres of a pixel, across and upright, as the image's last calibration says; nothing without one.
std::optional<QPointF> CalibrationOf(const ViewMarks& marks);

/// The store's entries for a frame.
QList<ViewMarks::Mark> MarksOf(const MeasurementStore& store, const QString& sopInstanceUid, int frame);
