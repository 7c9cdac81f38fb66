#pragma once

#include <QObject>

#include "viewer/ViewerParts.h"

class QMenu;

/// The menu of the active study's series, with their pictures, and of the other tabs. It comes up at the
/// thumbnails by the right button, or from the tools menu.
class SeriesListPopup : public QObject {
    Q_OBJECT
public:
    explicit SeriesListPopup(const ViewerParts& parts);

private:
    void fill();
    void addSeries(int study);

    const ViewerParts m_parts;
    QMenu* SeriesList;
};
