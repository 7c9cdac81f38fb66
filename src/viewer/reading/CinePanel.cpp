/*
 * Shows the film's buttons, its rate and a speed slider in a frame that the reader can drag within
 * its parent. The panel runs nothing itself: the buttons trigger actions from the command table,
 * and the slider sends SpeedChosen. In the other direction ShowFrameRate and SetSpeed bring the
 * display up to date. It starts hidden and finds its first place when it is shown.
 */
#include "viewer/reading/CinePanel.h"

#include <QHBoxLayout>
#include <QLabel>
#include <QMouseEvent>
#include <QSignalBlocker>
#include <QSlider>
#include <QToolButton>
#include <algorithm>

#include "ui/CommandTable.h"
#include "ui/DialogParts.h"
#include "ui/language/Language.h"

namespace {

constexpr int fastestRate = 50;
constexpr int margin = 5;

}  // namespace

CinePanel::CinePanel(const CommandTable& commands, QWidget* area) : QFrame(area) {
    setObjectName("pnCine");
    setProperty("card", true);
    setCursor(Qt::ArrowCursor);

    auto* buttons = new QHBoxLayout;
    buttons->setSpacing(2);
    for (const char* name : {"btnPlayCine", "btnPause", "BtnStopCine"}) {
        auto* button = new QToolButton;
        button->setObjectName(QString(name) + "Button");
        // The button follows the action's icon and enabled state, so the command has to be in the
        // table before the panel is made.
        button->setDefaultAction(commands.Find(name));
        button->setToolButtonStyle(Qt::ToolButtonIconOnly);
        button->setIconSize({22, 22});
        // A click on the buttons or the slider leaves the keyboard focus where it was.
        button->setFocusPolicy(Qt::NoFocus);
        buttons->addWidget(button);
    }
    FrmTarget = MakeLabel("note");
    FrmTarget->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
    buttons->addWidget(FrmTarget, 1);

    TrackBar1 = new QSlider(Qt::Horizontal);
    TrackBar1->setObjectName("TrackBar1");
    TrackBar1->setAccessibleName("Speed");
    TrackBar1->setFocusPolicy(Qt::NoFocus);
    TrackBar1->setRange(-fastestRate, fastestRate);
    // Set before the connection is made, so the initial value sends no SpeedChosen.
    TrackBar1->setValue(25);
    connect(TrackBar1, &QSlider::valueChanged, this, &CinePanel::SpeedChosen);
    auto* scale = new QHBoxLayout;
    for (const int mark : {-fastestRate, 0, fastestRate}) {
        auto* label = MakeLabel("note", QString::number(mark));
        // The labels share the width equally, so these alignments put -50, 0 and 50 below the ends
        // and the middle of the slider.
        label->setAlignment(mark < 0 ? Qt::AlignLeft : mark > 0 ? Qt::AlignRight : Qt::AlignHCenter);
        scale->addWidget(label, 1);
    }

    auto* content = new QVBoxLayout(this);
    content->setContentsMargins(8, 6, 8, 6);
    content->setSpacing(4);
    content->addWidget(MakeLabel("caption", "Cine Control", "Label3"));
    content->addLayout(buttons);
    content->addWidget(TrackBar1);
    content->addLayout(scale);
    setMinimumWidth(230);
    adjustSize();
    hide();
}

// Places the panel in the lower left corner at first, since the upper one shows the patient's name.
void CinePanel::showEvent(QShowEvent* event) {
    QFrame::showEvent(event);
    // In an area 600 high, a panel 120 high goes to y = 600 - 120 - 5 = 475. Later it stays where
    // the reader has left it.
    if (!m_placed) move(margin, parentWidget()->height() - height() - margin);
    m_placed = true;
}

void CinePanel::ShowFrameRate(int rate, bool late) {
    FrmTarget->setText(QString::number(rate) + ' ' + TNyLocalize::Localize("CineSpeed", "Frm/s"));
    Mark(FrmTarget, "kind", late ? "danger" : "note");
}

void CinePanel::SetSpeed(int speed) {
    // Otherwise the new value would come back as SpeedChosen, as if the reader had moved the
    // slider.
    const QSignalBlocker blocker(TrackBar1);
    TrackBar1->setValue(speed);
}

void CinePanel::mousePressEvent(QMouseEvent* event) {
    m_grabbed = event->position().toPoint();
    setCursor(Qt::SizeAllCursor);
}

void CinePanel::mouseMoveEvent(QMouseEvent* event) {
    if (!(event->buttons() & Qt::LeftButton)) return;
    // The grabbed point stays under the mouse: grabbed at (30, 10), with the mouse now at (150,
    // 215) in the parent, the panel's corner goes to (120, 205).
    const QPoint place = mapToParent(event->position().toPoint()) - m_grabbed;
    const QSize room = parentWidget()->size() - size();
    // std::clamp needs an upper bound that is not below the lower one, but the room is negative
    // when the area is smaller than the panel. It then counts as 0.
    move(std::clamp(place.x(), 0, std::max(0, room.width())),
         std::clamp(place.y(), 0, std::max(0, room.height())));
}

void CinePanel::mouseReleaseEvent(QMouseEvent*) {
    setCursor(Qt::ArrowCursor);
}
