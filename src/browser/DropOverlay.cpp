/*
 * Lays a hint over a widget and lets the mouse through to what lies beneath.
 */
#include "browser/DropOverlay.h"

#include <QVBoxLayout>

#include "ui/DialogParts.h"

DropOverlay::DropOverlay(QWidget* area) : QFrame(area), m_area(area) {
    setObjectName("DropOverlay");
    setProperty("drop", true);
    setAutoFillBackground(true);
    setAttribute(Qt::WA_TransparentForMouseEvents);
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(MakeLabel("title", "Drop folders, files or a ZIP archive here", "lbDropAnywhere"), 0,
                      Qt::AlignCenter);
    hide();
}

void DropOverlay::ShowOver() {
    // Measured at each call: an area of 800 by 600 gives 776 by 576.
    setGeometry(m_area->rect().adjusted(12, 12, -12, -12));
    raise();
    show();
}
