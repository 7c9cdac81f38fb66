#pragma once

#include <QHash>
#include <QPoint>
#include <QSet>

#include "picture/pixels/WindowChoice.h"
#include "viewer/StudyModel.h"

class SeriesPlacement;
class ViewPool;

/// Remembers the screen for each tab that the reader leaves, and restores it: grid, series, images and tiles.
/// The whole screen is kept for the study whose tab was left, also series of other studies on it. With a
/// study on each of two monitors, each study has its half.
class StudyGrids {
public:
    StudyGrids(ViewPool& views, SeriesPlacement& placement, StudyModel& studies)
        : m_views(views), m_placement(placement), m_studies(studies) {}

    /// Remembers what the monitors show now, for the main and the second study. Call only when the main study
    /// is laid out.
    void Keep();
    /// Remembers only what the second monitor shows. Call before the second study leaves it.
    void KeepSecond();
    bool Has(const QString& studyUid) const { return m_left.contains(studyUid); }
    /// Restores the study's series in the empty views of the monitor, or of both monitors when it had both.
    void BringBack(const QString& studyUid, int monitor);
    void Forget(const QString& studyUid) {
        m_left.remove(studyUid);
        m_whole.remove(studyUid);
    }
    void Clear() {
        m_left.clear();
        m_whole.clear();
    }
    /// Whether the study had both monitors although a second study was open.
    bool NeedsBoth(const QString& studyUid) const { return m_whole.contains(studyUid); }
    /// Does the same as Keep, and remembers the main study's layout also for TakePair. Call before the viewer
    /// changes to one monitor.
    void KeepPair();
    /// Call when both monitors are back: BringBack then gives the main study both again, if it had both.
    void TakePair();

private:
    struct Shown {
        int number;  ///< the view's number on its monitor, from 0
        SeriesPlace place;
        FrameKey image;
        QPoint tiles;
        WindowMemory windows;
    };
    struct Monitor {
        QPoint grid, lastGrid;
        int first = 0;  ///< the view shown in a grid with a single view
        QList<Shown> shown{};
        QList<int> cleared{};  ///< views that the reader has emptied
    };
    Monitor read(int monitor) const;
    void show(const Monitor& kept, int monitor);

    ViewPool& m_views;
    SeriesPlacement& m_placement;
    StudyModel& m_studies;
    /// What the monitors showed, by study: when its tab was left (m_left), and before one of two monitors
    /// went (m_pairs).
    QHash<QString, QList<Monitor>> m_left, m_pairs;
    QSet<QString> m_whole;  ///< studies for which NeedsBoth is true
};
