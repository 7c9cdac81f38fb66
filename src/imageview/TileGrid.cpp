#include "imageview/TileGrid.h"

#include <QScrollBar>
#include <algorithm>

#include "database/SeriesSource.h"
#include "imageview/View.h"
#include "imageview/ViewMarking.h"

TileGrid::TileGrid(TdView& parent, int columns, int rows) : parent(parent), columns(columns), rows(rows) {
    for (int n = 1; n <= columns * rows; ++n) views.append(makeTile(n));
    Arrange({0, 0, parent.width() - (parent.ScrollBar->isHidden() ? 0 : parent.ScrollBar->width()),
             parent.height()});
}

TileGrid::~TileGrid() {
    for (TdView* tile : views) {
        tile->CancelTool();
        tile->blockSignals(true);  // not disconnect(): Qt's style must hear that the widget goes
        tile->hide();
        tile->deleteLater();  // it may be the one whose event asked for another grid
    }
}

TdView* TileGrid::makeTile(int number) {
    auto* tile = new TdView(&parent);
    tile->parentView = &parent;
    tile->setObjectName(parent.objectName() + "dv" + QString::number(number));
    static_cast<ViewSettings&>(*tile) = parent;
    tile->DynWindow = false;
    tile->scope = parent.scope;
    tile->useVoiLut = parent.useVoiLut;
    tile->state.texts = parent.state.texts;
    tile->state.showTexts = parent.state.showTexts;
    tile->state.showOverlay = parent.state.showOverlay;
    tile->state.showShutters = parent.state.showShutters;
    tile->state.cineTexts = parent.state.cineTexts;
    tile->state.synchronized = parent.state.synchronized;
    tile->FShutterNotify = parent.FShutterNotify;
    tile->Set_DCMtool(parent.Tool());
    tile->oldTool = parent.oldTool;
    if (parent.Marking().IsCalibrating()) tile->Marking().StartCalibration();
    tile->Marking().TakeScoutLines(parent.Marking());

    const auto forward = [&](auto signal) { QObject::connect(tile, signal, &parent, signal); };
    forward(&TdView::OnMouseMove);
    forward(&TdView::OnMouseUp);
    forward(&TdView::OnDblClick);
    forward(&TdView::OnMouseWheel);
    forward(&TdView::OnMouseEnter);
    forward(&TdView::OnMouseLeave);
    forward(&TdView::OnSelectImage);
    forward(&TdView::OnDeselectImage);
    forward(&TdView::OnPRUpdate);
    forward(&TdView::OnCalibEnd);
    forward(&TdView::OnUpdateTool);
    forward(&TdView::OnLockSidebars);
    forward(&TdView::OnROICreate);
    forward(&TdView::OnROIDelete);
    forward(&TdView::OnROIModify);
    forward(&TdView::Painted);
    QObject::connect(tile, &TdView::OnMouseDown, &parent, [this](TdView* view, QMouseEvent* event) {
        Activate(view);
        emit parent.OnMouseDown(view, event);
    });
    QObject::connect(tile, &TdView::OndViewMouseUp, &parent, [this](TdView* view) { gestureEnded(view); });
    return tile;
}

void TileGrid::SeriesChanged(TdView* changed) {
    if (parent.scope != 0) return;
    for (TdView* tile : views)
        if (tile != changed) tile->UpdateView();
}

void TileGrid::gestureEnded(TdView* changed) {
    SeriesChanged(changed);
    emit parent.OndViewMouseUp(&parent);
}

void TileGrid::Arrange(const QRect& area) {
    const int width = area.width() / columns, height = area.height() / rows;
    for (int i = 0; i < views.size(); ++i) {
        const int column = i % columns, row = i / columns;
        const int w = column == columns - 1 ? area.width() - column * width : width;
        const int h = row == rows - 1 ? area.height() - row * height : height;
        views[i]->setGeometry(area.left() + column * width, area.top() + row * height, w, h);
        views[i]->show();
    }
}

void TileGrid::Fill() {
    if (parent.key.file.isEmpty()) return;
    const int first = parent.files ? std::max(0, parent.files->indexOf(parent.key)) : parent.key.frame - 1;
    for (int i = 0; i < views.size(); ++i) {
        const int number = first + i + 1;
        QString name, image;
        if (parent.GetRefImageCount() > 0) {
            name = parent.GetRefImgFilename(number);
            image = parent.files->entries.value(number - 1).sopInstanceUid;
        } else if (number <= std::max(1, parent.ImageMultiFrameCount())) {
            name = FrameKey{parent.key.file, number}.text(parent.ImageMultiFrameCount());
        }
        const bool otherImage =
            !image.isEmpty() && views[i]->HasImage() && views[i]->DicomData().SopInstUID != image;
        if (views[i]->getFilenameWithFRMSuffix() != name || name.isEmpty() || otherImage)
            views[i]->SetFilename(name);
    }
}

TdView* TileGrid::Active() const {
    for (TdView* tile : views)
        if (tile->isActive()) return tile;
    return nullptr;
}

void TileGrid::Activate(TdView* wanted) {
    for (TdView* tile : views) tile->SetActive(tile == wanted);
}
