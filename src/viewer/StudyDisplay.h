#pragma once

#include <QHash>
#include <QObject>
#include <QPoint>
#include <QStringList>
#include <QTimer>
#include <optional>

#include "viewer/StudyGrids.h"
#include "viewer/ViewerParts.h"

class StudyLoader;
class TdcmPRObj;

/// Shows the study that was opened, or whose tab was clicked: loads it, and hangs it by its protocol or lays
/// it out by the settings. Then adds images that arrive, without moving anything in front of the reader. When
/// he comes back from another tab, the screen is as he left it.
class StudyDisplay : public QObject {
    Q_OBJECT
public:
    StudyDisplay(const ViewerParts& parts, StudyLoader& loader);

    /// Call when other studies have been opened. Clears the screen and lays out the main study.
    void Show();
    /// Lays out the main study anew. The other tabs keep their layouts.
    void ShowAnew();
    /// Shows the study of a tab. When the grid belongs to that study already, only makes one of its views
    /// active. Does nothing when there is no such tab.
    void ShowStudy(int index);
    /// Call when the second monitor has gone or is back. On one monitor the half with the active view is
    /// shown, and the other study is behind its tab. A study that had both monitors is put into one grid.
    /// When the second monitor is back, both halves are as they were.
    void SetDualMonitor(bool on);
    void NotifyRisStudyOpen();
    /// Empties the views and looks for no further images.
    void Stop();
    /// Looks for new images now, and lays out the study unless that has been done.
    void UpdateTimerTimer();
    /// Call after a retrieve, or when series are split in another way. New series fill empty views; only
    /// `force` lays the study out anew.
    void RefreshAutoLayoutForMultiSequence(bool force);
    /// Starts or stops the search for new images. It rests while a film plays or the 3D cursor is on.
    void SetTimersEnabled(bool on);

    /// The layout that an information system wants for the studies that it opens, and only for them.
    struct Wish {
        QStringList studies;
        std::optional<int> mode;  ///< number of the mode in the side bar
        std::optional<QPoint> grid;
    };
    void SetWish(const Wish& wish) { m_wish = wish; }

signals:
    void LaidOut();
    void TabLeaves();  ///< sent while views still show what belongs to the tab
    void TabIsBack();  ///< the screen is as the reader left it, but no view is coupled yet

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void beginAnew();
    /// Takes the main study off the screen, and clears the values that a protocol has set in it.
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
    void showMode(int mode);  ///< a mode of the side bar
    int modeFor(const QString& studyUid);
    QString studyBeside(const QString& studyUid);
    void chooseAlternative(int protocolIndex);
    void resetViews();
    void applyGrid(const std::optional<QPoint>& wanted);
    QString reasonForNoImages() const;

    const ViewerParts m_parts;
    StudyLoader& m_loader;
    QTimer UpdateTimer;
    StudyGrids m_grids;
    bool FAutoTileActivated = false;     ///< the main study has its layout
    std::pair<QString, QString> m_pair;  ///< main and second study before a monitor went
    bool m_isMatchedAtTheEnd = false;    ///< the protocol is looked for again when all series are there
    Wish m_wish;
    QHash<QString, int> m_modes;       ///< the side bar's, by the study whose tab was left
    QHash<QString, QString> m_beside;  ///< the second study, by the main study whose tab was left
};
