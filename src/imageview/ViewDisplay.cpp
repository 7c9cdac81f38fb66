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

enum UpdateType { DisplayedAreaChanged = 1, FilterChanged = 6 };

}  // namespace

template <class Change>
void TdView::record(const Change& change) {
    if (TdcmPRObj* pr = tiles ? nullptr : PR()) change(*pr, RecordedImage(*state.image));
}

void TdView::changed() {
    emit StateChanged(this);
    update();
}

// --- grey scale

void TdView::DragWindow(double width, double center) {
    state.grey.width = std::max(1.0, width);
    state.grey.center = center;
    changed();
}

void TdView::SetWindow(double width, double center) {
    for (TdView* tile : Tiles()) tile->SetWindow(width, center);
    if (!HasImage()) return;
    DragWindow(width, center);
    windows.last = {state.grey.width, center};
    if (const GreyWindow file = FileWindow(state.data); file.width >= 1)
        windows.difference = {state.grey.width - file.width, center - file.center};
    record([&](TdcmPRObj& presentation, const PRImage& image) {
        presentation.SetWindow(image, {center, state.grey.width, state.grey.function});
    });
}

void TdView::ResetWindowValues() {
    for (TdView* tile : Tiles()) tile->ResetWindowValues();
    if (!HasImage()) return;
    FUseLastWindowValues = false;
    windows.difference = {0, 0};
    record([](TdcmPRObj& presentation, const PRImage& image) { presentation.ResetWindow(image); });
    const GreyWindow window = ChooseWindow(*state.image, state.grey, {}, {});
    windows.last = window;
    DragWindow(window.width, window.center);
}

void TdView::SetUseVoiLut(bool use) {
    for (TdView* tile : Tiles()) tile->SetUseVoiLut(use);
    if (useVoiLut == use) return;
    useVoiLut = use;
    if (!HasImage()) return;
    state.grey.voiTable = use && state.data.SamplesPerPixel == 1 ? state.image->info.voiTable : nullptr;
    ResetWindowValues();
}

void TdView::SetColorScheme(int scheme) {
    for (TdView* tile : Tiles()) tile->SetColorScheme(scheme);
    state.grey.scheme = scheme;
    record([scheme](TdcmPRObj& presentation, const PRImage& image) {
        presentation.SetColorScheme(image, scheme);
    });
    changed();
}

// --- flips and rotation

bool TdView::ImageFlipRight() const {
    const TdView* tile = tiles ? tiles->Active() : nullptr;
    return tile ? tile->ImageFlipRight() : state.flipRight;
}

bool TdView::ImageFlipDown() const {
    const TdView* tile = tiles ? tiles->Active() : nullptr;
    return tile ? tile->ImageFlipDown() : state.flipDown;
}

double TdView::ImageRotationAngle() const {
    const TdView* tile = tiles ? tiles->Active() : nullptr;
    return tile ? tile->ImageRotationAngle() : state.angle;
}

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
    if (TdView* tile = tiles ? tiles->Active() : nullptr) {
        tile->setTurn(flipRight, flipDown, degrees);
        tiles->SeriesChanged(tile);
        return;
    }
    // The point in the middle of the view stays there.
    const QPointF middle(state.client.width() / 2.0, state.client.height() / 2.0);
    const QPointF shown = geometry.imageFromScreen(middle);
    state.flipRight = flipRight;
    state.flipDown = flipDown;
    state.angle = std::fmod(std::fmod(degrees, 360) + 360, 360);
    if (!HasImage()) return;
    if (!state.fitInZoom) {
        const ViewGeometry turned = GeometryOf(state, state.client);
        state.position = middle - turned.turnedFromImage(shown) * (state.zoomPct / 100.0);
        previousPicture = turned.turnedSize();
    }
    record([this](TdcmPRObj& presentation, const PRImage& image) {
        presentation.SetTurn(image, {state.flipRight, state.flipDown, state.angle});
    });
    RefreshZoom();
    if (!state.fitInZoom) StorePRDisplayedArea();  // the area that was recorded lies elsewhere now
    changed();
}

// --- zoom and position

void TdView::RefreshZoom() {
    for (TdView* tile : Tiles()) tile->RefreshZoom();
    state.client = clientSize();
    if (!state.picture) {
        update();
        return;
    }
    const QSize picture = GeometryOf(state, state.client).turnedSize();
    if (state.fitInZoom && !NoDynamicZoom) state.zoomPct = FittedZoomPct(picture, state.client);
    const double zoom = state.zoomPct / 100.0;
    state.position = state.fitInZoom ? CentredPosition(picture, zoom, state.client)
                                     : KeptInView(state.position, picture, zoom, state.client);
    geometry = GeometryOf(state, state.client);
    update();
}

void TdView::SetFitInZoom(bool fit) {
    for (TdView* tile : Tiles()) tile->SetFitInZoom(fit);
    state.fitInZoom = fit;
    RefreshZoom();
    if (HasImage()) StorePRDisplayedArea();
    changed();
}

void TdView::SetCenterImage(bool center) {
    for (TdView* tile : Tiles()) tile->SetCenterImage(center);
    if (!center || !HasImage()) return;
    MoveTo(CentredPosition(geometry.turnedSize(), geometry.zoom(), state.client));
    StorePRDisplayedArea();
}

void TdView::AdjustImageToZoomPct(int percent) {
    for (TdView* tile : Tiles()) tile->AdjustImageToZoomPct(percent);
    if (!HasImage()) {
        state.zoomPct = std::clamp(percent, SmallestZoomPct, LargestZoomPct);
        return;
    }
    ZoomTo(percent, QPointF(state.client.width() / 2.0, state.client.height() / 2.0));
    StorePRDisplayedArea();
}

void TdView::ZoomTo(double percent, QPointF about) {
    const double before = state.zoomPct;
    state.zoomPct = int(std::nearbyint(std::clamp(percent, double(SmallestZoomPct), double(LargestZoomPct))));
    state.fitInZoom = false;
    state.position = about + (state.position - about) * (state.zoomPct / before);
    RefreshZoom();
    changed();
}

void TdView::MoveTo(QPointF position) {
    state.fitInZoom = false;
    state.position = position;
    RefreshZoom();
    changed();
}

void TdView::zoomStep(int percent) {
    for (TdView* tile : Tiles()) tile->zoomStep(percent);
    if (!HasImage()) return;
    const QPointF middle(state.client.width() / 2.0, state.client.height() / 2.0);
    ZoomTo(state.zoomPct + percent, FUseScrollZoom && underMouse() ? QPointF(pointer) : middle);
    FZoomTimer->start();
}

void TdView::SetPlacement(const Placement& placement) {
    state.fitInZoom = placement.fit;
    state.zoomPct = placement.zoomPct;
    state.position = placement.position;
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
    state.position = {};
}

void TdView::StorePRDisplayedArea() {
    if (!HasImage()) return;
    record([this](TdcmPRObj& presentation, const PRImage& image) {
        presentation.SetFieldOfView(image, AreaOf({state.fitInZoom, state.zoomPct, state.position},
                                                  geometry.turnedSize(), state.client));
    });
    previousPicture = geometry.turnedSize();
    emit OnPRUpdate(this, DisplayedAreaChanged);
}

QPoint TdView::CalculateFOVDimension(int x, int y, int& width, int& height) const {
    const QSize picture = geometry.turnedSize();
    width = std::min(width, picture.width());
    height = std::min(height, picture.height());
    const QPointF point = (QPointF(x, y) - geometry.position()) / geometry.zoom();
    return {std::clamp(int(std::nearbyint(point.x() - width / 2.0)), 0, picture.width() - width),
            std::clamp(int(std::nearbyint(point.y() - height / 2.0)), 0, picture.height() - height)};
}

QImage TdView::GetFOVBitmap(int zoomPct, int x, int y, int width, int height) const {
    if (!HasImage() || width < 1 || height < 1) return {};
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
    const int passes = FilterPasses(filter, strength);
    if (passes == 0 || !HasImage()) return;
    FilterStrengths strengths = state.filters;
    if (renew)
        StrengthOf(strengths, filter) = passes;
    else
        StrengthOf(strengths, filter) += passes;
    record([&](TdcmPRObj& presentation, const PRImage& image) {
        presentation.SetFilter(image, int(filter), StrengthOf(strengths, filter));
    });
    state.filters = strengths;
    RunInBackground(
        this, [picture = state.image->picture, strengths] { return ApplyFilters(picture, strengths); },
        [this, strengths, image = state.image](const PixelFramePtr& picture) {
            if (state.image != image || state.filters != strengths) return;
            if (CacheList && !loading) CacheList->AddFilteredFrame(key, strengths, picture);
            state.picture = picture;
            if (!loading) announced = key;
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

void TdView::DCMSlightlySoftenImage(int amount, bool renew) {
    if (!HasImage() || amount < 1) return;
    const PixelFramePtr source = renew ? state.image->picture : state.picture;
    RunInBackground(
        this, [source] { return ApplyFilter(source, Filter::SlightlySoften); },
        [this, before = state.picture](const PixelFramePtr& picture) {
            if (state.picture != before) return;
            state.picture = picture;
            changed();
        });
}

void TdView::DCMResetAllFilter() {
    if (TdView* view = GetActiveView(); view != this) {
        view->DCMResetAllFilter();
        return;
    }
    record([](TdcmPRObj& presentation, const PRImage& image) {
        for (int kind = int(Filter::Sharpen); kind <= int(Filter::HighPass); ++kind)
            presentation.SetFilter(image, kind, 0);
    });
    state.filters = {};
    UpdateView();
    emit OnPRUpdate(this, FilterChanged);
}

// --- what stands above the picture

void TdView::SetShowOverlay(bool show) {
    for (TdView* tile : Tiles()) tile->SetShowOverlay(show);
    state.showTexts = show;
    changed();
}

void TdView::SetTextStyle(const TextStyle& style) {
    for (TdView* tile : Tiles()) tile->SetTextStyle(style);
    textStyle = state.textStyle = style;
    changed();
}

void TdView::SetShowBitmapOverlay(bool show) {
    for (TdView* tile : Tiles()) tile->SetShowBitmapOverlay(show);
    state.showOverlay = show;
    changed();
}

void TdView::SetShowEmbeddedShutters(bool show) {
    for (TdView* tile : Tiles()) tile->SetShowEmbeddedShutters(show);
    state.showShutters = show;
    changed();
}

void TdView::SetShowRuler(bool show) {
    for (TdView* tile : Tiles()) tile->SetShowRuler(show);
    state.showRuler = show;
    changed();
}

void TdView::SetCineOverlay(bool cine) {
    for (TdView* tile : Tiles()) tile->SetCineOverlay(cine);
    state.cineTexts = cine;
    changed();
}

void TdView::SetPrintPreviewMode(bool on) {
    state.printPreview = on;
    changed();
}

void TdView::SetOverlayFormats(const TdcmOverlayArray& formats) {
    for (TdView* tile : Tiles()) tile->SetOverlayFormats(formats);
    state.texts = std::make_shared<const TdcmOverlayArray>(formats);
    changed();
}
