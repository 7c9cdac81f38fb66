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

    void PointerIsOver(TdView* part) { m_pointed = part; }  ///< a view, or a tile of one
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
    bool hasImage() const;

    const ViewerParts m_parts;
    QPointer<TdView> m_pointed;
};
