#pragma once

#include <QList>
#include <QRect>

class TdView;

/// The tiles of a view: views of their own, each with one image of the series. Belongs to the view and
/// deletes the tiles.
class TileGrid {
public:
    TileGrid(TdView& parent, int columns, int rows);
    ~TileGrid();
    TileGrid(const TileGrid&) = delete;
    TileGrid& operator=(const TileGrid&) = delete;

    /// Divides the area (the widget's own units); the last column and row take what remains.
    void Arrange(const QRect& area);
    /// Loads the image of the view into the first tile and the following images into the others. Tiles beyond
    /// the series stay empty.
    void Fill();

    const QList<TdView*>& Views() const { return m_views; }  ///< row by row
    TdView* Active() const;                                  ///< null when no tile is active
    void Activate(TdView* tile);

private:
    /// Shows a change of the whole series, made in one tile, in the other tiles, too.
    void SeriesChanged(TdView* changed);
    TdView* makeTile(int number);
    void gestureEnded(TdView* tile);

    TdView& m_parent;
    int m_columns, m_rows;
    QList<TdView*> m_views;
};
