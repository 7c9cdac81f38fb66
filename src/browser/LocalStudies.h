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

    /// The purpose for which studies are brought here.
    enum class For {
        Keeping,  ///< the studies stay in the local database
        Viewer,   ///< the viewer shows them in place of its present studies
        Leaving   ///< they leave this computer, on a disc or by mail for instance
    };

    /// Calls `then`. But when an archive names another patient than the images stored here, and no correction
    /// explains that, the user is told, and `then` is called only after he has the stored images renamed.
    /// Call before studies of archives are fetched or handed on; MakeLocal and MakeWhole do so themselves.
    void MayFetch(const TArrStudyInfo& studies, For purpose, const std::function<void()>& then);
    /// Calls `then` when archives' rows name the patients of the stored images, and rows of the database
    /// those of what was made here. Else asks the user.
    void CompareNames(const TArrStudyInfo& rows, For purpose, const std::function<void()>& then);
    /// The same for stored studies of which something is sent or printed.
    void CompareNames(const QStringList& studyUids, const std::function<void()>& then);
    /// Gives stored studies the patients that these rows of archives name, or what was made here those of
    /// rows of the database. False when something stays as it is; the user is told why. Set by ProvideWork.
    std::function<bool(const TArrStudyInfo& rows, bool clearsViewer)> RenameStored;

    /// Brings the studies into the local database and hands their rows there to `then`. The user is told
    /// which ones could not be brought.
    using Then = std::function<void(const TArrStudyInfo& studies)>;
    void MakeLocal(const TArrStudyInfo& studies, const Then& then);
    /// Like MakeLocal, for studies that leave this computer or are corrected. Images that only their archives
    /// have are fetched first, and when some are still known to be missing the user is asked.
    void MakeWhole(const TArrStudyInfo& studies, const Then& then);
    /// MakeWhole for studies that leave this computer. Also asks about reports and pictures that were made
    /// here for another patient than the study has now: the device can have corrected him since.
    void HandOn(const TArrStudyInfo& studies, const Then& then);
    /// Takes the studies' files over into the local database, whatever page is shown. `withFirstImages` is
    /// called before the end, when there is something to see of every study. Asks before stored images become
    /// another patient's, and leaves out the studies for which the answer is no. Studies that are to leave
    /// this computer are also left out when the stored images, which would leave in their place, say more
    /// about the patient. False when nothing begins; the user is told why.
    bool TakeOver(TArrStudyInfo studies, const Then& then, const Then& withFirstImages = {},
                  For purpose = For::Keeping);
    /// Fetches archives' studies like MakeLocal, but without MayFetch, which was called before.
    void Retrieve(const TArrStudyInfo& studies, const Then& then);
    /// Fetches all that archives have of these studies, then calls `then` with the reasons why images are
    /// missing. A silent archive is no reason when the study is complete. After a stopped retrieve `then` is
    /// not called.
    void FetchAll(const TArrStudyInfo& studies, const std::function<void(const QStringList& problems)>& then);
    /// Fetches in the background what archives have of these studies; the images join the studies that are
    /// shown. `begun` is called at once. When a study is not here and the storage server does not run, the
    /// user is told so instead. `joined` is called when the retrieve has found a study's series here in
    /// another study.
    void FetchBeside(const TArrStudyInfo& studies, const std::function<void()>& begun = {},
                     const std::function<void()>& joined = {});
    /// The studies' rows in the local database, with the same series ticked. Studies that were merged or
    /// renumbered here are found by their series.
    TArrStudyInfo Rows(const TArrStudyInfo& studies);

    /// Continues the work that has waited for this retrieve. Call when the database's cache knows its
    /// studies.
    void RetrieveEnded(const TDCMNetThrdClass& job);

    /// Whether files on the shown page are taken over into the database before they are used. True on the
    /// page Filesystem, unless the program works without a database.
    bool TakesFilesOver() const;
    /// False, and the user is told, while other work has the progress panel.
    bool MayBegin() const;
    /// Whether a retrieve has the progress panel. It can leave the panel to other work and goes on.
    bool HasPanel() const { return m_panelJob != 0; }
    void LeavePanel() { ReleasePanel(m_panelJob); }

signals:
    void Told(const QString& text);

private:
    struct Renaming;
    bool MayRename(const QList<Renaming>& others, For purpose);
    /// UID of the study that has its images here, else its own.
    QString PlaceOf(const TStudyInfo& study) const;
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
    QHash<int, Ended> m_afterRetrieve;  ///< what follows a retrieve, by the job's number
    /// Studies whose missing images did not come. For a while they are not asked for again when such a study
    /// is opened.
    QHash<QString, QDeadlineTimer> m_failed;
    /// Archives that did not answer in time. For a while nobody waits for them again before a complete study
    /// leaves this computer.
    QHash<QString, QDeadlineTimer> m_silent;
    /// For retrieved studies whose series are here in another study: the UID of that study.
    QHash<QString, QString> m_joined;
    QObject m_questions;                   ///< owner of the searches of FetchAll, which the user can cancel
    QList<std::function<void()>> m_steps;  ///< steps of InTurn; the first one is running
};
