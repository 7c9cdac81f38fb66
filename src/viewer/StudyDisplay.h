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
    /// A click on a tab: brings its study onto the screen. Only the frame goes there when the grid is that
    /// study's already. Without effect when there is no such tab.
    void ShowStudy(int index);
    /// Over two monitors, or on the one that is left of them: the half with the frame fills it, the other one
    /// is behind its tab, and a study that has both halves comes into one grid. When the second monitor is
    /// back, both stand as they were.
    void SetDualMonitor(bool on);
    void NotifyRisStudyOpen();
    /// The reader has left: nothing is looked for any more.
    void Stop();
    /// Looks for new images now, and lays the study out when that is still to be done.
    void UpdateTimerTimer();
    /// After a retrieve, or another way of splitting series. Series that were split since fill views that are
    /// still empty; only `force` lays the study out anew.
    void RefreshAutoLayoutForMultiSequence(bool force);
    /// Rest while cine plays: nothing is looked for meanwhile.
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
    /// The mode "Sync" was not the reader's choice: nothing says that the views stand at one level.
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
