#pragma once

#include <optional>

#include "picture/Layer.h"
#include "picture/pixels/DcmCacheList.h"
#include "picture/pixels/GreyTable.h"
#include "picture/pixels/ImgObj.h"

/// The image itself. After a change of the grey window only the mapping to colours is repeated, and nothing
/// when the state is the same.
class PictureLayer : public Layer {
public:
    /// `cache` keeps scaled pixels longer than the layer lives. It may be null or point to null.
    explicit PictureLayer(TdcmCacheList* const* cache);
    void paint(QPainter&, const ViewState&, const ViewGeometry&, const QRect& exposed) override;

private:
    void scale(const ViewState& state, const ViewGeometry& geometry);

    TdcmCacheList* const* m_cache;
    std::unique_ptr<TdcmImgObj> m_object;
    ViewStateKey m_key;
    ScaledPixelsPtr m_scaled;
    std::optional<GreyScale> m_mapped;
    QImage m_image;
};

/// A page with the image alone, black beside it. RenderView begins with it, since PictureLayer would copy the
/// pixels once more.
QImage PageWithPicture(const ViewState& state, const ViewGeometry& geometry, QImage::Format format);

/// The overlay plane of the image, white. It is a layer of its own, so that measurements never take it for
/// pixels of the image.
class OverlayPlaneLayer : public Layer {
public:
    OverlayPlaneLayer() : Layer(ViewLayer::Overlay) {}
    void paint(QPainter&, const ViewState&, const ViewGeometry&, const QRect& exposed) override;

private:
    PixelFramePtr m_source;
    std::unique_ptr<TdcmImgObj> m_object;
};
