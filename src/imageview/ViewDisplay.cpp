// How the picture of a view is shown: grey scale, turn, zoom, filters and what stands above it. Each setter
// stores the value, records it in the presentation state and repaints.

#include <QTimer>
#include <cmath>

#include "core/Background.h"
#include "imageview/DocumentPanel.h"
#include "imageview/FrameSource.h"
#include "imageview/TileGrid.h"
#include "imageview/View.h"
#include "imageview/ViewMarking.h"
#include "picture/DisplayState.h"
#include "picture/DisplayedArea.h"
#include "picture/pixels/DcmCacheList.h"

namespace {

// The signal carries these as plain int, so receivers depend on the numbers and not on the names.
enum UpdateType { DisplayedAreaChanged = 1, FilterChanged = 6 };

}  // namespace

// Runs a change on the presentation state of the shown image. Nothing happens in a tiled view,
// where the tiles record for themselves, or where PR() is null; since PR() is null without an
// image, the image can be dereferenced here.
template <class Change>
void TdView::record(const Change& change) {
    if (TdcmPRObj* pr = m_tiles ? nullptr : PR()) change(*pr, RecordedImage(*m_state.image));
}

void TdView::changed() {
    emit StateChanged(this);
    update();
}

// --- grey scale

void TdView::DragWindow(double width, double center) {
    // A width below 1 becomes 1. This changes only the state, so a drag can call it for each move
    // without recording anything.
    m_state.grey.width = std::max(1.0, width);
    m_state.grey.center = center;
    changed();
}

void TdView::SetWindow(double width, double center) {
    for (TdView* tile : Tiles()) tile->SetWindow(width, center);
    if (!HasImage()) return;
    // Comes before the lines that remember and record, because they read the width back from the
    // state: a width of 0.3 is stored as 1 everywhere.
    DragWindow(width, center);
    m_memory.windows.last = {m_state.grey.width, center};
    // The distance from the file's own window is kept as well. With a file window of 400/40
    // (width/center), setting 600/100 leaves a difference of 200/60. If the file has no window,
    // the former difference stays.
    if (const GreyWindow file = FileWindow(m_state.data); file.width >= 1)
        m_memory.windows.difference = {m_state.grey.width - file.width, center - file.center};
    record([&](TdcmPRObj& presentation, const PRImage& image) {
        presentation.SetWindow(image, {center, m_state.grey.width, m_state.grey.function});
    });
}

// Drops what was set by hand, in the memory and in the presentation state, and lets ChooseWindow
// pick again with nothing remembered passed to it.
void TdView::ResetWindowValues() {
    for (TdView* tile : Tiles()) tile->ResetWindowValues();
    if (!HasImage()) return;
    FUseLastWindowValues = false;
    m_memory.windows.difference = {0, 0};
    record([](TdcmPRObj& presentation, const PRImage& image) { presentation.ResetWindow(image); });
    const GreyWindow window = ChooseWindow(*m_state.image, m_state.grey, {}, {});
    m_memory.windows.last = window;
    DragWindow(window.width, window.center);
}

void TdView::SetUseVoiLut(bool use) {
    for (TdView* tile : Tiles()) tile->SetUseVoiLut(use);
    if (m_memory.useVoiLut == use) return;
    m_memory.useVoiLut = use;
    if (!HasImage()) return;
    // The table is used for images with one sample per pixel only. The reset that follows also
    // discards a window set by hand, so switching the table never leaves a window chosen for the
    // other setting.
    m_state.grey.voiTable = use && m_state.data.SamplesPerPixel == 1 ? m_state.image->info.voiTable : nullptr;
    ResetWindowValues();
}

void TdView::SetColorScheme(int scheme) {
    for (TdView* tile : Tiles()) tile->SetColorScheme(scheme);
    // Kept without an image, too; only the recording needs one.
    m_state.grey.scheme = scheme;
    record([scheme](TdcmPRObj& presentation, const PRImage& image) {
        presentation.SetColorScheme(image, scheme);
    });
    changed();
}

// --- flips and rotation

bool TdView::ImageFlipRight() const {
    const TdView* tile = m_tiles ? m_tiles->Active() : nullptr;
    return tile ? tile->ImageFlipRight() : m_state.flipRight;
}

bool TdView::ImageFlipDown() const {
    const TdView* tile = m_tiles ? m_tiles->Active() : nullptr;
    return tile ? tile->ImageFlipDown() : m_state.flipDown;
}

double TdView::ImageRotationAngle() const {
    const TdView* tile = m_tiles ? m_tiles->Active() : nullptr;
    return tile ? tile->ImageRotationAngle() : m_state.angle;
}

// The two values that stay are read through the getters, which answer for the active tile, and
// setTurn changes that same tile. Reading m_state here would mix the values of two views in a
// tiled one.
void TdView::SetImageFlipRight(bool flip) {
    setTurn(flip, ImageFlipDown(), ImageRotationAngle());
}

void TdView::SetImageFlipDown(bool flip) {
    setTurn(ImageFlipRight(), flip, ImageRotationAngle());
}

void TdView::SetImageRotationAngle(double degrees) {
    setTurn(ImageFlipRight(), ImageFlipDown(), degrees);
}

void TdView::ResetFlipAndAngle() {
    setTurn(false, false, 0);
}

void TdView::setTurn(bool flipRight, bool flipDown, double degrees) {
    if (TdView* tile = m_tiles ? m_tiles->Active() : nullptr) {
        tile->setTurn(flipRight, flipDown, degrees);
        m_tiles->SeriesChanged(tile);
        return;
    }
    // The point in the middle of the view stays there.
    const QPointF middle(m_state.client.width() / 2.0, m_state.client.height() / 2.0);
    // Has to be read before the new turn is stored: m_geometry still describes the picture as it
    // is on the screen.
    const QPointF shown = m_geometry.imageFromScreen(middle);
    m_state.flipRight = flipRight;
    m_state.flipDown = flipDown;
    // Brings any angle into 0 to below 360. The inner fmod keeps the sign, so 360 is added before
    // the second one: -90 gives 270, and 450 gives 90.
    m_state.angle = std::fmod(std::fmod(degrees, 360) + 360, 360);
    if (!HasImage()) return;
    // A fitted picture needs no position here, since RefreshZoom centres it.
    if (!m_state.fitInZoom) {
        const ViewGeometry turned = GeometryOf(m_state, m_state.client);
        // Solves screen = position + zoom * turned point for the position. With the middle at
        // (400, 300), 50 % zoom and the point at (200, 100) in the turned picture, the position
        // becomes (300, 250).
        m_state.position = middle - turned.turnedFromImage(shown) * (m_state.zoomPct / 100.0);
        m_memory.picture = turned.turnedSize();
    }
    record([this](TdcmPRObj& presentation, const PRImage& image) {
        presentation.SetTurn(image, {m_state.flipRight, m_state.flipDown, m_state.angle});
    });
    RefreshZoom();
    if (!m_state.fitInZoom) StorePRDisplayedArea();  // the area that was recorded lies elsewhere now
    changed();
}

// --- zoom and position

void TdView::RefreshZoom() {
    // Brings zoom, position and m_geometry into line with the state and the size of the widget.
    // Whatever changes the turn, zoom or position has to end here, as mapping points relies on
    // m_geometry.
    for (TdView* tile : Tiles()) tile->RefreshZoom();
    m_state.client = clientSize();
    if (!m_state.picture) {
        update();
        return;
    }
    // The turned size depends on neither zoom nor position, so this geometry can be built before
    // both are known.
    const QSize picture = GeometryOf(m_state, m_state.client).turnedSize();
    // With NoDynamicZoom the percentage stays as it is, but a fitted picture is still centred
    // below.
    if (m_state.fitInZoom && !NoDynamicZoom) m_state.zoomPct = FittedZoomPct(picture, m_state.client);
    const double zoom = m_state.zoomPct / 100.0;
    m_state.position = m_state.fitInZoom ? CentredPosition(picture, zoom, m_state.client)
                                         : KeptInView(m_state.position, picture, zoom, m_state.client);
    m_geometry = GeometryOf(m_state, m_state.client);
    update();
}

void TdView::SetFitInZoom(bool fit) {
    for (TdView* tile : Tiles()) tile->SetFitInZoom(fit);
    m_state.fitInZoom = fit;
    RefreshZoom();
    if (HasImage()) StorePRDisplayedArea();
    changed();
}

void TdView::SetCenterImage(bool center) {
    for (TdView* tile : Tiles()) tile->SetCenterImage(center);
    // Only true has an effect. MoveTo ends the fitted mode, so the picture keeps its present zoom
    // when the view is resized later.
    if (!center || !HasImage()) return;
    MoveTo(CentredPosition(m_geometry.turnedSize(), m_geometry.zoom(), m_state.client));
    StorePRDisplayedArea();
}

void TdView::AdjustImageToZoomPct(int percent) {
    for (TdView* tile : Tiles()) tile->AdjustImageToZoomPct(percent);
    if (!HasImage()) {
        // Without an image the value is only stored, within the limits, and nothing is recorded.
        m_state.zoomPct = std::clamp(percent, SmallestZoomPct, LargestZoomPct);
        return;
    }
    ZoomTo(percent, QPointF(m_state.client.width() / 2.0, m_state.client.height() / 2.0));
    StorePRDisplayedArea();
}

// Zooms so that the picture point under `about` stays there, as far as RefreshZoom does not have
// to move the picture. Like MoveTo it records nothing; callers that want the area kept call
// StorePRDisplayedArea afterwards.
void TdView::ZoomTo(double percent, QPointF about) {
    const double before = m_state.zoomPct;
    m_state.zoomPct =
        int(std::nearbyint(std::clamp(percent, double(SmallestZoomPct), double(LargestZoomPct))));
    m_state.fitInZoom = false;
    // Uses the rounded percentage, not the one asked for, or the point would drift. From 100 to
    // 200 % about (400, 300), a position of (100, 100) becomes (-200, -100).
    m_state.position = about + (m_state.position - about) * (m_state.zoomPct / before);
    RefreshZoom();
    changed();
}

void TdView::MoveTo(QPointF position) {
    m_state.fitInZoom = false;
    m_state.position = position;
    RefreshZoom();
    changed();
}

// The step is in percentage points: 100 becomes 105, not 100 * 1.05. Each tile decides for itself
// whether the pointer is above it.
void TdView::zoomStep(int percent) {
    for (TdView* tile : Tiles()) tile->zoomStep(percent);
    if (!HasImage()) return;
    const QPointF middle(m_state.client.width() / 2.0, m_state.client.height() / 2.0);
    ZoomTo(m_state.zoomPct + percent, FUseScrollZoom && underMouse() ? QPointF(m_pointer) : middle);
    // Starting a running timer begins its interval anew, so several quick steps lead to one
    // timeout after the last.
    FZoomTimer->start();
}

void TdView::SetPlacement(const Placement& placement) {
    // With `fit` set, RefreshZoom replaces the position, and the zoom as well unless NoDynamicZoom
    // is on.
    m_state.fitInZoom = placement.fit;
    m_state.zoomPct = placement.zoomPct;
    m_state.position = placement.position;
    RefreshZoom();
    changed();
}

void TdView::dcmZoomIn() {
    zoomStep(5);
}

void TdView::dcmZoomOut() {
    zoomStep(-5);
}

void TdView::ResetImagePosition() {
    // Changes the stored value only; m_geometry follows with the next RefreshZoom.
    m_state.position = {};
}

// Expects RefreshZoom to have run since the last change, because the area is computed from
// m_geometry. The signal is sent even when there is no presentation state to write to.
void TdView::StorePRDisplayedArea() {
    if (!HasImage()) return;
    record([this](TdcmPRObj& presentation, const PRImage& image) {
        presentation.SetFieldOfView(image, AreaOf({m_state.fitInZoom, m_state.zoomPct, m_state.position},
                                                  m_geometry.turnedSize(), m_state.client));
    });
    m_memory.picture = m_geometry.turnedSize();
    emit OnPRUpdate(this, DisplayedAreaChanged);
}

QPoint TdView::CalculateFOVDimension(int x, int y, int& width, int& height) const {
    const QSize picture = m_geometry.turnedSize();
    width = std::min(width, picture.width());
    height = std::min(height, picture.height());
    const QPointF point = (QPointF(x, y) - m_geometry.position()) / m_geometry.zoom();
    return {std::clamp(int(std::nearbyint(point.x() - width / 2.0)), 0, picture.width() - width),
            std::clamp(int(std::nearbyint(point.y() - height / 2.0)), 0, picture.height() - height)};
}

QImage TdView::GetFOVBitmap(int zoomPct, int x, int y, int width, int height) const {
    if (!HasImage() || width < 1 || height < 1) return {};
    // Reduces the local width and height to the picture, so the result can be smaller than asked
    // for.
    const QPoint corner = CalculateFOVDimension(x, y, width, height);
    ViewState part = StateOf(*this);
    part.fitInZoom = false;
    part.zoomPct = std::clamp(zoomPct, SmallestZoomPct, LargestZoomPct);
    const double zoom = part.zoomPct / 100.0;
    part.position = -QPointF(corner) * zoom;
    part.client = QSize(int(std::nearbyint(width * zoom)), int(std::nearbyint(height * zoom)));
    return RenderView(part, part.client, ViewLayer::Picture | ViewLayer::Overlay | ViewLayer::Shutters);
}

// --- filters

void TdView::applyFilter(Filter filter, int strength, bool renew) {
    if (TdView* view = GetActiveView(); view != this) {
        view->applyFilter(filter, strength, renew);
        return;
    }
    // No passes means no change at all, even with `renew`; removing filters is the task of
    // DCMResetAllFilter.
    const int passes = FilterPasses(filter, strength);
    if (passes == 0 || !HasImage()) return;
    FilterStrengths strengths = m_state.filters;
    // `renew` replaces the strength of this filter, otherwise the passes add up: 2 and then 3 give
    // 5. The total is what gets recorded, not the step.
    if (renew)
        StrengthOf(strengths, filter) = passes;
    else
        StrengthOf(strengths, filter) += passes;
    record([&](TdcmPRObj& presentation, const PRImage& image) {
        presentation.SetFilter(image, int(filter), StrengthOf(strengths, filter));
    });
    // Set before the work starts, so that a further call adds to these strengths and the result of
    // this one is recognised as outdated.
    m_state.filters = strengths;
    // The worker gets copies and touches no member. It starts from the loaded picture with all
    // strengths, so filters are never applied twice to a picture already filtered.
    RunInBackground(
        this, [picture = m_state.image->picture, strengths] { return ApplyFilters(picture, strengths); },
        [this, strengths, image = m_state.image](const PixelFramePtr& picture) {
            // Another image or another strength has been chosen in the meantime; a newer job or
            // load brings the picture then.
            if (m_state.image != image || m_state.filters != strengths) return;
            // During a load m_key already names the next picture. The result must be neither
            // cached under that key nor announced with it.
            if (CacheList && !m_loading) CacheList->AddFilteredFrame(m_key, strengths, picture);
            m_state.picture = picture;
            if (!m_loading) m_announced = m_key;
            changed();
        });
    emit OnPRUpdate(this, FilterChanged);
}

void TdView::DCMSoftenImage(int amount, bool renew) {
    applyFilter(Filter::Soften, amount, renew);
}
void TdView::DCMSharpenImage(int amount, bool renew) {
    applyFilter(Filter::Sharpen, amount, renew);
}
void TdView::DCMEdgeEnhance(int amount, bool renew) {
    applyFilter(Filter::EdgeEnhance, amount, renew);
}
void TdView::DCMBlurImage(int amount, bool renew) {
    applyFilter(Filter::Blur, amount, renew);
}
void TdView::DCMLowPassFilter(int cutoff, bool renew) {
    applyFilter(Filter::LowPass, cutoff, renew);
}
void TdView::DCMHighPassFilter(int cutoff, bool renew) {
    applyFilter(Filter::HighPass, cutoff, renew);
}

// Leaves no trace in the strengths or the presentation state, so the next applyFilter, which
// starts from the loaded picture, drops it. `amount` only has to be at least 1; the filter runs
// once.
void TdView::DCMSlightlySoftenImage(int amount, bool renew) {
    if (!HasImage() || amount < 1) return;
    const PixelFramePtr source = renew ? m_state.image->picture : m_state.picture;
    RunInBackground(
        this, [source] { return ApplyFilter(source, Filter::SlightlySoften); },
        [this, before = m_state.picture](const PixelFramePtr& picture) {
            // Compares the picture and not the image: of two calls made before a result is in, the
            // one finished first is shown and the other is dropped.
            if (m_state.picture != before) return;
            m_state.picture = picture;
            changed();
        });
}

void TdView::DCMResetAllFilter() {
    if (TdView* view = GetActiveView(); view != this) {
        view->DCMResetAllFilter();
        return;
    }
    record([](TdcmPRObj& presentation, const PRImage& image) {
        // Walks the kinds by number, so a new recorded kind has to lie between these two to be
        // reset.
        for (int kind = int(Filter::Sharpen); kind <= int(Filter::HighPass); ++kind)
            presentation.SetFilter(image, kind, 0);
    });
    m_state.filters = {};
    // Reads the frame again with all that is recorded for it, so the zeros have to be recorded
    // before.
    UpdateView();
    emit OnPRUpdate(this, FilterChanged);
}

// --- what stands above the picture

void TdView::SetShowOverlay(bool show) {
    for (TdView* tile : Tiles()) tile->SetShowOverlay(show);
    m_state.showTexts = show;
    changed();
}

void TdView::SetTextStyle(const TextStyle& style) {
    for (TdView* tile : Tiles()) tile->SetTextStyle(style);
    textStyle = m_state.textStyle = style;
    changed();
}

void TdView::SetShowBitmapOverlay(bool show) {
    for (TdView* tile : Tiles()) tile->SetShowBitmapOverlay(show);
    m_state.showOverlay = show;
    changed();
}

void TdView::SetShowEmbeddedShutters(bool show) {
    for (TdView* tile : Tiles()) tile->SetShowEmbeddedShutters(show);
    m_state.showShutters = show;
    changed();
}

void TdView::SetShowRuler(bool show) {
    for (TdView* tile : Tiles()) tile->SetShowRuler(show);
    m_state.showRuler = show;
    changed();
}

void TdView::SetCineOverlay(bool cine) {
    for (TdView* tile : Tiles()) tile->SetCineOverlay(cine);
    m_state.cineTexts = cine;
    changed();
}

void TdView::SetPrintPreviewMode(bool on) {
    // Applies to this view alone; the tiles are not told.
    m_state.printPreview = on;
    changed();
}

void TdView::SetOverlayFormats(const TdcmOverlayArray& formats) {
    for (TdView* tile : Tiles()) tile->SetOverlayFormats(formats);
    // A new array replaces the former one, so a state copied earlier keeps the formats it was
    // taken with.
    m_state.texts = std::make_shared<const TdcmOverlayArray>(formats);
    changed();
}
