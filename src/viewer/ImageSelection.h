#pragma once

#include <QObject>

#include "dicom/Frames.h"
#include "viewer/ViewerParts.h"

class TdView;

/// The marked images of the patient in the frame, from all his open studies, in the order of marking: what
/// export, film, sending and other programs get. Marks of other patients stay, and their images do not go
/// along.
QList<FrameKey> MarkedImages(const ViewerParts& parts);
bool HasMarkedImages(const ViewerParts& parts);

/// Ticks images for sending, printing and export: one by one, by range, or every n-th of a series or study.
/// The menu "Image selection" is its own.
class ImageSelection : public QObject {
    Q_OBJECT
public:
    explicit ImageSelection(const ViewerParts& parts);

private:
    void addCommands();
    void select(TdView* view, bool range);
    void deselect(TdView* view, bool range);
    /// Everything between the image clicked last and this one becomes as that one is.
    void selectRange(TdView* view);
    void selectSeries(const QString& studyUid, const QString& seriesUid, int step);
    void addEvery(const QString& menu, const QString& name, const QString& what, bool wholeStudy);

    const ViewerParts m_parts;
    FrameKey FLastSelectedImage;
};
