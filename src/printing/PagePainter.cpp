/*
 * Lays out a page in points and paints its texts, images and documents. PageFrame measures title
 * and captions first, because their height decides where the grid of places begins. PageTile holds
 * what was loaded for one place and computes its geometry, and TilePainter draws it into the pixel
 * rectangle that the frame gives. Changed windows and parts are looked up in PrintPages while
 * painting, so a loaded tile stays as it was read.
 */
#include "printing/PagePainter.h"

#include <QFontMetricsF>
#include <QPainter>
#include <algorithm>
#include <cmath>

#include "picture/DisplayState.h"
#include "picture/MouseTool.h"
#include "picture/NoPicture.h"
#include "picture/measuring/MeasurementScale.h"

namespace {

constexpr double longSide = 842, gap = 2, leastMargin = 4;
constexpr double captionSize = longSide / 60, titleDifference = 3;
// In a small place the least size of letters is the side of the place divided by this number.
constexpr int smallestShareOfText = 24;

// Sizes are points, because the painter is scaled before it draws text. The fraction is cut off:
// 14.03 gives 14. Without hinting, widths measured here still hold at another scale.
QFont headerFont(double size, bool bold) {
    QFont font(QStringLiteral("Noto Sans"));
    font.setStyleHint(QFont::SansSerif);
    font.setPixelSize(int(size));
    font.setBold(bold);
    font.setHintingPreference(QFont::PreferNoHinting);
    return font;
}

// The part of the picture that the viewer shows, without the empty space beside it.
QRectF partOf(const ViewState& state) {
    if (state.fitInZoom) return {0, 0, 1, 1};
    const ViewGeometry view = GeometryOf(state, state.client);
    const QSizeF picture = view.turnedSize();
    // Shares do not depend on the size of the place: 100 to 300 of a picture 400 wide gives x 0.25
    // and width 0.5.
    const QRectF shown = view.fov();
    return {shown.x() / picture.width(), shown.y() / picture.height(), shown.width() / picture.width(),
            shown.height() / picture.height()};
}

}  // namespace

// --- the page

PageFrame::PageFrame(const PageStyle& style, const QStringList& captions, QSize pixels)
    : m_style(style),
      m_pixels(pixels),
      m_point(std::max(pixels.width(), pixels.height()) / longSide),
      m_points(QSizeF(pixels) / m_point) {
    // The style's margin is a share of the shorter side, half of it for each edge: 0.1 of 600
    // points leaves 30 on either side.
    m_margin = style.realSize ? 0 : std::min(m_points.width(), m_points.height()) * style.margin / 2;
    m_top = m_margin;
    if (!style.showHeader) return;
    m_top = std::max(m_margin, leastMargin);
    if (!style.title.trimmed().isEmpty()) addLine(style.title, captionSize + titleDifference, true);
    double size = captionSize;
    const double room = m_points.width() - 2 * std::max(m_margin, leastMargin);
    // All captions get one size, so it shrinks until the widest fits or the smallest size is
    // reached. What is still too wide is cut with an ellipsis in addLine.
    for (const QString& caption : captions)
        while (size > style.smallestHeader &&
               QFontMetricsF(headerFont(size, false)).horizontalAdvance(caption) > room)
            --size;
    for (const QString& caption : captions) addLine(caption, size, false);
    m_top += gap;
}

// Appends a line at m_top and moves m_top below it, so the order of calls is the order on the
// page.
void PageFrame::addLine(const QString& text, double size, bool bold) {
    const double left = std::max(m_margin, leastMargin), room = m_points.width() - 2 * left;
    while (size > m_style.smallestHeader &&
           QFontMetricsF(headerFont(size, bold)).horizontalAdvance(text) > room)
        --size;
    const QFont font = headerFont(size, bold);
    const QFontMetricsF metrics(font);
    m_lines += {metrics.elidedText(text, Qt::ElideRight, room), font, {left, m_top + metrics.ascent()}};
    m_top += metrics.height();
}

QSizeF PageFrame::PlaceInPoints(const PageStyle& style) {
    // With 842 pixels on the longer side a point is one pixel, so the place comes out in points.
    // The blank caption reserves the height of one line.
    const QSize page = style.millimetres.scaled(longSide, longSide, Qt::KeepAspectRatio).toSize();
    return PageFrame(style, {QStringLiteral(" ")}, page).Place(0).size();
}

QRect PageFrame::Place(int number) const {
    const int columns = m_style.layout.columns, rows = m_style.layout.rows;
    // One gap is added before dividing because n columns have only n - 1 gaps. For 595 points, no
    // margin and 2 columns, the step is 298.5 and a place is 296.5 wide.
    const double width = (m_points.width() - 2 * m_margin + gap) / columns,
                 height = (m_points.height() - m_top - m_margin + gap) / rows;
    const double x = m_margin + number % columns * width, y = m_top + number / columns * height;
    const auto pixel = [this](double point) { return int(std::nearbyint(point * m_point)); };
    // Each edge is rounded from its own position, so errors do not add up, but places can differ
    // by a pixel: in that example at one pixel per point, the columns are 296 and 297 wide. The 1
    // is taken off because QRect includes its last corner.
    return {QPoint(pixel(x), pixel(y)), QPoint(pixel(x + width - gap) - 1, pixel(y + height - gap) - 1)};
}

void PageFrame::Paint(QPainter& painter, int images) const {
    painter.save();
    painter.fillRect(QRect(QPoint(0, 0), m_pixels), m_style.isBlack ? Qt::black : Qt::white);
    if (m_style.blackTiles)
        for (int place = images; place < m_style.layout.ImagesPerPage(); ++place)
            painter.fillRect(Place(place), Qt::black);
    // Only now do units become points; the fills above are in pixels.
    painter.scale(m_point, m_point);
    painter.setPen(m_style.isBlack ? Qt::white : Qt::black);
    for (const Line& line : m_lines) {
        painter.setFont(line.font);
        painter.drawText(line.at, line.text);
    }
    painter.restore();
}

// --- one place

std::shared_ptr<const PageTile> PageTile::Load(const PrintEntry& entry, int number,
                                               const DisplayRules& rules) {
    auto tile = std::make_shared<PageTile>();
    if (entry.isDocument) {
        // The state stays empty here, and TilePainter takes a tile without state.image for a
        // document.
        tile->document = entry.document;
        tile->number = number;
        return tile;
    }
    tile->state = StateOfFile(entry.key, rules);
    if (tile->HasImage()) tile->m_part = partOf(tile->state);
    return tile;
}

std::optional<double> PageTile::Millimetres() const {
    if (!HasImage() || state.data.HasUSRegion) return {};
    const PixelUnit unit = MeasurementScale(state).For({});
    if (unit.name != QLatin1String("mm")) return {};
    const ViewGeometry geometry = GeometryOf(state, {100, 100});
    // The length of one image row in the turned picture, whatever the direction. Rows of 0.2 mm
    // that are stretched to 2 give 0.1 mm.
    const QPointF row = geometry.turnedFromImage({0, 1}) - geometry.turnedFromImage({0, 0});
    return unit.y / std::hypot(row.x(), row.y());
}

QRectF PageTile::Part(const TPrintScalingHelper& changes) const {
    return changes.GetZoomProperties(Image(), Series()).value_or(m_part);
}

ViewGeometry PageTile::Geometry(const QRectF& part, QSize place, std::optional<double> zoom) const {
    ViewGeometry geometry = GeometryOf(state, place);
    const QSizeF picture = geometry.turnedSize();
    // The smaller ratio shows the whole part. A part of 500 by 500 picture pixels in a place of
    // 300 by 200 gets zoom 0.4, not 0.6.
    if (!zoom)
        zoom = std::min(place.width() / (part.width() * picture.width()),
                        place.height() / (part.height() * picture.height()));
    const QPointF middle(part.center().x() * picture.width(), part.center().y() * picture.height());
    const QPointF position = QPointF(place.width() / 2.0, place.height() / 2.0) - middle * *zoom;
    // setZoom takes percent, while zoom() gives a factor. The position is where the picture's top
    // left corner lies in the place; whole pixels keep it on the page's grid.
    geometry.setZoom(*zoom * 100, {std::nearbyint(position.x()), std::nearbyint(position.y())});
    return geometry;
}

void TilePainter::Paint(QPainter& painter, const QRect& place, const PageTile& tile, const PageFrame& frame,
                        const PrintPages& pages, bool showTexts) {
    const double point = frame.Point();
    if (!tile.state.image) {
        tile.document.Paint(painter, tile.number, QSizeF(place.size()) / point, place);
        return;
    }
    painter.save();
    painter.setClipRect(place);
    painter.fillRect(place, Qt::black);
    if (!tile.HasImage()) {
        painter.translate(place.topLeft());
        painter.scale(point, point);
        painter.setPen(Qt::white);
        painter.setFont(headerFont(captionSize, false));
        painter.drawText(QRectF(QPointF(), QSizeF(place.size()) / point), Qt::AlignCenter | Qt::TextWordWrap,
                         WhyNoPicture(*tile.state.image));
        painter.restore();
        return;
    }

    // The tile is shared and constant, so the settings for printing go into a copy.
    ViewState state = tile.state;
    state.showTexts = showTexts;
    state.showRuler = pages.style.showRuler;
    state.printPreview = true;
    state.cineTexts = state.selectBox = state.synchronized = false;
    state.tool = MouseTool::Stack;
    state.textStyle = pages.style.texts;
    // The size of the first place sets the size of texts on the whole page, since columns can differ by a
    // pixel.
    const QSize first = frame.Place(0).size();
    const int side = int(std::min(first.width(), first.height()) / point);
    // A place of 200 points gives 8, unless the style's own least size is smaller. The inner
    // maximum keeps the upper bound of clamp from falling below 1.
    state.textStyle.minSize = std::clamp(side / smallestShareOfText, 1, std::max(1, state.textStyle.minSize));
    if (const auto window = pages.changes.WindowOf(tile.Image(), tile.Series())) {
        state.grey.width = window->width;
        state.grey.center = window->center;
    }
    // Millimetres per picture pixel times page pixels per millimetre: 0.2 * 12 makes 2.4. Where
    // the size is unknown, the part fills the place and the style's notice is painted at the end.
    std::optional<double> zoom = pages.style.realSize ? tile.Millimetres() : std::nullopt;
    if (zoom) *zoom *= frame.PixelsPerMillimetre();
    state.realSize = zoom.has_value();
    const ViewGeometry geometry = tile.Geometry(tile.Part(pages.changes), place.size(), zoom);

    // Texts and lines are painted in points, so that they grow with the page. The picture is painted in the
    // page's own pixels, so that it stays sharp.
    ViewGeometry small = geometry;
    small.setClient((QSizeF(place.size()) / point).toSize());
    // The same view in points: zoom 3 at 1.5 pixels for each point becomes 200 percent, and the
    // scaled painter brings it back to 3.
    small.setZoom(geometry.zoom() * 100 / point, geometry.position() / point);
    painter.translate(place.topLeft());
    for (const auto& layer : m_layers) {
        const bool grows = layer->kind == ViewLayer::Drawings || layer->kind == ViewLayer::Texts;
        const ViewGeometry& used = grows ? small : geometry;
        painter.save();
        if (grows) painter.scale(point, point);
        layer->paint(painter, state, used, QRect(QPoint(0, 0), used.clientSize()));
        painter.restore();
    }
    if (pages.style.realSize && !zoom) {
        painter.scale(point, point);
        painter.setFont(headerFont(captionSize, true));
        painter.setPen(Qt::white);
        painter.drawText(QRect(QPoint(), small.clientSize()), Qt::AlignHCenter | Qt::AlignBottom,
                         pages.style.notRealSize);
    }
    painter.restore();
}
