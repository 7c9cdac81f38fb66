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

    /// Brings the studies into the local database and hands their rows there to `then`. The user is told
    /// which ones could not be brought.
    using Then = std::function<void(const TArrStudyInfo& studies)>;
    void MakeLocal(const TArrStudyInfo& studies, const Then& then);
    /// The same for studies that leave this computer or are corrected: what their archives have more of them
    /// comes first, and when images are missing in the end the user is asked.
    void MakeWhole(const TArrStudyInfo& studies, const Then& then);
    /// The same for files, whatever page is shown. `withFirstImages` is called before the end, when there is
    /// something to see of every study. Asks before stored images become another patient's; studies for which
    /// the answer is no stay where they are. False when nothing begins; the user knows why.
    bool TakeOver(TArrStudyInfo studies, const Then& then, const Then& withFirstImages = {});
    /// Fetches all that archives have of the studies. `then` hears why something is missing, after all has
    /// been tried. A retrieve that is stopped calls nobody.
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

    bool AreTheirsHere(const TArrStudyInfo& studies) const;

signals:
    void Told(const QString& text);

private:
    void ReleasePanel(int job);
    QStringList MayChangePatient(TArrStudyInfo& studies) const;
    void TakenOver(const TArrStudyInfo& studies, bool inPart);
    using Ended = std::function<void(const TDCMNetThrdClass& job)>;
    void WithServer(const TArrStudyInfo& absent, const std::function<void()>& then);
    void Retrieve(const TArrStudyInfo& studies, const Then& then);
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
    /// Why images may be missing, and the user went on: for a while this alone is not asked again.
    QHash<QString, QDeadlineTimer> m_accepted;
    QHash<QString, QString> m_joined;      ///< see TDCMNetThrdClass::Joined
    QObject m_questions;                   ///< to archives, before studies leave: its children
    QList<std::function<void()>> m_steps;  ///< the first one runs
};
