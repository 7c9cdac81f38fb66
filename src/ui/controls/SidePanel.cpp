#include "ui/controls/SidePanel.h"

#include <QAction>
#include <QEvent>
#include <QLabel>
#include <QToolButton>

#include "ui/DialogParts.h"

namespace {
constexpr int frame = 3;
constexpr int captionGap = 3;
constexpr int scrollStep = 88;
}  // namespace

TSidePanel::TSidePanel(QWidget* parent) : QWidget(parent) {}

QToolButton* TSidePanel::AddButton(QAction* action) {
    Item item{new QToolButton(this), MakeLabel("caption")};
    item.label->setParent(this);
    item.label->setAlignment(Qt::AlignHCenter | Qt::AlignTop);
    item.label->setWordWrap(true);
    item.button->setObjectName(action->objectName() + "Button");
    item.button->setFocusPolicy(Qt::TabFocus);
    item.button->setDefaultAction(action);
    item.button->setToolButtonStyle(Qt::ToolButtonIconOnly);
    item.label->show();
    item.button->show();

    const int index = ItemCount();
    m_items << item;
    connect(action, &QAction::changed, this, [this, item] { UpdateCaption(item); });
    connect(action, &QAction::triggered, this, [this, index, action] {
        FToolbarMode = index;
        emit OnButtonSelect(index, action);
    });
    SetButtonSize(m_buttonSize);
    return item.button;
}

void TSidePanel::SetToolbarMode(int Value) {
    if (Value < 0 || Value >= ItemCount()) {
        for (const Item& item : std::as_const(m_items)) item.button->defaultAction()->setChecked(false);
        FToolbarMode = Value;
        return;
    }
    QAction* action = m_items[Value].button->defaultAction();
    if (!action->isEnabled()) return;
    // A click would switch off the button that is on already.
    if (action->isCheckable()) action->setChecked(false);
    action->trigger();
}

void TSidePanel::SetButtonSize(int ToolButtonSize) {
    m_buttonSize = ToolButtonSize;
    const int icon = ToolButtonSize * 26 / 57;
    for (const Item& item : std::as_const(m_items)) {
        item.button->setIconSize({icon, icon});
        item.button->setFixedSize(ToolButtonSize + 2 * frame, ToolButtonSize + 2 * frame);
        UpdateCaption(item);
    }
    updateGeometry();
}

void TSidePanel::AlignNyButtons() {
    const int step = height() / (ItemCount() + 1);
    int middle = step;
    for (const Item& item : std::as_const(m_items)) {
        item.button->move((width() - item.button->width()) / 2, middle - item.button->height() / 2);
        const int top = item.button->geometry().bottom() + captionGap;
        item.label->setGeometry(0, top, width(), item.label->heightForWidth(width()));
        middle += step;
    }
}

void TSidePanel::UpdateCaption(const Item& item) {
    item.label->setText(item.button->defaultAction()->iconText());
    item.label->setEnabled(item.button->defaultAction()->isEnabled());
    AlignNyButtons();
}

QSize TSidePanel::sizeHint() const {
    return {m_buttonSize + 2 * frame + 13, scrollStep * (ItemCount() + 1)};
}

void TSidePanel::resizeEvent(QResizeEvent* event) {
    QWidget::resizeEvent(event);
    AlignNyButtons();
}

void TSidePanel::changeEvent(QEvent* event) {
    QWidget::changeEvent(event);
    if (event->type() == QEvent::FontChange || event->type() == QEvent::StyleChange) AlignNyButtons();
}
