/*
 * Holds the display state of one view and changes it when the window, turn, zoom, filters or drawn
 * texts change. In a tiled view the change goes to all parts or to the active one. Lasting changes
 * are also written to the presentation state through record, and the signals tell others to
 * repaint. Zoom, position and m_geometry are brought into agreement by refreshZoom, so m_geometry
 * describes the former placement until that has run. Filters are worked out in the background, and
 * their results are dropped when the view has moved on.
 */
#include "picture/ViewDisplay.h"

#include <QPainter>
#include <algorithm>
#include <cmath>

#include "core/Background.h"
#include "picture/RenderView.h"
#include "picture/ViewSettings.h"
#include "picture/pixels/DcmCacheList.h"
#include "picture/states/PrivatePRContainer.h"

namespace {

constexpr int zoomPause = 500;  // ms after the last step until the displayed area is recorded

enum UpdateType { DisplayedAreaChanged = 1, FilterChanged = 6 };

QPointF middleOf(QSize size) {
    return {size.width() / 2.0, size.height() / 2.0};
}

}  // namespace

ViewDisplay::ViewDisplay(ViewSettings& settings, QObject* parent) : QObject(parent), m_settings(settings) {
    // StepZoom starts the timer anew at each step, so a quick series of steps is recorded once,
    // after the last.
    m_zoomTimer.setSingleShot(true);
    m_zoomTimer.setInterval(zoomPause);
    connect(&m_zoomTimer, &QTimer::timeout, this, &ViewDisplay::StorePRDisplayedArea);
}

// --- what is shown

void ViewDisplay::Show(const LoadedImagePtr& image, const PixelFramePtr& filtered) {
    if (m_zoomTimer.isActive()) {  // a zoom that is not recorded yet belongs to the former picture
        m_zoomTimer.stop();
        // A stopped timer does not fire any more, so the area is stored here, while m_state still
        // has the former image.
        StorePRDisplayedArea();
    }
    if (image) {
        m_state.textStyle = m_settings.textStyle;
        // The settings may have changed since the last image, so they are copied into the memory
        // before NextState uses it.
        m_memory = memoryWithWishes();
        m_state = NextState(m_state, image, filtered ? filtered : image->picture,
                            image->frame ? presentationFor(*image) : nullptr, m_memory);
    } else {
        // Client size, zoom, turn and the switches for texts are left as they are for the next
        // image.
        m_state.image = nullptr;
        m_state.picture = nullptr;
        m_state.data = {};
        m_state.grey = {};
        m_state.filters = {};
        m_memory.series.clear();
        m_memory.windows.series.clear();  // forgets the change to the series' window, too
    }
    refreshZoom();
}

DisplayMemory ViewDisplay::memoryWithWishes() const {
    DisplayMemory memory = m_memory;
    memory.wishes = {.automatic = m_settings.FAutoContrast,
                     .useLast = m_settings.FUseLastWindowValues,
                     .dynamic = m_settings.DynWindow};
    memory.forceFit = m_settings.FForcePSScaleToFit;
    memory.patient = m_settings.PatientMixInfo;
    return memory;
}

// The presentation state that records values of this image. It stores values only for images that it refers
// to, so the image is added to them.
TdcmPRObj* ViewDisplay::presentationFor(const LoadedImage& image) {
    // Without a header or a series UID there is nothing to record under, and the image is shown
    // without a presentation state.
    if (!m_settings.PresState || !image.header || image.data.SerInstUID.isEmpty()) return nullptr;
    TdcmPRObj* presentation = m_settings.PresState->AddPS(image.data.SerInstUID);
    presentation->SetScope(Scope());
    presentation->AddImageReference(RecordedImage(image), image.data.SerInstUID);
    return presentation;
}

FilterStrengths ViewDisplay::RecordedFor(const LoadedImage& image) {
    // Goes through presentationFor, so merely asking for the filters already adds the image to the
    // references.
    const TdcmPRObj* presentation = presentationFor(image);
    return presentation ? RecordedFilters(*presentation, RecordedImage(image)) : FilterStrengths();
}

// CalculateDistance reads these two fields, and takes 0 or less as no pixel.
void ViewDisplay::SetPointed(QPoint pixel) {
    m_state.data.ScrPosX = pixel.x();
    m_state.data.ScrPosY = pixel.y();
}

DisplayRules ViewDisplay::Rules() const {
    DisplayRules rules;
    rules.like = m_state;
    for (const ViewDisplay* part : m_parts) rules.like.tiles.push_back(part->m_state);
    // In a tiled view the remembered windows are taken from the first part.
    rules.memory = (m_parts.isEmpty() ? this : m_parts.first())->memoryWithWishes();
    if (m_settings.PresState) rules.states = m_settings.PresState->Copy();
    if (const MeasurementStore* store = m_settings.FMeasureList)
        for (MeasurementStore::Id id : store->All()) rules.marks += {id, *store->At(id)};
    return rules;
}

// --- parts

void ViewDisplay::SetParts(const QList<ViewDisplay*>& parts, QSize grid) {
    m_parts = parts;
    m_state.columns = grid.width();
    m_state.rows = grid.height();
    for (ViewDisplay* part : parts) {
        // Gives the parts what was set on the tiled view before they joined it. Later changes
        // reach them through inParts and setInAll.
        part->m_memory.useVoiLut = m_memory.useVoiLut;
        part->m_memory.forImage = m_memory.forImage;
        ViewState& state = part->m_state;
        state.texts = m_state.texts;
        state.showTexts = m_state.showTexts;
        state.showOverlay = m_state.showOverlay;
        state.showShutters = m_state.showShutters;
        state.showRuler = m_state.showRuler;
        state.cineTexts = m_state.cineTexts;
    }
}

// The first active part, or null. With null, setTurn, applyFilter and DCMResetAllFilter work on
// this view itself.
ViewDisplay* ViewDisplay::activePart() const {
    const auto active =
        std::find_if(m_parts.begin(), m_parts.end(), [](auto* part) { return part->m_active; });
    return active == m_parts.end() ? nullptr : *active;
}

template <class... Values, class... Given>
void ViewDisplay::inParts(void (ViewDisplay::*change)(Values...), const Given&... values) {
    // Callers do this before their own early returns: a tiled view without an image of its own
    // would otherwise leave its parts unchanged.
    for (ViewDisplay* part : m_parts) (part->*change)(values...);
}

template <class Value>
void ViewDisplay::setInAll(Value ViewState::*member, const Value& value) {
    // Parts come first and each emits its own Changed; `member` names the field, such as
    // &ViewState::showRuler.
    for (ViewDisplay* part : m_parts) part->setInAll(member, value);
    m_state.*member = value;
    emit Changed();
}

// --- presentation state

TdcmPRObj* ViewDisplay::PR() const {
    return m_settings.PresState && m_state.image && m_state.image->header
               ? m_settings.PresState->GetPRObj(m_state.data.SerInstUID)
               : nullptr;
}

// Calls change(presentation, image) when there is a state to record in.
template <class Change>
void ViewDisplay::record(const Change& change) {
    // A tiled view records nothing itself, its parts do that. PR gives a state only when there is
    // an image, so m_state.image can be used below.
    if (TdcmPRObj* presentation = m_parts.isEmpty() ? PR() : nullptr)
        change(*presentation, RecordedImage(*m_state.image));
}

void ViewDisplay::SetScope(int value) {
    inParts(&ViewDisplay::SetScope, value);
    m_memory.forImage = value == 1;
    if (TdcmPRObj* presentation = PR()) presentation->SetScope(Scope());
}

// --- grey scale

void ViewDisplay::DragWindow(double width, double center) {
    // A width of 0 or less keeps the present one, while the center still changes. Nothing is
    // recorded here, which suits the many steps of a drag; SetWindow records.
    if (width > 0) m_state.grey.width = width;
    m_state.grey.center = center;
    emit Changed();
}

void ViewDisplay::SetWindow(double width, double center) {
    inParts(&ViewDisplay::SetWindow, width, center);
    if (!HasImage()) return;
    // Replaced already here, so that the remembered and recorded windows get a usable width, too.
    if (width <= 0) width = m_state.grey.width;
    WindowMemory& memory = m_memory.windows;
    memory.last = {width, center};
    // With a VOI table the numbers apply to the table's output, otherwise to modality values. The
    // record has to say which, since the same numbers mean different greys.
    PRWindow window{center, width, m_state.grey.function,
                    m_state.grey.voiTable ? PRWindow::TableOutput : PRWindow::ModalityValues};
    if (m_memory.forImage) {  // a window set for a single image is not used for the next one
        m_settings.FUseLastWindowValues = false;
    } else {
        m_settings.FAutoContrast = false;
        if (const GreyWindow file = FileWindow(m_state.data, m_state.grey); file.width > 0) {
            // Forgets an earlier change, which would otherwise stay in force when DynWindow is
            // off.
            memory.difference = {0, 0};
            // The own windows of PET slices are as different as their activity: a change to one would make
            // others wholly black or white, so all get this window.
            const bool isPet = m_state.data.modality == QLatin1String("PT");
            if (m_settings.DynWindow && isPet) {
                memory.difference = {width, center};
            } else if (m_settings.DynWindow) {
                // With a file window of width 400 and center 40, setting 500 and 60 gives a
                // difference of 100 and 20. The memory takes the width first, window.change the
                // center.
                memory.difference = {width - file.width, center - file.center};
                window.change = {memory.difference.center, memory.difference.width};
            }
        }
    }
    record([&](TdcmPRObj& presentation, const PRImage& image) { presentation.SetWindow(image, window); });
    DragWindow(width, center);
}

void ViewDisplay::ResetWindowValues() {
    inParts(&ViewDisplay::ResetWindowValues);
    if (!HasImage()) return;
    m_settings.FUseLastWindowValues = false;
    m_memory.windows.difference = {0, 0};
    record([](TdcmPRObj& presentation, const PRImage& image) { presentation.ResetWindow(image); });
    // The last two arguments are empty, so no remembered window goes into the choice.
    const GreyWindow window = ChooseWindow(*m_state.image, m_state.grey, {}, {});
    m_memory.windows.last = window;
    DragWindow(window.width, window.center);
}

void ViewDisplay::SetUseVoiLut(bool use) {
    inParts(&ViewDisplay::SetUseVoiLut, use);
    if (m_memory.useVoiLut == use) return;
    m_memory.useVoiLut = use;
    if (!HasImage()) return;
    m_state.grey.voiTable = use && m_state.data.HasGreyValues() ? m_state.image->info.voiTable : nullptr;
    // Values for the table's output do not fit modality values, nor the other way round, so the
    // former window cannot stay after the switch.
    ResetWindowValues();
}

void ViewDisplay::SetColorScheme(int scheme) {
    inParts(&ViewDisplay::SetColorScheme, scheme);
    m_state.grey.scheme = scheme;
    record([scheme](TdcmPRObj& presentation, const PRImage& image) {
        presentation.SetColorScheme(image, scheme);
    });
    emit Changed();
}

// --- flips and rotation

void ViewDisplay::SetImageFlipRight(bool flip) {
    setTurn(flip, ImageFlipDown(), ImageRotationAngle());
}

void ViewDisplay::SetImageFlipDown(bool flip) {
    setTurn(ImageFlipRight(), flip, ImageRotationAngle());
}

void ViewDisplay::SetImageRotationAngle(double degrees) {
    setTurn(ImageFlipRight(), ImageFlipDown(), degrees);
}

void ViewDisplay::ResetFlipAndAngle() {
    setTurn(false, false, 0);
}

void ViewDisplay::setTurn(bool flipRight, bool flipDown, double degrees) {
    if (ViewDisplay* part = activePart()) return part->setTurn(flipRight, flipDown, degrees);
    // After the change the middle of the view shows the same image point.
    const QPointF middle = middleOf(m_state.client), shown = m_geometry.imageFromScreen(middle);
    // From here on m_geometry is out of date; `shown` had to be read from it before.
    m_state.flipRight = flipRight;
    m_state.flipDown = flipDown;
    // Brings any angle into the range from 0 to below 360: -90 becomes 270 and 450 becomes 90. The
    // inner fmod keeps the sign, hence the added 360 and the second fmod.
    m_state.angle = std::fmod(std::fmod(degrees, 360) + 360, 360);
    if (!HasImage()) return;
    if (!m_state.fitInZoom) {
        const ViewGeometry turned = GeometryOf(m_state, m_state.client);
        // The position is where the turned picture's origin lies on the screen. With the middle at
        // (400, 300), 200 % and the point at (100, 50) of the turned picture, it becomes (200,
        // 200).
        m_state.position = middle - turned.turnedFromImage(shown) * (m_state.zoomPct / 100.0);
        m_memory.picture = turned.turnedSize();
    }
    record([this](TdcmPRObj& presentation, const PRImage& image) {
        presentation.SetTurn(image, {m_state.flipRight, m_state.flipDown, m_state.angle});
    });
    refreshZoom();
    emit Changed();
    emit SeriesChanged();
}

// --- zoom and position

void ViewDisplay::SetClient(QSize size) {
    // Keeps the same image point in the middle: from 800 to 1000 pixels of width the picture moves
    // 100 to the right. The old size is needed for this, so it is replaced only afterwards. An
    // empty old size has no middle to keep.
    if (!m_state.fitInZoom && m_state.picture && !m_state.client.isEmpty())
        m_state.position += middleOf(size) - middleOf(m_state.client);
    m_state.client = size;
    refreshZoom();
}

// Works out percentage, position and geometry.
void ViewDisplay::refreshZoom() {
    if (!m_state.picture) {
        m_geometry = {};
        m_geometry.setClient(m_state.client);
        return;
    }
    // The geometry is made twice: here just for the turned size, on which percentage and position
    // depend, and at the end with the final values.
    const QSize picture = GeometryOf(m_state, m_state.client).turnedSize();
    // With NoDynamicZoom the percentage stays, but the picture is still centred below.
    if (m_state.fitInZoom && !m_settings.NoDynamicZoom)
        m_state.zoomPct = FittedZoomPct(picture, m_state.client);
    const double zoom = m_state.zoomPct / 100.0;
    m_state.position = m_state.fitInZoom ? CentredPosition(picture, zoom, m_state.client)
                                         : KeptInView(m_state.position, picture, zoom, m_state.client);
    m_geometry = GeometryOf(m_state, m_state.client);
}

void ViewDisplay::SetFitInZoom(bool fit) {
    inParts(&ViewDisplay::SetFitInZoom, fit);
    m_state.fitInZoom = fit;
    refreshZoom();
    StorePRDisplayedArea();
    emit Changed();
}

void ViewDisplay::SetCenterImage(bool center) {
    inParts(&ViewDisplay::SetCenterImage, center);
    if (!center || !HasImage()) return;
    // MoveTo also ends fitting to the view, as every placement by hand does.
    MoveTo(CentredPosition(m_geometry.turnedSize(), m_geometry.zoom(), m_state.client));
    StorePRDisplayedArea();
}

void ViewDisplay::AdjustImageToZoomPct(int percent) {
    inParts(&ViewDisplay::AdjustImageToZoomPct, percent);
    if (!HasImage()) {
        // Without an image there is nothing to place, so only the percentage is kept, within its
        // limits.
        m_state.zoomPct = std::clamp(percent, SmallestZoomPct, LargestZoomPct);
        return;
    }
    ZoomTo(percent, middleOf(m_state.client));
    StorePRDisplayedArea();
}

void ViewDisplay::StepZoom(int percent, QPointF about) {
    if (!HasImage()) return;
    ZoomTo(m_state.zoomPct + percent, about);
    // Recording waits for the pause, unlike in AdjustImageToZoomPct, which stores the area at
    // once.
    m_zoomTimer.start();
}

void ViewDisplay::ZoomTo(double percent, QPointF about) {
    const double before = m_state.zoomPct;
    const int zoom =
        int(std::nearbyint(std::clamp(percent, double(SmallestZoomPct), double(LargestZoomPct))));
    // The image point under `about` stays where it is: with `about` at (400, 300) and the position
    // at (200, 100), going from 100 to 200 % gives (0, -100). The rounded percentage is used for
    // the ratio, since it is the one that will be shown. refreshZoom may still move the picture to
    // keep it in view.
    SetPlacement({false, zoom, about + (m_state.position - about) * (zoom / before)});
}

void ViewDisplay::MoveTo(QPointF position) {
    SetPlacement({false, m_state.zoomPct, position});
}

// Shows the placement without recording it; callers that want it kept call StorePRDisplayedArea
// afterwards.
void ViewDisplay::SetPlacement(const Placement& placement) {
    m_state.fitInZoom = placement.fit;
    m_state.zoomPct = placement.zoomPct;
    m_state.position = placement.position;
    refreshZoom();
    emit Changed();
}

void ViewDisplay::StorePRDisplayedArea() {
    if (!HasImage()) return;
    record([this](TdcmPRObj& presentation, const PRImage& image) {
        // Reads m_geometry, so refreshZoom must have run after the last change.
        presentation.SetFieldOfView(image, AreaOf(m_geometry, m_state.fitInZoom));
    });
    m_memory.picture = m_geometry.turnedSize();
    emit Recorded(DisplayedAreaChanged);
}

// --- filters

void ViewDisplay::applyFilter(Filter filter, int strength, bool renew) {
    if (ViewDisplay* part = activePart()) return part->applyFilter(filter, strength, renew);
    const int passes = FilterPasses(filter, strength);
    if (passes == 0 || !HasImage()) return;
    FilterStrengths strengths = m_state.filters;
    int& wanted = StrengthOf(strengths, filter);
    // `wanted` refers into `strengths`, which changes with it. At strength 2, one more pass gives
    // 3, or 1 with `renew`.
    wanted = renew ? passes : wanted + passes;
    record([&](TdcmPRObj& presentation, const PRImage& image) {
        presentation.SetFilter(image, int(filter), wanted);
    });
    // Set before the pixels are ready, so that a further step adds to these strengths. Each run
    // starts from the unfiltered picture with the total strengths, so a dropped result loses
    // nothing.
    m_state.filters = strengths;
    RunInBackground(
        this, [picture = m_state.image->picture, strengths] { return ApplyFilters(picture, strengths); },
        [this, strengths, image = m_state.image](const auto& outcome) {
            const PixelFramePtr picture = outcome.ValueOr();
            // Another image or other strengths have been chosen meanwhile, and a newer result must
            // not be overwritten by this one.
            if (!picture || m_state.image != image || m_state.filters != strengths) return;
            TdcmCacheList* cache = m_settings.CacheList;
            // The cache may hold another object under this key by now; pixels worked out from this
            // image are added only to this one.
            if (cache && cache->GetPixelPresentation(image->key) == image)
                cache->AddFilteredFrame(image->key, strengths, picture);
            showFiltered(picture);
        });
    emit Recorded(FilterChanged);
}

void ViewDisplay::DCMSlightlySoftenImage(int amount, bool renew) {
    if (!HasImage() || amount < 1) return;
    RunInBackground(
        this,
        [source = renew ? m_state.image->picture : m_state.picture] {
            return ApplyFilter(source, Filter::SlightlySoften);
        },
        [this, before = m_state.picture](const auto& picture) {
            // The result fits only the picture it was made from; if that was replaced meanwhile,
            // it is dropped.
            if (picture && m_state.picture == before) showFiltered(*picture);
        });
}

void ViewDisplay::DCMResetAllFilter() {
    if (ViewDisplay* part = activePart()) return part->DCMResetAllFilter();
    if (!HasImage()) return;
    record([](TdcmPRObj& presentation, const PRImage& image) {
        // Relies on the order of Filter: a kind outside Sharpen to HighPass would keep its
        // recorded strength.
        for (int kind = int(Filter::Sharpen); kind <= int(Filter::HighPass); ++kind)
            presentation.SetFilter(image, kind, 0);
    });
    // This also makes a filter still running in the background fail its comparison of strengths,
    // so its result cannot bring the filter back.
    m_state.filters = {};
    showFiltered(m_state.image->picture);
    emit Recorded(FilterChanged);
}

void ViewDisplay::showFiltered(const PixelFramePtr& picture) {
    m_state.picture = picture;
    emit Filtered();
    emit Changed();
}

// --- what is drawn above the picture

void ViewDisplay::SetShowOverlay(bool show) {
    // Switches the texts; the overlay bitmaps have their own switch in SetShowBitmapOverlay.
    setInAll(&ViewState::showTexts, show);
}

void ViewDisplay::SetTextStyle(const TextStyle& style) {
    // The settings need the style as well, since Show copies it from there and would bring back
    // the old one with the next image.
    for (ViewDisplay* part : m_parts) part->m_settings.textStyle = style;
    m_settings.textStyle = style;
    setInAll(&ViewState::textStyle, style);
}

void ViewDisplay::SetShowBitmapOverlay(bool show) {
    setInAll(&ViewState::showOverlay, show);
}

void ViewDisplay::SetShowEmbeddedShutters(bool show) {
    setInAll(&ViewState::showShutters, show);
}

void ViewDisplay::SetShowRuler(bool show) {
    setInAll(&ViewState::showRuler, show);
}

void ViewDisplay::SetCineOverlay(bool cine) {
    setInAll(&ViewState::cineTexts, cine);
}

void ViewDisplay::SetPrintPreviewMode(bool on) {
    setInAll(&ViewState::printPreview, on);
}

void ViewDisplay::SetOverlayFormats(const TdcmOverlayArray& formats) {
    // One constant object is shared by this view and all its parts.
    setInAll(&ViewState::texts, std::make_shared<const TdcmOverlayArray>(formats));
}

// --- for new objects

QImage ViewDisplay::GetOriginalBitmap() const {
    return RenderView(m_state, {}, ViewLayer::Picture);
}

void ViewDisplay::BurnAnnotationIntoBuffer(const QString& text, int x, int y, int size) {
    if (!HasImage()) return;
    const PixelFrame& before = *m_state.image->frame;
    // The text is first drawn into a mask of the frame's size, then each pixel that a letter
    // covers is overwritten in a copy of the frame.
    QImage letters(before.columns, before.rows, QImage::Format_Grayscale8);
    letters.fill(0);
    QPainter painter(&letters);
    QFont font;
    font.setPixelSize(std::max(1, size));
    // Without smoothing a pixel belongs to a letter or does not, so the threshold of 128 below
    // leaves no ragged edges.
    font.setStyleStrategy(QFont::NoAntialias);
    painter.setFont(font);
    painter.setPen(Qt::white);
    // drawText expects the base line, while y is the top of the text, hence the ascent.
    painter.drawText(QPoint(x, y + painter.fontMetrics().ascent()), text);
    painter.end();

    // The frame is shared with others that hold this image, so the text goes into a copy.
    auto burned = std::make_shared<PixelFrame>(before);
    // The text is bright, also where low values are the bright ones.
    const bool inverted = m_state.data.Monochrome == 1;
    // The ends of the range that the stored bits allow: 12 bits give 4095 unsigned, or -2048 to
    // 2047 signed.
    const int highest =
        before.samples == 3 ? 255 : (1 << (before.bitsStored - (before.isSigned ? 1 : 0))) - 1;
    const int lowest = before.isSigned ? -(1 << (before.bitsStored - 1)) : 0;
    const int bright = inverted ? lowest : highest;
    for (int row = 0; row < before.rows; ++row) {
        const uchar* line = letters.constScanLine(row);
        for (int column = 0; column < before.columns; ++column) {
            if (line[column] < 128) continue;
            const qsizetype pixel = qsizetype(row) * before.columns + column;
            // A negative value is stored as its two's complement, -2048 as 0xF800. In the other
            // branch all samples of a pixel get the same value, which makes colour pixels white.
            if (before.bitsAllocated == 16)
                reinterpret_cast<quint16*>(burned->bytes.data())[pixel] = quint16(bright);
            else
                for (int s = 0; s < before.samples; ++s)
                    burned->bytes[pixel * before.samples + s] = char(bright);
        }
    }
    // The text can lie outside the range of values that the frame had, so the limits are widened
    // to include it.
    burned->lowest = std::min(before.lowest, bright);
    burned->highest = std::max(before.highest, bright);
    auto image = std::make_shared<LoadedImage>(*m_state.image);
    // Later filters start from `picture`, so they include the text. As the image is a new object,
    // a filter still running for the old one is dropped when it ends.
    image->frame = image->picture = burned;
    m_state.image = image;
    m_state.picture = burned;
    emit Changed();
}
