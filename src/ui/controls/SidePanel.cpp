/*
 * Lays out a column of tool buttons with captions, and an optional foot button, by hand instead of
 * with a layout. A click triggers the action of the button, and the connection made in AddButton()
 * stores the index and sends OnButtonSelect. Changes of an action, of the size or of the font end
 * in AlignNyButtons(), which asks PlaceFoot() for the room left and then places the rest.
 */
#include "ui/controls/SidePanel.h"

#include <QAction>
#include <QEvent>
#include <QLabel>
#include <QToolButton>
#include <algorithm>

#include "ui/DialogParts.h"

namespace {
constexpr int frame = 3;
constexpr int captionGap = 3;
constexpr int scrollStep = 88;
constexpr int footMargin = 12;
}  // namespace

TSidePanel::TSidePanel(QWidget* parent) : QWidget(parent) {}

TSidePanel::Item TSidePanel::MakeItem(QAction* action) {
    const Item item{new QToolButton(this), MakeLabel("caption")};
    item.label->setParent(this);
    item.label->setAlignment(Qt::AlignHCenter | Qt::AlignTop);
    item.label->setWordWrap(true);
    item.button->setObjectName(action->objectName() + "Button");
    item.button->setFocusPolicy(Qt::TabFocus);
    item.button->setDefaultAction(action);
    item.button->setToolButtonStyle(Qt::ToolButtonIconOnly);
    item.label->show();
    item.button->show();
    // The item is a pair of pointers and is captured by value, so the connection does not depend
    // on its place in m_items.
    connect(action, &QAction::changed, this, [this, item] { UpdateCaption(item); });
    return item;
}

QToolButton* TSidePanel::AddButton(QAction* action) {
    const int index = ItemCount();
    m_items << MakeItem(action);
    // The index is fixed here, so the buttons must keep their order. AddFoot() makes no such
    // connection, and its button therefore never changes the mode.
    connect(action, &QAction::triggered, this, [this, index, action] {
        FToolbarMode = index;
        emit OnButtonSelect(index, action);
    });
    SetButtonSize(m_buttonSize);
    return m_items.last().button;
}

QToolButton* TSidePanel::AddFoot(QAction* action) {
    m_foot = MakeItem(action);
    SetButtonSize(m_buttonSize);
    return m_foot.button;
}

QList<TSidePanel::Item> TSidePanel::AllItems() const {
    return m_foot.button ? m_items + QList<Item>{m_foot} : m_items;
}

void TSidePanel::SetToolbarMode(int Value) {
    if (Value < 0 || Value >= ItemCount()) {
        for (const Item& item : std::as_const(m_items)) item.button->defaultAction()->setChecked(false);
        FToolbarMode = Value;
        return;
    }
    QAction* action = m_items[Value].button->defaultAction();
    // This must come before the action is switched off: trigger() does nothing for a disabled
    // action, and the button would stay off.
    if (!action->isEnabled()) return;
    // Blocks the signals of the panel, not those of the action. The connection from AddButton()
    // still stores the index, and other receivers of the action are called as with a click.
    const QSignalBlocker blocker(this);
    // The action is switched off first, since trigger() toggles it and the chosen button must be on.
    if (action->isCheckable()) action->setChecked(false);
    action->trigger();
}

void TSidePanel::SetButtonSize(int ToolButtonSize) {
    m_buttonSize = ToolButtonSize;
    // The icon grows with the button: 57 gives 26, 40 gives 18.
    const int icon = ToolButtonSize * 26 / 57;
    for (const Item& item : AllItems()) {
        item.button->setIconSize({icon, icon});
        item.button->setFixedSize(ToolButtonSize + 2 * frame, ToolButtonSize + 2 * frame);
        UpdateCaption(item);
    }
    updateGeometry();
}

void TSidePanel::Place(const Item& item, int top) {
    item.button->move((width() - item.button->width()) / 2, top);
    item.label->setGeometry(0, top + item.button->height() + captionGap - 1, width(),
                            item.label->heightForWidth(width()));
}

// Returns the height that remains above the foot.
int TSidePanel::PlaceFoot() {
    if (!m_foot.button) return height();
    // The foot is shown if the other buttons keep room for themselves and one line of caption,
    // counted with one place more than there are buttons.
    const int needed =
        m_foot.button->height() + captionGap + m_foot.label->heightForWidth(width()) + footMargin;
    const int least = (m_buttonSize + 2 * frame + captionGap + fontMetrics().height()) * (ItemCount() + 1);
    const bool hasRoom = height() - needed >= least;
    m_foot.button->setVisible(hasRoom);
    m_foot.label->setVisible(hasRoom);
    if (!hasRoom) return height();
    Place(m_foot, height() - needed);
    return height() - needed;
}

// Places the buttons so that none covers a caption. With little room they are close together, with less the
// captions are hidden.
void TSidePanel::AlignNyButtons() {
    int whole = 0;
    for (const Item& item : std::as_const(m_items))
        whole = std::max(whole, item.button->height() + 2 * captionGap + item.label->heightForWidth(width()));
    // Without a foot the whole height is shared: 600 for 5 buttons gives a step of 100 and centres
    // from 100 to 500. With a foot the buttons keep to the step they want, and the group is
    // centred in the panel as far as the foot allows.
    const int room = PlaceFoot(),
              wanted = m_foot.button ? std::max(scrollStep, whole) * (ItemCount() + 1) : height();
    int step = std::min(room, wanted) / (ItemCount() + 1);
    // The inner max() keeps the upper limit from falling below 0, since std::clamp() needs its
    // limits in order.
    int middle = std::clamp((height() - wanted) / 2, 0, std::max(0, room - wanted)) + step;
    const bool hasCaptions = whole * ItemCount() <= room;
    // The even step would let a button cover a caption, so the items are packed and the spare room
    // is halved. With a height of 450, 5 items of 85 and buttons of 57, the first centre is (450 -
    // 425 + 57) / 2 + 3 = 44.
    if (hasCaptions && step < whole) {
        step = whole;
        middle = (room - whole * ItemCount() + m_buttonSize) / 2 + frame;
    }
    for (const Item& item : std::as_const(m_items)) {
        item.label->setVisible(hasCaptions);
        Place(item, middle - item.button->height() / 2);
        middle += step;
    }
}

// A new text can wrap into more or fewer lines, so the whole column is placed again.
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
