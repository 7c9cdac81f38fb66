#pragma once

#include "imageview/ViewMarks.h"

#include <QObject>
#include <memory>

class TdView;

/// Measurements, calibration, scout lines and 3D cursor of one view, which owns this object.
class ViewMarking : public QObject {
    Q_OBJECT
public:
    explicit ViewMarking(TdView& view);

    /// For the view's state; made anew only when something has changed.
    std::shared_ptr<const ViewMarks> Snapshot() const;
    /// The view calls this when another picture stands in it, or none.
    void ImageChanged();

private:
    TdView& view;
};
