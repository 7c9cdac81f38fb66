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

    /// The hand has moved the mouse over a view, or a tile of one.
    void PointerIsOver(TdView* part);
    /// The same when the mouse enters it. Without effect when the view has come under a resting mouse.
    void PointerHasEntered(TdView* part);
    /// A menu or dialog has closed. The view that is under the mouse now is not meant: first the mouse has to
    /// move into another view, or to click.
    void WindowHasClosed();
    void PointerHasClicked() { m_uncovered = nullptr; }
    /// The view that a key, or the wheel, means: the one under the mouse when the setting
    /// ScrollViewUnderMouse says so, else the active one. It becomes the active one, so that commands, tools
    /// and scout lines mean the same.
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
    QPoint m_rest;                        ///< of the mouse at the last key, or when a window closed
    const TdView* m_uncovered = nullptr;  ///< see WindowHasClosed
};
