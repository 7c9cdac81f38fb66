#pragma once

#include <QObject>
#include <QPoint>

#include "viewer/ViewerParts.h"

class QMenu;

/// The menu of the active study's series, with their pictures, and of the other studies: a click on another
/// study lists its series. It opens by a right click on the thumbnails, or from the tools menu.
class SeriesListPopup : public QObject {
    Q_OBJECT
public:
    explicit SeriesListPopup(const ViewerParts& parts);

private:
    void open(const QPoint& position);
    void fill();
    void choose(const QString& studyUid);
    void addSeries(int study);

    const ViewerParts m_parts;
    QMenu* SeriesList;
    QPoint FSeriesPopupPos;
    QString m_listed;  ///< the study that the next opening lists; empty: the active one
};
