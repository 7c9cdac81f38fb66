#pragma once

#include "ui/NyForm.h"

class QLabel;
class QListWidget;
class QPushButton;
class QToolButton;
class TNyToolPanel;

/// Lets the reader choose the tools in the tool panel and their places. Each click changes the panel at once;
/// "Save as Default" keeps it for the next studies.
class TToolButtonsForm : public TNyForm {
    Q_OBJECT
public:
    TToolButtonsForm(QWidget* AOwner, TNyToolPanel& panel);

protected:
    void InitializeVariables() override;

private:
    QLayout* MakeButtons();
    void FillTools();
    QStringList Slots() const;
    /// Gives the panel these tools, and chooses one of its slots.
    void Apply(const QStringList& tools, int slot);
    void ShowSlots(int slot);
    void ShowWhatCanBeDone();

    void Insert();
    void Remove();
    void Move(int by);
    void SaveAsDefault();

    TNyToolPanel& m_panel;
    QListWidget *lvTools, *lvToolBar;
    QLabel* m_note;
    QPushButton *btnInsert, *btnRemove;
    QToolButton *m_left, *m_right;
};
