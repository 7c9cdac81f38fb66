/*
 * Chooses a picture, wraps it in a widget and inserts that at the top of the window's layout. The
 * picture of the disc comes first, then the built-in one; if neither can be read, the layout stays
 * as it is and the caller gets null. Once shown, the widget watches its window and adapts its own
 * height to each resize.
 */
#include "edition/InstitutionBanner.h"

#include <QBoxLayout>
#include <QEvent>
#include <QFile>
#include <QImageReader>
#include <QPainter>
#include <QWidget>

#include "core/Logger.h"
#include "ui/Vendor.h"

namespace {

QImage readBanner(const QString& file) {
    QImageReader ofDisc(file);
    QImage banner;
    // A missing file is normal and goes unreported; only one that exists but cannot be read is
    // logged.
    if (QFile::exists(ofDisc.fileName()) && !ofDisc.read(&banner))
        TLogger::getInstance()->LogError("Loading institution banner: " + ofDisc.errorString());
    if (banner.isNull()) banner.loadFromData(VendorBanner());
    return banner;
}

// The banner is as high as its picture, but never more than a fifth of the window.
class Banner : public QWidget {
public:
    // The picture must not be null, since painting divides by its height. The edge colour comes
    // from the top row, one pixel in from the right border; qMax covers a picture one pixel wide.
    explicit Banner(const QImage& picture)
        : m_picture(picture), m_edge(picture.pixelColor(qMax(0, picture.width() - 2), 0)) {
        setObjectName("imPELLAMBanner");
        setFixedHeight(picture.height());
    }

protected:
    void showEvent(QShowEvent*) override {
        // Done on showing, when the banner is in its final window. Qt keeps a filter only once per
        // object, so showing it again does no harm.
        window()->installEventFilter(this);
        Fit();
    }
    bool eventFilter(QObject* watched, QEvent* event) override {
        if (event->type() == QEvent::Resize) Fit();
        return QWidget::eventFilter(watched, event);
    }
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        painter.fillRect(rect(), m_edge);
        painter.setRenderHint(QPainter::SmoothPixmapTransform);
        // Keeps the proportions: a picture of 800 x 100 in a window 300 high gets the height 300 /
        // 5 = 60 and the width 800 * 60 / 100 = 480.
        painter.drawImage(QRect(0, 0, m_picture.width() * height() / m_picture.height(), height()),
                          m_picture);
    }

private:
    void Fit() {
        constexpr int part = 5;
        // In a window less than 5 pixels high the division gives 0; the height then stays at 1.
        setFixedHeight(qMax(1, qMin(m_picture.height(), window()->height() / part)));
    }

    const QImage m_picture;
    const QColor m_edge;
};

}  // namespace

QWidget* LoadInstitutionBanner(QBoxLayout& window, const QString& file) {
    const QImage banner = readBanner(file);
    if (banner.isNull()) return nullptr;
    auto* label = new Banner(banner);
    window.insertWidget(0, label);
    return label;
}
