#pragma once

#include <QObject>

#include "viewer/ViewerParts.h"

class TdView;

/// The commands that go to another image, series, study or patient.
class Navigation : public QObject {
    Q_OBJECT
public:
    explicit Navigation(const ViewerParts& parts);

    /// The mouse is over this view: steps mean it when the setting says so.
    void PointerIsOver(TdView* view) { m_pointed = view; }
    /// The view whose images are meant when the mouse is over this one: itself, or the active one when the
    /// setting says so.
    TdView* SteppedView(TdView* view) const;
    TdView* SteppedView() const;  ///< for keys

private:
    void addImageCommands();
    void addSeriesCommands();
    void addStudyCommands();
    void goToFile(int direction);
    void goToSeries(bool last);
    bool hasImage() const;

    const ViewerParts m_parts;
    TdView* m_pointed = nullptr;
};
