/*
 * Turns an image, its recorded presentation and the memory of the previous image into a view
 * state, and a state into the geometry for painting. NextState runs the steps in a fixed order:
 * the header's defaults, then the recorded or previous turn and colours, then the window, then the
 * place. Each step reads what the earlier ones left in the state. DisplayMemory carries series,
 * window and picture size to the next call, so one memory must serve one sequence of images.
 */
#include "picture/DisplayState.h"

#include <algorithm>
#include <cmath>

#include "picture/DisplayedArea.h"
#include "picture/HeaderData.h"
#include "picture/PatientMix.h"
#include "picture/pixels/ColorSchemes.h"
#include "picture/pixels/Filters.h"
#include "picture/pixels/GreyTable.h"

namespace {

// The stored frame goes before the picture; without either the size is empty, which GeometryOf
// checks for.
QSize storedSize(const ViewState& state) {
    const PixelFramePtr& frame = state.image ? state.image->frame : state.picture;
    return frame ? QSize(frame->columns, frame->rows) : QSize();
}

// Makes the table's first value a signed number when the values looked up can be below 0, since a state does
// not say whether that value has a sign.
std::shared_ptr<const ValueTable> beginningBelowZero(const std::shared_ptr<const ValueTable>& table,
                                                     double lowest) {
    // A first value from 0x8000 on may be a negative 16-bit number read without its sign: 64536
    // becomes 64536 - 65536 = -1000. The shared table is const and may have other users, so a copy
    // is changed.
    if (!table || table->first < 0x8000 || lowest >= 0) return table;
    auto result = std::make_shared<ValueTable>(*table);
    result->first -= 0x10000;
    return result;
}

ViewGeometry turnedGeometry(const ViewState& state, const TPixelSpacing& shape) {
    ViewGeometry geometry;
    geometry.setImage(storedSize(state), state.image ? state.image->info : FrameInfo(), shape);
    geometry.setTurn(state.flipRight, state.flipDown, state.angle);
    return geometry;
}

// Takes over turn and colours of the image before. Only for images of one series without a presentation
// state.
void keepDisplay(ViewState& next, const ViewState& before) {
    next.flipRight = before.flipRight;
    next.flipDown = before.flipDown;
    next.angle = before.angle;
    // Without a picture before, the scheme that ShowImage took from the header stays.
    if (before.picture) next.grey.scheme = before.grey.scheme;
}

void chooseWindow(ViewState& next, const WindowWishes& wishes, WindowMemory& memory) {
    // The difference in the window memory counts within one series, so it is cleared before
    // ChooseWindow can use it. This memory has its own series field, apart from the one in
    // DisplayMemory.
    if (memory.series != next.data.SerInstUID) {
        memory.series = next.data.SerInstUID;
        memory.difference = {0, 0};
    }
    const GreyWindow window = ChooseWindow(*next.image, next.grey, memory, wishes);
    next.grey.width = window.width;
    next.grey.center = window.center;
    memory.last = window;
    memory.lastWasGrey = next.data.HasGreyValues();
    // The frame is read without a check; NextState calls this only for an image that has one.
    memory.lastBits = next.image->frame->bitsAllocated;
}

void placePicture(ViewState& next, const TdcmPRObj* recorded, DisplayMemory& memory) {
    const std::optional<PRArea> area =
        recorded ? recorded->GetFieldOfView(RecordedImage(*next.image)) : std::nullopt;
    next.area.reset();
    // Without a size nothing can be placed. The area stays in the state, and GeometryOf places it
    // once a size is known.
    if (next.client.isEmpty()) {
        next.area = area;
        return;
    }
    const ViewGeometry geometry = GeometryOf(next, next.client);
    const QSize picture = geometry.turnedSize();
    // Within a series, a picture of the same turned size keeps the reader's zoom and position. A
    // recorded state is placed anew each time. The comparison needs the previous series, so
    // NextState may not update `memory.series` earlier.
    if (!recorded && picture == memory.picture && next.data.SerInstUID == memory.series) return;
    const Placement placed =
        PlaceArea(area, {next.fitInZoom, next.zoomPct, next.position}, geometry, memory.forceFit);
    next.fitInZoom = placed.fit;
    next.zoomPct = placed.zoomPct;
    next.position = KeptInView(placed.position, picture, placed.zoomPct / 100.0, next.client);
    memory.picture = picture;
}

}  // namespace

PRImage RecordedImage(const LoadedImage& image) {
    return {image.data.SopClassUID, image.data.SopInstUID, image.key.frame, image.key.text(image.frameCount)};
}

void ShowImage(ViewState& state, const LoadedImagePtr& image, bool useVoiLut) {
    state.image = image;
    state.picture = image->picture;
    state.data = image->data;
    state.shape = PixelShape(image->data);
    state.flipRight = state.flipDown = false;
    state.angle = 0;
    state.filters = {};
    state.grey = {};
    state.grey.scheme = NaturalScheme(image->data.Monochrome);
    // Colour images stop here: rescaling and lookup tables have no meaning for them, and only the
    // scheme is set.
    if (!image->data.HasGreyValues()) return;
    // A slope of 0 would give all pixels the same value, so it counts as 1.
    state.grey.slope = image->info.slope != 0 ? image->info.slope : 1;
    state.grey.intercept = image->info.intercept;
    state.grey.modalityTable = image->info.modalityTable;
    if (useVoiLut) state.grey.voiTable = image->info.voiTable;
    state.grey.function = image->info.voiFunction;
}

ViewState NextState(const ViewState& before, const LoadedImagePtr& image, const PixelFramePtr& picture,
                    const TdcmPRObj* recorded, DisplayMemory& memory) {
    ViewState next = before;
    ShowImage(next, image, memory.useVoiLut);
    // ApplyRecorded writes into this copy; otherwise the windows recorded for one image would be
    // offered to the next.
    WindowWishes wishes = memory.wishes;
    if (recorded)
        ApplyRecorded(next, *recorded, wishes);
    else if (next.data.SerInstUID == memory.series)
        keepDisplay(next, before);
    if (image->frame) chooseWindow(next, wishes, memory.windows);
    // Replaces the unfiltered picture that ShowImage has set. The window was chosen from the image
    // itself.
    next.picture = picture;
    next.patientMix = ComparedWith(memory.patient, next.data);
    if (picture) placePicture(next, recorded, memory);
    // Must come last, since keepDisplay and placePicture depend on the series of the image before.
    memory.series = next.data.SerInstUID;
    return next;
}

FilterStrengths RecordedFilters(const TdcmPRObj& presentation, const PRImage& image) {
    FilterStrengths filters;
    // The number of each enum value is its key in the presentation state, so renumbering the enum
    // would read the wrong filters.
    for (Filter filter : {Filter::Sharpen, Filter::Soften, Filter::EdgeEnhance, Filter::Blur, Filter::LowPass,
                          Filter::HighPass})
        StrengthOf(filters, filter) = FilterPasses(filter, presentation.GetFilterInt(image, int(filter)));
    return filters;
}

// Scheme and turn stay as they are when the state records none, while the filters are always
// replaced.
void ApplyRecorded(ViewState& state, const TdcmPRObj& presentation, WindowWishes& wishes) {
    const PRImage image = RecordedImage(*state.image);
    if (const int scheme = presentation.GetColorScheme(image); scheme != TdcmPRObj::NoColorScheme)
        state.grey.scheme = scheme;
    if (const auto turn = presentation.GetTurn(image)) {
        state.flipRight = turn->flipRight;
        state.flipDown = turn->flipDown;
        state.angle = turn->angle;
    }
    state.filters = RecordedFilters(presentation, image);
    // A window for modality values would be wrong after the image's VOI table, so the table is switched off.
    const auto recorded = presentation.GetWindow(image);
    if (recorded && recorded->of == PRWindow::ModalityValues) state.grey.voiTable = nullptr;
    // A window for table output is dropped when there is no VOI table, since its values would not
    // fit. The table may have been switched off just above, so this must run after that.
    const auto window = [&](const std::optional<PRWindow>& w) {
        const bool fits = w && (w->of != PRWindow::TableOutput || state.grey.voiTable);
        return fits ? std::optional(GreyWindow{w->width, w->center}) : std::nullopt;
    };
    wishes.recordedForImage = window(presentation.GetOwnWindow(image));
    wishes.recordedForSeries = window(recorded);
    if (wishes.recordedForSeries && recorded->change)
        wishes.changeOfSeries = {recorded->change->width, recorded->change->center};
}

void ApplyForeign(ViewState& state, const TdcmPRObj& presentation) {
    const PRImage image = RecordedImage(*state.image);
    const PRGreyScale given = presentation.GreyScale(image);
    // Clears window, tables and scheme, so that nothing from the image's header mixes with the
    // given grey scale.
    state.grey = {};
    state.grey.slope = given.slope != 0 ? given.slope : 1;
    state.grey.intercept = given.intercept;
    const PixelFrame& frame = *state.image->frame;
    // The smallest number that a pixel can store: with 12 signed bits -(1 << 11) = -2048, unsigned
    // 0. It decides whether the tables need a negative beginning.
    const int lowest = frame.isSigned ? -(1 << (frame.bitsStored - 1)) : 0;
    state.grey.modalityTable = beginningBelowZero(given.modalityTable, lowest);
    // A window goes before a VOI table; when both are given, the table is not used.
    if (given.window) {
        state.grey.width = given.window->width;
        state.grey.center = given.window->center;
        state.grey.function = given.window->function;
    } else {
        // The VOI table is looked up with modality values, so its lowest input is computed from
        // the slope, intercept and modality table set above.
        state.grey.voiTable = beginningBelowZero(given.voiTable, GreyScaleValue(frame, state.grey, lowest));
    }
    state.grey.presentationTable = given.presentationTable;
    state.grey.scheme = given.inverse ? ColorScheme::GreyNegative : ColorScheme::Grey;
    if (const auto turn = presentation.GetTurn(image)) {
        state.flipRight = turn->flipRight;
        state.flipDown = turn->flipDown;
        state.angle = turn->angle;
    }
    if (const double aspect = presentation.PixelAspect(image); aspect > 0 && aspect != 1) {
        state.shape.X = 1;
        state.shape.Y = aspect;
    }
    state.area = presentation.GetFieldOfView(image);
    ReadShutters(*presentation.Dataset, state.data);
}

ViewGeometry GeometryOf(const ViewState& state, QSize client) {
    ViewGeometry geometry = turnedGeometry(state, state.shape);
    geometry.setClient(client);
    const QSize picture = geometry.turnedSize();
    if (picture.isEmpty() || client.isEmpty()) return geometry;

    // At the view's own size, zoom and position hold as they are; only the position is rounded to
    // whole pixels.
    if (state.client == client) {
        const QPointF whole(std::nearbyint(state.position.x()), std::nearbyint(state.position.y()));
        geometry.setZoom(state.zoomPct, whole);
        return geometry;
    }
    // Starts with the complete picture fitted and centred: 1000 x 500 in 500 x 500 gives min(0.5,
    // 1) = 0.5. The cases below replace this.
    double zoom =
        std::min(double(client.width()) / picture.width(), double(client.height()) / picture.height());
    QPointF position = CentredPosition(picture, zoom, client);
    if (const Placement placed = PlaceArea(state.area, {}, geometry); !placed.fit) {
        zoom = placed.zoomPct / 100.0;
        position = placed.position;
    } else if (!state.fitInZoom && !state.client.isEmpty()) {
        // Scales about the middle. From 400 x 400 to 800 x 600 the factor is min(2, 1.5) = 1.5; a
        // zoom of 100 % becomes 150 %, and position (-50, -50) becomes (400, 300) + (-250, -250) *
        // 1.5 = (25, -75).
        const double factor = std::min(double(client.width()) / state.client.width(),
                                       double(client.height()) / state.client.height());
        const auto middle = [](QSize size) { return QPointF(size.width() / 2.0, size.height() / 2.0); };
        zoom = state.zoomPct / 100.0 * factor;
        position = middle(client) + (state.position - middle(state.client)) * factor;
    }
    geometry.setZoom(zoom * 100, {std::nearbyint(position.x()), std::nearbyint(position.y())});
    return geometry;
}

ViewGeometry PixelGeometryOf(const ViewState& state) {
    // The default spacing stands in for the state's shape, so that the pixel proportions do not
    // stretch the result.
    ViewGeometry geometry = turnedGeometry(state, TPixelSpacing());
    geometry.setClient(geometry.turnedSize());
    geometry.setZoom(100, {0, 0});
    return geometry;
}

ViewGeometry WholeGeometryOf(const ViewState& state) {
    // Damaged headers can ask for any proportion, so the picture is limited.
    constexpr int longestSide = 16384;
    ViewGeometry geometry = turnedGeometry(state, state.shape);
    const QSize whole = geometry.turnedSize();
    // Never enlarges. A picture of 20000 x 5000 gets 16384 / 20000 = 0.8192 and becomes 16384 x
    // 4096. The 1 in the maximum prevents a division by zero for an empty picture.
    const double zoom = std::min(1.0, double(longestSide) / std::max({1, whole.width(), whole.height()}));
    geometry.setZoom(zoom * 100, {0, 0});
    // The client size is taken from the zoomed picture, so the zoom must be set first. At least
    // one pixel remains each way, even for a very narrow picture.
    geometry.setClient(geometry.pictureRect().size().expandedTo({1, 1}));
    return geometry;
}
