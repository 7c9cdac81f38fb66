#pragma once

#include <QStringList>
#include <QToolBar>

class CommandTable;

/// A main window's tool bar: icons with their captions below, as wide as these need. An empty name in the
/// list draws a thin line between two groups.
class TToolBar : public QToolBar {
    Q_OBJECT
public:
    TToolBar(const CommandTable& commands, const QStringList& names, QWidget* parent = nullptr);

    /// Least width of a button: the setting ToolButtonSize.
    void SetButtonSize(int ToolButtonSize);
};
