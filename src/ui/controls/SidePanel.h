#pragma once

#include <QList>
#include <QWidget>

class QAction;
class QLabel;
class QToolButton;

/// The narrow bar at the side of the views: tool buttons evenly from top to bottom, the caption below each.
/// The checked one is framed.
class TSidePanel : public QWidget {
    Q_OBJECT
public:
    explicit TSidePanel(QWidget* parent = nullptr);

    /// Adds an action of the command table below the others.
    QToolButton* AddButton(QAction* action);
    int ItemCount() const { return m_items.size(); }
    /// Adds a button at the lower end that is not one of the choices. It is hidden when there is no room for
    /// all.
    QToolButton* AddFoot(QAction* action);

    /// The number of the button chosen last.
    int ToolbarMode() const { return FToolbarMode; }
    /// Chooses a button as a click would, but does not send OnButtonSelect. For a disabled button nothing
    /// changes. For a number without a button no button is checked afterwards.
    void SetToolbarMode(int Value);
    void SetButtonSize(int ToolButtonSize);
    void AlignNyButtons();

    QSize sizeHint() const override;

signals:
    void OnButtonSelect(int Index, QAction* action);  ///< the user has chosen a button

protected:
    void resizeEvent(QResizeEvent* event) override;
    void changeEvent(QEvent* event) override;

private:
    struct Item {
        QToolButton* button = nullptr;
        QLabel* label = nullptr;
    };
    Item MakeItem(QAction* action);
    QList<Item> AllItems() const;
    void Place(const Item& item, int top);
    int PlaceFoot();
    void UpdateCaption(const Item& item);

    QList<Item> m_items;
    Item m_foot;
    int FToolbarMode = 4;
    int m_buttonSize = 57;
};
