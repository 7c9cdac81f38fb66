/*
 * Draws the part of an image around the mouse, enlarged by the percentage of a slider. Follow
 * stores a view and a position; slider, resize and the view's own signals then lead to
 * CalculateFOV, which fetches the field anew from these stored values. The zoom is kept in the
 * custom settings, which the slider reads at the start and writes at each change.
 */
#include "viewer/reading/LupeForm.h"

#include <QHBoxLayout>
#include <QLabel>
#include <QSlider>
#include <algorithm>

#include "core/Config.h"
#include "imageview/Cursors.h"
#include "ui/DialogParts.h"
#include "ui/language/Language.h"

namespace {

constexpr int smallest = 10, largest = 1000, step = 5;

int& zoomSetting() {
    return TConfig::GetInstance()->GetInfo()->GetCustomSettings()->MagnifierZoomValue;
}

// Makes a label whose picture keeps its size in device pixels, whatever the size of the window.
QLabel* makePicture() {
    auto* picture = new QLabel;
    picture->setObjectName("Image");
    picture->setProperty("translated", false);
    picture->setAlignment(Qt::AlignCenter);
    // With its size hint ignored, the picture cannot drive the layout: each resize draws a new
    // pixmap, which could otherwise ask for another size.
    picture->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Ignored);
    picture->setMinimumSize(100, 100);
    QPalette black = picture->palette();
    black.setColor(QPalette::Window, Qt::black);
    picture->setPalette(black);
    picture->setAutoFillBackground(true);
    return picture;
}

}  // namespace

TLupeForm::TLupeForm(QWidget* AOwner) : TNyForm(AOwner), tbZoom(new QSlider(Qt::Horizontal)) {
    setWindowFlags(Qt::Tool | Qt::WindowCloseButtonHint | Qt::WindowTitleHint);
    setAttribute(Qt::WA_ShowWithoutActivating);
    setWindowTitle("Magnifier");
    SetCloseOnEscape(true);

    tbZoom->setObjectName("tbZoom");
    tbZoom->setAccessibleName("Zoom");
    tbZoom->setRange(smallest, largest);
    tbZoom->setSingleStep(15);
    tbZoom->setPageStep(100);
    // Set before the signal is connected, so that the stored value is neither rounded nor written
    // back at the start.
    tbZoom->setValue(std::clamp(zoomSetting(), smallest, largest));
    connect(tbZoom, &QSlider::valueChanged, this, &TLupeForm::tbZoomChange);
    m_zoom = MakeLabel("note");
    m_zoom->setMinimumWidth(m_zoom->fontMetrics().horizontalAdvance("1000% Zoom") + 8);
    Image = makePicture();

    auto* bar = new QHBoxLayout;
    bar->setContentsMargins(8, 4, 8, 4);
    bar->addWidget(tbZoom, 1);
    bar->addWidget(m_zoom);
    auto* content = new QVBoxLayout(this);
    content->setContentsMargins(0, 0, 0, 0);
    content->setSpacing(0);
    content->addLayout(bar);
    content->addWidget(Image, 1);
    resize(380, 340);
    UpdateLanguage();
    FormCreate();
}

void TLupeForm::InitializeVariables() {
    if (TAppForms* forms = GetInfo()->GetApplicationsForms()) FFormSizePos = &forms->MagnifierForm;
}

void TLupeForm::UpdateLanguage() {
    TNyForm::UpdateLanguage();
    showZoom();
}

int TLupeForm::Zoom() const {
    return tbZoom->value();
}

void TLupeForm::showZoom() {
    m_zoom->setText(QString::number(Zoom()) +
                    TNyLocalize::Localize("LupeForm", "LupeForm.Label1.Caption", "% Zoom"));
}

void TLupeForm::tbZoomChange() {
    // Rounds down to a multiple of 5: 237 / 5 * 5 gives 235. Setting that value sends valueChanged
    // again, and the nested call stores and draws, so this one ends here.
    if (const int snapped = Zoom() / step * step; snapped != Zoom()) {
        tbZoom->setValue(snapped);
        return;
    }
    zoomSetting() = Zoom();
    showZoom();
    CalculateFOV();
}

void TLupeForm::Follow(TdView* view, QPoint position) {
    if (CurrViewer != view) {
        // Also drops the lambda on destroyed, as it was connected with this object as its context.
        if (CurrViewer) disconnect(CurrViewer, nullptr, this, nullptr);
        CurrViewer = view;
        for (auto signal : {&TdView::StateChanged, &TdView::OnFilenameChange})
            connect(view, signal, this, &TLupeForm::CalculateFOV);
        connect(view, &QObject::destroyed, this, [this] { Image->clear(); });  // a tile can be deleted
    }
    CurrMousePos = position;
    CalculateFOV();
}

void TLupeForm::CalculateFOV() {
    if (!CurrViewer || !CurrViewer->HasImage()) {
        Image->clear();  // the next patient may be on the screen
        return;
    }
    // Comes after the test for an image, so that a hidden window is emptied, too.
    if (!isVisible()) return;
    const double ratio = devicePixelRatioF();
    // The field is measured in device pixels. A label 380 wide at ratio 1.5 has 570 of them, and
    // at 300 % the field is 570 * 100 / 300 = 190 wide. The slider's minimum of 10 keeps the
    // divisor above zero.
    const QSize size = (QSizeF(Image->size()) * ratio).toSize();
    QImage field = CurrViewer->GetFOVBitmap(Zoom(), CurrMousePos.x(), CurrMousePos.y(),
                                            size.width() * 100 / Zoom(), size.height() * 100 / Zoom());
    if (field.isNull()) return;
    field.setDevicePixelRatio(ratio);
    Image->setPixmap(QPixmap::fromImage(field));
}

void TLupeForm::Clear() {
    if (CurrViewer) disconnect(CurrViewer, nullptr, this, nullptr);
    CurrViewer = nullptr;
    Image->clear();
}

void TLupeForm::resizeEvent(QResizeEvent* event) {
    TNyForm::resizeEvent(event);
    CalculateFOV();
}

void TLupeForm::showEvent(QShowEvent* event) {
    TNyForm::showEvent(event);
    // The order matters: Reading answers Shown with Follow, which draws the first field, so an old
    // picture must be gone before.
    Image->clear();
    Cursors::Replace(Cursors::Stack, Cursors::MagnifierWindow);
    emit Shown(true);
}

void TLupeForm::changeEvent(QEvent* event) {
    TNyForm::changeEvent(event);
    if (event->type() == QEvent::ActivationChange && isActiveWindow()) emit Activated();
}

void TLupeForm::hideEvent(QHideEvent* event) {
    TNyForm::hideEvent(event);
    Cursors::Replace(Cursors::Stack, Cursors::Stack);
    emit Shown(false);
}
