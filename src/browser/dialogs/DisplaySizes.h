#pragma once

#include <QWidget>

class QComboBox;
class QSpinBox;
class TLocalSettings;

/// The sizes that suit one kind of monitor.
struct TResolutionSet {
    int GeneralFontSize, ToolButtonSize, ListHeaderTextSize, ListItemTextSize, OverlayMinTextSize,
        OverlayMaxTextSize;
    const char* ToolCursorSize;
};

/// Sizes of fonts, buttons and pointers, each by itself or all of them by a preset.
class DisplaySizes : public QWidget {
    Q_OBJECT
public:
    explicit DisplaySizes(QWidget* parent = nullptr);

    void Load(const TLocalSettings& settings);
    void Store(TLocalSettings& settings) const;

private:
    void cbPresetsChange(int preset);
    void PartOfPresetChanged();

    QComboBox *cbPresets, *cbToolCursorSize;
    QSpinBox *m_seGenSize, *m_seButtonSize, *m_seHeaderSize, *m_seItemSize, *m_seMaxOverlay, *m_seMinOverlay;
    bool m_isFilling = false;
};
