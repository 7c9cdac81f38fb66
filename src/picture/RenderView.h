#pragma once

#include <QImage>
#include <QSize>
#include <memory>

#include "dicom/Frames.h"

class TdcmPRObj;
class ViewState;
struct LoadedImage;

enum class ViewLayer { Picture = 1, Overlay = 2, Shutters = 4, Drawings = 8, Texts = 16, All = 31 };
Q_DECLARE_FLAGS(ViewLayers, ViewLayer)
Q_DECLARE_OPERATORS_FOR_FLAGS(ViewLayers)

/// A file as it appears when it is opened: with its default display, or as a presentation state of any maker
/// says. Reads the file; any thread. Without a readable image the state is empty.
ViewState StateOfFile(const FrameKey& key, const TdcmPRObj* presentation = nullptr);
/// The state of an image that has been read already.
ViewState StateOfImage(const std::shared_ptr<const LoadedImage>& image,
                       const TdcmPRObj* presentation = nullptr);

/// Paints the state into a picture of any size. Needs no widget; any thread. An empty size means one pixel
/// for each pixel of the stored frame, whatever its proportion. Reads a frame that is missing. Null when
/// there is no picture. A grey image without drawings and texts comes with a byte for each pixel
/// (Grayscale8): convert it before you paint colours on it.
QImage RenderView(const ViewState& state, QSize size, ViewLayers layers = ViewLayer::All);

/// The complete picture for people: it has every stored pixel, and shows a circle in the patient as a circle.
/// Tiles are left out.
QImage RenderWhole(const ViewState& state, ViewLayers layers = ViewLayer::All);
