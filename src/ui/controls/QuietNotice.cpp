/*
 * Puts a label over a widget for a limited time, with a timer that deletes it.
 */
#include "ui/controls/QuietNotice.h"

#include <QLabel>
#include <QTimer>

#include "ui/DialogParts.h"

void TellQuietly(QWidget* area, const QWidget* beside, const QString& text, int milliseconds) {
    constexpr int distance = 48;
    delete area->findChild<QLabel*>("QuietNotice", Qt::FindDirectChildrenOnly);
    QLabel* notice = MakeLabel("notice", text, "QuietNotice");
    notice->setProperty("translated", false);
    notice->setParent(area);
    notice->setAttribute(Qt::WA_TransparentForMouseEvents);
    notice->adjustSize();
    const int middle = beside->mapTo(area, beside->rect().center()).x();
    // In an area 400 wide, a notice of 100 around x = 390 is moved from 340 to 300. One wider than
    // the area starts at 0.
    notice->move(qBound(0, middle - notice->width() / 2, qMax(0, area->width() - notice->width())),
                 area->height() - notice->height() - distance);
    notice->show();
    notice->raise();
    // The notice is the timer's context, so nothing is called if it has been deleted before.
    QTimer::singleShot(milliseconds, notice, &QObject::deleteLater);
}
