#pragma once

#include <QObject>

#include "picture/measuring/MeasurementStore.h"

class CommandTable;
class SelectedImages;
class TdView;
class ViewPool;

/// Commands on the measurements of the open studies: clear, undo, and copies from one image to others. Each
/// command is one step of the store's undo.
class MeasurementCommands : public QObject {
    Q_OBJECT
public:
    MeasurementCommands(CommandTable& commands, ViewPool& views, MeasurementStore& store,
                        const SelectedImages& selected);

    void Undo();
    void Redo();
    /// Deletes the measurement that was grabbed last.
    void DeleteGrabbed();
    /// Ctrl+C and Ctrl+V: the measurement grabbed last, else the newest of the image.
    void CopyCurrent();
    void PasteCurrent();

private:
    enum class Target { SelectedImages, WholeSeries };

    void addCommands(CommandTable& commands);
    TdView* shown() const;
    QList<MeasurementEntry> ofShownImage() const;
    void insert(const QList<MeasurementEntry>& entries, const QString& sopUid, int frame);
    void InsertFromClipboard();
    void copyTo(Target target);
    void clearAll();

    ViewPool& m_views;
    MeasurementStore& m_store;
    const SelectedImages& m_selected;
    QList<MeasurementEntry> FAnnoClipbrdList;
    std::optional<MeasurementEntry> FWidget;
};
