/*
 * Builds the tiles of a view and keeps them in step with it. The constructor makes the tiles as
 * child views, hands their displays to the parent's display and places them. Fill then gives them
 * their images, counting on from the parent's own. What happens in a tile is passed on through the
 * parent's signals, and a press makes its tile the active one first.
 */
#include "imageview/TileGrid.h"

#include <QScrollBar>
#include <algorithm>

#include "database/SeriesSource.h"
#include "imageview/View.h"
#include "imageview/ViewMarking.h"

TileGrid::TileGrid(TdView& parent, int columns, int rows)
    : m_parent(parent), m_columns(columns), m_rows(rows) {
    QList<ViewDisplay*> displays;
    for (int n = 1; n <= columns * rows; ++n) {
        m_views.append(makeTile(n));
        displays.append(&m_views.last()->Display());
    }
    parent.Display().SetParts(displays, {columns, rows});
    // The tiles leave room for the scroll bar: a parent 800 wide with a bar of 16 gives them 784.
    Arrange({0, 0, parent.width() - (parent.ScrollBar->isHidden() ? 0 : parent.ScrollBar->width()),
             parent.height()});
}

TileGrid::~TileGrid() {
    // The parent's display holds pointers to the displays of the tiles, so it has to let go of
    // them before the tiles are deleted.
    m_parent.Display().SetParts({}, {0, 0});
    for (TdView* tile : m_views) {
        tile->CancelTool();
        tile->blockSignals(true);  // not disconnect(): Qt's style must hear that the tile is deleted
        tile->Display().blockSignals(true);
        tile->hide();
        tile->deleteLater();  // this tile's event may have asked for another grid
    }
}

TdView* TileGrid::makeTile(int number) {
    auto* tile = new TdView(&m_parent);
    // From here on the view counts as a tile: it looks up images in the parent's list, shows no
    // scroll bar and refuses tiles of its own.
    tile->m_parentView = &m_parent;
    tile->setObjectName(m_parent.objectName() + "dv" + QString::number(number));
    static_cast<ViewSettings&>(*tile) = m_parent;
    tile->DynWindow = false;
    tile->m_synchronized = m_parent.m_synchronized;
    tile->FShutterNotify = m_parent.FShutterNotify;
    tile->Set_DCMtool(m_parent.Tool());
    tile->m_oldTool = m_parent.m_oldTool;
    if (m_parent.Marking().IsCalibrating()) tile->Marking().StartCalibration();
    tile->Marking().TakeScoutLines(m_parent.Marking());

    // The arguments pass unchanged, so OnPRUpdate, for one, names the tile and not the parent.
    const auto forward = [&](auto signal) { QObject::connect(tile, signal, &m_parent, signal); };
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
    // The lambdas hold this grid, but their context is the parent, which outlives it. Blocking the
    // tile's signals in the destructor keeps them from running after the grid is gone.
    QObject::connect(tile, &TdView::OnMouseDown, &m_parent, [this](TdView* view, QMouseEvent* event) {
        // Before the signal, so that a receiver that asks the parent for GetActiveView gets the
        // pressed tile.
        Activate(view);
        emit m_parent.OnMouseDown(view, event);
    });
    QObject::connect(tile, &TdView::OndViewMouseUp, &m_parent, [this](TdView* view) { gestureEnded(view); });
    QObject::connect(&tile->Display(), &ViewDisplay::SeriesChanged, &m_parent,
                     [this, tile] { SeriesChanged(tile); });
    return tile;
}

void TileGrid::SeriesChanged(TdView* changed) {
    if (m_parent.Display().Scope() != 0) return;
    for (TdView* tile : m_views)
        if (tile != changed) tile->UpdateView();
}

void TileGrid::gestureEnded(TdView* changed) {
    SeriesChanged(changed);
    // Unlike the forwarded signals, this one names the parent.
    emit m_parent.OndViewMouseUp(&m_parent);
}

void TileGrid::Arrange(const QRect& area) {
    // Whole numbers: 100 pixels in 3 columns give 33, 33 and, for the last, 100 - 66 = 34.
    const int width = area.width() / m_columns, height = area.height() / m_rows;
    for (int i = 0; i < m_views.size(); ++i) {
        const int column = i % m_columns, row = i / m_columns;
        const int w = column == m_columns - 1 ? area.width() - column * width : width;
        const int h = row == m_rows - 1 ? area.height() - row * height : height;
        m_views[i]->setGeometry(area.left() + column * width, area.top() + row * height, w, h);
        m_views[i]->show();
    }
}

void TileGrid::Fill() {
    if (m_parent.m_key.file.isEmpty()) return;
    // Counted from 0: frame 5 without a list gives 4, so the first tile gets number 5 again. An
    // image that is not in the list starts at 0.
    const int first =
        m_parent.m_files ? std::max(0, m_parent.m_files->indexOf(m_parent.m_key)) : m_parent.m_key.frame - 1;
    for (int i = 0; i < m_views.size(); ++i) {
        const int number = first + i + 1;
        QString name, image;
        // With a list the tiles go through its entries, without one through the frames of the one
        // file.
        if (m_parent.GetRefImageCount() > 0) {
            name = m_parent.GetRefImgFilename(number);
            image = m_parent.m_files->entries.value(number - 1).sopInstanceUid;
        } else if (number <= std::max(1, m_parent.ImageMultiFrameCount())) {
            // While the frame count is still 0, only number 1 gets a name.
            name = FrameKey{m_parent.m_key.file, number}.text(m_parent.ImageMultiFrameCount());
        }
        // The name alone does not tell when another image has taken its place; the UID in the list
        // does.
        const bool otherImage =
            !image.isEmpty() && m_views[i]->HasImage() && m_views[i]->DicomData().SopInstUID != image;
        // A tile that has its image already is not loaded again. An empty name always goes
        // through, which unloads the tile.
        if (m_views[i]->getFilenameWithFRMSuffix() != name || name.isEmpty() || otherImage)
            m_views[i]->SetFilename(name);
    }
}

TdView* TileGrid::Active() const {
    for (TdView* tile : m_views)
        if (tile->isActive()) return tile;
    return nullptr;
}

void TileGrid::Activate(TdView* wanted) {
    // At most one tile stays active; null leaves none.
    for (TdView* tile : m_views) tile->SetActive(tile == wanted);
}
