/*
 * Lays out tool buttons in slots and keeps the chosen layout in an ini file. FVisibleList gives
 * each slot an index into m_tools, the list of registered tools. Whatever can change a caption or
 * a size goes through SizeButtons, which ends in RealignSlots; changes of slots, slot count,
 * monitor or panel size call RealignSlots directly. That method places, shows and hides the
 * buttons, with SlotLeft for the positions. Tools have to be registered before a layout is read,
 * since a name that is not yet known leaves its slot unchanged.
 */
#include "ui/NyToolPanel.h"

#include <QActionGroup>
#include <QEvent>
#include <QMenu>
#include <QMouseEvent>
#include <QPainter>
#include <QToolButton>
#include <algorithm>
#include <numeric>

#include "core/IniFile.h"
#include "ui/controls/SmallControls.h"

namespace {

constexpr int frame = 3;  // on each side of a button
constexpr int gap = 15;   // between two buttons
constexpr int endMargin = 8;
constexpr int smallestFont = 7;
const QString section = QStringLiteral("BottomBar");
// Written for a slot without a tool. No tool may be registered under this name: reading relies on
// IndexOf not finding it.
const QString invalid = QStringLiteral("INVALID");

constexpr const char* defaults[TNyToolPanel::SlotCount] = {
    "ScrollBtn", "WindowDynBtn", "LUTBtn",     "ToolsBtn",  "ShortZoomBtn", "ZoomPanBtn",
    "AdjustBtn", "TileBtn",      "OverlayBtn", "ReportBtn", "PostProcBtn",  "ResetBtn"};

// `slot` must be 0 to 11, as the table is read without a check.
QString defaultTool(int slot, bool reducedEdition) {
    if (reducedEdition && slot == 9) return QStringLiteral("PrintBtn");
    if (reducedEdition && slot == 10) return QStringLiteral("FilterBtn");
    return QString::fromLatin1(defaults[slot]);
}

QString slotKey(int slot) {
    return QStringLiteral("Slot%1").arg(slot);
}

}  // namespace

TNyToolPanel::TNyToolPanel(QWidget* parent) : QWidget(parent) {
    std::iota(std::begin(FVisibleList), std::end(FVisibleList), 0);
}

void TNyToolPanel::AddTool(const QString& name, QAction* action, QMenu* variants) {
    auto* button = new QToolButton(this);
    button->setObjectName(name);
    // Tab reaches the button, but a click leaves the keyboard focus where it was.
    button->setFocusPolicy(Qt::TabFocus);
    button->setDefaultAction(action);
    if (variants) {
        SetCornerMenu(button, variants);
        connect(variants, &QMenu::aboutToShow, this, [this, name] { emit PopupEdgeClick(name); });
        // Entries that only change how the tool works are none of its variants.
        const auto show = [this, name, group = action->actionGroup()](QAction* variant) {
            // An action without a group has no variants, so its button never changes by the menu.
            if (group && variant->actionGroup() == group) SetVariant(name, variant);
        };
        // Both signals are needed: `triggered` also reports an entry that was checked already,
        // `toggled` also a change by setChecked(). When both come for one choice, SetVariant
        // ignores the second.
        connect(variants, &QMenu::triggered, this, show);
        for (QAction* variant : variants->actions())
            connect(variant, &QAction::toggled, this, [variant, show](bool on) {
                if (on) show(variant);
            });
    }
    m_tools.append({name, button});
    SizeButtons();
}

void TNyToolPanel::SetVariant(const QString& name, QAction* action) {
    const int index = IndexOf(name);
    if (index < 0 || m_tools[index].button->defaultAction() == action) return;
    m_tools[index].button->setDefaultAction(action);
    // The new caption may be longer or shorter, which can change the font of all buttons.
    SizeButtons();
}

void TNyToolPanel::SetMenu(const QString& name, QMenu* menu) {
    const int index = IndexOf(name);
    if (index < 0) return;
    m_tools[index].button->setMenu(menu);
    m_tools[index].button->setPopupMode(menu ? QToolButton::MenuButtonPopup : QToolButton::DelayedPopup);
}

// The end button is not in m_tools: it can take no slot and is not saved, but it shares the font
// and size of the tools.
void TNyToolPanel::AddEndButton(QAction* action) {
    m_end = new QToolButton(this);
    m_end->setObjectName(action->objectName() + "Button");
    m_end->setFocusPolicy(Qt::TabFocus);
    m_end->setDefaultAction(action);
    SizeButtons();
}

void TNyToolPanel::UpdateNyToolPanel(const QString& Path, bool LRPellamMode) {
    const IniFile file(Path);
    std::iota(std::begin(FVisibleList), std::end(FVisibleList), 0);
    // The count comes before the tools, because UpdateBtnSlot ignores slots beyond it. It starts
    // at 12 since SetNumberOfVisibleButtons ignores a value out of range, so a bad number in the
    // file shows all slots.
    FNumberOfVisibleButtons = SlotCount;
    SetNumberOfVisibleButtons(file.ReadInteger(section, "VisibleTools", SlotCount));
    for (int slot = 0; slot < SlotCount; ++slot)
        UpdateBtnSlot(slot, file.ReadString(section, slotKey(slot), defaultTool(slot, LRPellamMode)));
    RealignSlots();
}

void TNyToolPanel::SetTools(const QStringList& names) {
    std::iota(std::begin(FVisibleList), std::end(FVisibleList), 0);
    SetNumberOfVisibleButtons(int(names.size()));
    for (int slot = 0; slot < names.size(); ++slot) UpdateBtnSlot(slot, names[slot]);
    RealignSlots();
}

QStringList TNyToolPanel::VisibleTools() const {
    QStringList names;
    for (int slot = 0; slot < FNumberOfVisibleButtons; ++slot) names << GetBtnName(slot);
    return names;
}

bool TNyToolPanel::SaveStateToIni(const QString& IniPath) const {
    IniFile file(IniPath);
    // Slots beyond the visible count are written as "INVALID", so their tools are not kept. With 5
    // visible slots this concerns Slot5 to Slot11.
    for (int slot = 0; slot < SlotCount; ++slot) file.WriteString(section, slotKey(slot), GetBtnName(slot));
    file.WriteInteger(section, "VisibleTools", FNumberOfVisibleButtons);
    return file.UpdateFile();
}

void TNyToolPanel::UpdateBtnSlot(int ButtonIndex, const QString& ButtonName) {
    const int tool = IndexOf(ButtonName);
    if (tool < 0 || ButtonIndex < 0 || ButtonIndex >= FNumberOfVisibleButtons) return;
    // An index stays valid because tools are only appended to m_tools.
    FVisibleList[ButtonIndex] = tool;
    RealignSlots();
}

void TNyToolPanel::RealignSlots() {
    QList<const QToolButton*> placed;
    // The button is BtnSize plus a frame on both sides. At height 67 and size 57 this gives 10 / 2
    // - 3 = 2, which leaves 2 pixels above and below the 63 of the button.
    const int top = (height() - BtnSize) / 2 - frame;
    for (int slot = 0; slot < FNumberOfVisibleButtons; ++slot) {
        QToolButton* button = GetBtnObj(slot);
        // Happens when fewer tools are registered than slots are visible; the place stays empty.
        if (!button) continue;
        button->move(SlotLeft(slot), top);
        button->raise();  // so that Tab goes from slot to slot
        placed << button;
    }
    // Tools that stand in no visible slot are hidden here; they stay registered and keep their
    // action.
    for (const Tool& tool : std::as_const(m_tools)) tool.button->setVisible(placed.contains(tool.button));
    if (m_end) m_end->move(width() - m_end->width() - endMargin, top);

    QWidget* before = nullptr;
    for (int slot = 0; slot < FNumberOfVisibleButtons; ++slot) {
        QToolButton* button = GetBtnObj(slot);
        if (before && button) setTabOrder(before, button);
        if (button) before = button;
    }
    if (before && m_end) setTabOrder(before, m_end);
}

void TNyToolPanel::SetNumberOfVisibleButtons(int Value) {
    if (Value < 0 || Value > SlotCount) return;
    // FVisibleList keeps the entries of hidden slots, so a larger count shows the same tools
    // again.
    FNumberOfVisibleButtons = Value;
    RealignSlots();
}

void TNyToolPanel::SetDualMonitor(bool Value) {
    if (Value == FDualMonitor) return;
    FDualMonitor = Value;
    RealignSlots();
}

void TNyToolPanel::SetMonitor(int Value) {
    if (Value == FMonitorNb || (Value != 1 && Value != 2)) return;
    FMonitorNb = Value;
    RealignSlots();
}

void TNyToolPanel::SetButtonSize(int ToolButtonSize) {
    BtnSize = ToolButtonSize;
    SizeButtons();
    // sizeHint depends on BtnSize, so a surrounding layout has to ask again.
    updateGeometry();
}

QString TNyToolPanel::GetBtnName(int Slot) const {
    const QToolButton* button = GetBtnObj(Slot);
    return button ? button->objectName() : invalid;
}

QToolButton* TNyToolPanel::GetBtnObj(int Slot) const {
    // The last check covers slots whose index has no registered tool yet, as before the first
    // AddTool.
    if (Slot < 0 || Slot >= FNumberOfVisibleButtons || FVisibleList[Slot] >= m_tools.size()) return nullptr;
    return m_tools[FVisibleList[Slot]].button;
}

QString TNyToolPanel::GetBtnHint(int Slot) const {
    const QToolButton* button = GetBtnObj(Slot);
    return button ? button->toolTip() : QString();
}

QList<std::pair<QString, QToolButton*>> TNyToolPanel::Tools() const {
    QList<std::pair<QString, QToolButton*>> tools;
    for (const Tool& tool : m_tools) tools.append({tool.name, tool.button});
    return tools;
}

bool TNyToolPanel::IsFrameVisible(const QString& name) const {
    const int index = IndexOf(name);
    return index >= 0 && m_tools[index].button->isChecked();
}

int TNyToolPanel::SlotLeft(int Slot) const {
    const int room = FDualMonitor ? width() / 2 : width();
    // Positions are first centred on the whole width, then moved by a quarter of it. At width 2000
    // with 12 slots of size 57, slot 0 starts at 568 - 500 - 3 = 65 on monitor 1 and at 568 + 500
    // - 3 = 1065 on monitor 2.
    const int offset = !FDualMonitor ? 0 : FMonitorNb == 1 ? -(width() / 4) : width() / 4;
    // In a narrow window the buttons move together and aside before they leave it or reach the end button.
    const int end = m_end && !FDualMonitor ? m_end->width() + endMargin : 0;
    // qMax prevents a division by zero when no slot is visible.
    const int pitch = qMin(BtnSize + gap, (room - end) / qMax(1, FNumberOfVisibleButtons));
    const int all = FNumberOfVisibleButtons * pitch;
    // The second value moves the row left when centring would run into the end button. At width
    // 960 with an end button of 63, `end` is 71 and the 12 slots take 864: centred they would
    // start at 48, but 960 - 71 - 864 + 3 = 28 wins. The last button then ends at 880, before the
    // end button at 889.
    const int left = qMin(width() / 2 - all / 2, width() - end - all + frame);
    return left + Slot * pitch + offset - frame;
}

QSize TNyToolPanel::sizeHint() const {
    return {SlotCount * (BtnSize + gap), BtnSize + 2 * frame + 4};
}

void TNyToolPanel::resizeEvent(QResizeEvent* event) {
    QWidget::resizeEvent(event);
    RealignSlots();
}

void TNyToolPanel::changeEvent(QEvent* event) {
    QWidget::changeEvent(event);
    // Queued, since the buttons get the new font and style sheet after this panel.
    if (event->type() == QEvent::FontChange || event->type() == QEvent::StyleChange)
        QMetaObject::invokeMethod(this, &TNyToolPanel::SizeButtons, Qt::QueuedConnection);
}

void TNyToolPanel::paintEvent(QPaintEvent*) {
    QPainter(this).fillRect(rect(), palette().window());
}

void TNyToolPanel::mouseDoubleClickEvent(QMouseEvent* event) {
    // Double clicks on a disabled button arrive here, too.
    if (event->button() == Qt::LeftButton && !childAt(event->pos())) emit DoubleClicked();
}

// Ignores case, so a layout file may spell names differently. Returns -1 for an unknown name.
int TNyToolPanel::IndexOf(const QString& name) const {
    const auto found = std::find_if(m_tools.begin(), m_tools.end(), [&name](const Tool& tool) {
        return tool.name.compare(name, Qt::CaseInsensitive) == 0;
    });
    return found == m_tools.end() ? -1 : int(found - m_tools.begin());
}

// One font for all captions, as large as the longest allows; a caption that is too long even then gives way
// to the icon alone.
void TNyToolPanel::SizeButtons() {
    QList<QToolButton*> buttons;
    for (const Tool& tool : std::as_const(m_tools)) buttons << tool.button;
    if (m_end) buttons << m_end;

    QFont font = this->font();
    // Captures the font by reference, so each call measures with the size set last: in the loop
    // the one being tried, below the final one.
    const auto fits = [&](const QToolButton* button) {
        return QFontMetrics(font).horizontalAdvance(button->text()) <= BtnSize;
    };
    // A panel font of 10 points tries 9, 8 and 7. A font set in pixels has the point size -1 and
    // starts at 7.
    for (int size = qMax(smallestFont, font.pointSize() - 1); size >= smallestFont; --size) {
        font.setPointSize(size);
        if (std::all_of(buttons.begin(), buttons.end(), fits)) break;
    }
    // Keeps the icon in proportion to the button: 26 at size 57, 36 at size 80. Multiplying first
    // matters in whole numbers.
    const int icon = BtnSize * 26 / 57;
    for (QToolButton* button : std::as_const(buttons)) {
        button->ensurePolished();  // done later, this would bring the former font back
        button->setFont(font);
        button->setToolButtonStyle(fits(button) ? Qt::ToolButtonTextUnderIcon : Qt::ToolButtonIconOnly);
        button->setIconSize({icon, icon});
        button->setFixedSize(BtnSize + 2 * frame, BtnSize + 2 * frame);
    }
    // Comes after the sizes are set, since the placing reads the width of the end button.
    RealignSlots();
}
