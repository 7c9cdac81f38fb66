#pragma once

#include <QObject>

#include "database/StudyInfo.h"

class ImageSteps;
class SeriesPlacement;
class StudyModel;
class ViewPool;
struct ViewerParts;

/// The menu of the order of images in a series. An order holds for the series of the active view, in every
/// view and for cine, tiles and exports alike; it can become the one that all series open with.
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
