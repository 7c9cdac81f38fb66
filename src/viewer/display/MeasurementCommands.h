#pragma once

#include <QObject>

#include "picture/measuring/MeasurementStore.h"
#include "viewer/ViewerParts.h"

class SelectedImages;
class TdView;

/// Commands on the measurements of the active study: clear, undo, and copies from one image to others. Undo
/// takes back a command as one step.
class MeasurementCommands : public QObject {
    Q_OBJECT
public:
    explicit MeasurementCommands(const ViewerParts& parts);

    /// Undoes a step. When the image of this step is not on the screen, it is shown first.
    void Undo();
    void Redo();
    /// Deletes the measurement that was grabbed last.
    void DeleteGrabbed();
    /// Keeps the measurement grabbed last, else the newest of the image, for InsertFromClipboard.
    void CopyCurrent();
    /// Inserts what was copied last: one measurement, or all measurements of an image.
    void InsertFromClipboard();

private:
    enum class Target { SelectedImages, WholeSeries };

    void addCommands();
    TdView* shown() const;
    QList<MeasurementEntry> ofShownImage() const;
    QList<MeasurementEntry> copiesFor(const QList<MeasurementEntry>& entries, const DICOMdata& image,
                                      const QString& sopUid, int frame) const;
    void refuse(const DICOMdata& image);
    void copyTo(Target target);
    void clearAll();
    QList<MeasurementStore::Id> ofMeantStudy() const;
    void step(const QList<MeasurementStore::Image>& images, void (QUndoStack::*way)());
    bool isShown(const QList<MeasurementStore::Image>& images) const;
    TdView* bringToScreen(const QList<MeasurementStore::Image>& images);

    const ViewerParts m_parts;
    ViewPool& m_views;
    MeasurementStore& m_store;
    const SelectedImages& m_selected;
    QList<MeasurementEntry> FAnnoClipbrdList;
    QMetaObject::Connection m_whenShown;  ///< runs an undo step when its image has been painted
};
