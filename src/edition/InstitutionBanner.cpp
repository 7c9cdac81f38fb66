#include "edition/InstitutionBanner.h"

#include <QBoxLayout>
#include <QFile>
#include <QImageReader>
#include <QLabel>

#include "core/Logger.h"
#include "ui/Vendor.h"

namespace {

QImage readBanner(const QString& file) {
    QImageReader ofDisc(file);
    QImage banner;
    if (QFile::exists(ofDisc.fileName()) && !ofDisc.read(&banner))
        TLogger::getInstance()->LogError("Loading institution banner: " + ofDisc.errorString());
    if (banner.isNull()) banner.loadFromData(VendorResource("banner"));
    return banner;
}

}  // namespace

QWidget* LoadInstitutionBanner(QBoxLayout& window, const QString& file) {
    const QImage banner = readBanner(file);
    if (banner.isNull()) return nullptr;
    auto* label = new QLabel;
    label->setObjectName("imPELLAMBanner");
    label->setPixmap(QPixmap::fromImage(banner));
    label->setFixedHeight(banner.height());
    label->setMinimumWidth(1);  // a wide banner does not hold the window open
    label->setStyleSheet("background: " + banner.pixelColor(qMax(0, banner.width() - 2), 0).name());
    window.insertWidget(0, label);
    return label;
}
