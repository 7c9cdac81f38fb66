#pragma once

#include <QDeadlineTimer>
#include <QHash>
#include <QObject>
#include <functional>

#include "browser/BrowserParts.h"
#include "browser/OpeningQueue.h"
#include "browser/calls/MammographyProgram.h"
#include "browser/files/FileTakeOver.h"
#include "database/StudyInfo.h"
#include "network/DcmNetThreadHandler.h"

/// Brings the ticked studies into the viewer's window, from the archives and folders through the local
/// database. Whatever waits for a retrieve or a take-over opens only while nobody has opened something else.
class StudyOpening : public QObject {
    Q_OBJECT
public:
    explicit StudyOpening(const BrowserParts& parts, QObject* parent = nullptr);

    /// Opens what is ticked and unticks it. `append` adds to the studies in the viewer, when it shows any.
    void ViewerButtonClick(bool append);
    /// The same in the other one of viewer and mammography program.
    void OpenWithSecViewer();
    bool HasSecondViewer() const { return m_mammography.IsConnected(); }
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

    /// A retrieve has ended and the database's cache knows its studies: what waits for it goes on.
    void RetrieveEnded(const TDCMNetThrdClass& job);

    /// What an earlier call or click has set out to open will not come up any more.
    void BeginOpening();
    /// Changes with each BeginOpening.
    int Number() const { return FOpeningNumber; }
    /// Where calls of other programs wait while the reader is busy.
    OpeningQueue& Queue() { return m_queue; }
    /// False, and the user is told, while other work has the progress panel.
    bool MayBegin() const;
    /// The study that was opened last: where next and previous start from.
    QString LastOpened() const { return FFirstSelected; }
    void ForgetLastOpened() { FFirstSelected.clear(); }

signals:
    void Told(const QString& text);

private:
    bool ConfirmTransferSyntaxes();
    void OpenLocal(const TArrStudyInfo& studies, bool append);
    void OpenFromFolder(const TArrStudyInfo& studies, bool append);
    void OpenFromNetwork(const TArrStudyInfo& studies, bool append);
    void Open(bool append, bool inMammography);
    void ReleasePanel(int job);
    void Untick(const TArrStudyInfo& studies);
    bool TakesFilesOver() const;
    void Show(TArrStudyInfo studies, bool append);
    void WhenStillWanted(int number, const TArrStudyInfo& studies, bool append,
                         const std::function<void()>& open);
    QStringList MayChangePatient(TArrStudyInfo& studies) const;
    bool AreTheirsHere(const TArrStudyInfo& studies) const;
    void TakenOver(const TArrStudyInfo& studies, bool inPart);
    using Ended = std::function<void(const TDCMNetThrdClass& job)>;
    void Retrieve(const TArrStudyInfo& studies, const Then& then);
    void FetchRest(const TArrStudyInfo& studies);
    void FetchAll(const TArrStudyInfo& studies, const std::function<void(const QStringList& problems)>& then);
    void AddRetrieveJob(const TArrStudyInfo& missing, const Ended& ended, bool showPanel,
                        bool ownerReports = false);
    TArrStudyInfo LocalRows(const TArrStudyInfo& studies);
    void InTurn(const std::function<void()>& step);

    const BrowserParts& m_parts;
    OpeningQueue m_queue;
    FileTakeOver m_takeOver;
    MammographyProgram m_mammography;
    bool m_inMammography = false;  ///< the opening under way goes there
    QString FFirstSelected;
    int FOpeningNumber = 0;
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
