/*
 * Turns stored pixels into what is seen, in two stages: scaling for the geometry of the view, then
 * mapping to greys. PictureLayer keeps the result of both, so scale() must run before the mapping
 * is checked. PageWithPicture goes through the same stages without keeping anything.
 * OverlayPlaneLayer scales its plane in the same way but makes its own white, partly transparent
 * image of it.
 */
#include "picture/layers/PictureLayers.h"

#include <QPainter>
#include <algorithm>

namespace {

// All that the scaled pixels depend on in the view. The grey window is left out on purpose: a
// change of it must not cause scaling again.
ViewStateKey keyOf(const ViewState& state, const ViewGeometry& geometry) {
    return {state.picture,   state.flipRight,     state.flipDown,       state.angle,
            geometry.zoom(), geometry.position(), geometry.clientSize()};
}

}  // namespace

PictureLayer::PictureLayer(TdcmCacheList* const* cache) : Layer(ViewLayer::Picture), m_cache(cache) {}

void PictureLayer::scale(const ViewState& state, const ViewGeometry& geometry) {
    const ViewStateKey wanted = keyOf(state, geometry);
    if (m_scaled && wanted == m_key) return;
    // The bitmap belongs to the old scaled pixels. Without this reset, paint() would go on showing
    // it as long as the grey window stays the same.
    m_mapped.reset();
    m_key = wanted;
    // Read anew at each scaling, since the pointer behind m_cache may change during the layer's
    // life.
    TdcmCacheList* const store = m_cache ? *m_cache : nullptr;
    if (!m_object || m_object->frame() != state.picture)
        m_object = std::make_unique<TdcmImgObj>(state.picture,
                                                BackgroundValue(*state.picture, state.data.Monochrome));
    // The key describes the view and not the image, so the store needs the key of the image as
    // well.
    m_scaled = store ? store->GetFovBuffer(state.image->key, m_key) : nullptr;
    if (m_scaled) return;
    m_scaled = m_object->GetInterpolatedBuffer(geometry, QRect(QPoint(0, 0), geometry.clientSize()));
    if (store && m_scaled) store->AddFovBuffer(state.image->key, m_key, m_scaled);
}

void PictureLayer::paint(QPainter& painter, const ViewState& state, const ViewGeometry& geometry,
                         const QRect&) {
    if (!state.picture) return;
    scale(state, geometry);
    if (!m_scaled) return;
    if (m_mapped != state.grey) {
        m_image = TdcmImgObj::CachedBufferToBitmap(*m_scaled, GreyTable(*state.picture, state.grey));
        m_mapped = state.grey;
    }
    painter.drawImage(m_scaled->place.topLeft(), m_image);
}

QImage PageWithPicture(const ViewState& state, const ViewGeometry& geometry, QImage::Format format) {
    QImage page(geometry.clientSize(), format);
    const QRect whole(QPoint(0, 0), geometry.clientSize());
    // A new QImage has undefined content. Filling is only spared when the picture covers the whole
    // page.
    if (!geometry.pictureRect().contains(whole)) page.fill(Qt::black);
    TdcmImgObj object(state.picture, BackgroundValue(*state.picture, state.data.Monochrome));
    if (const ScaledPixelsPtr pixels = object.GetInterpolatedBuffer(geometry, whole))
        TdcmImgObj::PaintPixels(*pixels, GreyTable(*state.picture, state.grey), page);
    return page;
}

void OverlayPlaneLayer::paint(QPainter& painter, const ViewState& state, const ViewGeometry& geometry,
                              const QRect&) {
    if (!state.showOverlay || !state.image || !state.image->frame || state.image->frame->overlay.isEmpty())
        return;
    // The scaler is kept while the frame stays the same. Holding the frame in m_source also keeps
    // its address from being reused by another one.
    if (m_source != state.image->frame) {
        m_source = state.image->frame;
        auto plane = std::make_shared<PixelFrame>();
        plane->columns = m_source->columns;
        plane->rows = m_source->rows;
        plane->bytes = m_source->overlay;
        m_object = std::make_unique<TdcmImgObj>(plane);
    }
    const auto scaled = m_object->GetInterpolatedBuffer(geometry, QRect(QPoint(0, 0), geometry.clientSize()));
    if (!scaled) return;
    // Lines of one pixel would fade away in a small picture.
    const int strength = std::max(1, int(1 / geometry.zoom()));
    QImage image(scaled->place.size(), QImage::Format_ARGB32_Premultiplied);
    const auto* bytes = reinterpret_cast<const quint8*>(scaled->bytes.constData());
    for (int y = 0; y < image.height(); ++y) {
        auto* line = reinterpret_cast<QRgb*>(image.scanLine(y));
        for (int x = 0; x < image.width(); ++x) {
            const int level = std::min(255, *bytes++ * strength);
            // In the premultiplied format, equal values in all four channels mean white with that
            // opacity.
            line[x] = qRgba(level, level, level, level);
        }
    }
    painter.drawImage(scaled->place.topLeft(), image);
}
