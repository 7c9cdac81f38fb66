#include "imageview/View.h"

#include <QScrollBar>
#include <QSignalBlocker>
#include <QTimer>
#include <cmath>

#include "core/Background.h"
#include "database/SeriesSource.h"
#include "dicom/DcmHdrObj.h"
#include "imageview/DocumentPanel.h"
#include "imageview/FrameSource.h"
#include "imageview/SelectedImages.h"
#include "imageview/TileGrid.h"
#include "imageview/ViewMarking.h"
#include "picture/DisplayState.h"
#include "picture/DisplayedArea.h"
#include "picture/PatientMix.h"
#include "picture/pixels/DcmCacheList.h"
#include "picture/states/PrivatePRContainer.h"

namespace {

constexpr int longestOldPicture = 200;  // ms that a picture of another series stays while the new one is read
constexpr int zoomPause = 500;          // ms after the last wheel step until the displayed area is recorded

}  // namespace

TdView::TdView(QWidget* parent)
    : QWidget(parent),
      ScrollBar(new QScrollBar(Qt::Vertical, this)),
      source(std::make_unique<FrameSource>(CacheList)),
      layers(MakeLayers(&CacheList)),
      marking(std::make_unique<ViewMarking>(*this)),
      lateTimer(new QTimer(this)),
      FZoomTimer(new QTimer(this)) {
    setAttribute(Qt::WA_OpaquePaintEvent);
    setMouseTracking(true);
    setFocusPolicy(Qt::NoFocus);
    resize(200, 200);
    ScrollBar->hide();
    connect(ScrollBar, &QScrollBar::valueChanged, this, [this](int value) {
        loadedImageNumber = value;
        emit OnScrollbarChange(this);
    });
    connect(source.get(), &FrameSource::Ready, this, &TdView::showLoaded);
    lateTimer->setSingleShot(true);
    connect(lateTimer, &QTimer::timeout, this, &TdView::clearLatePicture);
    FZoomTimer->setSingleShot(true);
    FZoomTimer->setInterval(zoomPause);
    connect(FZoomTimer, &QTimer::timeout, this, &TdView::StorePRDisplayedArea);
}

TdView::~TdView() {
    tiles.reset();
    blockSignals(true);  // not disconnect(): Qt's style must hear that the widget goes
}

// --- loading

void TdView::SetFilename(const QString& name) {
    if (name.isEmpty()) {
        UnloadPixelData();
        return;
    }
    const FrameKey wanted = FrameKey::parse(name);
    const bool other = wanted != key;
    const SeriesFiles* list = parentView ? parentView->files.get() : files.get();
    const int place = list ? list->indexOf(wanted) : -1;
    const bool sameSeries = wanted.file == key.file || (place >= 0 && list->indexOf(key) >= 0);
    if (FZoomTimer->isActive()) {  // the zoom belongs to the picture that is still there
        FZoomTimer->stop();
        StorePRDisplayedArea();
    }
    key = wanted;
    loading = true;
    ++generation;
    if (other && !sameSeries && state.image) lateTimer->start(longestOldPicture);
    source->Want(key, place >= 0 ? list->entries[place].sopInstanceUid : QString());
    if (other) emit OnFilenameChange(this);
}

void TdView::UnloadPixelData() {
    const bool had = !key.file.isEmpty();
    source->Cancel();
    lateTimer->stop();
    SetTiling(1, 1);
    key = {};
    loading = false;
    ++generation;
    files = nullptr;
    FLastSerUID.clear();
    windows.series.clear();  // the change to its window goes with the series
    loadedImageNumber = 0;
    SetSynchronize(false);
    clearPicture();
    layers = MakeLayers(&CacheList);  // they hold the last picture
    UpdateScrollBar();
    SetToolCursor();
    if (had) emit OnFilenameChange(this);
}

// Half a measurement must never end on another image; a window or place that is being dragged goes on.
void TdView::leaveImage(const LoadedImage* next) {
    if (!state.image || (next && next->key == state.image->key)) return;
    if (tool) tool->leaveImage(*this);
    if (middleTool) middleTool->leaveImage(*this);
    lockSidebars();
}

void TdView::clearPicture() {
    leaveImage(nullptr);
    if (document) document->hide();
    state.image = nullptr;
    state.picture = nullptr;
    state.data = {};
    state.grey = {};
    state.filters = {};
    geometry = {};
    announced.reset();
    marking->ImageChanged();
    update();
}

void TdView::clearLatePicture() {
    if (loading) clearPicture();
}

void TdView::UpdateView() {
    if (!key.file.isEmpty()) SetFilename(getFilenameWithFRMSuffix());
}

void TdView::ReloaddView() {
    if (key.file.isEmpty()) return;
    if (CacheList) CacheList->DeletePresentation(key);
    UpdateView();
}

void TdView::showLoaded(const LoadedImagePtr& image) {
    lateTimer->stop();
    loading = false;
    if (image->kind != LoadedImage::Kind::Picture && image->problem == LoadedImage::Problem::None) {
        showDocument(image);
        return;
    }
    updatePresentation(*image);
    showFiltered(image);
}

// Filters take a while: the picture before stays until then, and what the user does to it meanwhile counts.
void TdView::showFiltered(const LoadedImagePtr& image) {
    const FilterStrengths filters = recordedFilters(*image);
    const PixelFramePtr kept = CacheList ? CacheList->GetFilteredFrame(key, filters) : nullptr;
    if (!filters.any() || !image->picture || kept) {
        present(image, filters.any() && kept ? kept : image->picture);
        return;
    }
    loading = true;
    RunInBackground(
        this, [picture = image->picture, filters] { return ApplyFilters(picture, filters); },
        [this, image, filters, turn = generation](const PixelFramePtr& picture) {
            if (turn != generation) return;
            loading = false;
            if (CacheList) CacheList->AddFilteredFrame(key, filters, picture);
            if (recordedFilters(*image) == filters)
                present(image, picture);
            else
                showFiltered(image);
        });
}

FilterStrengths TdView::recordedFilters(const LoadedImage& image) const {
    const TdcmPRObj* pr = presentationOf(&image);
    return pr ? RecordedFilters(*pr, RecordedImage(image)) : FilterStrengths();
}

// Everything that belongs to the picture changes together with it.
void TdView::present(const LoadedImagePtr& image, const PixelFramePtr& picture) {
    if (document) document->hide();
    leaveImage(image.get());
    ViewState next = state;
    if (parentView) {
        PatientMixInfo = parentView->PatientMixInfo;
        next.synchronized = parentView->state.synchronized;
    }
    ShowImage(next, image, useVoiLut);
    WindowWishes wishes{FAutoContrast, FUseLastWindowValues, DynWindow, {}, {}};
    if (const TdcmPRObj* pr = presentationOf(image.get()))
        ApplyRecorded(next, *pr, wishes);
    else if (next.data.SerInstUID == FLastSerUID)
        keepDisplay(next);
    if (image->frame) choosePictureWindow(next, wishes);
    next.picture = picture;
    next.patientMix = ComparedWith(PatientMixInfo, next.data);
    next.textStyle = textStyle;
    placePicture(next);
    state = std::move(next);
    if (state.data.SerInstUID != FLastSerUID) FLastSerUID = state.data.SerInstUID;
    RefreshZoom();
    if (tiles) tiles->Fill();
    marking->ImageChanged();
    UpdateScrollBar();
    SetToolCursor();
    if (files) source->ReadAhead(*files, key);
    announced = key;
    emit StateChanged(this);
    update();
}

void TdView::showDocument(const LoadedImagePtr& image) {
    SetTiling(1, 1);  // the tiles would go on showing the images before
    clearPicture();
    state.image = image;
    state.data = image->data;
    FLastSerUID = image->data.SerInstUID;
    if (!document) {
        document = new DocumentPanel(this);
        connect(document, &DocumentPanel::PdfViewerCreated, this,
                [this] { emit OnPDFiumViewerCreate(this); });
        connect(document, &DocumentPanel::Pressed, this,
                [this](QMouseEvent* event) { emit OnMouseDown(this, event); });
        connect(document, &DocumentPanel::DoubleClicked, this, [this] { emit OnDblClick(this); });
        connect(document, &DocumentPanel::WheelBeyondEnd, this,
                [this](QWheelEvent* event) { emit OnMouseWheel(this, event); });
    }
    document->ShowDocument(*image);
    UpdateScrollBar();
    layOut();
    document->show();
    emit StateChanged(this);
    QMetaObject::invokeMethod(
        this, [this, shown = key] { emit Painted(this, shown); }, Qt::QueuedConnection);
}

void TdView::updatePresentation(const LoadedImage& image) {
    if (!PresState || !image.header || image.data.SerInstUID.isEmpty()) return;
    TdcmPRObj* pr = PresState->AddPS(*image.header);
    pr->SetScope(scope);
    // What is recorded or measured on an image that no state refers to would not be stored.
    pr->AddImageReference(RecordedImage(image), image.data.SerInstUID);
}

TdcmPRObj* TdView::presentationOf(const LoadedImage* image) const {
    return PresState && image && image->header ? PresState->GetPRObj(image->data.SerInstUID) : nullptr;
}

// Without a presentation state the series keeps what was done to its last image.
void TdView::keepDisplay(ViewState& next) const {
    next.flipRight = state.flipRight;
    next.flipDown = state.flipDown;
    next.angle = state.angle;
    if (state.picture) next.grey.scheme = state.grey.scheme;
}

void TdView::choosePictureWindow(ViewState& next, const WindowWishes& wishes) {
    if (windows.series != next.data.SerInstUID) {
        windows.series = next.data.SerInstUID;
        windows.difference = {0, 0};
    }
    const GreyWindow window = ChooseWindow(*next.image, next.grey, windows, wishes);
    next.grey.width = window.width;
    next.grey.center = window.center;
    windows.last = window;
    windows.lastSamples = next.image->frame->samples;
    windows.lastBits = next.image->frame->bitsAllocated;
}

void TdView::placePicture(ViewState& next) {
    next.client = clientSize();
    if (!next.picture) return;
    const QSize picture = GeometryOf(next, next.client).turnedSize();
    const TdcmPRObj* pr = presentationOf(next.image.get());
    if (!pr && picture == previousPicture && next.data.SerInstUID == FLastSerUID) return;
    const std::optional<PRArea> area = pr ? pr->GetFieldOfView(RecordedImage(*next.image)) : std::nullopt;
    const Placement placed = PlaceArea(area, {next.fitInZoom, next.zoomPct, next.position}, picture,
                                       next.client, {previousPicture, scope == 1, FForcePSScaleToFit});
    next.fitInZoom = placed.fit;
    next.zoomPct = placed.zoomPct;
    next.position = placed.position;
    previousPicture = picture;
}

// --- what is shown

QString TdView::getFilenameWithFRMSuffix() const {
    return key.file.isEmpty() ? QString() : key.text(std::max(key.frame, ImageMultiFrameCount()));
}

void TdView::SetImageSlice(int frame) {
    if (!key.file.isEmpty()) SetFilename(FrameKey{key.file, frame}.text(std::max(2, frame)));
}

int TdView::ImageMultiFrameCount() const {
    return state.image && state.image->key.file == key.file ? state.image->frameCount : 0;
}

std::shared_ptr<const TdcmHdrObj> TdView::HdrObj() const {
    return state.image ? state.image->header : nullptr;
}

int TdView::GetPixelValue(int x, int y) const {
    if (!HasImage() || state.image->frame->samples != 1) return 0;
    const PixelFrame& frame = *state.image->frame;
    if (x < 0 || y < 0 || x >= frame.columns || y >= frame.rows) return 0;
    return int(std::nearbyint(ModalityValue(frame, state.image->info, frame.value(x, y))));
}

void TdView::SetFiles(std::shared_ptr<const SeriesFiles> list) {
    files = std::move(list);
    if (files && !key.file.isEmpty())
        if (const int index = files->indexOf(key); index >= 0) loadedImageNumber = index;
    UpdateScrollBar();
    if (tiles) tiles->Fill();
}

int TdView::GetRefImageCount() const {
    return files ? int(files->entries.size()) : 0;
}

QString TdView::GetRefImgFilename(int number) const {
    if (!files) return key.file;
    return number >= 1 && number <= files->entries.size() ? files->entries[number - 1].key : QString();
}

void TdView::SetLoadedImageNumber(int index) {
    loadedImageNumber = index;
    if (index < 0 || !ScrollBar->isVisible()) return;
    const QSignalBlocker blocker(ScrollBar);
    ScrollBar->setValue(index);
}

void TdView::UpdateScrollBar() {
    const int count = files ? int(files->entries.size()) : ImageMultiFrameCount();
    const bool wanted = !parentView && count > 1 && !key.file.isEmpty();
    const QSignalBlocker blocker(ScrollBar);
    const int page = tiles ? GetTiling().x() * GetTiling().y() : 1;
    ScrollBar->setRange(0, std::max(0, count - page));
    ScrollBar->setPageStep(page);
    ScrollBar->setValue(files ? loadedImageNumber : key.frame - 1);
    if (wanted != !ScrollBar->isHidden()) {
        ScrollBar->setVisible(wanted);
        layOut();
    }
}

TdcmPRObj* TdView::GetActivePR() const {
    if (!tiles) return PR();
    const TdView* tile = tiles->Active();
    return tile ? tile->PR() : nullptr;
}

void TdView::SetScope(int value) {
    scope = value == 1 ? 1 : 0;
    if (TdcmPRObj* pr = PR()) pr->SetScope(scope);
    for (TdView* tile : Tiles()) tile->SetScope(scope);
}

// --- tiles

bool TdView::SetTiling(int columns, int rows) {
    tiles.reset();
    const bool possible = columns > 0 && rows > 0 && columns * rows > 1 && !parentView && !IsReportActive() &&
                          !IsPDFViewerActive();
    state.columns = possible ? columns : 0;
    state.rows = possible ? rows : 0;
    if (possible) {
        tiles = std::make_unique<TileGrid>(*this, columns, rows);
        tiles->Fill();
        ActivateFirstChildView();
    }
    UpdateScrollBar();
    update();
    return possible;
}

QPoint TdView::GetTiling() const {
    return {state.columns, state.rows};
}

QString TdView::GetTilingAsString() const {
    return tiles ? QStringLiteral("%1X%2").arg(state.columns).arg(state.rows) : QStringLiteral("1X1");
}

QList<TdView*> TdView::Tiles() const {
    return tiles ? tiles->Views() : QList<TdView*>();
}

TdView* TdView::GetActiveView() {
    TdView* tile = tiles ? tiles->Active() : nullptr;
    return tile ? tile : this;
}

std::shared_ptr<const TdcmHdrObj> TdView::GetActiveHdrObj() const {
    if (!tiles) return HdrObj();
    const TdView* tile = tiles->Active();
    return tile ? tile->HdrObj() : nullptr;
}

void TdView::ActivateFirstChildView() {
    if (tiles) tiles->Activate(tiles->Views().value(0));
}

void TdView::DisableTileViewFrames() {
    if (tiles) tiles->Activate(nullptr);
}

void TdView::SetSelectedTileViewsSelectBox() {
    for (TdView* tile : Tiles())
        if (tile->FSelectedImages) tile->SetShowSelectBox(tile->FSelectedImages->Contains(tile->key));
}

// --- documents

bool TdView::IsPDFViewerActive() const {
    return document && document->IsPdfShown();
}

bool TdView::IsReportActive() const {
    return document && document->IsReportShown();
}

// --- its state

ViewState StateOf(const TdView& view) {
    ViewState state = view.State();
    state.selectBox = state.synchronized = false;  // of the window, not of the picture
    state.marks = view.Marking().Snapshot();
    state.tiles.clear();
    for (const TdView* tile : view.Tiles()) state.tiles.push_back(StateOf(*tile));
    return state;
}
