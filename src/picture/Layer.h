#pragma once

#include <QRect>
#include <memory>
#include <vector>

#include "picture/RenderView.h"
#include "picture/ViewGeometry.h"
#include "picture/ViewState.h"

class QPainter;
class TdcmCacheList;

/// One kind of thing that a view paints. Views use the same layers as pictures that are painted without a
/// view.
class Layer {
public:
    explicit Layer(ViewLayer kind) : kind(kind) {}
    virtual ~Layer() = default;

    /// The painter counts device pixels from the view's upper left corner, whatever the scaling of the
    /// screen. `exposed` is the part that will be seen. Called in any thread, for one picture at a time. A
    /// layer may keep what it has prepared, but must check in the next call that it still fits the state.
    virtual void paint(QPainter& painter, const ViewState& state, const ViewGeometry& geometry,
                       const QRect& exposed) = 0;

    const ViewLayer kind;
};

/// A new set of all layers, from below to above: picture, overlay plane, shutters, ultrasound regions,
/// measurements, scout lines and 3D cursor, texts with ruler and frames. `cache` is for views: the place of
/// their cache, which lives in the UI thread.
std::vector<std::unique_ptr<Layer>> MakeLayers(TdcmCacheList* const* cache = nullptr);
