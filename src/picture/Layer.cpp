/*
 * Builds a fresh set of layers owned by the caller. The order of the calls is the order of
 * painting, so later layers cover earlier ones.
 */
#include "picture/Layer.h"

#include "picture/layers/MarkLayers.h"
#include "picture/layers/PictureLayers.h"

std::vector<std::unique_ptr<Layer>> MakeLayers(TdcmCacheList* const* cache) {
    std::vector<std::unique_ptr<Layer>> layers;
    layers.push_back(std::make_unique<PictureLayer>(cache));
    layers.push_back(std::make_unique<OverlayPlaneLayer>());
    layers.push_back(MakeShutterLayer());
    layers.push_back(MakeMeasurementLayer());
    layers.push_back(MakeScoutLayer());
    layers.push_back(MakeTextLayer());
    return layers;
}
