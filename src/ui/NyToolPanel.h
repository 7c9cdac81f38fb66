#pragma once

#include <QHash>
#include <QList>
#include <QString>
#include <QWidget>

class QAction;
class QMenu;
class QToolButton;

/// The tool bar below the views: up to 12 slots, centred, each with one of the registered tools. The user
/// chooses which tool stands where; the layout is kept in a file.
///
/// A tool is an action of the window's command table; checked means active and is framed in orange. A tool
/// with variants has a corner that opens their menu; it then shows and runs the variant chosen last.
class TNyToolPanel : public QWidget {
    Q_OBJECT
public:
    static constexpr int SlotCount = 12;

    explicit TNyToolPanel(QWidget* parent = nullptr);

    /// Registers a tool under its component name ("ScrollBtn"). The first tools take the slots in order.
    /// `variants` stays with its owner; those of its entries that share the action's group are variants.
    void AddTool(const QString& name, QAction* action, QMenu* variants = nullptr);
    /// Makes the tool's button show and run `action`, one of its variants.
    void SetVariant(const QString& name, QAction* action);
    /// Sets the menu that the corner of a tool opens; null takes the corner away.
    void SetMenu(const QString& name, QMenu* menu);
    /// Adds a button at the right end, such as "Close".
    void AddEndButton(QAction* action);

    /// Reads the tools from the section "BottomBar" of the layout file. Slots that it lacks get the default
    /// tools, with `LRPellamMode` those of the reduced edition. For "INVALID" and unknown names slot n shows
    /// the n-th registered tool.
    void UpdateNyToolPanel(const QString& Path, bool LRPellamMode);
    /// Shows these tools, slot by slot, and no further slot.
    void SetTools(const QStringList& names);
    QStringList VisibleTools() const;  ///< names of the tools
    /// Writes the section into the file; false when that fails.
    bool SaveStateToIni(const QString& IniPath) const;

    /// Puts a tool into a slot. The former tool is not moved elsewhere. Unknown names change nothing.
    void UpdateBtnSlot(int ButtonIndex, const QString& ButtonName);
    void RealignSlots();

    int NumberOfVisibleButtons() const { return FNumberOfVisibleButtons; }
    void SetNumberOfVisibleButtons(int Value);  ///< 0 to 12; other values are ignored
    /// For a bar over two monitors, whose slots are centred on the left half (1) or the right half (2).
    void SetDualMonitor(bool Value);
    void SetMonitor(int Value);
    /// Edge of a button without its frame: the setting ToolButtonSize.
    void SetButtonSize(int ToolButtonSize);

    /// Name, button and tool tip of the tool in a slot; "INVALID", null or an empty text when the slot is not
    /// visible.
    QString GetBtnName(int Slot) const;
    QToolButton* GetBtnObj(int Slot) const;
    QString GetBtnHint(int Slot) const;
    /// All registered tools: name and button, in the order of registration.
    QList<std::pair<QString, QToolButton*>> Tools() const;
    bool IsFrameVisible(const QString& name) const;

    /// Left edge of a slot's frame.
    int SlotLeft(int Slot) const;
    QSize sizeHint() const override;

signals:
    /// The user opened the corner menu of a tool.
    void PopupEdgeClick(const QString& name);
    /// The user double-clicked beside the buttons.
    void DoubleClicked();

protected:
    void resizeEvent(QResizeEvent* event) override;
    void changeEvent(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;

private:
    struct Tool {
        QString name;
        QToolButton* button;
    };
    int IndexOf(const QString& name) const;
    void SizeButtons();

    QList<Tool> m_tools;
    QToolButton* m_end = nullptr;
    int FVisibleList[SlotCount];
    int FNumberOfVisibleButtons = SlotCount;
    int FMonitorNb = 1;
    bool FDualMonitor = false;
    int BtnSize = 57;
};
