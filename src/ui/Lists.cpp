#include "ui/Lists.h"

#include <QHeaderView>
#include <QListWidget>
#include <QPalette>
#include <QTableView>
#include <QTreeView>

#include "ui/Colors.h"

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
    tree->ensurePolished();  // else rows keep the height that they had before the sheet
    setUp(tree, tree->header());
    tree->setUniformRowHeights(true);
}

bool NoItemChecked(const QListWidget* CheckListBox) {
    for (int row = 0; row < CheckListBox->count(); ++row)
        if (CheckListBox->item(row)->checkState() != Qt::Unchecked) return false;
    return true;
}

void ApplyVirtualTreeLayout(QTreeView* Tree, const TColorSettings* ColorSettings) {
    if (!ColorSettings) return;
    QPalette palette;
    palette.setColor(QPalette::Base, ToQColor(ColorSettings->TableColumnLightColor));
    palette.setColor(QPalette::AlternateBase, ToQColor(ColorSettings->TableColumnColor));
    palette.setColor(QPalette::Text, ToQColor(ColorSettings->TableFont));
    palette.setColor(QPalette::Highlight, ToQColor(ColorSettings->TableSelection));
    Tree->setPalette(palette);
}
