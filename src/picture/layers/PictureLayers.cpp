#include "picture/layers/PictureLayers.h"

#include <QPainter>
#include <algorithm>

namespace {

ViewStateKey keyOf(const ViewState& state, const ViewGeometry& geometry) {
    return {state.picture,   state.flipRight,     state.flipDown,       state.angle,
            geometry.zoom(), geometry.position(), geometry.clientSize()};
}

}  // namespace

PictureLayer::PictureLayer(TdcmCacheList* const* cache) : Layer(ViewLayer::Picture), cache(cache) {}

void PictureLayer::scale(const ViewState& state, const ViewGeometry& geometry) {
    const ViewStateKey wanted = keyOf(state, geometry);
    if (scaled && wanted == key) return;
    mapped.reset();
    key = wanted;
    TdcmCacheList* const store = cache ? *cache : nullptr;
    if (!object || object->frame() != state.picture)
        object = std::make_unique<TdcmImgObj>(state.picture,
                                              BackgroundValue(*state.picture, state.data.Monochrome));
    scaled = store ? store->GetFovBuffer(state.image->key, key) : nullptr;
    if (scaled) return;
    scaled = object->GetInterpolatedBuffer(geometry, QRect(QPoint(0, 0), geometry.clientSize()));
    if (store && scaled) store->AddFovBuffer(state.image->key, key, scaled);
}

void PictureLayer::paint(QPainter& painter, const ViewState& state, const ViewGeometry& geometry,
                         const QRect&) {
    if (!state.picture) return;
    scale(state, geometry);
    if (!scaled) return;
    if (mapped != state.grey) {
        image = TdcmImgObj::CachedBufferToBitmap(*scaled, GreyTable(*state.picture, state.grey));
        mapped = state.grey;
    }
    painter.drawImage(scaled->place.topLeft(), image);
}

void OverlayPlaneLayer::paint(QPainter& painter, const ViewState& state, const ViewGeometry& geometry,
                              const QRect&) {
    if (!state.showOverlay || !state.image || !state.image->frame || state.image->frame->overlay.isEmpty())
        return;
    if (source != state.image->frame) {
        source = state.image->frame;
        auto plane = std::make_shared<PixelFrame>();
        plane->columns = source->columns;
        plane->rows = source->rows;
        plane->bytes = source->overlay;
        object = std::make_unique<TdcmImgObj>(plane);
    }
    const auto scaled = object->GetInterpolatedBuffer(geometry, QRect(QPoint(0, 0), geometry.clientSize()));
    if (!scaled) return;
    // Lines of one pixel would fade away in a small picture.
    const int strength = std::max(1, int(1 / geometry.zoom()));
    QImage image(scaled->place.size(), QImage::Format_ARGB32_Premultiplied);
    const auto* bytes = reinterpret_cast<const quint8*>(scaled->bytes.constData());
    for (int y = 0; y < image.height(); ++y) {
        auto* line = reinterpret_cast<QRgb*>(image.scanLine(y));
        for (int x = 0; x < image.width(); ++x) {
            const int level = std::min(255, *bytes++ * strength);
            line[x] = qRgba(level, level, level, level);
        }
    }
    painter.drawImage(scaled->place.topLeft(), image);
}
