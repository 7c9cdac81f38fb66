#pragma once

#include <QObject>

#include "viewer/ViewerParts.h"

class QMenu;
class TThumbBar;

/// The menu of the active study's series, with their pictures, and of the other tabs. It comes up at the
/// thumbnails by the right button, or from the tools menu.
class SeriesListPopup : public QObject {
    Q_OBJECT
public:
    SeriesListPopup(const ViewerParts& parts, const QList<TThumbBar*>& bars);

    void AddCommands(const QString& menu);

signals:
    void StudyWanted(int index);

private:
    void fill();
    void addSeries(int study);

    const ViewerParts m_parts;
    QMenu* SeriesList;
};
