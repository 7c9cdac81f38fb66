/*
 * Builds a view's layers in a fixed order: the picture first, then the overlay planes.
 */
#include "imageview/Layer.h"

#include "imageview/PictureLayers.h"

std::vector<std::unique_ptr<Layer>> MakeLayers(TdcmCacheList* const* cache) {
    std::vector<std::unique_ptr<Layer>> layers;
    layers.push_back(std::make_unique<PictureLayer>(cache));
    layers.push_back(std::make_unique<OverlayPlaneLayer>());
    return layers;
}
