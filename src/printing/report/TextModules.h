#pragma once

#include "ui/controls/FoldPanel.h"

class MacroTree;
class QTreeView;

/// The practice's text modules beside the report, to be inserted, dragged and changed.
class TextModules : public TFoldPanel {
    Q_OBJECT
public:
    TextModules();

    /// Reads the stored modules, unless changes are left that could not be stored.
    void Load();
    /// Each change is stored at once. Keep tries again when that has failed, and returns false when it fails
    /// again.
    bool Keep();
    /// The list of modules, for focus and font.
    QWidget* Tree() const;

signals:
    void Chosen(const QString& text);

private:
    void ShowMenu(const QPoint& position);
    void Add();
    void AddBelow();
    void Change();
    void Remove();
    void Store();

    MacroTree* m_modules;
    QTreeView* m_tree;
    bool m_isStored = true;
};
