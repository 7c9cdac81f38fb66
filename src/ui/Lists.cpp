#include "ui/Lists.h"

#include <QEvent>
#include <QHeaderView>
#include <QListWidget>
#include <QPalette>
#include <QTableView>
#include <QTreeView>

#include "core/LocalSettings.h"
#include "ui/Colors.h"
#include "ui/DialogParts.h"

namespace {

void setUp(QAbstractItemView* view, QHeaderView* header) {
    view->setAlternatingRowColors(true);
    view->setSelectionBehavior(QAbstractItemView::SelectRows);
    view->setEditTriggers(QAbstractItemView::NoEditTriggers);
    view->setHorizontalScrollMode(QAbstractItemView::ScrollPerPixel);
    header->setDefaultAlignment(Qt::AlignLeft | Qt::AlignVCenter);
    header->setTextElideMode(Qt::ElideRight);
    header->setStretchLastSection(true);
    header->setHighlightSections(false);
}

// `text` when it can be read on `ground`, else black or white.
QColor readableOn(const QColor& ground, const QColor& text) {
    constexpr double readable = 4.5;
    if (Contrast(text, ground) >= readable) return text;
    return Contrast(Qt::black, ground) > Contrast(Qt::white, ground) ? Qt::black : Qt::white;
}

const QString emptyHint = QStringLiteral("qt_EmptyHint");

// Shows a text while the list is empty. The text is a label in the list's viewport, which lets the mouse
// through.
class EmptyHint : public QObject {
public:
    explicit EmptyHint(QAbstractItemView* view) : QObject(view), m_view(view), m_label(MakeLabel("note")) {
        setObjectName(emptyHint);
        m_label->setParent(view->viewport());
        m_label->setAttribute(Qt::WA_TransparentForMouseEvents);
        m_label->setContentsMargins(6, 5, 6, 5);
        view->viewport()->installEventFilter(this);
    }
    void SetText(const QString& text) {
        m_label->setText(text);
        m_label->adjustSize();
    }

protected:
    bool eventFilter(QObject*, QEvent* event) override {
        // The label is updated when the list is painted, as every change of the rows repaints it.
        if (event->type() == QEvent::Paint) {
            const bool empty = !m_view->model() || m_view->model()->rowCount(m_view->rootIndex()) == 0;
            if (m_label->isHidden() == empty) m_label->setVisible(empty);
            m_label->move(0, 0);  // the list scrolls its viewport's children along with the rows
            if (m_label->size() != m_label->sizeHint()) m_label->adjustSize();  // the font has changed
        }
        return false;
    }

private:
    QAbstractItemView* m_view;
    QLabel* m_label;
};

}  // namespace

void SetUpTable(QTableView* table) {
    setUp(table, table->horizontalHeader());
    table->setShowGrid(false);
    table->verticalHeader()->hide();
    table->verticalHeader()->setSectionResizeMode(QHeaderView::ResizeToContents);
    table->verticalHeader()->setMinimumSectionSize(24);
    table->setTabKeyNavigation(false);
}

void SetUpTree(QTreeView* tree) {
    tree->setUniformRowHeights(true);  // before rows are laid out, else they have no height
    tree->ensurePolished();            // otherwise rows keep the height from before the style sheet
    setUp(tree, tree->header());
}

void SetEmptyText(QAbstractItemView* view, const QString& text) {
    auto* hint = static_cast<EmptyHint*>(view->findChild<QObject*>(emptyHint, Qt::FindDirectChildrenOnly));
    if (!hint) hint = new EmptyHint(view);
    hint->SetText(text);
}

bool NoItemChecked(const QListWidget* CheckListBox) {
    for (int row = 0; row < CheckListBox->count(); ++row)
        if (CheckListBox->item(row)->checkState() != Qt::Unchecked) return false;
    return true;
}

void ApplyVirtualTreeLayout(QTreeView* Tree, const TColorSettings* ColorSettings) {
    if (!ColorSettings) return;
    const QColor ground = ToQColor(ColorSettings->GetDimmedColor(ColorSettings->TableColumnLightColor)),
                 alternate = ToQColor(ColorSettings->GetDimmedColor(ColorSettings->TableColumnColor));
    QPalette palette;
    palette.setColor(QPalette::Base, ground);
    palette.setColor(QPalette::AlternateBase, alternate);
    palette.setColor(QPalette::Text, readableOn(alternate, ToQColor(ColorSettings->TableFont)));
    palette.setColor(QPalette::Highlight, ToQColor(ColorSettings->TableSelection));
    // The style sheet has given the viewport a palette of its own.
    for (QWidget* part : {static_cast<QWidget*>(Tree), Tree->viewport()}) part->setPalette(palette);
}

void SetListFonts(QTreeView* list, const TLocalSettings& sizes, int except) {
    QFont text = list->font();
    text.setPointSize(sizes.ListItemTextSize);
    list->setFont(text);
    text.setPointSize(sizes.ListHeaderTextSize);
    text.setBold(true);
    list->header()->setFont(text);
    // The viewport paints the captions, and a style sheet keeps it from taking the header's font.
    list->header()->viewport()->setFont(text);
    FitCaptions(list->header(), except);
}

int CaptionWidth(const QHeaderView* header, int column) {
    constexpr int marginAndArrow = 26;
    QFont bold = header->font();
    bold.setBold(true);
    return QFontMetrics(bold).horizontalAdvance(
               header->model()->headerData(column, Qt::Horizontal).toString()) +
           marginAndArrow;
}

void FitCaptions(QHeaderView* header, int except) {
    for (int column = 0; column < header->count(); ++column) {
        const int needed = CaptionWidth(header, column);
        if (column != except && header->sectionSize(column) < needed) header->resizeSection(column, needed);
    }
}
