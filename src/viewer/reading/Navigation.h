#pragma once

#include <QObject>
#include <QPointer>

#include "imageview/View.h"
#include "viewer/ViewerParts.h"

/// The commands that go to another image, series, study or patient.
class Navigation : public QObject {
    Q_OBJECT
public:
    explicit Navigation(const ViewerParts& parts);

    /// Remembers the view or tile under the mouse for TakeMeantView. Call when the mouse has moved over it.
    void PointerIsOver(TdView* part);
    /// Like PointerIsOver, for a mouse that has entered a view or tile. Does nothing when the mouse rests and
    /// the view has come under it.
    void PointerHasEntered(TdView* part);
    /// Call when a menu or dialog has closed. For keys the view under the mouse then counts only after a
    /// click, a turn of the wheel or a clear move of the mouse.
    void WindowHasClosed();
    void PointerHasClicked() { m_uncovered = nullptr; }
    /// The view for a key or the wheel: the one under the mouse when the setting ScrollViewUnderMouse is on,
    /// else the active one. The view becomes active, so that commands, tools and scout lines use the same
    /// one.
    TdView* TakeMeantView();
    TdView* TakeMeantView(TdView* pointed);  ///< when the view under the mouse is known

private:
    void addImageCommands();
    void addSeriesCommands();
    void addStudyCommands();
    void goToFile(int direction);
    void goToSeries(bool last);
    void goToPatient(int direction);  ///< in the browser's list
    bool hasImage() const;

    const ViewerParts m_parts;
    QPointer<TdView> m_pointed;
    QPoint m_rest;                        ///< the mouse position at the last key, or when a window closed
    const TdView* m_uncovered = nullptr;  ///< the view under the mouse when a menu or dialog closed
};
