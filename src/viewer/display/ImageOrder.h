#pragma once

#include <QObject>

#include "database/StudyInfo.h"

class ImageSteps;
class SeriesPlacement;
class StudyModel;
class ViewPool;
struct ViewerParts;

/// The menu for the order of images in a series. The chosen order holds for the series of the active view: in
/// every view, and for cine, tiles and exports. It can be made the order in which all series open.
class ImageOrder : public QObject {
    Q_OBJECT
public:
    explicit ImageOrder(const ViewerParts& parts);

private:
    TSortDCMImage shownOrder() const;
    void sort(TSortDCMImage order);

    ViewPool& m_views;
    StudyModel& m_studies;
    SeriesPlacement& m_placement;
    ImageSteps& m_steps;
};
