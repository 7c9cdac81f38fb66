#include "viewer/DualMonitor.h"

#include <QGuiApplication>
#include <QScreen>
#include <QVBoxLayout>
#include <QWindow>
#include <algorithm>

#include "ui/DialogParts.h"

namespace {

QList<QRect> monitors() {
    QList<QRect> areas;
    for (const QScreen* screen : QGuiApplication::screens()) areas.append(screen->geometry());
    return areas;
}

// The left monitor of the suggested pair; -1 when there is none.
int leftOfPair() {
    QList<QRect> areas = monitors();
    // Qt scales the size of a monitor, but not its place.
    for (int i = 0; i < areas.size(); ++i)
        areas[i].setSize(areas[i].size() * QGuiApplication::screens().at(i)->devicePixelRatio());
    return TDualMonitorHandler::SuggestedPair(areas);
}

// The monitor with the window's upper left corner, else the first one.
int monitorOf(const QWidget& form) {
    const QPoint corner =
        form.isMaximized() ? form.normalGeometry().topLeft() : form.frameGeometry().topLeft();
    const QList<QRect> areas = monitors();
    for (int i = 0; i < areas.size(); ++i)
        if (areas[i].contains(corner)) return i;
    return 0;
}

// Desktops keep a window with a frame on one monitor, so over two it has none.
void place(QWidget& form, const QRect& area, bool hasFrame) {
    form.setWindowState(Qt::WindowNoState);
    form.winId();  // a window that was never shown gets its handle
    form.windowHandle()->setFlag(Qt::FramelessWindowHint, !hasFrame);
    form.setGeometry(area);
    form.show();
}

QRect pairArea() {
    const QRect area = QGuiApplication::screens().at(leftOfPair())->availableGeometry();
    return {area.topLeft(), QSize(2 * area.width() - 1, area.height())};
}

}  // namespace

TDualModeDialog::TDualModeDialog(QWidget* AOwner) : TNyCustomForm(AOwner) {
    setWindowTitle("Dual mode display detection");
    auto* text = MakeLabel("sentence", "Identical displays have been detected.", "lbMessage");
    auto* question = MakeLabel("",
                               "Do you want to use the suggested displays or use the active display to apply "
                               "the dual mode?",
                               "lbQuestion");
    question->setWordWrap(true);
    auto* content = new QVBoxLayout;
    content->setSpacing(12);
    content->addWidget(text);
    content->addWidget(question);
    auto* buttons = new TButtonRow;
    connect(buttons->AddButton("btnCurrent", "Use active display"), &QPushButton::clicked, this,
            [this] { done(UseActiveDisplay); });
    QPushButton* suggestion = buttons->AddMainButton("btnSuggestion", "Use suggested displays");
    connect(suggestion, &QPushButton::clicked, this, [this] { done(UseSuggestedDisplays); });
    LayOutDialog(this, content, buttons);
    suggestion->setFocus();
    UpdateLanguage();
}

int TDualMonitorHandler::SuggestedPair(const QList<QRect>& monitors) {
    int suggested = -1;
    for (int i = 0; i < monitors.size(); ++i)
        for (int j = i + 1; j < monitors.size(); ++j) {
            const QRect &a = monitors[i], &b = monitors[j];
            if (a.size() != b.size()) continue;
            if (suggested >= 0 && a.height() <= monitors[suggested].height()) continue;
            if (qAbs(b.left() + b.width() - a.left()) <= 1)  // scaled sizes are rounded
                suggested = j;
            else if (qAbs(a.left() + a.width() - b.left()) <= 1)
                suggested = i;
        }
    return suggested;
}

bool TDualMonitorHandler::HasPair() {
    return leftOfPair() >= 0;
}

bool TDualMonitorHandler::ApplyDualModeTo(TNyCustomForm& form) {
    const QList<QRect> areas = monitors();
    const int pair = leftOfPair(), active = monitorOf(form);
    if (pair < 0) {
        ApplySingleModeTo(form);
        return false;
    }
    if (active != pair && areas.size() > 2) {
        TDualModeDialog dialog(&form);
        dialog.CenterOnMonitorFromPoint(areas[active].center());
        const int answer = dialog.ShowModal();
        if (answer == TDualModeDialog::UseActiveDisplay) ApplySingleModeTo(form);
        if (answer != TDualModeDialog::UseSuggestedDisplays) return false;
    }
    return ShowOverPair(form);
}

bool TDualMonitorHandler::ShowOverPair(TNyCustomForm& form) {
    if (!HasPair()) return false;
    place(form, pairArea(), false);
    return true;
}

bool TDualMonitorHandler::Covers(const TNyCustomForm& form, bool pair) {
    if (pair) return form.isVisible() && form.frameGeometry() == pairArea();
    const QList<QRect> areas = monitors();
    return std::any_of(areas.begin(), areas.end(), [&](const QRect& area) {
        return area.adjusted(-1, -1, 1, 1).contains(form.geometry());  // scaled sizes are rounded
    });
}

void TDualMonitorHandler::ApplySingleModeTo(TNyCustomForm& form) {
    // Made smaller and maximized again at once, a maximized window would be painted in the smaller size.
    if (form.isVisible() && form.isMaximized())
        return form.windowHandle()->setFlag(Qt::FramelessWindowHint, false);
    // A desktop takes a window of the monitor's size for a full screen, which cannot be maximized.
    const QRect area = QGuiApplication::screens().at(monitorOf(form))->availableGeometry();
    place(form, {area.topLeft(), area.size() * 3 / 4}, true);
    form.showMaximized();
}
