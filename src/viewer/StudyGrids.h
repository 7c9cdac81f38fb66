#pragma once

#include <QHash>
#include <QPoint>
#include <QSet>

#include "picture/pixels/WindowChoice.h"
#include "viewer/StudyModel.h"

class SeriesPlacement;
class ViewPool;

/// What stands on the screen belongs to the study that was opened or whose tab was clicked, also where series
/// of others are among it. When the reader goes to another tab, it is kept here, and comes back as he left
/// it: grid, series, images and tiles. Over two monitors with a study on each, a study has the half that it
/// stands on.
class StudyGrids {
public:
    StudyGrids(ViewPool& views, SeriesPlacement& placement, StudyModel& studies)
        : m_views(views), m_placement(placement), m_studies(studies) {}

    /// Keeps what the monitors show now, for the main study, which has its layout, and for the one beside it.
    void Keep();
    /// The study on the second monitor is about to go from there.
    void KeepSecond();
    bool Has(const QString& studyUid) const { return m_left.contains(studyUid); }
    /// Puts what was kept into the empty views of the monitor; into those of both, when the study had both.
    void BringBack(const QString& studyUid, int monitor);
    void Forget(const QString& studyUid) {
        m_left.remove(studyUid);
        m_whole.remove(studyUid);
    }
    void Clear() {
        m_left.clear();
        m_whole.clear();
    }
    /// It had both monitors though another study was open.
    bool NeedsBoth(const QString& studyUid) const { return m_whole.contains(studyUid); }
    /// One of two monitors is about to go: what both show, for the time when it is back.
    void KeepPair();
    /// The main study has both monitors again, as they were, if it had both.
    void TakePair();

private:
    struct Shown {
        int number;  ///< of the view on its monitor, from 0
        SeriesPlace place;
        FrameKey image;
        QPoint tiles;
        WindowMemory windows;
    };
    struct Monitor {
        QPoint grid, lastGrid;
        int first = 0;  ///< the view that a single one shows
        QList<Shown> shown{};
        QList<int> cleared{};  ///< by the reader
    };
    Monitor read(int monitor) const;
    void show(const Monitor& kept, int monitor);

    ViewPool& m_views;
    SeriesPlacement& m_placement;
    StudyModel& m_studies;
    QHash<QString, QList<Monitor>> m_left, m_pairs;  ///< by study
    QSet<QString> m_whole;                           ///< studies that NeedsBoth names
};
