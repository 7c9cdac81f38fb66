/*
 * Shows the logo in a frameless window, or the caption as text when there is no logo, with a
 * progress bar at the lower edge. SetProgressMax has to come before UpdateProgress, because it
 * sets the range and makes the bar visible.
 */
#include "browser/dialogs/SplashScreen.h"

#include <QPainter>
#include <QProgressBar>
#include <QVBoxLayout>

#include "core/Config.h"
#include "ui/Vendor.h"

TSplashScreen::TSplashScreen(const QString& caption)
    : TNyCustomForm(nullptr, Qt::SplashScreen | Qt::FramelessWindowHint), m_gaProgress(new QProgressBar) {
    constexpr QSize plain(600, 340);
    setWindowTitle(caption);
    SetCloseOnEscape(false);
    m_logo.loadFromData(VendorResource("Logo"));
    // The picture is drawn unscaled from the corner, so the window takes exactly its size.
    setFixedSize(m_logo.isNull() ? plain : m_logo.size());
    m_gaProgress->setTextVisible(false);
    m_gaProgress->setAccessibleName(caption);
    m_gaProgress->hide();  // shown when there is progress to show
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addStretch();
    layout->addWidget(m_gaProgress);
    const TFormSizePos& browser = GetInfo()->GetApplicationsForms()->StudyBrowserForm;
    // One missing coordinate is enough to count as not placed; the point is then (0,0).
    const bool isPlaced = browser.Left != TFormSizePos::NotPlaced && browser.Top != TFormSizePos::NotPlaced;
    CenterOnMonitorFromPoint(isPlaced ? QPoint(browser.Left, browser.Top) : QPoint());
}

void TSplashScreen::SetProgressMax(int maximum) {
    m_gaProgress->setRange(0, maximum);
    m_gaProgress->setValue(0);
    m_gaProgress->show();
}

void TSplashScreen::UpdateProgress() {
    // QProgressBar ignores values beyond its range, so surplus calls leave the bar full.
    m_gaProgress->setValue(m_gaProgress->value() + 1);
}

void TSplashScreen::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    if (m_logo.isNull())
        painter.drawText(rect(), Qt::AlignCenter, windowTitle());
    else
        painter.drawPixmap(0, 0, m_logo);
}
