#pragma once

#include <QObject>

#include "dicom/Frames.h"
#include "viewer/ViewerParts.h"

class TdView;

/// The marked images of the patient in the active view, from all his open studies, in the order of marking.
/// They are used for export, film, sending and other programs. Other patients' images stay marked, but are
/// not included.
QList<FrameKey> MarkedImages(const ViewerParts& parts);
bool HasMarkedImages(const ViewerParts& parts);

/// Marks images for sending, printing and export: one by one, by range, or every n-th of a series or study.
/// Owns the menu "Image selection".
class ImageSelection : public QObject {
    Q_OBJECT
public:
    explicit ImageSelection(const ViewerParts& parts);

private:
    void addCommands();
    void select(TdView* view, bool range);
    void deselect(TdView* view, bool range);
    /// Marks all images from the one clicked last to that of the view. When the one clicked last is not
    /// marked, unmarks them all.
    void selectRange(TdView* view);
    void selectSeries(const QString& studyUid, const QString& seriesUid, int step);
    void addEvery(const QString& menu, const QString& name, const QString& what, bool wholeStudy);

    const ViewerParts m_parts;
    FrameKey FLastSelectedImage;
};
