#pragma once

#include "ui/NyForm.h"
#include "viewer/display/WindowPresets.h"

class QLineEdit;
class QPushButton;
class QTableWidget;

/// The user's list of window presets: adds, changes and deletes them. Only "Save" keeps what was changed.
class TWinSettingsDialog : public TNyCustomForm {
    Q_OBJECT
public:
    explicit TWinSettingsDialog(QWidget* AOwner = nullptr);

    /// The presets as they were saved last.
    const QList<WindowPreset>& Presets() const { return m_saved; }

    int ShowModal() override;
    void UpdateLanguage() override;

signals:
    /// The list was read again, since other users have changed it or the language has changed.
    void PresetsChanged();

private:
    void selectRow();
    void editChanged();
    int selectedRow() const;  ///< -1: none
    bool add();               ///< false, with a message, when a field is wrong
    bool change();
    void remove();
    void save();

    bool isComplete(const WindowPreset& preset);
    WindowPreset typed() const;
    void show(const QList<WindowPreset>& presets);
    void setRow(int row, const WindowPreset& preset);
    QList<WindowPreset> shown() const;

    QList<WindowPreset> m_saved;
    QTableWidget* WindowGrid;
    QLineEdit *edName, *edCenter, *edWidth;
    QPushButton *btnAdd, *btnChange, *btnDelete, *btnSave;
};
