/*
 * A tab bar that shrinks its tabs instead of scrolling, and a helper that lets one of them blink.
 * QTabBar asks tabSizeHint() for each tab, and Share() gives the common limit from the uncut
 * widths and the present width of the bar. The helper finds its tab anew by the tab's data at each
 * step, so it holds no index that could become stale.
 */
#include "ui/controls/TabControl.h"

#include <algorithm>
#include <vector>

#include "ui/Icons.h"
#include "ui/Styles.h"
#include "ui/language/Texts.h"

namespace {
constexpr int blinkStep = 375;  // ms; eight of them are three seconds
constexpr int blinkSteps = 8;
constexpr int narrowestTab = 60;
}  // namespace

TCEOTabControl::TCEOTabControl(QWidget* parent) : QTabBar(parent) {
    setUsesScrollButtons(false);
    setElideMode(Qt::ElideMiddle);
    setExpanding(false);
    setDrawBase(false);
    setIconSize({10, 10});
    connect(this, &QTabBar::currentChanged, this, &TCEOTabControl::OnTabIndexChanged);
}

int TCEOTabControl::TabWithData(const QVariant& data) const {
    for (int i = 0; i < count(); ++i)
        if (tabData(i) == data) return i;
    return -1;
}

void TCEOTabControl::tabInserted(int index) {
    QTabBar::tabInserted(index);
    if (tabToolTip(index).isEmpty()) setTabToolTip(index, ToolTipText(WithoutAccessKey(tabText(index))));
    // insertTab() has not returned yet, so a receiver does not find the tab's data set.
    emit OnTabAdded(index);
}

void TCEOTabControl::tabRemoved(int index) {
    QTabBar::tabRemoved(index);
    emit OnTabRemoved(index);
}

// The width that no tab exceeds, so that all fit.
int TCEOTabControl::Share() const {
    // Saves the work below, since this is called for each tab.
    if (count() * narrowestTab > width()) return narrowestTab;
    std::vector<int> widths;
    // The base class is named on purpose: the own tabSizeHint() calls Share() and would never
    // return.
    for (int i = 0; i < count(); ++i) widths.push_back(QTabBar::tabSizeHint(i).width());
    std::sort(widths.begin(), widths.end());
    int room = width();
    for (size_t i = 0; i < widths.size(); ++i) {
        const int share = room / int(widths.size() - i);
        if (widths[i] > share) return std::max(share, narrowestTab);
        room -= widths[i];
    }
    return QWIDGETSIZE_MAX;
}

// Uses the uncut widths. The cut ones depend on the present width, and a bar once made narrow
// would not ask for its room again.
QSize TCEOTabControl::sizeHint() const {
    int width = 0;
    for (int i = 0; i < count(); ++i) width += QTabBar::tabSizeHint(i).width();
    return {width, QTabBar::sizeHint().height()};
}

QSize TCEOTabControl::tabSizeHint(int index) const {
    const QSize size = QTabBar::tabSizeHint(index);
    return {std::min(size.width(), Share()), size.height()};
}

QSize TCEOTabControl::minimumTabSizeHint(int index) const {
    const QSize size = QTabBar::minimumTabSizeHint(index);
    return {qMin(size.width(), narrowestTab), size.height()};
}

TTabBlinkHelper::TTabBlinkHelper(TCEOTabControl* AOwner) : QObject(AOwner), m_tabs(AOwner) {
    FBlinkTimer.setInterval(blinkStep);
    connect(&FBlinkTimer, &QTimer::timeout, this, &TTabBlinkHelper::Tick);
}

void TTabBlinkHelper::StartBlinking(const QVariant& TabData) {
    if (m_tabs->TabWithData(TabData) < 0) return;
    // Clears the dot of the former tab, which must happen while m_blinking still holds its data.
    Show(false);
    m_blinking = TabData;
    FBlinkCount = 0;
    Show(true);
    FBlinkTimer.start();
}

void TTabBlinkHelper::Tick() {
    ++FBlinkCount;
    // The dot is lit at the start and at steps 2, 4 and 6. Step 8 is even too, so the first
    // condition is needed to end without a dot.
    Show(FBlinkCount < blinkSteps && FBlinkCount % 2 == 0);
    if (FBlinkCount == blinkSteps) FBlinkTimer.stop();
}

void TTabBlinkHelper::Show(bool on) {
    const int tab = m_tabs->TabWithData(m_blinking);
    if (tab >= 0) m_tabs->setTabIcon(tab, on ? NyIcon("light", StyleColors::Current().ButtonHot) : QIcon());
}
