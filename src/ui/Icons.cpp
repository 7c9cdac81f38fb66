/*
 * Turns SVG files from the resources into icons that get their colour when they are drawn. NyIcon
 * wraps a name and a colour in a LineIconEngine; when Qt asks it to paint, the engine picks the
 * colour for the icon's mode and gets the picture from render. render keeps its results in
 * QPixmapCache under name, size in pixels and colour, so a change of style leads to new keys and
 * needs no clearing. NyIconPixmap calls render without an engine.
 */
#include "ui/Icons.h"

#include <QDir>
#include <QFile>
#include <QIconEngine>
#include <QPainter>
#include <QPixmapCache>
#include <QSvgRenderer>

#include "core/Logger.h"
#include "ui/Styles.h"

namespace {

QString filePath(const QString& name) {
    return QStringLiteral(":/icons/%1.svg").arg(name);
}

QPixmap render(const QString& name, const QSize& pixels, const QColor& color) {
    const QString key = QStringLiteral("icon:%1:%2x%3:%4")
                            .arg(name)
                            .arg(pixels.width())
                            .arg(pixels.height())
                            .arg(color.rgba(), 8, 16);
    QPixmap pixmap;
    if (pixels.isEmpty() || QPixmapCache::find(key, &pixmap)) return pixmap;

    QFile file(filePath(name));
    // The null pixmap returned here is not cached.
    if (!file.open(QIODevice::ReadOnly)) return pixmap;
    // name() is "#rrggbb" without alpha; the alpha comes in below as the painter's opacity.
    QSvgRenderer svg(file.readAll().replace("#000", color.name().toLatin1()));
    svg.setAspectRatioMode(Qt::KeepAspectRatio);
    pixmap = QPixmap(pixels);
    pixmap.fill(Qt::transparent);
    QPainter painter(&pixmap);
    painter.setOpacity(color.alphaF());
    svg.render(&painter);
    // The painter must be finished before the pixmap is copied into the cache.
    painter.end();
    QPixmapCache::insert(key, pixmap);
    return pixmap;
}

class LineIconEngine : public QIconEngine {
public:
    LineIconEngine(const QString& name, const QColor& color) : m_name(name), m_color(color) {}

    void paint(QPainter* painter, const QRect& rect, QIcon::Mode mode, QIcon::State) override {
        // A rect of 24 x 24 at ratio 1.5 needs 36 x 36 real pixels; the ratio set on the picture
        // makes them cover 24 x 24 again.
        const qreal ratio = painter->device()->devicePixelRatioF();
        QPixmap picture = render(m_name, rect.size() * ratio, Color(mode));
        picture.setDevicePixelRatio(ratio);
        painter->drawPixmap(rect.topLeft(), picture);
    }
    QPixmap pixmap(const QSize& size, QIcon::Mode mode, QIcon::State) override {
        return render(m_name, size, Color(mode));
    }
    QSize actualSize(const QSize& size, QIcon::Mode, QIcon::State) override {
        // Always a square: 32 x 20 gives 20 x 20.
        const int edge = qMin(size.width(), size.height());
        return {edge, edge};
    }
    QIconEngine* clone() const override { return new LineIconEngine(*this); }
    QString key() const override { return QStringLiteral("LineIcon"); }
    QString iconName() override { return m_name; }
    bool isNull() override { return false; }

private:
    QColor Color(QIcon::Mode mode) const {
        const StyleColors& colors = StyleColors::Current();
        // Disabled comes before a fixed colour, and a fixed colour before the one for selection.
        if (mode == QIcon::Disabled) return colors.Disabled;
        if (m_color.isValid()) return m_color;
        return mode == QIcon::Selected ? colors.HighlightText : colors.Text;
    }

    QString m_name;
    QColor m_color;
};

}  // namespace

QIcon NyIcon(const QString& name) {
    return NyIcon(name, QColor());
}

QIcon NyIcon(const QString& name, const QColor& color) {
    if (!QFile::exists(filePath(name)))
        TLogger::getInstance()->Log(LOG_WARNING, "Icons",
                                    QStringLiteral("There is no icon \"%1\"").arg(name));
    // The QIcon takes ownership of the engine.
    return QIcon(new LineIconEngine(name, color));
}

QPixmap NyIconPixmap(const QString& name, int size, const QColor& color, qreal devicePixelRatio) {
    QPixmap pixmap = render(name, QSize(size, size) * devicePixelRatio, color);
    // Detaches this copy when the ratio is not 1, so the cached pixmap stays as it is.
    pixmap.setDevicePixelRatio(devicePixelRatio);
    return pixmap;
}

QStringList NyIconNames() {
    QStringList names = QDir(":/icons").entryList({"*.svg"}, QDir::Files, QDir::Name);
    for (QString& name : names) name.chop(4);
    return names;
}
