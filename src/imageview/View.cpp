/*
 * Leads a view from the wanted image to the shown one. SetFilename notes the key and asks the
 * source, whose Ready signal reaches showLoaded; documents go on to showDocument, pictures through
 * showFiltered to present. The former picture stays until then, unless m_lateTimer clears it
 * because another series is slow to come. Each request raises m_generation, so a filter result for
 * an older one is dropped. Tiles are views of the same class that use the file list of their
 * parent.
 */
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
#include "imageview/TileGrid.h"
#include "imageview/ViewMarking.h"
#include "picture/pixels/DcmCacheList.h"

namespace {

constexpr int longestOldPicture = 200;  // ms that a picture of another series stays while the new one is read

}  // namespace

TdView::TdView(QWidget* parent)
    : QWidget(parent),
      ScrollBar(new QScrollBar(Qt::Vertical, this)),
      m_display(*this),
      m_source(std::make_unique<FrameSource>(CacheList)),
      m_layers(MakeLayers(&CacheList)),
      m_marking(std::make_unique<ViewMarking>(*this)),
      m_lateTimer(new QTimer(this)) {
    setAttribute(Qt::WA_OpaquePaintEvent);
    setMouseTracking(true);
    setFocusPolicy(Qt::NoFocus);
    resize(200, 200);
    ScrollBar->hide();
    // Only a move by the user should get here, so code that sets the bar blocks its signals first.
    connect(ScrollBar, &QScrollBar::valueChanged, this, [this](int value) {
        m_loadedImageNumber = value;
        emit OnScrollbarChange(this);
    });
    connect(m_source.get(), &FrameSource::Ready, this, &TdView::showLoaded);
    m_lateTimer->setSingleShot(true);
    connect(m_lateTimer, &QTimer::timeout, this, &TdView::clearLatePicture);
    connect(&m_display, &ViewDisplay::Changed, this, [this] {
        if (IsReportActive()) layOut();  // the size of texts may have changed
        emit StateChanged(this);
        update();
    });
    connect(&m_display, &ViewDisplay::Filtered, this, [this] {
        if (!m_loading) m_announced = m_key;
    });
    connect(&m_display, &ViewDisplay::Recorded, this, [this](int type) { emit OnPRUpdate(this, type); });
}

TdView::~TdView() {
    // The grid's destructor still calls m_display, so it must run while the members of the view
    // exist.
    m_tiles.reset();
    blockSignals(true);  // not disconnect(): Qt's style must hear that the view is deleted
}

// --- loading

void TdView::SetFilename(const QString& name) {
    if (name.isEmpty()) {
        UnloadPixelData();
        return;
    }
    const FrameKey wanted = FrameKey::parse(name);
    // This and sameSeries compare with the former image, so both are worked out before m_key
    // changes.
    const bool other = wanted != m_key;
    const SeriesFiles* list = m_parentView ? m_parentView->m_files.get() : m_files.get();
    const int place = list ? list->indexOf(wanted) : -1;
    // The same series means another frame of the same file, or two images that are both in the
    // list.
    const bool sameSeries = wanted.file == m_key.file || (place >= 0 && list->indexOf(m_key) >= 0);
    m_key = wanted;
    m_loading = true;
    ++m_generation;
    // Within a series the old picture may stay as long as the new one takes. One of another series
    // goes after 200 ms.
    if (other && !sameSeries && State().image) m_lateTimer->start(longestOldPicture);
    m_source->Want(m_key, place >= 0 ? list->entries[place].sopInstanceUid : QString());
    if (other) emit OnFilenameChange(this);
}

void TdView::UnloadPixelData() {
    const bool had = !m_key.file.isEmpty();
    m_source->Cancel();
    m_lateTimer->stop();
    // Takes the tiles away, since 1 by 1 is no grid.
    SetTiling(1, 1);
    m_key = {};
    m_loading = false;
    // A filter run that is still in the background finds another number and drops its result.
    ++m_generation;
    m_files = nullptr;
    m_loadedImageNumber = 0;
    SetSynchronize(false);
    ClearPicture();
    m_layers = MakeLayers(&CacheList);  // the former layers hold the last picture
    UpdateScrollBar();
    SetToolCursor();
    if (had) emit OnFilenameChange(this);
}

// Tells the tool that another image comes: an unfinished measurement must never end on it, but a drag of
// window or place goes on.
void TdView::leaveImage(const LoadedImage* next) {
    // Nothing is left when the same image comes again, so a measurement goes on through a reload.
    if (!State().image || (next && next->key == State().image->key)) return;
    if (m_tool) m_tool->leaveImage(*this);
    if (m_middleTool) m_middleTool->leaveImage(*this);
    lockSidebars();
}

void TdView::ClearPicture() {
    leaveImage(nullptr);
    if (m_document) m_document->hide();
    m_display.Show(nullptr);
    m_announced.reset();
    m_marking->ImageChanged();
    for (TdView* tile : Tiles()) tile->ClearPicture();
    update();
}

void TdView::clearLatePicture() {
    if (m_loading) ClearPicture();
}

void TdView::UpdateView() {
    // Asks for the wanted image once more. The key stays the same, so OnFilenameChange is not
    // emitted.
    if (!m_key.file.isEmpty()) SetFilename(getFilenameWithFRMSuffix());
}

void TdView::ReloaddView() {
    if (m_key.file.isEmpty()) return;
    if (CacheList) CacheList->DeletePresentation(m_key);
    UpdateView();
}

void TdView::showLoaded(const LoadedImagePtr& image) {
    m_lateTimer->stop();
    m_loading = false;
    // A document that could not be read is not shown in the panel; it goes on to present with its
    // problem.
    if (image->kind != LoadedImage::Kind::Picture && image->problem == LoadedImage::Problem::None) {
        showDocument(image);
        return;
    }
    showFiltered(image);
}

// Shows an image when its filters have been applied. Until then the former picture stays. When the filters
// have changed meanwhile, the new ones are applied first.
void TdView::showFiltered(const LoadedImagePtr& image) {
    const FilterStrengths filters = image->picture ? m_display.RecordedFor(*image) : FilterStrengths();
    // Stays null when no filter is set, and present then gets no filtered frame.
    const PixelFramePtr kept =
        CacheList && filters.any() ? CacheList->GetFilteredFrame(m_key, filters) : nullptr;
    if (kept || !filters.any()) {
        present(image, kept);
        return;
    }
    // The image counts as loading until its filters are done, too.
    m_loading = true;
    RunInBackground(
        this, [picture = image->picture, filters] { return ApplyFilters(picture, filters); },
        [this, image, filters, turn = m_generation](const auto& outcome) {
            // If a new request has raised m_generation from 7 to 8 meanwhile, the result of 7 ends
            // here. It must not touch m_loading, which now belongs to request 8.
            if (turn != m_generation) return;
            m_loading = false;
            const PixelFramePtr picture = outcome.ValueOr();
            // Kept under the strengths it was made with, even if others are wanted by now.
            if (CacheList && picture) CacheList->AddFilteredFrame(m_key, filters, picture);
            if (m_display.RecordedFor(*image) == filters)
                present(image, picture);
            else
                showFiltered(image);
        });
}

// Everything that belongs to the picture changes together with it.
void TdView::present(const LoadedImagePtr& image, const PixelFramePtr& picture) {
    if (m_document) m_document->hide();
    // Before Show, because leaveImage compares the next image with the one still shown.
    leaveImage(image.get());
    if (m_parentView) {
        // The parent's values may have changed since the tile was made.
        PatientMixInfo = m_parentView->PatientMixInfo;
        m_synchronized = m_parentView->m_synchronized;
    }
    m_display.SetClient(clientSize());
    // Read before the new image is shown. If the pointer was on a pixel, the pixel under it is
    // looked up again in the new geometry, and is (-1, -1) when the pointer is now beside the
    // picture.
    const bool isPointed = State().data.ScrPosX >= 0;
    m_display.Show(image, picture);
    if (isPointed) m_display.SetPointed(Geometry().pixelAt(m_pointer).value_or(QPoint(-1, -1)));
    // After Show, since without a list Fill needs the frame count of the shown image.
    if (m_tiles) m_tiles->Fill();
    m_marking->ImageChanged();
    UpdateScrollBar();
    SetToolCursor();
    if (m_files) m_source->ReadAhead(*m_files, m_key);
    m_announced = m_key;
    emit StateChanged(this);
    update();
}

void TdView::showDocument(const LoadedImagePtr& image) {
    // The reader keeps his place when the shown document comes once more.
    const bool isShown = State().image && State().image->document == image->document;
    SetTiling(1, 1);  // the tiles would still show the former images
    ClearPicture();
    m_display.Show(image);
    if (!m_document) {
        m_document = new DocumentPanel(this);
        connect(m_document, &DocumentPanel::PdfViewerCreated, this,
                [this] { emit OnPDFiumViewerCreate(this); });
        connect(m_document, &DocumentPanel::Pressed, this,
                [this](QMouseEvent* event) { emit OnMouseDown(this, event); });
        connect(m_document, &DocumentPanel::DoubleClicked, this, [this] { emit OnDblClick(this); });
        connect(m_document, &DocumentPanel::WheelBeyondEnd, this,
                [this](QWheelEvent* event) { emit OnMouseWheel(this, event); });
    }
    // The panel was only hidden by ClearPicture, so the same document keeps its content.
    if (!isShown) m_document->ShowDocument(*image);
    UpdateScrollBar();
    layOut();
    m_document->show();
    emit StateChanged(this);
    // Queued, so that receivers hear of it after this call has returned. The key is copied, since
    // m_key may name another image by then.
    QMetaObject::invokeMethod(
        this, [this, shown = m_key] { emit Painted(this, shown); }, Qt::QueuedConnection);
}

// --- what is shown

QString TdView::getFilenameWithFRMSuffix() const {
    // While the file is not loaded its frame count is 0; the wanted frame then stands in, so frame
    // 3 passes 3 and not 0.
    return m_key.file.isEmpty() ? QString() : m_key.text(std::max(m_key.frame, ImageMultiFrameCount()));
}

int TdView::ImageMultiFrameCount() const {
    // 0 while the shown image is still one of another file.
    return State().image && State().image->key.file == m_key.file ? State().image->frameCount : 0;
}

std::shared_ptr<const TdcmHdrObj> TdView::HdrObj() const {
    return State().image ? State().image->header : nullptr;
}

int TdView::GetPixelValue(int x, int y) const {
    if (!HasImage() || !DicomData().HasGreyValues()) return 0;
    const PixelFrame& frame = *State().image->frame;
    // A place outside the frame gives 0, which a pixel inside can have as well.
    if (x < 0 || y < 0 || x >= frame.columns || y >= frame.rows) return 0;
    return int(std::nearbyint(ModalityValue(frame, State().image->info, frame.value(x, y))));
}

void TdView::SetFiles(std::shared_ptr<const SeriesFiles> list) {
    // A coupled view that is hidden gets its picture later than its number.
    const FrameKey image = m_files ? FrameKey::parse(GetRefImgFilename(m_loadedImageNumber + 1)) : m_key;
    m_files = std::move(list);
    if (m_files && !m_key.file.isEmpty())
        if (const int index = m_files->indexOf(image); index >= 0) {
            // Keeps the same image when the list changes: if it moves from index 4 to 6, the
            // offset grows by 2 and the number becomes 6. An image that is not in the new list
            // changes neither.
            FSyncOffset += index - m_loadedImageNumber;
            m_loadedImageNumber = index;
        }
    UpdateScrollBar();
    if (m_tiles) m_tiles->Fill();
}

int TdView::GetRefImageCount() const {
    return m_files ? int(m_files->entries.size()) : 0;
}

QString TdView::GetRefImgFilename(int number) const {
    // Without a list every number gives the file of the view.
    if (!m_files) return m_key.file;
    return number >= 1 && number <= m_files->entries.size() ? m_files->entries[number - 1].key : QString();
}

void TdView::SetLoadedImageNumber(int index) {
    m_loadedImageNumber = index;
    if (index < 0 || !ScrollBar->isVisible()) return;
    // Otherwise the bar would emit OnScrollbarChange as if the user had moved it.
    const QSignalBlocker blocker(ScrollBar);
    ScrollBar->setValue(index);
}

void TdView::UpdateScrollBar() {
    const int count = m_files ? int(m_files->entries.size()) : ImageMultiFrameCount();
    const bool wanted = !m_parentView && count > 1 && !m_key.file.isEmpty();
    const QSignalBlocker blocker(ScrollBar);
    const int page = m_tiles ? GetTiling().x() * GetTiling().y() : 1;
    // The last position still fills all tiles: 30 images in 2 by 2 tiles give 0 to 26. A series
    // smaller than the grid gives 0 to 0.
    ScrollBar->setRange(0, std::max(0, count - page));
    ScrollBar->setPageStep(page);
    ScrollBar->setValue(m_files ? m_loadedImageNumber : m_key.frame - 1);
    // Asks isHidden, since isVisible is also false while the window itself is not shown. The
    // layout is renewed only when the bar comes or goes.
    if (wanted != !ScrollBar->isHidden()) {
        ScrollBar->setVisible(wanted);
        layOut();
    }
}

// --- tiles

bool TdView::SetTiling(int columns, int rows) {
    // The old grid must go before the new one is made: its destructor empties the parts of the
    // display and would take away the new ones.
    m_tiles.reset();
    const bool possible = columns > 0 && rows > 0 && columns * rows > 1 && !m_parentView &&
                          !IsReportActive() && !IsPDFViewerActive();
    if (possible) {
        m_tiles = std::make_unique<TileGrid>(*this, columns, rows);
        m_tiles->Fill();
        ActivateFirstChildView();
    }
    UpdateScrollBar();
    update();
    return possible;
}

QPoint TdView::GetTiling() const {
    return {State().columns, State().rows};
}

QString TdView::GetTilingAsString() const {
    return m_tiles ? QStringLiteral("%1X%2").arg(State().columns).arg(State().rows) : QStringLiteral("1X1");
}

QList<TdView*> TdView::Tiles() const {
    return m_tiles ? m_tiles->Views() : QList<TdView*>();
}

TdView* TdView::GetActiveView() {
    TdView* tile = m_tiles ? m_tiles->Active() : nullptr;
    // Without an active tile the view stands for itself. GetActiveHdrObj gives null in that case.
    return tile ? tile : this;
}

std::shared_ptr<const TdcmHdrObj> TdView::GetActiveHdrObj() const {
    if (!m_tiles) return HdrObj();
    const TdView* tile = m_tiles->Active();
    return tile ? tile->HdrObj() : nullptr;
}

void TdView::ActivateFirstChildView() {
    if (m_tiles) m_tiles->Activate(m_tiles->Views().value(0));
}

void TdView::DisableTileViewFrames() {
    if (m_tiles) m_tiles->Activate(nullptr);
}

// --- documents

bool TdView::IsPDFViewerActive() const {
    return m_document && m_document->IsPdfShown();
}

bool TdView::IsReportActive() const {
    return m_document && m_document->IsReportShown();
}

// --- its state

ViewState StateOf(const TdView& view) {
    ViewState state = view.State();
    state.marks = view.Marking().Snapshot();
    // Goes one level deep, because SetTiling refuses a grid inside a tile.
    for (const TdView* tile : view.Tiles()) state.tiles.push_back(StateOf(*tile));
    return state;
}
