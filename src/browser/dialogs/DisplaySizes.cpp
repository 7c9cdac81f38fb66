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
      seGenSize(makeSize("seGenSize", 7, 12)),
      seButtonSize(makeSize("seButtonSize", 50, 72)),
      seHeaderSize(makeSize("seHeaderSize", 7, 12)),
      seItemSize(makeSize("seItemSize", 7, 12)),
      seMaxOverlay(makeSize("seMaxOverlay", 4, 100)),
      seMinOverlay(makeSize("seMinOverlay", 4, 50)) {
    auto* grid = new QGridLayout(this);
    grid->setContentsMargins(0, 0, 0, 0);
    grid->setHorizontalSpacing(16);
    grid->setVerticalSpacing(8);
    grid->addLayout(MakeField("lbPresets", "Presets", cbPresets), 0, 0);
    grid->addLayout(MakeField("lbToolCursorSize", "Tool Cursor Size", cbToolCursorSize), 0, 1);
    grid->addLayout(MakeField("lbGenSize", "General Font Size", seGenSize), 1, 0);
    grid->addLayout(MakeField("lbButtonSize", "Tool Button Size", seButtonSize), 1, 1);
    grid->addLayout(MakeField("lbHeaderSize", "List Header Font Size", seHeaderSize), 2, 0);
    grid->addLayout(MakeField("lbItemSize", "List Item Font Size", seItemSize), 2, 1);
    grid->addLayout(MakeField("lbMaxOverlay", "Max. Overlay Text Size", seMaxOverlay), 3, 0);
    grid->addLayout(MakeField("lbMinOverlay", "Min. Overlay Text Size", seMinOverlay), 3, 1);
    grid->setColumnStretch(0, 1);
    grid->setColumnStretch(1, 1);

    connect(cbPresets, &QComboBox::activated, this, &DisplaySizes::cbPresetsChange);
    connect(cbToolCursorSize, &QComboBox::currentIndexChanged, this, &DisplaySizes::PartOfPresetChanged);
    for (QSpinBox* box : findChildren<QSpinBox*>())
        connect(box, &QSpinBox::valueChanged, this, &DisplaySizes::PartOfPresetChanged);
}

void DisplaySizes::Load(const TLocalSettings& settings) {
    const QScopedValueRollback filling(m_isFilling, true);
    seGenSize->setValue(settings.GeneralFontSize);
    seButtonSize->setValue(settings.ToolButtonSize);
    seHeaderSize->setValue(settings.ListHeaderTextSize);
    seItemSize->setValue(settings.ListItemTextSize);
    seMaxOverlay->setValue(settings.OverlayMaxTextSize);
    seMinOverlay->setValue(settings.OverlayMinTextSize);
    cbToolCursorSize->setCurrentIndex(indexOfCursorSize(settings.ToolCursorSize));
    cbPresets->setCurrentIndex(settings.DisplayResolutionIndex);
}

void DisplaySizes::Store(TLocalSettings& settings) const {
    settings.GeneralFontSize = seGenSize->value();
    settings.ToolButtonSize = seButtonSize->value();
    settings.ListHeaderTextSize = seHeaderSize->value();
    settings.ListItemTextSize = seItemSize->value();
    settings.OverlayMaxTextSize = seMaxOverlay->value();
    settings.OverlayMinTextSize = seMinOverlay->value();
    settings.ToolCursorSize = cursorSizes[cbToolCursorSize->currentIndex()];
    settings.DisplayResolutionIndex = cbPresets->currentIndex();
}

void DisplaySizes::cbPresetsChange(int preset) {
    const QScopedValueRollback filling(m_isFilling, true);
    const TResolutionSet& sizes = FResSets[preset];
    seGenSize->setValue(sizes.GeneralFontSize);
    seButtonSize->setValue(sizes.ToolButtonSize);
    seHeaderSize->setValue(sizes.ListHeaderTextSize);
    seItemSize->setValue(sizes.ListItemTextSize);
    seMaxOverlay->setValue(sizes.OverlayMaxTextSize);
    seMinOverlay->setValue(sizes.OverlayMinTextSize);
    cbToolCursorSize->setCurrentIndex(indexOfCursorSize(sizes.ToolCursorSize));
}

void DisplaySizes::PartOfPresetChanged() {
    if (!m_isFilling) cbPresets->setCurrentIndex(-1);
}
