/*
 * Builds the fields for one series and keeps a copy of its settings. Show copies the series from
 * the draft into the fields; a change by the user goes back as a signal, and the draft itself is
 * not written here. A new place is sent on its own, while the other values are gathered into the
 * copy and sent together. Setting fields from the program can set off their signals too, so a flag
 * keeps these from being taken for the user's changes.
 */
#include "viewer/hanging/SeriesFields.h"

#include <QButtonGroup>
#include <QComboBox>
#include <QGridLayout>
#include <QRadioButton>
#include <QSpinBox>
#include <QStandardItemModel>
#include <algorithm>

#include "ui/DialogParts.h"
#include "ui/controls/SmallControls.h"
#include "ui/language/Language.h"

namespace {

const QString Form = QStringLiteral("HangingProtocolForm");
// `custom` is both the index of the last radio button and the zoom or window type that is stored
// for it, so the order of the captions must not change.
constexpr int mostViews = 25, custom = 2;
constexpr int usualWidth = 400, usualCenter = 40;  // window of a series that was never shown

}  // namespace

SeriesFields::SeriesFields(QWidget* parent) : QWidget(parent) {
    m_description = MakeLabel("note");
    cbPosition = new QComboBox;
    // "Not shown" has index 0, so that the index of an entry equals the number of the view.
    cbPosition->addItems(LocalizeLines(Form, "cbPosition", {"Not shown"}));
    for (int number = 1; number <= mostViews; ++number) cbPosition->addItem(QString::number(number));
    seMonitor = new QSpinBox;
    seMonitor->setRange(1, 2);
    cbRotation = new QComboBox;
    for (int degrees : {0, 90, 180, 270}) cbRotation->addItem(QString::number(degrees) + "°", degrees);
    cbTiling = new QComboBox;
    cbTiling->addItems(
        {"1X1", "2X1", "1X2", "2X2", "3X1", "1X3", "3X2", "2X3", "3X3", "3X4", "4X1", "4X3", "4X4", "5X5"});
    seZoom = new QSpinBox;
    seZoom->setRange(5, 500);
    seZoom->setSuffix(" %");
    edWidth = new TNumEdit;
    edCen = new TNumEdit;
    edWidth->SetRange(1, 65536);
    edCen->SetRange(-65536, 65536);
    for (TNumEdit* edit : {edWidth, edCen}) {
        edit->SetAllowDec(false);
        edit->setFixedWidth(58);
    }

    auto* places = new QGridLayout;
    places->setHorizontalSpacing(12);
    places->setVerticalSpacing(8);
    places->addLayout(MakeField("lbPosition", "Position", cbPosition), 0, 0);
    places->addLayout(MakeField("lbMonitor", "On Monitor number", seMonitor), 0, 1);
    places->addLayout(MakeField("lbRotation", "Rotation", cbRotation), 1, 0);
    places->addLayout(MakeField("lbTiling", "Tiling", cbTiling), 1, 1);
    for (int column : {0, 1}) places->setColumnStretch(column, 1);

    auto* heading = new QHBoxLayout;
    heading->addWidget(MakeLabel("heading", "Settings", "lbSettings"));
    heading->addWidget(m_description, 1);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->setSpacing(8);
    layout->addLayout(heading);
    layout->addLayout(places);
    layout->addSpacing(8);
    layout->addWidget(MakeLabel("heading", "Zoom", "lbSeriesZoom"));
    layout->addLayout(makeChoices("gbZoom", {"Best Fit", "Original (1:1)", "Custom in %"}, gbZoom, {seZoom}));
    layout->addSpacing(8);
    layout->addWidget(MakeLabel("heading", "Window", "lbSeriesWindow"));
    layout->addLayout(
        makeChoices("gbWindow", {"Default", "Auto", "Custom (W/C)"}, gbWindow, {edWidth, edCen}));
    const QStringList names =
        LocalizeLines(Form, "CustomFields", {"Zoom in %", "Window width", "Window centre"});
    seZoom->setAccessibleName(names[0]);
    edWidth->setAccessibleName(names[1]);
    edCen->setAccessibleName(names[2]);

    // `activated` comes from the user alone, so this needs no check of m_isShowing. A series that
    // is not shown is sent with monitor 1.
    connect(cbPosition, &QComboBox::activated, this,
            [this](int number) { place(number > 0 ? seMonitor->value() : 1, number); });
    // A series that was not shown goes to view 1 of the new monitor. Otherwise it keeps its number
    // as far as that monitor has one: view 6 becomes view 4 where there are 4 views.
    connect(seMonitor, &QSpinBox::valueChanged, this, [this](int monitor) {
        if (!m_isShowing)
            place(monitor, std::min(std::max(1, cbPosition->currentIndex()), m_views[monitor - 1]));
    });
    for (QComboBox* box : {cbRotation, cbTiling})
        connect(box, &QComboBox::activated, this, &SeriesFields::change);
    connect(seZoom, &QSpinBox::valueChanged, this, &SeriesFields::change);
    for (TNumEdit* edit : {edWidth, edCen})
        connect(edit, &QLineEdit::textChanged, this, &SeriesFields::change);
    for (QButtonGroup* group : {gbZoom, gbWindow})
        connect(group, &QButtonGroup::idToggled, this, [this](int, bool on) {
            // A switch toggles two buttons, one off and one on; the change is sent once, for the
            // new one.
            if (on) change();
        });
}

// Makes radio buttons, one below the other. The last button has the `fields` beside it.
QLayout* SeriesFields::makeChoices(const QString& name, const QStringList& captions, QButtonGroup*& group,
                                   const QList<QWidget*>& fields) {
    const QStringList texts = LocalizeLines(Form, name, captions);
    group = new QButtonGroup(this);
    auto* rows = new QVBoxLayout;
    rows->setSpacing(8);
    for (int i = 0; i < texts.size(); ++i) {
        auto* button = new QRadioButton(texts[i]);
        group->addButton(button, i);
        auto* row = new QHBoxLayout;
        row->setSpacing(6);
        row->addWidget(button, 1);
        if (i == custom)
            for (QWidget* field : fields) {
                row->addWidget(field);
                connect(button, &QRadioButton::toggled, field, &QWidget::setEnabled);
            }
        rows->addLayout(row);
    }
    return rows;
}

void SeriesFields::Show(const ProtocolDraft& draft, int series, const QString& description) {
    const bool isShown = series >= 0;
    m_isShowing = true;
    setEnabled(isShown);
    m_description->setText(description);
    for (int monitor : {1, 2}) m_views[monitor - 1] = draft.Views(monitor);
    // The whole record is copied, so that values without a field here, such as the series UID, are
    // still there when change() sends it back.
    m_shown = isShown ? draft.Hanging(series) : THPArray();
    const ProtocolDraft::Place place = isShown ? draft.PlaceOf(series) : ProtocolDraft::Place();
    seMonitor->setValue(place.monitor);
    seMonitor->setEnabled(isShown && draft.Monitors() == 2);
    auto* positions = qobject_cast<QStandardItemModel*>(cbPosition->model());
    for (int number = 1; number <= mostViews; ++number)
        positions->item(number)->setEnabled(number <= m_views[place.monitor - 1]);
    cbPosition->setCurrentIndex(place.number);
    cbRotation->setCurrentIndex(std::max(0, cbRotation->findData(m_shown.FRotation)));
    // A tiling that the list lacks is added, since a box that cannot be edited ignores an unknown
    // text and change() would then store the wrong tiling. The entry stays for later series.
    if (cbTiling->findText(m_shown.GetTilingAsString()) < 0) cbTiling->addItem(m_shown.GetTilingAsString());
    cbTiling->setCurrentText(m_shown.GetTilingAsString());
    gbZoom->button(std::clamp(m_shown.FZoomType, 0, custom))->setChecked(true);
    seZoom->setValue(m_shown.FZoom > 0 ? m_shown.FZoom : 100);
    gbWindow->button(std::clamp(m_shown.FWindowType, 0, custom))->setChecked(true);
    // The width decides for both fields, because 0 is a valid centre but not a valid width.
    // Without a width the fields show 400 and 40.
    const bool hasWindow = m_shown.FWidth > 0;
    // A field is not changed while the user types into it.
    if (!edWidth->hasFocus()) edWidth->SetValue(hasWindow ? m_shown.FWidth : usualWidth);
    if (!edCen->hasFocus()) edCen->SetValue(hasWindow ? m_shown.FCenter : usualCenter);
    // Set here as well, because a radio button that already had the right state sends no
    // `toggled`, and its fields would keep their old state.
    seZoom->setEnabled(isShown && m_shown.FZoomType == custom);
    for (TNumEdit* edit : {edWidth, edCen}) edit->setEnabled(isShown && m_shown.FWindowType == custom);
    m_isShowing = false;
}

void SeriesFields::place(int monitor, int number) {
    emit Placed({monitor, number});
}

// Reads all the fields, whichever of them was changed. So a new rotation also stores the zoom and
// window values that are on view, even if their types do not use them.
void SeriesFields::change() {
    if (m_isShowing) return;
    m_shown.FRotation = cbRotation->currentData().toInt();
    m_shown.SetTiling(cbTiling->currentText());
    m_shown.FZoomType = gbZoom->checkedId();
    m_shown.FZoom = seZoom->value();
    m_shown.FWindowType = gbWindow->checkedId();
    // A width below 1 would make Show() treat the series as one without a window.
    m_shown.FWidth = std::max(1, edWidth->iValue());
    m_shown.FCenter = edCen->iValue();
    emit Changed(m_shown);
}
