/*
 * Keeps the staged files in an ordered list and shows them as a horizontal strip of numbered
 * thumbnails. Rows link the parts: the delegate fetches an item by its row and paints it, a drag
 * carries the row number as text, and a drop passes it with the receiver's row to the model.
 * Changes to the list's length or order stand between begin and end calls, without which an
 * attached view would keep stale rows. The view changes the model only through Drop; the Delete
 * key just emits a signal.
 */
#include "import/StagingList.h"

#include <QDrag>
#include <QDropEvent>
#include <QMimeData>
#include <QPainter>
#include <QScrollBar>
#include <QStyledItemDelegate>

#include "ui/Icons.h"
#include "ui/Styles.h"

namespace {

constexpr int frame = 98, distance = 8, inside = 4;

class ThumbDelegate : public QStyledItemDelegate {
public:
    using QStyledItemDelegate::QStyledItemDelegate;

    QSize sizeHint(const QStyleOptionViewItem&, const QModelIndex&) const override {
        // The gap belongs to the item: each is 98 + 8 = 106 pixels wide.
        return {frame + distance, frame};
    }

    void paint(QPainter* painter, const QStyleOptionViewItem& option,
               const QModelIndex& index) const override {
        // The cast holds only while the view shows a StagingModel directly, with no proxy model
        // between.
        const auto* model = static_cast<const StagingModel*>(index.model());
        const TImportThumb& item = *model->Item(index.row());
        const StyleColors& colors = StyleColors::Current();
        const QRect cell(option.rect.topLeft(), QSize(frame, frame));
        const QRect picture = cell.adjusted(inside, inside, -inside, -inside);
        painter->fillRect(picture, Qt::black);
        const double ratio = painter->device()->devicePixelRatioF();
        if (item.staged.isDocument)
            PaintDocument(*painter, picture, ratio);
        else
            PaintPicture(*painter, picture, item.staged.thumbnail);

        QFont font = option.font;
        font.setBold(true);
        painter->setFont(font);
        const QString number = QString::number(index.row() + 1);
        const QRect corner = picture.adjusted(5, 2, 0, 0);
        painter->setPen(Qt::black);  // readable on a white page, too
        painter->drawText(corner.translated(1, 1), Qt::AlignLeft | Qt::AlignTop, number);
        painter->setPen(Qt::white);
        painter->drawText(corner, Qt::AlignLeft | Qt::AlignTop, number);
        constexpr int sign = 20;
        if (!item.problem.isEmpty())
            painter->drawPixmap(picture.right() - sign - 2, picture.bottom() - sign - 2,
                                NyIconPixmap("warning", sign, colors.Warning, ratio));
        if (option.state & QStyle::State_Selected) {
            painter->setPen(QPen(colors.ButtonHot, 2));
            painter->setBrush(Qt::NoBrush);
            painter->setRenderHint(QPainter::Antialiasing);
            painter->drawRoundedRect(QRectF(cell).adjusted(1, 1, -1, -1), 3, 3);
            // The view uses the same painter for the next items, so the hint must not stay on.
            painter->setRenderHint(QPainter::Antialiasing, false);
        }
    }

private:
    static void PaintPicture(QPainter& painter, const QRect& area, const QImage& picture) {
        // A thumbnail of 200 x 100 becomes 90 x 45 here and is centred. A null image draws nothing
        // and leaves the black square.
        QRect place({}, picture.size().scaled(area.size(), Qt::KeepAspectRatio));
        place.moveCenter(area.center());
        painter.drawImage(place, picture);
    }

    static void PaintDocument(QPainter& painter, const QRect& area, double ratio) {
        constexpr int size = 36;
        // The icon covers 16 to 52 pixels from the top, so the text at 56 starts 4 pixels below
        // it.
        painter.drawPixmap(area.center().x() - size / 2, area.top() + 16,
                           NyIconPixmap("document", size, Qt::white, ratio));
        painter.setPen(Qt::white);
        painter.drawText(area.adjusted(0, 56, 0, 0), Qt::AlignHCenter | Qt::AlignTop, "PDF");
    }
};

// Gives -1 for a drag that carries no row, such as files from outside.
int draggedRow(const QDropEvent& event) {
    const QByteArray row = event.mimeData()->data(StagingList::MimeType);
    return row.isEmpty() ? -1 : row.toInt();
}

}  // namespace

// ------------------------------------------------------------------------------------------------- model

void StagingModel::Add(const ImportThumbPtr& item) {
    beginInsertRows({}, int(FImageList.size()), int(FImageList.size()));
    FImageList << item;
    endInsertRows();
}

void StagingModel::Drop(int dragged, int receiver) {
    // Item gives null for a row outside the list, so -1 from a foreign drag ends here.
    if (dragged == receiver || !Item(dragged) || !Item(receiver)) return;
    // Qt wants the row before which the item lands, counted before the move. In A B C D, moving
    // row 1 to 3 passes 4 and gives A C D B; moving row 3 to 1 passes 1 and gives A D B C.
    beginMoveRows({}, dragged, dragged, {}, receiver > dragged ? receiver + 1 : receiver);
    FImageList.move(dragged, receiver);
    endMoveRows();
}

void StagingModel::Remove(const ImportThumbPtr& item) {
    // Compares pointers, not contents: only this very item is found.
    const int row = int(FImageList.indexOf(item));
    if (row < 0) return;
    beginRemoveRows({}, row, row);
    FImageList.removeAt(row);
    endRemoveRows();
}

void StagingModel::Remove(const QList<ImportThumbPtr>& items) {
    // The removed rows may lie apart, so one reset replaces a signal for each run of rows.
    beginResetModel();
    FImageList.removeIf([&items](const ImportThumbPtr& item) { return items.contains(item); });
    endResetModel();
}

void StagingModel::Changed(const ImportThumbPtr& item) {
    // An item that has left the list gives row -1, thus an invalid index and no signal.
    const QModelIndex place = index(int(FImageList.indexOf(item)));
    if (place.isValid()) emit dataChanged(place, place);
}

int StagingModel::rowCount(const QModelIndex& parent) const {
    return parent.isValid() ? 0 : int(FImageList.size());
}

// Gives no text or picture to display, because the delegate reads the item itself.
QVariant StagingModel::data(const QModelIndex& index, int role) const {
    if (!index.isValid()) return {};
    if (role == Qt::ToolTipRole) return Item(index.row())->problem;
    if (role == Qt::AccessibleTextRole) return QString::number(index.row() + 1);
    return {};
}

Qt::ItemFlags StagingModel::flags(const QModelIndex& index) const {
    return QAbstractListModel::flags(index) | Qt::ItemIsDragEnabled;
}

// -------------------------------------------------------------------------------------------------- view

StagingList::StagingList(StagingModel* model, QWidget* parent) : QListView(parent), m_model(model) {
    setObjectName("ScrollBox1");
    setAccessibleName("Images");
    setModel(model);
    setItemDelegate(new ThumbDelegate(this));
    setFlow(LeftToRight);
    setWrapping(false);
    setUniformItemSizes(true);
    setHorizontalScrollMode(ScrollPerPixel);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setSelectionMode(SingleSelection);
    setDragEnabled(true);
    setAcceptDrops(true);
    setFrameShape(NoFrame);
    viewport()->setBackgroundRole(QPalette::Window);
    horizontalScrollBar()->setSingleStep(frame + distance);
}

QSize StagingList::sizeHint() const {
    // Room for three thumbnails, 318 pixels, and for the scroll bar below them, which would
    // otherwise cover their lower edge.
    return {3 * (frame + distance), frame + horizontalScrollBar()->sizeHint().height()};
}

// Replaces the base method, which would remove the selected rows after a move. Here the reordering
// is done by dropEvent, and a drag that ends elsewhere leaves the list as it is.
void StagingList::startDrag(Qt::DropActions) {
    const ImportThumbPtr item = m_model->Item(currentIndex().row());
    if (!item) return;
    auto* data = new QMimeData;
    data->setData(MimeType, QByteArray::number(currentIndex().row()));
    auto* drag = new QDrag(this);
    drag->setMimeData(data);
    if (!item->staged.thumbnail.isNull()) drag->setPixmap(QPixmap::fromImage(item->staged.thumbnail));
    drag->exec(Qt::MoveAction);
}

// Accepts thumbnails only. The window takes files from outside.
void StagingList::dragEnterEvent(QDragEnterEvent* event) {
    event->setAccepted(draggedRow(*event) >= 0);
}

void StagingList::dragMoveEvent(QDragMoveEvent* event) {
    // The base class would refuse the move, since the model's flags do not include
    // ItemIsDropEnabled.
    event->setAccepted(draggedRow(*event) >= 0);
}

void StagingList::dropEvent(QDropEvent* event) {
    // The height is ignored, so a drop below the thumbnails still finds the one in that column.
    // The gap counts as part of the thumbnail to its left.
    const QModelIndex receiver = indexAt({int(event->position().x()), 0});
    const int last = m_model->rowCount() - 1;  // for a drop behind the last picture
    m_model->Drop(draggedRow(*event), receiver.isValid() ? receiver.row() : last);
    event->accept();
}

void StagingList::keyPressEvent(QKeyEvent* event) {
    if (event->key() == Qt::Key_Delete && currentIndex().isValid())
        return emit DeleteWanted(currentIndex().row());
    QListView::keyPressEvent(event);
}

void StagingList::wheelEvent(QWheelEvent* event) {
    const QPoint turn = event->angleDelta();
    // The bar counts pixels, so a usual wheel notch of 120 moves the strip by 120 pixels, to the
    // left when turned away from the user. Sideways turning counts only when there is no vertical
    // part.
    horizontalScrollBar()->setValue(horizontalScrollBar()->value() - (turn.y() ? turn.y() : turn.x()));
    event->accept();
}
