#pragma once

#include <QObject>

class CommandTable;
class QToolButton;
class SeriesPlacement;
class StudyModel;
class TdView;
class ViewPool;
struct ReadingData;

/// What holds for the views as such: texts, overlays and shutters above the picture, windows from the file,
/// tiles, the scope of changes, and the way back to the untouched view.
class ViewCommands : public QObject {
    Q_OBJECT
public:
    ViewCommands(CommandTable& commands, ViewPool& views, StudyModel& studies, SeriesPlacement& placement,
                 ReadingData& data);

    /// 0: changes hold for the series, 1: for the image alone.
    int Scope() const { return m_scope; }
    void SetScope(int value);

signals:
    void ScopeChanged(int scope);

private:
    void addSwitches(CommandTable& commands);
    void addTiles(CommandTable& commands);
    void addScope(CommandTable& commands);
    void addResets(CommandTable& commands);

    void tile(int columns, int rows);
    void setAutoContrast(bool on);
    void clearPresentationState(TdView& view);
    void resetView();

    ViewPool& m_views;
    StudyModel& m_studies;
    SeriesPlacement& m_placement;
    ReadingData& m_data;
    int m_scope = 0;
};
