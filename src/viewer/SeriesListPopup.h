#pragma once

#include <QObject>
#include <QPoint>

#include "viewer/ViewerParts.h"

class QMenu;

/// The menu of the active study's series, with their pictures, and of the other studies: one of those comes
/// into the second thumbnail bar, and its series into the menu. It comes up at the thumbnails by the right
/// button, or from the tools menu.
class SeriesListPopup : public QObject {
    Q_OBJECT
public:
    explicit SeriesListPopup(const ViewerParts& parts);

private:
    void open(const QPoint& position);
    void fill();
    void choose(int study);
    void addSeries(int study);

    const ViewerParts m_parts;
    QMenu* SeriesList;
    QPoint FSeriesPopupPos;
};
