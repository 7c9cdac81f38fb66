#pragma once

#include <QObject>

class CommandTable;
class ImageSteps;
class SeriesPlacement;
class StudyModel;
class TdView;
class ViewPool;
struct SeriesPlace;
struct ViewerHosts;

/// The commands that go to another image, series, study or patient.
class Navigation : public QObject {
    Q_OBJECT
public:
    Navigation(CommandTable& commands, ViewPool& views, StudyModel& studies, SeriesPlacement& placement,
               ImageSteps& steps, const ViewerHosts& hosts);

    /// The mouse is over this view: steps mean it when the setting says so.
    void PointerIsOver(TdView* view) { m_pointed = view; }
    /// The view whose images are meant when the mouse is over this one: itself, or the active one when the
    /// setting says so.
    TdView* SteppedView(TdView* view) const;
    TdView* SteppedView() const;  ///< for keys

signals:
    /// The study of another tab is wanted on the screen.
    void StudyWanted(int index);

private:
    void addImageCommands();
    void addSeriesCommands();
    void addStudyCommands();
    void goToFile(int direction);
    void goToSeries(bool last);
    bool hasImage() const;

    CommandTable& m_commands;
    ViewPool& m_views;
    StudyModel& m_studies;
    SeriesPlacement& m_placement;
    ImageSteps& m_steps;
    const ViewerHosts& m_hosts;
    TdView* m_pointed = nullptr;
};
