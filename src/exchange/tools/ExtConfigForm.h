#pragma once

#include <functional>

#include "exchange/tools/ExtToolConfig.h"
#include "ui/NyForm.h"

class QCheckBox;
class QComboBox;
class QLabel;
class QLineEdit;
class QListWidget;
class QToolButton;

/// Edits the outside programs. Nothing is stored before "Save".
class TExtConfigForm : public TNyCustomForm {
    Q_OBJECT
public:
    /// `setup` must outlive the form.
    explicit TExtConfigForm(TExtToolConfigSetup& setup, QWidget* AOwner = nullptr);

    std::function<void()> FOnConfigChanged;  ///< called after each saving

    void UpdateLanguage() override;
    void done(int result) override;

protected:
    void showEvent(QShowEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    QLayout* MakeList();
    QLayout* MakeFields();
    void ShowConfigurations();
    void Show(const TExtToolConfig& config);
    TExtToolConfig Input() const;
    void UpdateInputStates();
    /// Puts the input into the entry of this row. False when another entry has the same name, which the user
    /// is told.
    bool Keep(int row);
    bool IsNameFree(int except);
    void ConfigListSelect(int row);

    void NewClick();
    void DeleteClick();
    void Move(int step);
    void SaveClick();
    void SelectTargetClick();
    void SelectProgramClick();
    void InputEdited();

    TExtToolConfigSetup& ExternalConfigSetup;
    QList<TExtToolConfig> m_configs;  ///< as they are edited, before "Save"
    int m_shown = -1;                 ///< the row whose values the fields hold
    bool ContentHasChanged = false;

    QListWidget* ConfigList;
    QLineEdit *edName, *edTarget, *edExternalCall;
    QComboBox *cbTransferType, *cbTransferLevel;
    QCheckBox* chkDICOMDIR;
    QLabel* m_nameTaken;
    QToolButton *btnUp, *btnDown, *btnSelectTarget, *btnSelectExtProg;
    QStringList Texts;
};
