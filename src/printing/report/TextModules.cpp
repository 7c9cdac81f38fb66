/*
 * Shows a tree of text modules in a foldable panel, passes the chosen text on by a signal, and
 * edits the tree from a menu. The model holds the modules, and the view's current node decides
 * what the menu commands act on. Each command that changes the tree alters the model first and
 * then stores it. The outcome of the last store is remembered, since reading the file again would
 * replace changes that exist only in the model.
 */
#include "printing/report/TextModules.h"

#include <QMenu>
#include <QTreeView>
#include <QVBoxLayout>

#include "core/Config.h"
#include "printing/report/IconButton.h"
#include "printing/report/MacroTree.h"
#include "printing/report/ReportPresetsForm.h"
#include "ui/DialogParts.h"
#include "ui/Lists.h"
#include "ui/MessageDialog.h"
#include "ui/dialogs/TextQuery.h"
#include "ui/language/Language.h"

namespace {

QString text(const char* key, const char* english) {
    return TNyLocalize::Localize(key, english);
}

QString moduleFile() {
    return TConfig::GetInstance()->GetInfo()->CommonAppDataDir() + "ReportPresets.xml";
}

}  // namespace

TextModules::TextModules()
    : TFoldPanel(TFoldOrientation::foHorizontal), m_modules(new MacroTree(this)), m_tree(new QTreeView) {
    setObjectName("pnMacros");
    m_tree->setObjectName("MacroTree");
    m_tree->setModel(m_modules);
    SetUpTree(m_tree);
    m_tree->setHeaderHidden(true);
    m_tree->setDragEnabled(true);
    m_tree->setContextMenuPolicy(Qt::CustomContextMenu);
    SetEmptyText(m_tree, text("NoTextModules", "No text modules"));
    connect(m_tree, &QWidget::customContextMenuRequested, this, &TextModules::ShowMenu);
    connect(m_tree, &QAbstractItemView::activated, this,
            [this](const QModelIndex& node) { emit Chosen(node.data(MacroTree::TextRole).toString()); });
    auto* menu = MakeIconButton("btnMacroMenu", "menu", text("ModuleMenu", "Change the text modules"));
    // ShowMenu takes viewport coordinates, as the tree's own context menu signal delivers them.
    // The lower left corner of the button is therefore converted to them, and ShowMenu converts it
    // back, so the menu opens right below the button.
    connect(menu, &QToolButton::clicked, this, [this, menu] {
        ShowMenu(m_tree->viewport()->mapFromGlobal(menu->mapToGlobal(menu->rect().bottomLeft())));
    });
    auto* layout = new QVBoxLayout(ContentsWidget());
    layout->setContentsMargins(0, 0, 0, 0);
    auto* head = new QHBoxLayout;
    head->setContentsMargins(6, 0, 0, 0);
    head->addWidget(MakeLabel("heading", "Text modules", "lbTextModules"), 1);
    head->addWidget(menu);
    layout->addLayout(head);
    layout->addWidget(m_tree, 1);
    QLabel* hint =
        MakeLabel("note", "Drag a text module into one of the texts, or press Enter on it.", "lbDrag");
    hint->setWordWrap(true);
    hint->setMargin(6);
    layout->addWidget(hint);
    SetLastDim(280);
}

QWidget* TextModules::Tree() const {
    return m_tree;
}

void TextModules::Load() {
    // With nothing pending, Keep returns true without writing. After a failed retry the model
    // stays as it is, with the changes that the file lacks.
    if (!Keep()) return;
    m_modules->Load(moduleFile(), TConfig::GetInstance()->GetInfo()->InstallDir() + "ReportPresets.cfg");
}

void TextModules::Store() {
    m_isStored = m_modules->Save(moduleFile());
}

bool TextModules::Keep() {
    if (!m_isStored) Store();
    return m_isStored;
}

void TextModules::ShowMenu(const QPoint& position) {
    // The commands that need a node use the current one, not the one at the position, and do not
    // check it again. Disabling them here is what keeps an invalid index from them.
    const bool isNode = m_tree->currentIndex().isValid();
    QMenu menu(this);
    const auto add = [&](const QString& caption, void (TextModules::*run)(), bool enabled) {
        menu.addAction(caption, this, run)->setEnabled(enabled);
    };
    add(text("ModuleNew", "New macro"), &TextModules::Add, true);
    add(text("ModuleChild", "New child node"), &TextModules::AddBelow, isNode);
    add(text("ModuleEdit", "Edit text data"), &TextModules::Change, isNode);
    add(text("ModuleDelete", "Delete node"), &TextModules::Remove, isNode);
    menu.exec(m_tree->viewport()->mapToGlobal(position));
}

void TextModules::Add() {
    const std::optional<QString> name = AskText(
        this,
        {.caption = text("ModuleNew", "New macro"), .label = text("ModuleName", "Node name"), .value = {}});
    if (!name || name->trimmed().isEmpty()) return;
    // The trimmed name serves as both name and text, so a node entered as " Thorax " has the text
    // "Thorax" until that is edited.
    m_modules->appendRow(MacroTree::MakeNode(name->trimmed(), name->trimmed()));
    Store();
    m_tree->setCurrentIndex(m_modules->index(m_modules->rowCount() - 1, 0));  // for "Edit text data"
}

void TextModules::AddBelow() {
    TReportPresetsForm form(text("ModuleChild", "New child node"), text("NewTextModule", "New text module"),
                            {}, true, this);
    if (form.ShowModal() != QDialog::Accepted) return;
    const QModelIndex parent = m_tree->currentIndex();
    m_modules->itemFromIndex(parent)->appendRow(MacroTree::MakeNode(form.NodeName(), form.Text()));
    m_tree->expand(parent);
    Store();
}

void TextModules::Change() {
    QStandardItem* node = m_modules->itemFromIndex(m_tree->currentIndex());
    TReportPresetsForm form(text("ModuleEdit", "Edit text data"), node->text(),
                            node->data(MacroTree::TextRole).toString(), false, this);
    if (form.ShowModal() != QDialog::Accepted) return;
    node->setText(form.NodeName());
    node->setData(form.Text(), MacroTree::TextRole);
    Store();
}

void TextModules::Remove() {
    const QModelIndex node = m_tree->currentIndex();
    // Only a node with others below it needs a confirmation; a single one goes at once. Any answer
    // but Yes keeps the node.
    if (m_modules->hasChildren(node) &&
        ShowMessage(this, {.text = text("ModulesDelete", "Delete this with all text modules below it?"),
                           .details = node.data().toString(),
                           .type = QMessageBox::Question,
                           .buttons = QMessageBox::Yes | QMessageBox::No}) != QMessageBox::Yes)
        return;
    // Rows are counted among siblings, so the parent is needed: row 0 without it would be the
    // first top-level node. Everything below the removed node goes with it.
    m_modules->removeRow(node.row(), node.parent());
    Store();
}
