/*
 * Turns a file or an image that has been read into a display state, and a display state into a
 * picture. RenderView and RenderWhole first let withPicture fetch missing pixels, then choose a
 * geometry and hand both to render, which makes the page and paints the wanted layers on it. A
 * state with rows and columns goes to renderTiles instead, which calls RenderView again for the
 * tiles. The caller's state is not changed.
 */
#include "picture/RenderView.h"

#include <QPainter>

#include "picture/DisplayState.h"
#include "picture/Layer.h"
#include "picture/ViewMarks.h"
#include "picture/layers/MarkLayers.h"
#include "picture/layers/PictureLayers.h"
#include "picture/pixels/ColorSchemes.h"
#include "picture/pixels/Filters.h"
#include "picture/pixels/ImageReader.h"

namespace {

void paintLayers(QPainter& painter, const ViewState& state, const ViewGeometry& geometry, ViewLayers wanted) {
    const QRect whole(QPoint(0, 0), geometry.clientSize());
    for (const auto& layer : MakeLayers()) {
        if (!wanted.testFlag(layer->kind)) continue;
        // A layer may change pen, clipping or transformation; save and restore keep that from the
        // next layer.
        painter.save();
        layer->paint(painter, state, geometry, whole);
        painter.restore();
    }
    if (wanted.testFlag(ViewLayer::Drawings) && !wanted.testFlag(ViewLayer::Texts))
        PaintCalibrationNote(painter, state, geometry);
}

QImage renderTiles(const ViewState& state, QSize size, ViewLayers layers) {
    if (size.isEmpty()) size = state.client;
    if (size.isEmpty()) return {};
    QImage page(size, QImage::Format_RGB32);
    page.fill(Qt::black);
    QPainter painter(&page);
    // Whole numbers: a page 1000 wide with 3 columns has cells of 333, and the last column of
    // pixels stays black. Rows and columns must be above 0, which RenderView checks.
    const QSize cell(size.width() / state.columns, size.height() / state.rows);
    for (size_t i = 0; i < state.tiles.size(); ++i) {
        // Tiles fill the page row by row: with 3 columns, tile 4 stands in column 1 of row 1.
        const int column = int(i) % state.columns, row = int(i) / state.columns;
        const QImage tile = RenderView(state.tiles[i], cell, layers);
        if (!tile.isNull()) painter.drawImage(column * cell.width(), row * cell.height(), tile);
    }
    return page;
}

std::shared_ptr<const ViewMarks> marksIn(const TdcmPRObj& presentation, const ViewState& state) {
    MeasurementStore measurements;
    measurements.AddMissing(presentation.Measurements());
    auto marks = std::make_shared<ViewMarks>();
    marks->entries = MarksOf(measurements, state.sopInstanceUid(), state.frameNumber());
    return marks;
}

// Needs a picture; render returns before this call when there is none.
bool isGrey(const ViewState& state) {
    const int scheme = state.grey.scheme;
    return state.picture->samples == 1 &&
           (scheme == ColorScheme::Grey || scheme == ColorScheme::GreyNegative);
}

// Reads the pixels of a state that was kept or sent without them.
ViewState withPicture(ViewState state) {
    // A recorded problem counts as an answer, so a file that failed is not read again.
    if (!state.image || state.image->frame || state.image->problem != LoadedImage::Problem::None)
        return state;
    const LoadedImagePtr image = ImageReader().Read(state.image->key);
    state.image = image;
    state.picture = ApplyFilters(image->picture, state.filters);
    return state;
}

QImage render(ViewState state, const ViewGeometry& geometry, ViewLayers layers) {
    if (!state.picture) return {};
    state.patientMix.ShowWarning = false;  // the warning is for pictures in a view only
    QImage image;
    if (layers.testFlag(ViewLayer::Picture)) {
        const ViewLayers grey = ViewLayer::Picture | ViewLayer::Overlay | ViewLayer::Shutters;
        // One wanted layer outside these three, such as Texts, is enough for RGB32.
        image = PageWithPicture(
            state, geometry,
            !(layers & ~grey) && isGrey(state) ? QImage::Format_Grayscale8 : QImage::Format_RGB32);
        // The page has the picture already; with the flag still set, paintLayers would paint it
        // again over the page.
        layers.setFlag(ViewLayer::Picture, false);
    } else {
        image = QImage(geometry.clientSize(), QImage::Format_RGB32);
        image.fill(Qt::black);
    }
    QPainter painter(&image);
    paintLayers(painter, state, geometry, layers);
    return image;
}

}  // namespace

ViewState StateOfFile(const FrameKey& key, const TdcmPRObj* presentation) {
    return StateOfImage(ImageReader().Read(key), presentation);
}

ViewState StateOfImage(const LoadedImagePtr& image, const TdcmPRObj* presentation) {
    ViewState state;
    // The image is kept without a picture, so its problem can still be looked up and render gives
    // a null image.
    if (!image->frame) {
        state.image = image;
        return state;
    }
    if (presentation && !presentation->IsOwn()) {
        ShowImage(state, image, true);
        ApplyForeign(state, *presentation);
        return state;
    }
    const FilterStrengths filters =
        presentation ? RecordedFilters(*presentation, RecordedImage(*image)) : FilterStrengths();
    // Starts empty, so nothing from images shown earlier has an influence.
    DisplayMemory memory;
    state = NextState(state, image, ApplyFilters(image->picture, filters), presentation, memory);
    // Comes after NextState, since marksIn asks the state for its instance and frame number.
    if (presentation) state.marks = marksIn(*presentation, state);
    return state;
}

QImage RenderView(const ViewState& given, QSize size, ViewLayers layers) {
    if (given.rows > 0 && given.columns > 0) return renderTiles(given, size, layers);
    const ViewState state = withPicture(given);
    return render(state, size.isEmpty() ? PixelGeometryOf(state) : GeometryOf(state, size), layers);
}

QImage RenderWhole(const ViewState& given, ViewLayers layers) {
    const ViewState state = withPicture(given);
    return render(state, WholeGeometryOf(state), layers);
}
