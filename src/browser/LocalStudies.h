#pragma once

#include <QDeadlineTimer>
#include <QHash>
#include <QObject>
#include <functional>

#include "browser/BrowserParts.h"
#include "browser/files/FileTakeOver.h"
#include "database/StudyInfo.h"
#include "network/DcmNetThreadHandler.h"

/// Brings studies of archives and folders into the local database. UI thread.
class LocalStudies : public QObject {
    Q_OBJECT
public:
    explicit LocalStudies(const BrowserParts& parts, QObject* parent = nullptr);

    /// What studies are brought for.
    enum class For {
        Keeping,  ///< in the local database
        Viewer,   ///< in place of what it shows
        Leaving   ///< this computer, on a disc or by mail for instance
    };

    /// Comes before archives' studies are fetched or handed on; MakeLocal and MakeWhole see to it themselves.
    /// An archive's study can be another patient's than the images that are stored here: its copy without
    /// names, or an emergency patient who has got a name there. `then` follows when nothing is against it,
    /// perhaps after the stored images were renamed; otherwise the user knows why.
    void MayFetch(const TArrStudyInfo& studies, For purpose, const std::function<void()>& then);
    /// Gives stored studies to the patients that these rows of archives name. False when they stay as they
    /// are; the user knows why. The program hands it over.
    std::function<bool(const TArrStudyInfo& rows, bool clearsViewer)> RenameStored;

    /// Brings the studies into the local database and hands their rows there to `then`. The user is told
    /// which ones could not be brought.
    using Then = std::function<void(const TArrStudyInfo& studies)>;
    void MakeLocal(const TArrStudyInfo& studies, const Then& then);
    /// The same for studies that leave this computer or are corrected: what their archives have more of them
    /// comes first, and when images are known to be missing in the end the user is asked.
    void MakeWhole(const TArrStudyInfo& studies, const Then& then);
    /// The same for files, whatever page is shown. `withFirstImages` is called before the end, when there is
    /// something to see of every study. Asks before stored images become another patient's; studies for which
    /// the answer is no stay where they are. What leaves is left out when the stored images, which would
    /// leave in its place, tell more of the patient. False when nothing begins; the user knows why.
    bool TakeOver(TArrStudyInfo studies, const Then& then, const Then& withFirstImages = {},
                  For purpose = For::Keeping);
    /// MakeLocal for archives' studies that MayFetch has let pass.
    void Retrieve(const TArrStudyInfo& studies, const Then& then);
    /// Fetches all that archives have of such studies. `then` hears why something is missing, after all has
    /// been tried; nothing when a complete study's archive does not answer. A retrieve that is stopped calls
    /// nobody.
    void FetchAll(const TArrStudyInfo& studies, const std::function<void(const QStringList& problems)>& then);
    /// The same beside the work, which `begun` goes on with: what comes joins the studies that are shown.
    /// Without the storage server nothing begins when a study is not here; the user is told. `joined`: the
    /// images have turned out to be here, in other studies.
    void FetchBeside(const TArrStudyInfo& studies, const std::function<void()>& begun = {},
                     const std::function<void()>& joined = {});
    /// The studies as the local database knows them; of partly ticked ones the same series. What was merged
    /// or renumbered here is found by its series.
    TArrStudyInfo Rows(const TArrStudyInfo& studies);

    /// A retrieve has ended and the database's cache knows its studies: what waits for it goes on.
    void RetrieveEnded(const TDCMNetThrdClass& job);

    /// Files of the page that is shown go through the database.
    bool TakesFilesOver() const;
    /// False, and the user is told, while other work has the progress panel.
    bool MayBegin() const;
    /// A retrieve has the panel. It can leave it to other work, and goes on behind that.
    bool HasPanel() const { return m_panelJob != 0; }
    void LeavePanel() { ReleasePanel(m_panelJob); }

signals:
    void Told(const QString& text);

private:
    struct Renaming;
    bool MayRename(const QList<Renaming>& others, For purpose);
    QString PlaceOf(const TStudyInfo& study) const;  ///< the study that has its images here
    void ReleasePanel(int job);
    QStringList MayChangePatient(TArrStudyInfo& studies, For purpose) const;
    void TakenOver(const TArrStudyInfo& studies, bool inPart);
    using Ended = std::function<void(const TDCMNetThrdClass& job)>;
    void WithServer(const TArrStudyInfo& absent, const std::function<void()>& then);
    void FetchRest(const TArrStudyInfo& studies);
    void AddRetrieveJob(const TArrStudyInfo& missing, const Ended& ended, bool showPanel,
                        bool ownerReports = false);
    void InTurn(const std::function<void()>& step);

    const BrowserParts& m_parts;
    FileTakeOver m_takeOver;
    int m_panelJob = 0;                 ///< the retrieve that the progress panel shows; 0: none
    QHash<int, Ended> m_afterRetrieve;  ///< by the job's number
    /// Studies whose rest did not come: for a while openings do not ask for it again.
    QHash<QString, QDeadlineTimer> m_failed;
    /// Archives that were waited for in vain: for a while nobody waits for them again before a complete
    /// study leaves.
    QHash<QString, QDeadlineTimer> m_silent;
    QHash<QString, QString> m_joined;      ///< see TDCMNetThrdClass::Joined
    QObject m_questions;                   ///< to archives, before studies leave: its children
    QList<std::function<void()>> m_steps;  ///< the first one runs
};
