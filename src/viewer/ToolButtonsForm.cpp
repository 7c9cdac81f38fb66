/*
 * Edits the tools of the tool panel through two lists, all tools above and the bar's slots below.
 * The panel itself holds the state: Insert, Remove and Move read its tools with Slots, change that
 * list and hand it to Apply, which writes it to the panel and rebuilds the lower list from there.
 * ShowWhatCanBeDone then enables the buttons for the two current items, and the click handlers
 * rely on this instead of checking again. Saving writes the panel's state to a file and closes the
 * form.
 */
#include "viewer/ToolButtonsForm.h"

#include <QGridLayout>
#include <QLabel>
#include <QListWidget>
#include <QMenu>
#include <QPainter>
#include <QStyledItemDelegate>

#include "core/Config.h"
#include "ui/CommandTable.h"
#include "ui/DialogParts.h"
#include "ui/Icons.h"
#include "ui/MessageDialog.h"
#include "ui/NyToolPanel.h"
#include "ui/Styles.h"
#include "ui/controls/SmallControls.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"

namespace {

// Name holds the object name of the button, by which the two lists and the panel are matched.
// IsInBar is set only in the list of all tools; in the lower list it is missing and reads as
// false.
enum Role { Name = Qt::UserRole, Icon, IsAvailable, IsInBar };

// The tool cell is a least size that fitCells may enlarge; the slot cell is fixed, since the size
// of the lower list is computed from it.
constexpr QSize toolCell(101, 70), slotCell(72, 66);
constexpr int iconSize = 26, iconTop = 9, tickSize = 14, border = 1;
constexpr int textTop = iconTop + iconSize, textMargin = 4;
constexpr int textFlags = Qt::AlignHCenter | Qt::AlignTop | Qt::TextWordWrap;

// Paints a tool's icon above its name. The chosen tool has an orange frame.
class ToolCell : public QStyledItemDelegate {
public:
    // The list is also the parent, so the delegate is deleted together with it.
    explicit ToolCell(QListWidget* list) : QStyledItemDelegate(list), m_list(list) {}

    void paint(QPainter* painter, const QStyleOptionViewItem& option,
               const QModelIndex& index) const override {
        const StyleColors& colors = StyleColors::Current();
        const bool isInBar = index.data(IsInBar).toBool();
        // A missing program outweighs the place in the bar: a tool to which both apply is painted
        // as disabled.
        const QColor color = !index.data(IsAvailable).toBool() ? colors.Disabled
                             : isInBar                         ? colors.Muted
                                                               : colors.Text;
        const qreal ratio = painter->device()->devicePixelRatioF();
        const QRect cell = option.rect;
        painter->save();
        // The frame follows the current item, not the selection. The base class does not paint
        // here, so its own marks for selection and focus do not appear.
        if (index == m_list->currentIndex()) {
            painter->setRenderHint(QPainter::Antialiasing);
            painter->setPen(QPen(colors.ButtonHot, 2));
            painter->setBrush(colors.Button);
            painter->drawRoundedRect(cell.adjusted(3, 2, -3, -2), 6, 6);
        }
        // In a cell 101 wide that starts at 0 the centre is 50, so the icon starts at 37. The tick
        // then starts at 73 and ends within the cell.
        const QPoint icon(cell.center().x() - iconSize / 2, cell.top() + iconTop);
        painter->drawPixmap(icon, NyIconPixmap(index.data(Icon).toString(), iconSize, color, ratio));
        if (isInBar)
            painter->drawPixmap(icon + QPoint(iconSize + 10, -3), NyIconPixmap("ok", tickSize, color, ratio));
        painter->setFont(index.data(Qt::FontRole).value<QFont>());
        painter->setPen(color);
        painter->drawText(cell.adjusted(textMargin, textTop, -textMargin, 0), textFlags,
                          index.data().toString());
        painter->restore();
    }

private:
    const QListWidget* m_list;
};

QListWidget* makeList(const char* name) {
    auto* list = new QListWidget;
    list->setObjectName(name);
    list->setProperty("framed", true);
    list->setViewMode(QListView::IconMode);
    // Without this, icon mode would let the user drag the items around. Adjust lays them out again
    // when the list changes its width.
    list->setMovement(QListView::Static);
    list->setResizeMode(QListView::Adjust);
    list->setItemDelegate(new ToolCell(list));
    return list;
}

// A button that stands for several tools has the name of its menu, whichever tool it shows now.
QString nameOf(const QToolButton& button) {
    QAction* shown = button.defaultAction();
    const QMenu* variants = button.menu();
    // Without a menu, or when the action shown is not one of its entries, the caption of the
    // command itself is used.
    return variants && variants->actions().contains(shown) ? WithoutAccessKey(variants->title())
                                                           : CommandTable::Caption(shown);
}

// All cells get the size that the longest name needs in this font.
void fitCells(QListWidget* list, const QFont& font) {
    const QFontMetrics metrics(font);
    QSize size = toolCell;
    // The width comes first, because a wrapped text cannot break within a word and the height
    // depends on the final width. A word of 110 pixels needs 110 + 8 + 2 = 120, more than the 101
    // of the basic cell.
    for (int row = 0; row < list->count(); ++row)
        for (const QString& word : list->item(row)->text().split(' '))
            size.setWidth(qMax(size.width(), metrics.horizontalAdvance(word) + 2 * textMargin + 2));
    const QRect room(0, 0, size.width() - 2 * textMargin, QWIDGETSIZE_MAX);
    for (int row = 0; row < list->count(); ++row) {
        // Text 28 pixels high needs 35 + 28 + 4 = 67, so the cell keeps its height of 70; text of
        // 42 raises all cells to 81.
        const int text = metrics.boundingRect(room, textFlags, list->item(row)->text()).height();
        size.setHeight(qMax(size.height(), textTop + text + textMargin));
    }
    for (int row = 0; row < list->count(); ++row) list->item(row)->setSizeHint(size);
}

void addItem(QListWidget* list, const QToolButton& button, const QString& text, const QFont& font) {
    // Giving the list to the constructor appends the item and makes the list its owner.
    auto* item = new QListWidgetItem(text, list);
    item->setFont(font);
    // Lasts only in the lower list; fitCells replaces it in the list of all tools.
    item->setSizeHint(slotCell);
    item->setData(Name, button.objectName());
    // The icon is kept by name, so that paint can draw it in the colour of the tool's state and at
    // the resolution of the screen.
    item->setData(Icon, button.defaultAction()->icon().name());
    // Only tools whose program is missing are unavailable. Other disabled tools are waiting for a study.
    item->setData(IsAvailable, !button.defaultAction()->property("notInstalled").toBool());
}

}  // namespace

TToolButtonsForm::TToolButtonsForm(QWidget* AOwner, TNyToolPanel& panel)
    : TNyForm(AOwner), m_panel(panel), lvTools(makeList("lvTools")), lvToolBar(makeList("lvToolBar")) {
    setWindowTitle("Tools");
    setMinimumSize(985, 550);
    SetCloseOnEscape(true);

    lvToolBar->setWrapping(false);
    // Room for exactly the full number of slots in one row, plus the border on both sides. That is
    // why the scroll bars can stay off.
    lvToolBar->setFixedSize(TNyToolPanel::SlotCount * slotCell.width() + 2 * border,
                            slotCell.height() + 2 * border);
    lvToolBar->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    lvToolBar->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);

    auto* content = new QVBoxLayout;
    content->setSpacing(8);
    content->addWidget(lvTools, 1);
    content->addLayout(MakeButtons());
    content->addWidget(lvToolBar, 0, Qt::AlignHCenter);

    auto* buttons = new TButtonRow;
    buttons->AddAtLeft(
        MakeLabel("note",
                  "The tool bar changes at once. Not saved as default, it lasts until the next "
                  "study.",
                  "lbDefault"));
    QPushButton* save = buttons->AddMainButton("SaveasDefault1", "Save as Default");
    save->setDefault(false);  // Enter belongs to the list of tools
    connect(save, &QPushButton::clicked, this, &TToolButtonsForm::SaveAsDefault);
    LayOutDialog(this, content, buttons);
    UpdateLanguage();
    FormCreate();

    // The order matters: ShowSlots marks the tools that FillTools has added, and both need the
    // buttons and the note from MakeButtons. The signals are connected last, so filling the lists
    // does not call ShowWhatCanBeDone halfway.
    FillTools();
    ShowSlots(0);
    connect(lvTools, &QListWidget::currentRowChanged, this, &TToolButtonsForm::ShowWhatCanBeDone);
    connect(lvToolBar, &QListWidget::currentRowChanged, this, &TToolButtonsForm::ShowWhatCanBeDone);
    // A click on a disabled button does nothing, so activating a tool that is in the bar or
    // unavailable has no effect.
    connect(lvTools, &QListWidget::itemActivated, btnInsert, &QPushButton::click);
}

void TToolButtonsForm::InitializeVariables() {
    FFormSizePos = &GetInfo()->GetApplicationsForms()->ToolButtonsForm;
}

QLayout* TToolButtonsForm::MakeButtons() {
    m_note = MakeLabel("note");
    // The length of the note does not count for the width of the dialog; a long one wraps instead.
    m_note->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    m_note->setWordWrap(true);
    // Two lines are reserved, so that the lists do not shift when the note changes between empty,
    // one line and two.
    m_note->setMinimumHeight(2 * fontMetrics().lineSpacing());

    const auto pushButton = [this](const char* name, const char* caption, const char* icon, auto run) {
        auto* button = new QPushButton(NyIcon(icon), caption);
        button->setObjectName(name);
        button->setMinimumWidth(112);
        connect(button, &QPushButton::clicked, this, run);
        return button;
    };
    btnInsert = pushButton("btnInsert", "Insert", "arrow-down", &TToolButtonsForm::Insert);
    btnRemove = pushButton("btnRemove", "Remove", "arrow-up", &TToolButtonsForm::Remove);

    const auto moveButton = [this](const char* name, const char* hint, const char* icon, int by) {
        auto* button = new TNyMaterialSpeedButton;
        button->setObjectName(name);
        button->setToolTip(hint);
        button->SetIcon(icon, 18);
        connect(button, &QToolButton::clicked, this, [this, by] { Move(by); });
        return button;
    };
    m_left = moveButton("btnLeft", "Move to the left", "arrow-left", -1);
    m_right = moveButton("btnRight", "Move to the right", "arrow-right", 1);

    auto* pair = new QHBoxLayout;
    pair->setSpacing(8);
    pair->addWidget(btnInsert);
    pair->addWidget(btnRemove);
    auto* moving = new QHBoxLayout;
    moving->setSpacing(4);
    moving->addStretch();
    moving->addWidget(MakeLabel("note", "Move", "lbMove"));
    moving->addWidget(m_left);
    moving->addWidget(m_right);

    auto* row = new QGridLayout;
    row->addWidget(m_note, 0, 0);
    row->addLayout(pair, 0, 1);
    row->addLayout(moving, 0, 2);
    // The same stretch on both sides keeps Insert and Remove in the middle between the note and
    // the move buttons.
    row->setColumnStretch(0, 1);
    row->setColumnStretch(2, 1);
    return row;
}

void TToolButtonsForm::FillTools() {
    QFont small = font();
    // One point smaller than the form's font, but not below 8: 12 gives 11, and both 9 and 8 give
    // 8.
    small.setPointSize(qMax(8, small.pointSize() - 1));
    for (const auto& [name, button] : m_panel.Tools()) {
        const QAction* command = button->defaultAction();
        if (!command || command->isVisible()) addItem(lvTools, *button, nameOf(*button), small);
    }
    fitCells(lvTools, small);
    // Sorting comes before the choice of the first row, so that the form starts with the first
    // tool by name.
    lvTools->sortItems();
    lvTools->setCurrentRow(0);
}

// Empty slots are skipped, so the result can be shorter than the number of visible buttons, and a
// place in it can differ from the slot number. The next Apply closes such gaps.
QStringList TToolButtonsForm::Slots() const {
    QStringList tools;
    for (int slot = 0; slot < m_panel.NumberOfVisibleButtons(); ++slot)
        if (m_panel.GetBtnObj(slot)) tools << m_panel.GetBtnName(slot);
    tools.removeDuplicates();  // a layout file may name a tool twice; the panel shows it once
    return tools;
}

// Expects at most SlotCount names, without duplicates. The number of buttons is set first, then
// each name goes to the slot with its own index; the lower list is read back from the panel.
void TToolButtonsForm::Apply(const QStringList& tools, int slot) {
    m_panel.SetNumberOfVisibleButtons(int(tools.size()));
    for (int i = 0; i < tools.size(); ++i) m_panel.UpdateBtnSlot(i, tools[i]);
    ShowSlots(slot);
}

void TToolButtonsForm::ShowSlots(int slot) {
    const QStringList tools = Slots();
    lvToolBar->clear();
    for (const QString& tool : tools) {
        // Relies on each name in a slot being the object name of a button inside the panel that
        // has a default action.
        const auto* button = m_panel.findChild<QToolButton*>(tool);
        addItem(lvToolBar, *button, button->defaultAction()->iconText(), button->font());
    }
    // The marks of all tools are renewed, so a tool that has just left the bar can be inserted
    // again.
    for (int row = 0; row < lvTools->count(); ++row)
        lvTools->item(row)->setData(IsInBar, tools.contains(lvTools->item(row)->data(Name).toString()));
    lvToolBar->setCurrentRow(slot);
    // Needed when the current row brings no signal, as in the constructor, where the lists are not
    // connected yet.
    ShowWhatCanBeDone();
}

// Either list may have no current item; then the pointer is null and the row is -1, which disables
// the buttons that need it.
void TToolButtonsForm::ShowWhatCanBeDone() {
    const QListWidgetItem *tool = lvTools->currentItem(), *slot = lvToolBar->currentItem();
    const int count = lvToolBar->count(), place = lvToolBar->currentRow();
    const bool isInBar = tool && tool->data(IsInBar).toBool();
    const bool isAvailable = tool && tool->data(IsAvailable).toBool();
    btnInsert->setEnabled(isAvailable && !isInBar);
    // The last tool cannot be removed, so Remove does not leave an empty bar.
    btnRemove->setEnabled(slot && count > 1);
    m_left->setEnabled(place > 0);
    m_right->setEnabled(slot && place < count - 1);

    // The first case that fits wins: that the bar is full is told only if the chosen tool could be
    // inserted.
    QString note;
    if (isInBar)
        note = TNyLocalize::Localize("ToolIsInBar", "“%1” is in the bar already.").arg(tool->text());
    else if (tool && !isAvailable)
        note = TNyLocalize::Localize("ToolNotAvailable", "“%1” is not available.").arg(tool->text());
    else if (slot && count == TNyToolPanel::SlotCount)
        note =
            TNyLocalize::Localize("ToolBarFull", "The bar is full: Insert replaces “%1”.").arg(slot->text());
    m_note->setText(note);
}

void TToolButtonsForm::Insert() {
    QStringList tools = Slots();
    const QString tool = lvTools->currentItem()->data(Name).toString();
    // Without a current slot the row is -1 and the tool goes to the front. With A, B, C and B
    // chosen, X gives A, X, B, C; in a full bar X takes the place of B and the number stays the
    // same.
    const int place = qMax(0, lvToolBar->currentRow());
    if (tools.size() < TNyToolPanel::SlotCount)
        tools.insert(place, tool);
    else
        tools[place] = tool;
    Apply(tools, place);
}

void TToolButtonsForm::Remove() {
    QStringList tools = Slots();
    const int place = lvToolBar->currentRow();
    tools.removeAt(place);
    // The choice stays at the same place, where the next tool has moved up. After the last of
    // three is removed, place 2 becomes 1.
    Apply(tools, qMin(place, int(tools.size()) - 1));
}

// The step is -1 or 1. The arrows are disabled at the ends of the bar, so the neighbour exists.
// The choice moves along with the tool, so repeated clicks carry it further.
void TToolButtonsForm::Move(int by) {
    QStringList tools = Slots();
    const int place = lvToolBar->currentRow();
    tools.swapItemsAt(place, place + by);
    Apply(tools, place + by);
}

void TToolButtonsForm::SaveAsDefault() {
    // The form closes only after a successful save. Otherwise it stays open with the message, and
    // the panel keeps its tools either way.
    if (m_panel.SaveStateToIni(GetInfo()->CommonAppDataDir() + "DefaultTools.ini")) return accept();
    ShowMessage(this, {.text = TNyLocalize::Localize("ToolBarNotSaved", "The tool bar could not be saved."),
                       .type = QMessageBox::Critical});
}
