/*
 * Puts one widget in a window, lays a fading hint over it, and turns clicks on the widget into
 * closing or a change of frame. Showing the window sets the opacity to 100 and starts the timer,
 * whose ticks run Fade until nothing is left; hiding stops the timer. The label is in no layout,
 * so its place is computed anew when the window is shown or resized.
 */
#include "ui/dialogs/LightBoxForm.h"

#include <QGraphicsOpacityEffect>
#include <QLabel>
#include <QMouseEvent>
#include <QVBoxLayout>

#include "core/Config.h"
#include "ui/DialogParts.h"

namespace {
constexpr int fadeStep = 117;   // ms
constexpr int fadePercent = 4;  // for each step, so that the label is gone after about three seconds
}  // namespace

TLightBoxForm::TLightBoxForm(QWidget* AOwner)
    : TNyForm(AOwner), lbEscape(MakeLabel("onpicture", "Press ESC to close", "lbEscape")) {
    setMinimumSize(500, 300);
    setWindowFlag(Qt::FramelessWindowHint);
    SetCloseOnEscape(true);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    lbEscape->setParent(this);
    // Clicks on the label go through to the contents below, where the event filter can see them.
    lbEscape->setAttribute(Qt::WA_TransparentForMouseEvents);
    lbEscape->setGraphicsEffect(new QGraphicsOpacityEffect(lbEscape));
    m_tmrHideLabel.setInterval(fadeStep);
    connect(&m_tmrHideLabel, &QTimer::timeout, this, &TLightBoxForm::Fade);
    SetContents(new QWidget);
    UpdateLanguage();
    FormCreate();
}

void TLightBoxForm::SetContents(QWidget* contents) {
    delete m_contents;
    m_contents = contents;
    layout()->addWidget(contents);
    contents->installEventFilter(this);
    // The layout has just made the new widget the topmost child, which would cover the label.
    lbEscape->raise();
}

void TLightBoxForm::InitializeVariables() {
    if (TAppForms* forms = GetInfo()->GetApplicationsForms()) FFormSizePos = &forms->LightBoxForm;
}

void TLightBoxForm::UpdateCompProperties() {
    AdjustLabelProperties();
}

void TLightBoxForm::AdjustLabelProperties() {
    lbEscape->adjustSize();
    lbEscape->move((width() - lbEscape->width()) / 2, (height() - lbEscape->height()) / 2);
}

void TLightBoxForm::showEvent(QShowEvent* event) {
    TNyForm::showEvent(event);
    AdjustLabelProperties();
    m_opacity = 100;
    lbEscape->show();
    m_tmrHideLabel.start();
    // The first step comes at once and gives 96 percent; 24 ticks of 117 ms then lead to 0, after
    // about 2.8 s.
    Fade();
}

void TLightBoxForm::hideEvent(QHideEvent* event) {
    m_tmrHideLabel.stop();
    TNyForm::hideEvent(event);
}

void TLightBoxForm::resizeEvent(QResizeEvent* event) {
    TNyForm::resizeEvent(event);
    AdjustLabelProperties();
}

void TLightBoxForm::Fade() {
    m_opacity -= fadePercent;
    static_cast<QGraphicsOpacityEffect*>(lbEscape->graphicsEffect())->setOpacity(qMax(0, m_opacity) / 100.0);
    if (m_opacity > 0) return;
    m_tmrHideLabel.stop();
    lbEscape->hide();
}

void TLightBoxForm::FormClick() {
    // A change of the frame hides the window and forgets its place.
    const QRect place = geometry();
    setWindowFlag(Qt::FramelessWindowHint, !(windowFlags() & Qt::FramelessWindowHint));
    // For a maximized window, `place` is the maximized rectangle, which must not become its normal
    // size.
    if (!isMaximized()) setGeometry(place);
    // This runs showEvent again, so the hint reappears and fades anew after each change of the
    // frame.
    show();
}

bool TLightBoxForm::eventFilter(QObject* watched, QEvent* event) {
    if (watched != m_contents || event->type() != QEvent::MouseButtonRelease)
        return TNyForm::eventFilter(watched, event);
    const auto button = static_cast<QMouseEvent*>(event)->button();
    // Queued, so that the contents handle the click first.
    if (button == Qt::RightButton) QMetaObject::invokeMethod(this, &QWidget::close, Qt::QueuedConnection);
    if (button == Qt::LeftButton)
        QMetaObject::invokeMethod(this, &TLightBoxForm::FormClick, Qt::QueuedConnection);
    return false;
}
