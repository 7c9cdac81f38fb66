#pragma once

#include "ui/NyForm.h"

class QButtonGroup;
class QListWidget;
class QTableWidget;
class TShortCuts;

/// Shows which keys are bound to the commands of a window, and lets the user add and delete bindings.
class TKeyboardForm : public TNyCustomForm {
    Q_OBJECT
public:
    /// `commands` and `shortCuts` must outlive the form.
    TKeyboardForm(QWidget* AOwner, CommandTable* commands, TShortCuts* shortCuts);

    void UpdateLanguage() override;

private:
    bool mayTake(int key);
    void btnAddClick();
    void btnDeleteClick();
    QString KeyName(int key) const;
    void FillFunctions();
    void FillGrid();
    void AddBuiltIn();
    QAction* SelectedFunction() const;

    CommandTable* m_commands;
    TShortCuts* m_shortCuts;
    QStringList Localize;
    QListWidget* lbShortCuts;
    QListWidget* lbFunctions;
    QButtonGroup* m_rgAddKeys;
    QTableWidget* ShortCutsGrid;
    QPushButton* btnAdd;
    QPushButton* btnDelete;
};
