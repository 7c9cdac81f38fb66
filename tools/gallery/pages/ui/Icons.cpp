#include "ui/Icons.h"

#include <QGridLayout>
#include <QLabel>

#include "Gallery.h"
#include "ui/DialogParts.h"
#include "ui/Styles.h"

// Every icon in the size of a tool button and of a table row, with the name that NyIcon takes.
static const GalleryPage page("icons", [] {
    auto* widget = new QWidget;
    auto* grid = new QGridLayout(widget);
    grid->setSpacing(6);
    int place = 0;
    for (const QString& name : NyIconNames()) {
        auto* cell = new QHBoxLayout;
        for (const int size : {26, 16}) {
            auto* picture = new QLabel;
            picture->setPixmap(
                NyIconPixmap(name, size, StyleColors::Current().Text, widget->devicePixelRatioF()));
            cell->addWidget(picture);
        }
        cell->addWidget(MakeLabel("note", name), 1);
        grid->addLayout(cell, place / 9, place % 9);
        ++place;
    }
    return widget;
});
