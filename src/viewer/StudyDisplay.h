#pragma once

#include <QObject>
#include <QPoint>
#include <QStringList>
#include <QTimer>
#include <optional>

#include "viewer/StudyGrids.h"
#include "viewer/ViewerParts.h"

class StudyLoader;
class TdcmPRObj;

/// Brings the study that was opened, or whose tab was clicked, onto the screen: loads what it needs, hangs it
/// by its protocol or lays it out by the settings, and from then on picks up the images that arrive, without
/// moving anything in front of the reader. When he comes back from another tab, all stands as he left it.
class StudyDisplay : public QObject {
    Q_OBJECT
public:
    StudyDisplay(const ViewerParts& parts, StudyLoader& loader);

    /// Other studies have been opened: takes everything off the screen and lays the main one out.
    void Show();
    /// The same for the main study alone: what the other tabs hold stays.
    void ShowAnew();
    /// Shows the study of a tab. When the grid is that study's already, only one of its views becomes active.
    /// Without effect when there is no such tab.
    void ShowStudy(int index);
    /// Call when the second monitor has gone or is back. On one monitor the half with the active view fills
    /// it, and the other study is behind its tab. A study that had both halves comes into one grid. When the
    /// second monitor is back, both halves are as they were.
    void SetDualMonitor(bool on);
    void NotifyRisStudyOpen();
    /// Empties the views and looks for no further images.
    void Stop();
    /// Looks for new images now, and lays the study out when that is still to be done.
    void UpdateTimerTimer();
    /// Call after a retrieve, or when series are split in another way. New series fill empty views; only
    /// `force` lays the study out anew.
    void RefreshAutoLayoutForMultiSequence(bool force);
    /// Off while a film plays or the 3D cursor is on: no new images are looked for.
    void SetTimersEnabled(bool on);

    /// What an information system wants when it opens these studies, and for them alone.
    struct Wish {
        QStringList studies;
        std::optional<int> mode;  ///< place in the side bar
        std::optional<QPoint> grid;
    };
    void SetWish(const Wish& wish) { m_wish = wish; }

signals:
    void LaidOut();
    /// The mode "Sync" was switched on without the reader, so the views may show different levels.
    void SyncWanted();

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void beginAnew();
    /// Takes the main study off the screen, with all that a protocol has set in it.
    void unhang();
    QList<TdcmPRObj*> statesOfMainStudy() const;
    void matchAtTheEnd(bool wanted);
    void loaded(const QString& studyUid);
    QString mainStudy() const;
    void frameMainStudy();
    void changeStudy(const QString& studyUid);
    void bringBack();
    void gather();
    void gatherStudy();
    void spread();
    void showSecondStudy();
    void applyStoredScope();
    void layOut();
    void chooseAlternative(int protocolIndex);
    void resetViews();
    void applyGrid(const std::optional<QPoint>& wanted);
    QString reasonForNoImages() const;

    const ViewerParts m_parts;
    StudyLoader& m_loader;
    QTimer UpdateTimer;
    StudyGrids m_grids;
    bool FAutoTileActivated = false;     ///< the main study has its layout
    std::pair<QString, QString> m_pair;  ///< main and second study when a monitor went
    bool m_isMatchedAtTheEnd = false;    ///< its protocol is looked for again when all series are there
    Wish m_wish;
};
