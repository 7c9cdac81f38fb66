#pragma once

#include <QDateTime>
#include <QElapsedTimer>
#include <QStringList>
#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <functional>
#include <mutex>

#include "network/DCMNetClass.h"

enum TJobState { jsWaiting, jsRunning, jsPaused, jsEnded };

class PartialStudies;

/// One thing that a job could not do, for the person who started it.
struct TJobFailure {
    QString StudyInstanceUID;
    QString What;    ///< "Horvat, Ivana: MR Right knee, 14.05.2025", or the name of a file
    QString Reason;  ///< "Night archive (NIGHTSTORE, 10.20.4.12:104): Called AE title not recognized"
};

/// Why nothing of a study is retrieved: the archive names another patient than the images stored here.
inline constexpr char storedAsOthers[] = "Stored here as another patient's; open it from the archive's list";

/// One network job: a retrieve, a send, a move between two nodes. Create it on the UI thread, fill its
/// fields, hand it to TDcmNetThreadHandler::Add; from then on the fields are only read. The operations below
/// may be called at any time on the UI thread.
///
///     auto job = std::make_shared<TDCMNetThrdClass>();
///     job->ProcessType = TDCMNetThrdClass::Retrieve;
///     job->SetStudyInfoArray(rows);
///     job->OnTerminate = [](TDCMNetThrdClass& job) { ... job.Success() ... };
///     TDcmNetThreadHandler::Instance().Add(job);
class TDCMNetThrdClass : public TLoggableObject {
public:
    enum Kind {
        Retrieve = 0,    ///< the ticked rows, each from the node it was found on
        Send = 1,        ///< files, or the ticked rows of the local database
        LocalPrior = 3,  ///< a prior study, named by StudyInstanceUID; without IP it is here already
        Prior = 4,
        Move = 5  ///< the ticked rows from the job's node to DestinationAET
    };

    TDCMNetThrdClass();
    ~TDCMNetThrdClass() override;

    int ProcessType = Retrieve;
    QString IP, Port;          ///< address of the node; a retrieve takes it from its rows
    QString ServerAlias;       ///< the node's name for people
    QString DestinationAET;    ///< the title that a retrieve or move sends to; empty: the calling title
    QString DestinationAlias;  ///< the name for people of the node that a move sends to
    QString StudyInstanceUID;
    QString DatabasePath;  ///< the image box, for a send of rows
    /// The files of the rows to send, as the database lists them. A missing one is reported as a failure.
    /// Other files in the image box folders of the rows are sent, too, and are in this list after the job.
    QStringList ListedFiles;
    QString PreferredTransferSyntax;
    bool AlwaysReload = false;        ///< retrieve also what is local
    bool NoFindBeforeMove = false;    ///< do not ask for the series of a study first
    bool SeriesLevelMove = false;     ///< retrieve series by series
    bool SendCompleteSeries = false;  ///< one association for each series of a row
    bool OwnerReports = false;        ///< the owner tells the user about failures, so nobody else does
    TStoreSettings StoreSettings;     ///< a copy of the application's, made with the job
    /// Called on the UI thread when the job has ended. An owner that is deleted earlier must reset it.
    std::function<void(TDCMNetThrdClass&)> OnTerminate;
    /// OnUnits reports the units of the job, OnMove the images of the move under way. Called on the UI
    /// thread, not for every image, but always for the last.
    std::function<void(int position, int maximum)> OnUnits, OnMove;

    /// AE titles are padded to 16 characters. A retrieve sets the remote title to that of each row's node.
    void SetLocalAET(const QString& title);
    QString LocalAET() const;
    void SetRemoteAET(const QString& title);
    QString RemoteAET() const;

    /// Sets the rows to work on and clears Filenames.
    void SetStudyInfoArray(const TArrStudyInfo& rows);
    const TArrStudyInfo& StudyInfoArray() const { return FStudyInfoArray; }
    /// The files to send.
    void SetFilenames(const QStringList& List) { FFilenames = List; }
    const QStringList& Filenames() const { return FFilenames; }

    bool IsRetrieveThread() const { return ProcessType == Retrieve || IsPriorStudyThread(); }
    bool IsPriorStudyThread() const { return ProcessType == LocalPrior || ProcessType == Prior; }

    int Id() const { return m_id; }  ///< from 1 up, given by the queue; the number in the log
    TJobState State() const;
    int JobCount() const { return FJobCount; }  ///< units of work: studies, series or files
    int JobsDone() const { return FJobsDone; }  ///< units begun
    /// Images that have arrived, and how many are expected as far as known.
    int ImagesDone() const { return m_client.ImagesDone() - m_imagesAstray; }
    int ImagesExpected() const { return std::max(m_imagesPlanned.load(), m_client.ImagesExpected()); }
    int CurrentSerCount() const { return FCurrentSerCount; }  ///< highest series index of the present study
    QString CurrentSUID() const;
    /// The series that the retrieve of the present study brings; empty when the node was not asked for them.
    QList<TSeriesInfo> CurrentSeries() const;
    QString CurrentSERInstUID() const;
    /// For each retrieved study whose series are in another study here, since somebody has merged or
    /// renumbered them: the UID of that other study.
    QHash<QString, QString> Joined() const;
    QDateTime StartTime() const;               ///< invalid while the job waits
    bool Success() const { return FSuccess; }  ///< false once anything has failed
    bool AbortAssociation() const { return FAbort; }
    /// Whether a retrieve has got neither an answer nor an image of its study for minutes. It goes on, since
    /// archives on tape take their time.
    bool IsSilent() const { return m_isSilent; }
    QList<TJobFailure> Failures() const;

    /// A new job with the same rows, files and settings, but without the owner's handlers. Its nodes are as
    /// the settings have them now, since a wrong address can have been corrected.
    std::shared_ptr<TDCMNetThrdClass> Again() const;

    /// Stops the job: the request under way is cancelled, no other begins.
    void Abort();
    /// Pauses the job or lets it go on. Before a pause a retrieve finishes the study or series under way, and
    /// a send the file under way.
    void SetPaused(bool isPaused);

private:
    friend class TDcmNetThreadHandler;
    friend class JobRun;

    struct Gauge {
        std::atomic<int> position = 0, maximum = 0;
        std::atomic<bool> isChanged = false;
        void Set(int newPosition, int newMaximum);
        void Deliver(const std::function<void(int, int)>& show);
    };

    void Run();  ///< does the work, on the job's thread; throws nothing
    void DeliverProgress();
    bool MayGoOn();  ///< waits while the job is paused; false when it shall end

    TArrStudyInfo FStudyInfoArray;
    QStringList FFilenames;
    TDCMNetClass m_client;

    /// Knows which studies are incomplete; null unless the job is a retrieve.
    std::shared_ptr<PartialStudies> m_parts;
    int m_id = 0;
    bool m_isDropped = false;  ///< nobody is told when the job ends; UI thread
    bool m_isSilent = false;   ///< what IsSilent returns; UI thread
    QElapsedTimer m_sinceImage;
    std::atomic<TJobState> m_state = jsWaiting;
    std::atomic<int> FJobCount = 0, FJobsDone = 0, FCurrentSerCount = 0;
    std::atomic<int> m_imagesPlanned = 0;  ///< images that a send will send
    /// Images that a retrieve's archive reports as sent, but that are not here.
    std::atomic<int> m_imagesAstray = 0;
    std::atomic<bool> FSuccess = true, FAbort = false, m_isPaused = false;
    Gauge m_units, m_move;

    mutable std::mutex m_lock;  ///< guards the members below
    std::condition_variable m_resumed;
    QString FLocalAET, FRemoteAET, FCurrentSUID, FCurrentSERInstUID;
    QList<TSeriesInfo> m_currentSeries;
    QHash<QString, QString> m_joined;
    QDateTime FStartTime;
    QList<TJobFailure> m_failures;
};
