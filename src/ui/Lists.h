#pragma once

#include <QString>

class QAbstractItemView;
class QHeaderView;
class QListWidget;
class QTableView;
class QTreeView;
class TColorSettings;
class TLocalSettings;

/// What all lists have in common. Colours are those of the style; the views follow its changes.

/// Gives a table the look of all lists: alternating rows, selection of whole rows, captions at the left and
/// shortened with dots, spare width for the last column.
void SetUpTable(QTableView* table);
/// Gives a tree the look of all lists, with rows of one height.
void SetUpTree(QTreeView* tree);

/// Sets a quiet line that an empty list shows in place of the first row: "No studies found".
void SetEmptyText(QAbstractItemView* view, const QString& text);

/// True also for an empty list.
bool NoItemChecked(const QListWidget* CheckListBox);

/// Gives a tree the table colours of the settings.
void ApplyVirtualTreeLayout(QTreeView* Tree, const TColorSettings* ColorSettings);

/// Widens columns that are too narrow for their captions, but not `except`, which takes the spare width.
void FitCaptions(QHeaderView* header, int except = -1);
/// The width that a column needs for its caption.
int CaptionWidth(const QHeaderView* header, int column);
/// Gives rows and captions the sizes that the user has chosen, then fits the columns.
void SetListFonts(QTreeView* list, const TLocalSettings& sizes, int except = -1);
