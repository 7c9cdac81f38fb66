/*
 * Previews one page on the screen and turns mouse gestures into changes of what is printed.
 * ShowPage sets up one entry in m_shown for each place, and Read loads missing tiles in the
 * background. Painting, hit tests and dragging build their PageFrame from the same style, captions
 * and paper size in device pixels, so they agree on where a place is. Dragging writes to
 * m_pages.changes, which the next painting reads; removing, rearranging and turning pages are left
 * to the receivers of signals.
 */
#include "printing/PageView.h"

#include <QMouseEvent>
#include <QPainter>
#include <QWheelEvent>
#include <algorithm>

#include "core/Background.h"
#include "imageview/Cursors.h"
#include "imageview/tools/ToolGesture.h"
#include "picture/DisplayedArea.h"
#include "ui/Styles.h"

namespace {

constexpr int edge = 16;
constexpr double smallestZoom = 0.01, largestZoom = 20;

}  // namespace

PageView::PageView(PrintPages& pages, QWidget* parent) : QWidget(parent), m_pages(pages) {
    // Without tracking, moves would arrive only while a button is down, and the cursor could not
    // follow the places.
    setMouseTracking(true);
    setMinimumSize(240, 240);
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
}

PageView::~PageView() = default;

// --- what is shown

void PageView::ShowPage(int page) {
    // Images that were already shown keep their tiles and painters, so they need not be read
    // again.
    std::vector<std::unique_ptr<Shown>> before = std::move(m_shown);
    m_shown.clear();
    m_page = page;
    // Both are indices into m_shown, which is about to change, so a running gesture ends here.
    m_pressed = m_target = -1;
    ++m_generation;
    for (const PrintPages::Place& place : m_pages.On(page)) {
        const PrintEntry& entry = m_pages.Entries()[place.entry];
        const QString name = entry.key.text(2) + '/' + QString::number(place.number);
        // Entries already taken over are null and are skipped. An image that stands twice on the
        // page therefore cannot take the same entry twice.
        const auto known = std::find_if(before.begin(), before.end(),
                                        [&](const auto& shown) { return shown && shown->name == name; });
        if (known != before.end() && !entry.isDocument) {
            m_shown.push_back(std::move(*known));
        } else {
            m_shown.push_back(std::make_unique<Shown>());
            m_shown.back()->name = name;
        }
        m_shown.back()->place = place;
        // An entry taken over while it was still loading has no tile. Its earlier answer no longer
        // counts, because the generation has changed, so it is read again.
        if (!m_shown.back()->tile) Read(*m_shown.back());
    }
    update();
    if (!IsLoading()) emit Loaded();
}

void PageView::Read(Shown& shown) {
    // The work gets copies of entry, number and rules and does not touch m_pages. The answer finds
    // its place by name, since the Shown object may be gone by then.
    RunInBackground(
        this,
        [entry = m_pages.Entries()[shown.place.entry], number = shown.place.number, rules = m_pages.rules] {
            return PageTile::Load(entry, number, rules);
        },
        [this, generation = m_generation, name = shown.name](const auto& outcome) {
            if (generation != m_generation) return;
            // A failed load gives an empty tile; a null one would leave IsLoading true for good.
            const std::shared_ptr<const PageTile> tile = outcome.ValueOr(std::make_shared<PageTile>());
            for (const auto& place : m_shown)
                if (place->name == name) place->tile = tile;
            update();
            if (!IsLoading()) emit Loaded();
        });
}

bool PageView::IsLoading() const {
    return std::any_of(m_shown.begin(), m_shown.end(), [](const auto& shown) { return !shown->tile; });
}

// False while a tile is loading, for a page without places, and as soon as one place holds a
// document or an image of unknown size.
bool PageView::HasSizes() const {
    return !m_shown.empty() && std::all_of(m_shown.begin(), m_shown.end(), [](const auto& shown) {
        return shown->tile && shown->tile->Millimetres();
    });
}

// --- places

QRect PageView::Paper() const {
    // Room in device pixels. A widget of 632 by 832 at ratio 1.5 leaves 900 by 1200, in which A4
    // becomes 848 by 1200.
    const QSizeF room = QSizeF(width() - 2 * edge, height() - 2 * edge) * devicePixelRatioF();
    const QSize size = m_pages.style.millimetres.scaled(room, Qt::KeepAspectRatio).toSize();
    QRect paper(QPoint(0, 0), size);
    paper.moveCenter((QPointF(rect().center()) * devicePixelRatioF()).toPoint());
    return paper;
}

PageFrame PageView::Frame() const {
    return {m_pages.StyleOf(m_page), m_pages.Captions(m_page), Paper().size()};
}

QRect PageView::Place(int number) const {
    return OnWidget(Frame().Place(number).translated(Paper().topLeft()));
}

QRect PageView::OnWidget(const QRect& devicePixels) const {
    const QRectF place(devicePixels);
    return QRectF(place.topLeft() / devicePixelRatioF(), place.size() / devicePixelRatioF()).toRect();
}

// Gives an index into m_shown, or -1 for the gaps, the margins and places that hold nothing.
int PageView::ShownAt(QPointF position) const {
    const QPoint point = (position * devicePixelRatioF()).toPoint() - Paper().topLeft();
    const PageFrame frame = Frame();
    for (int i = 0; i < int(m_shown.size()); ++i)
        if (frame.Place(i).contains(point)) return i;
    return -1;
}

void PageView::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    const StyleColors& colors = StyleColors::Current();
    // A ground on which white paper stands out.
    painter.fillRect(rect(), colors.IsDark() ? colors.Base : colors.BevelShadow);
    // Undoes the screen's scaling: from here a unit is one device pixel, as in Paper and Frame.
    painter.scale(1 / devicePixelRatioF(), 1 / devicePixelRatioF());
    const QRect paper = Paper();
    painter.setPen(colors.BevelLight);
    // drawRect reaches one pixel beyond the width and height, so this line runs just outside the
    // paper on all sides.
    painter.drawRect(paper.adjusted(-1, -1, 0, 0));
    painter.setClipRect(paper);
    painter.translate(paper.topLeft());
    const PageFrame frame = Frame();
    frame.Paint(painter, int(m_shown.size()));
    const bool showTexts = m_pages.ShowsTexts(m_page);
    for (int i = 0; i < int(m_shown.size()); ++i) {
        if (m_shown[i]->tile)
            m_shown[i]->painter.Paint(painter, frame.Place(i), *m_shown[i]->tile, frame, m_pages, showTexts);
        else
            painter.fillRect(frame.Place(i), Qt::black);
    }
    if (m_target >= 0) {
        painter.setPen(QPen(colors.ButtonHot, 3 * devicePixelRatioF()));
        painter.drawRect(frame.Place(m_target).adjusted(1, 1, -2, -2));
    }
}

// --- the mouse

void PageView::SetTool(Tool tool) {
    m_tool = tool;
    m_pressed = m_target = -1;
    ShowCursor(mapFromGlobal(QCursor::pos()));
    update();
}

void PageView::ShowCursor(QPointF position) {
    if (ShownAt(position) < 0)
        unsetCursor();
    else if (m_tool == Arrange)
        setCursor(m_pressed < 0 ? Qt::OpenHandCursor : Qt::ClosedHandCursor);
    else
        setCursor(Cursors::Of(Cursors::SlotOfTool(m_tool)));
}

void PageView::mousePressEvent(QMouseEvent* event) {
    const bool isMiddle = event->button() == Qt::MiddleButton;
    // A second button does not start another gesture. The right button never starts one, but held
    // during a drag it zooms.
    if (m_pressed >= 0 || (event->button() != Qt::LeftButton && !isMiddle)) return;
    const int pressed = ShownAt(event->position());
    if (pressed < 0) return;
    const Tool gesture = isMiddle ? Window : m_tool;
    if (gesture == Remove) {
        emit RemoveWanted(m_shown[pressed]->place.entry);
        return;
    }
    const auto& tile = m_shown[pressed]->tile;
    // Windowing, moving and zooming need a picture. Arrange also works with documents and with
    // tiles that are still loading.
    if (gesture != Arrange && (!tile || !tile->HasImage())) return;
    m_pressed = pressed;
    m_gesture = gesture;
    m_button = event->button();
    m_start = m_last = (event->position() * devicePixelRatioF()).toPoint();
    if (tile) {
        const GreyScale& grey = tile->state.grey;
        m_windowUnit = tile->state.picture ? WindowUnit(*tile->state.picture, grey) : 1;
        // The window at the press is the base of the whole drag. A window changed earlier goes
        // before the one of the tile.
        m_window = m_pages.changes.WindowOf(tile->Image(), tile->Series())
                       .value_or(GreyWindow{grey.width, grey.center});
    }
    ShowCursor(event->position());
}

void PageView::mouseMoveEvent(QMouseEvent* event) {
    ShowCursor(event->position());
    if (m_pressed < 0) return;
    const QPoint here = (event->position() * devicePixelRatioF()).toPoint();
    if (m_gesture == Arrange) {
        // Small movements and the pressed place itself give no target, so releasing there drops
        // nothing.
        const int target = ToolGesture::IsDrag(m_start, here) ? ShownAt(event->position()) : -1;
        m_target = target == m_pressed ? -1 : target;
    } else if (m_gesture == Window) {
        // The window is computed from its start value, so it needs the whole way. DragPart
        // continues from what it stored last, so it gets only the step since then.
        DragWindow(here - m_start);
    } else {
        DragPart(here - m_last, event->modifiers().testFlag(Qt::ShiftModifier) ||
                                    event->buttons().testFlag(Qt::RightButton));
    }
    m_last = here;
    update();
}

void PageView::DragWindow(QPoint way) {
    const PageTile& tile = *m_shown[m_pressed]->tile;
    if (way.isNull()) return;
    m_pages.changes.SetWindow(tile.Image(), tile.Series(),
                              ToolGesture::DraggedWindow(m_window, way, m_inverseWindowing, m_windowUnit));
}

// Moves the pressed image within its place, or zooms it, by a step of the mouse. What is seen there
// afterwards is printed.
void PageView::DragPart(QPoint step, bool zooms) {
    if (step.isNull()) return;
    const PageTile& tile = *m_shown[m_pressed]->tile;
    const PageFrame frame = Frame();
    const QRect place = frame.Place(m_pressed);
    // In real size the zoom is fixed by the millimetres, and a zooming drag leaves it as it is.
    // Moving still works.
    const auto pixel = m_pages.style.realSize ? tile.Millimetres() : std::nullopt;
    const auto fixed = pixel ? std::optional(*pixel * frame.PixelsPerMillimetre()) : std::nullopt;
    const ViewGeometry before = tile.Geometry(tile.Part(m_pages.changes), place.size(), fixed);
    const QSize picture = before.turnedSize();
    double zoom = before.zoom();
    QPointF position = before.position();
    if (!zooms) {
        position += step;
    } else if (!fixed) {
        zoom = std::clamp(zoom * ToolGesture::DraggedZoom(step.y()), smallestZoom, largestZoom);
        const QPointF about = m_start - Paper().topLeft() - place.topLeft();
        // Keeps the pressed point where it is. With about 100, position 20 and zoom going from 1
        // to 2, the position becomes -60, and picture pixel 80 is still at 100.
        position = about + (position - about) * (zoom / before.zoom());
    }
    position = KeptInView(position, picture, zoom, place.size());
    const QSizeF whole = QSizeF(picture) * zoom;
    // Stores the whole place as shares of the picture, from which PageTile::Geometry finds the
    // same zoom again. Position -60 in a width of 2000 gives 0.03; a picture narrower than the
    // place gives a width above 1.
    m_pages.changes.StoreZoomProperties(tile.Image(), tile.Series(),
                                        {-position.x() / whole.width(), -position.y() / whole.height(),
                                         place.width() / whole.width(), place.height() / whole.height()});
}

void PageView::mouseReleaseEvent(QMouseEvent* event) {
    if (m_pressed < 0 || event->button() != m_button) return;
    // Both indices are cleared before the signal, because a receiver may call ShowPage and replace
    // m_shown.
    const int from = std::exchange(m_pressed, -1), to = std::exchange(m_target, -1);
    ShowCursor(event->position());
    update();
    if (to >= 0) emit Dropped(m_shown[from]->place.entry, m_shown[to]->place.entry);
}

void PageView::wheelEvent(QWheelEvent* event) {
    // m_wheelRest is handed back at each call, so it carries over between events. A positive count
    // turns to earlier pages.
    const int notches = ToolGesture::WheelNotches(event->angleDelta().y(), m_wheelRest);
    if (notches != 0) emit PageTurned(-notches);
    event->accept();
}

void PageView::leaveEvent(QEvent* event) {
    QWidget::leaveEvent(event);
    unsetCursor();
}
