#include "browser/dialogs/DisplaySizes.h"

#include <QComboBox>
#include <QGridLayout>
#include <QScopedValueRollback>
#include <QSpinBox>

#include "core/LocalSettings.h"
#include "ui/DialogParts.h"

namespace {

constexpr TResolutionSet FResSets[] = {{8, 50, 7, 7, 4, 50, "32"},
                                       {8, 57, 9, 8, 4, 50, "48"},
                                       {9, 60, 10, 9, 4, 80, "64"},
                                       {10, 72, 11, 10, 4, 100, "64"}};

const QStringList cursorSizes{"32", "48", "64"};

int indexOfCursorSize(const QString& size) {
    constexpr int medium = 1;
    const auto index = cursorSizes.indexOf(size);
    return index < 0 ? medium : int(index);
}

QSpinBox* makeSize(const char* name, int least, int most) {
    auto* box = new QSpinBox;
    box->setObjectName(name);
    box->setRange(least, most);
    return box;
}

QComboBox* makeList(const char* name, const QStringList& items) {
    auto* box = new QComboBox;
    box->setObjectName(name);
    box->addItems(items);
    return box;
}

}  // namespace

DisplaySizes::DisplaySizes(QWidget* parent)
    : QWidget(parent),
      cbPresets(makeList("cbPresets",
                         {"1MPixel Monitor", "2MPixel Monitor", "3MPixel Monitor", "5MPixel Monitor"})),
      cbToolCursorSize(makeList("cbToolCursorSize", {"Small", "Medium", "Large"})),
      m_seGenSize(makeSize("seGenSize", 7, 12)),
      m_seButtonSize(makeSize("seButtonSize", 50, 72)),
      m_seHeaderSize(makeSize("seHeaderSize", 7, 12)),
      m_seItemSize(makeSize("seItemSize", 7, 12)),
      m_seMaxOverlay(makeSize("seMaxOverlay", 4, 100)),
      m_seMinOverlay(makeSize("seMinOverlay", 4, 50)) {
    auto* grid = new QGridLayout(this);
    grid->setContentsMargins(0, 0, 0, 0);
    grid->setHorizontalSpacing(16);
    grid->setVerticalSpacing(8);
    grid->addLayout(MakeField("lbPresets", "Presets", cbPresets), 0, 0);
    grid->addLayout(MakeField("lbToolCursorSize", "Tool Cursor Size", cbToolCursorSize), 0, 1);
    grid->addLayout(MakeField("lbGenSize", "General Font Size", m_seGenSize), 1, 0);
    grid->addLayout(MakeField("lbButtonSize", "Tool Button Size", m_seButtonSize), 1, 1);
    grid->addLayout(MakeField("lbHeaderSize", "List Header Font Size", m_seHeaderSize), 2, 0);
    grid->addLayout(MakeField("lbItemSize", "List Item Font Size", m_seItemSize), 2, 1);
    grid->addLayout(MakeField("lbMaxOverlay", "Max. Overlay Text Size", m_seMaxOverlay), 3, 0);
    grid->addLayout(MakeField("lbMinOverlay", "Min. Overlay Text Size", m_seMinOverlay), 3, 1);
    grid->setColumnStretch(0, 1);
    grid->setColumnStretch(1, 1);

    connect(cbPresets, &QComboBox::activated, this, &DisplaySizes::cbPresetsChange);
    connect(cbToolCursorSize, &QComboBox::currentIndexChanged, this, &DisplaySizes::PartOfPresetChanged);
    // The smallest size of texts must not exceed their largest size, else they would cover the pictures.
    // A largest size counts once it is typed: the first digit of 40 would lower the smallest size to 4.
    m_seMaxOverlay->setKeyboardTracking(false);
    connect(m_seMaxOverlay, &QSpinBox::valueChanged, m_seMinOverlay,
            [this](int most) { m_seMinOverlay->setMaximum(qMin(50, most)); });
    for (QSpinBox* box : findChildren<QSpinBox*>())
        connect(box, &QSpinBox::valueChanged, this, &DisplaySizes::PartOfPresetChanged);
}

void DisplaySizes::Load(const TLocalSettings& settings) {
    const QScopedValueRollback filling(m_isFilling, true);
    m_seGenSize->setValue(settings.GeneralFontSize);
    m_seButtonSize->setValue(settings.ToolButtonSize);
    m_seHeaderSize->setValue(settings.ListHeaderTextSize);
    m_seItemSize->setValue(settings.ListItemTextSize);
    m_seMaxOverlay->setValue(settings.OverlayMaxTextSize);
    m_seMinOverlay->setValue(settings.OverlayMinTextSize);
    cbToolCursorSize->setCurrentIndex(indexOfCursorSize(settings.ToolCursorSize));
    cbPresets->setCurrentIndex(settings.DisplayResolutionIndex);
}

void DisplaySizes::Store(TLocalSettings& settings) const {
    settings.GeneralFontSize = m_seGenSize->value();
    settings.ToolButtonSize = m_seButtonSize->value();
    settings.ListHeaderTextSize = m_seHeaderSize->value();
    settings.ListItemTextSize = m_seItemSize->value();
    settings.OverlayMaxTextSize = m_seMaxOverlay->value();
    settings.OverlayMinTextSize = m_seMinOverlay->value();
    settings.ToolCursorSize = cursorSizes[cbToolCursorSize->currentIndex()];
    settings.DisplayResolutionIndex = cbPresets->currentIndex();
}

void DisplaySizes::cbPresetsChange(int preset) {
    const QScopedValueRollback filling(m_isFilling, true);
    const TResolutionSet& sizes = FResSets[preset];
    m_seGenSize->setValue(sizes.GeneralFontSize);
    m_seButtonSize->setValue(sizes.ToolButtonSize);
    m_seHeaderSize->setValue(sizes.ListHeaderTextSize);
    m_seItemSize->setValue(sizes.ListItemTextSize);
    m_seMaxOverlay->setValue(sizes.OverlayMaxTextSize);
    m_seMinOverlay->setValue(sizes.OverlayMinTextSize);
    cbToolCursorSize->setCurrentIndex(indexOfCursorSize(sizes.ToolCursorSize));
}

void DisplaySizes::PartOfPresetChanged() {
    if (!m_isFilling) cbPresets->setCurrentIndex(-1);
}
