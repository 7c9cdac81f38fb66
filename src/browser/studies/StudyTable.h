#pragma once

#include <QElapsedTimer>
#include <QHeaderView>
#include <QSet>
#include <QStyledItemDelegate>
#include <QTimer>
#include <deque>
#include <functional>
#include <optional>

#include "browser/studies/SteadyTree.h"
#include "browser/studies/StudyTableModel.h"
#include "ui/Lists.h"

struct TStudyTableSettings;

/// The study table. Rows are remembered by their UIDs, so ticked, open and focused rows and the scroll
/// position stay when the list changes.
class StudyTable : public SteadyTree {
    Q_OBJECT
public:
    explicit StudyTable(StudyTableModel* model, QWidget* parent = nullptr);

    /// Gives the first columns the colour of the page, and typed letters their meaning there.
    void SetPage(BrowserPage page);
    /// Takes fonts and colours from the settings.
    void ApplySettings();
    void RestoreColumns(const TStudyTableSettings& settings);
    void KeepColumns(TStudyTableSettings& settings) const;
    /// Computes the widths of the columns. Call after a change of type or language.
    void FitColumns();
    /// Ticks only this row, unless it is ticked already. Called for a press, the menu and Enter.
    void Choose(const QModelIndex& row);
    /// Ticks and highlights only this row.
    void ChooseOnly(const QModelIndex& row);
    /// Highlights a row. The tick of an earlier click comes along.
    void GoTo(const QModelIndex& row);
    /// Runs a change of the rows that the user has not asked for: at once, or as soon as the pointer rests.
    /// Changes keep their order. A press within half a second after a change counts for the row that was
    /// there before.
    void WhenPointerRests(std::function<void()> change);
    int PointerRest = 700;  ///< ms without a move until changes run; longer than the pause in a double click

signals:
    void Opened(const QModelIndex& row);      ///< by a double click or Enter
    void MenuWanted(const QPoint& position);  ///< `position`: on the screen; its row is the current one
    void RowFocused(const QModelIndex& row);
    void DeleteWanted();
    void NameTyped(const QString& letters);  ///< the user begins to type a name; never on the page Filesystem

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void keyboardSearch(const QString& typed) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    void currentChanged(const QModelIndex& current, const QModelIndex& previous) override;
    void drawBranches(QPainter* painter, const QRect& rect, const QModelIndex& index) const override;
    void startDrag(Qt::DropActions actions) override;
    void resizeEvent(QResizeEvent* event) override;
    bool viewportEvent(QEvent* event) override;

private:
    /// The position of a row in the window, remembered by its study.
    struct Place {
        int top = 0, bottom = 0;
        QString study;
        int below = -1;  ///< the row of a series below the study; -1: the study's own
        bool operator==(const Place&) const = default;
    };
    QList<Place> PlacesInView() const;
    std::optional<int> ShiftOf(const Place& place) const;
    std::optional<int> ShiftAt(int y) const;
    void ScrollBackTo(const QList<Place>& places);
    bool IsPointerAtWork() const;
    void ChangeRows();
    void KeepPlace();
    void ReturnToPlace();
    void RowToggled(const QModelIndex& row, bool open);
    void RowPressed(const QModelIndex& row);
    bool IsOnTick(const QModelIndex& row, const QPoint& place) const;
    int WidthOf(int column) const;

    StudyTableModel* m_model;
    class StudyTableDelegate* m_delegate;
    QSet<QString> m_open;        ///< the opened studies, by StudyTableModel::RowKey
    QSet<QString> m_openSeries;  ///< the opened series, by the row key of the study and their own UID
    QString m_focused;
    BrowserPage m_page = BrowserPage::Database;
    bool m_isAtTop = true;
    QElapsedTimer m_pointerMoved;  ///< since the last move or press; invalid while the pointer is elsewhere
    QPoint m_pointer;
    QList<Place> m_before;  ///< rows in view before the last change
    QElapsedTimer m_changed;
    std::optional<int> m_shift = 0;  ///< how far the pressed row has moved; nothing when it has gone
    std::deque<std::function<void()>> m_changes;  ///< changes that wait until the pointer rests
    QTimer m_rest;
    QMap<int, int> m_dragged;  ///< widths that the user has chosen; the others are computed
    bool m_fitting = false;
    bool m_hasChosen = false;  ///< the present tick was set by Choose
};

/// Paints ticks, marks and page colours.
class StudyTableDelegate : public QStyledItemDelegate {
    Q_OBJECT
public:
    using QStyledItemDelegate::QStyledItemDelegate;

    void SetPage(BrowserPage page);
    /// The background of the first two columns, or none.
    QBrush PageBrush(bool alternate) const { return m_brushes[alternate]; }
    /// Shows the full text as tool tip when it is cut.
    bool helpEvent(QHelpEvent* event, QAbstractItemView* view, const QStyleOptionViewItem& option,
                   const QModelIndex& index) override;

protected:
    /// Leaves the ticks to the press of a row, since Qt would change them at the release.
    bool editorEvent(QEvent*, QAbstractItemModel*, const QStyleOptionViewItem&, const QModelIndex&) override {
        return false;
    }
    void initStyleOption(QStyleOptionViewItem* option, const QModelIndex& index) const override;
    void paint(QPainter* painter, const QStyleOptionViewItem& option,
               const QModelIndex& index) const override;

private:
    QBrush m_brushes[2];
};

/// Restores the widths and positions of a table's columns from the settings.
template <class Settings>
void RestoreHeader(QHeaderView* header, const Settings& settings) {
    for (int position = 0; position < header->count(); ++position)
        for (int column = 0; column < header->count(); ++column)
            if (settings.ColumnPositions[size_t(column)] == position)
                header->moveSection(header->visualIndex(column), position);
    for (int column = 0; column < header->count(); ++column)
        header->resizeSection(column, settings.ColumnWidths[size_t(column)]);
    const int last = header->logicalIndex(header->count() - 1);  // it gets the remaining width
    header->resizeSection(last, CaptionWidth(header, last));
    FitCaptions(header);
}

template <class Settings>
void KeepSorting(const QHeaderView* header, Settings& settings) {
    settings.SortOrder = header->sortIndicatorSection();
    settings.SortDirection = header->sortIndicatorOrder() == Qt::DescendingOrder ? 1 : 0;
}

template <class Settings>
void KeepHeader(const QHeaderView* header, Settings& settings) {
    for (int column = 0; column < header->count(); ++column) {
        settings.ColumnWidths[size_t(column)] = header->sectionSize(column);
        settings.ColumnPositions[size_t(column)] = header->visualIndex(column);
    }
    KeepSorting(header, settings);
}
