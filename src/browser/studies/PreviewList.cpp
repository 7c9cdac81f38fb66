/*
 * Shows captioned thumbnails under group headings and has the thumbnails made on worker threads.
 * When the delegate paints a row it asks the model for the picture, and the first such request
 * queues a job. The finished image comes back through Take, which stores it and reports the change
 * so that the row is painted again. Each SetItems starts a new generation, and results that belong
 * to an older one are dropped.
 */
#include "browser/studies/PreviewList.h"

#include <QPainter>
#include <QStyledItemDelegate>
#include <QThreadPool>

#include "core/Background.h"
#include "core/Logger.h"
#include "picture/DisplayState.h"
#include "picture/RenderView.h"
#include "picture/Thumbnail.h"
#include "picture/ViewState.h"
#include "ui/Icons.h"
#include "ui/ImageUtils.h"
#include "ui/Styles.h"
#include "ui/language/Texts.h"

namespace {

constexpr int pictureSize = 100;

// A pool of its own keeps thumbnails out of Qt's global pool. It gets half of the ideal thread
// count but at least two: 8 gives 4, and 2 still gives 2. The second static exists to run the
// setup once, on the first call.
QThreadPool& workers() {
    static QThreadPool pool;
    static const bool ready = [] {
        pool.setMaxThreadCount(qMax(2, QThread::idealThreadCount() / 2));
        return true;
    }();
    Q_UNUSED(ready)
    return pool;
}

// Makes a thumbnail and does not store it: folders and discs that are only looked at stay as they are.
QImage renderThumbnail(const FrameKey& key) {
    const ViewState state = StateOfFile(key);
    // Without a picture the result is a null image, which Ask hands on to the placeholder.
    if (!state.picture) return {};
    const QSize size = GeometryOf(state, {pictureSize, pictureSize}).pictureRect().size();
    return RenderView(state, size, ViewLayer::Picture | ViewLayer::Overlay | ViewLayer::Shutters);
}

class PreviewDelegate : public QStyledItemDelegate {
public:
    using QStyledItemDelegate::QStyledItemDelegate;

    QSize sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const override {
        const int line = option.fontMetrics.height();
        const auto* list = static_cast<const QListView*>(parent());
        // A heading fills the line, so the wrapping list puts the next entry below it. With a
        // viewport of 400 and a spacing of 1 it is 400 - 2 - 1 = 397 wide.
        if (IsHeading(index)) return {list->viewport()->width() - 2 * list->spacing() - 1, line + 2};
        return {pictureSize + 8, pictureSize + line + 2};
    }
    void paint(QPainter* painter, const QStyleOptionViewItem& option,
               const QModelIndex& index) const override {
        const StyleColors& colors = StyleColors::Current();
        const QString caption = index.data().toString();
        const QRect cell = option.rect;
        painter->setPen(IsHeading(index) ? colors.Muted : colors.Text);
        if (IsHeading(index)) {
            const QString text = option.fontMetrics.elidedText(caption, Qt::ElideRight, cell.width() - 4);
            return painter->drawText(cell.adjusted(2, 0, 0, 0), Qt::AlignLeft | Qt::AlignVCenter, text);
        }
        const QRect place(cell.center().x() - pictureSize / 2, cell.top(), pictureSize, pictureSize);
        const auto picture = index.data(Qt::DecorationRole).value<QPixmap>();
        // The pixmap is null until the job has delivered. The black square has the same size as
        // the picture, so nothing moves when it arrives.
        if (picture.isNull())
            painter->fillRect(place, Qt::black);
        else
            painter->drawPixmap(place, picture);
        painter->drawText(cell.adjusted(0, pictureSize, 0, 0), Qt::AlignHCenter | Qt::AlignVCenter,
                          option.fontMetrics.elidedText(caption, Qt::ElideRight, cell.width()));
    }

private:
    static bool IsHeading(const QModelIndex& index) {
        return index.data(Qt::UserRole).toInt() == PreviewItem::Heading;
    }
};

}  // namespace

// Jobs carry a pointer to the model. Those still queued are discarded and the running ones are
// awaited before the entries go.
PreviewModel::~PreviewModel() {
    workers().clear();
    workers().waitForDone();
}

void PreviewModel::SetItems(const QList<PreviewItem>& items, bool keep) {
    // This removes jobs that have not started. One that is running goes on, and Take rejects its
    // result by the generation.
    workers().clear();
    beginResetModel();
    ++m_generation;
    m_keep = keep;
    m_entries.clear();
    for (const PreviewItem& item : items) m_entries.append({item, FixedPicture(item.kind)});
    endResetModel();
}

QPixmap PreviewModel::FixedPicture(PreviewItem::Kind kind) const {
    const char* icon = kind == PreviewItem::State    ? "presentation-state"
                       : kind == PreviewItem::Pdf    ? "document"
                       : kind == PreviewItem::Report ? "report"
                                                     : nullptr;
    // Headings and pictures have no icon. A picture's pixmap stays null until its thumbnail is
    // there.
    if (!icon) return {};
    QImage picture = NyIconPixmap(icon, 56, QColor(0xDC, 0xDC, 0xDC)).toImage();
    QImage ground(pictureSize, pictureSize, QImage::Format_RGB32);
    ground.fill(Qt::black);
    // The icon is centred: (100 - 56) / 2 = 22.
    QPainter(&ground).drawImage(QPoint(22, 22), picture);
    return QPixmap::fromImage(ground);
}

int PreviewModel::rowCount(const QModelIndex& parent) const {
    return parent.isValid() ? 0 : int(m_entries.size());
}

Qt::ItemFlags PreviewModel::flags(const QModelIndex&) const {
    return Qt::ItemIsEnabled;
}

QVariant PreviewModel::data(const QModelIndex& index, int role) const {
    if (!index.isValid()) return {};
    const Entry& entry = m_entries[index.row()];
    switch (role) {
        case Qt::DisplayRole:
            return entry.item.caption;
        case Qt::ToolTipRole:
            return ToolTipText(entry.item.caption);
        case Qt::UserRole:
            return entry.item.kind;
        case Qt::DecorationRole:
            if (entry.item.kind == PreviewItem::Picture && !entry.asked) Ask(index.row());
            return entry.picture;
        default:
            return {};
    }
}

// Has a thumbnail made when its row is first painted. The row that was painted last comes first.
void PreviewModel::Ask(int row) const {
    // Set before the job starts, so that repainting meanwhile does not queue a second one. It
    // stays set after a failure too, so a file that cannot be read is not tried again until the
    // next SetItems. The entries are mutable because this runs from the const data().
    m_entries[row].asked = true;
    static int order = 0;
    auto* self = const_cast<PreviewModel*>(this);
    RunInBackground(
        self,
        [key = FrameKey::parse(m_entries[row].item.key), keep = m_keep] {
            QImage picture;
            try {
                picture = keep ? Thumbnail(key) : renderThumbnail(key);
            } catch (const std::exception& e) {
                // The picture stays null here and still goes through the placeholder call below,
                // so one bad file costs only its own thumbnail.
                TLogger::getInstance()->LogException("Preview", e, key.file);
            }
            DrawNoImagePlaceholder(picture, pictureSize, pictureSize);
            return picture;
        },
        [self, row, generation = m_generation](const auto& picture) {
            self->Take(generation, row, picture.ValueOr());
        },
        &workers(), ++order);
}

void PreviewModel::Take(int generation, int row, const QImage& picture) {
    // After a new SetItems the row number may mean another entry or none at all.
    if (generation != m_generation) return;
    // The worker delivers a QImage because pixmaps belong to the GUI thread.
    m_entries[row].picture = QPixmap::fromImage(picture);
    emit dataChanged(index(row), index(row), {Qt::DecorationRole});
}

PreviewList::PreviewList(PreviewModel* model, QWidget* parent) : QListView(parent) {
    setObjectName("lvPreviews");
    setAccessibleName("Preview Icons");
    setModel(model);
    setItemDelegate(new PreviewDelegate(this));
    setFlow(LeftToRight);
    setWrapping(true);
    // Lays the entries out again when the list is resized, which the headings need because their
    // width comes from the viewport.
    setResizeMode(Adjust);
    setSpacing(1);
    setSelectionMode(NoSelection);
    setFocusPolicy(Qt::NoFocus);
    setVerticalScrollMode(ScrollPerPixel);
    setLayoutMode(Batched);
}
