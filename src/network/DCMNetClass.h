#pragma once

#include <QDateTime>
#include <QElapsedTimer>
#include <QHash>
#include <QRegularExpression>
#include <QSet>
#include <QStringList>
#include <atomic>
#include <functional>
#include <mutex>

#include "core/LoggableObject.h"
#include "database/StudyInfo.h"
#include "network/TagExposition.h"
#include "toolkit/tolvane_api.h"

class AnswerValues;
class INetworkHistory;
class QueryKeys;

/// How objects are sent, as the settings say.
struct TStoreSettings {
    bool CreateNewSOPInstanceUID = false;
    bool ConvertToSecondaryCapture = false;
    bool SetSingleTransferSyntaxSOPPairs = false;
    bool AlwaysOfferLEI = false;
    int JPEGLossyCompressionQuality = 80;
    int J2KLossyCompressionRatio = 4;

    /// The settings of the application, or the values above when it has none. UI thread.
    static TStoreSettings Current();
};

/// A film of one picture. Texts that are empty and densities of 65535 are left to the printer.
struct TPrintConfig {
    quint16 NumberOfCopies = 1;
    quint16 MinDensity = 65535;
    quint16 MaxDensity = 65535;
    QString PrintPriority;
    QString MediumType;
    QString FilmDestination;
    QString DisplayFormat;  ///< not sent
    QString FilmOrientation;
    QString Magnification;
    QString FilmSize;
    QString BorderDensity;  ///< in capitals when it is sent, like EmptyImageDensity
    QString Trim;
    QString EmptyImageDensity;
    QString RequestedDecimateCropBehavior;
    bool UseRequestedImageSize = false;
    double RequestedImageSize = 0;
};

/// The filter of a worklist search. Only the fields above the empty line are sent.
struct TWorklistItem {
    QString PatName, PatID, AccNo, ReqPhysician, PatBD, PatSex;
    QString SPPDescription, SPPStartTime, SPPStartDate, SPPModality, SPPAETitle, SPPStationName;

    QString MedicalAlerts, ContrastAllergies, StudyInstanceUID, RequestedProcedureDescription, SPPPhysName,
        SPPReqContrAgent, SPPProcId, SPPLocation, SPPPreMed, ReqProcID, ReqPriority;
};

/// The DICOM network client: one object talks to one node at a time.
///
/// Every request runs on the calling thread and returns when the node has answered, or has not within the
/// toolkit's time limits: never call one on the UI thread. A failure gives false, a line in the log, and the
/// reason in LastError. One thread uses an object at a time; only Cancel may come from another. To send
/// objects, create it on the UI thread or set StoreSettings.
class TDCMNetClass : public TLoggableObject {
public:
    /// Gets the number of images moved or sent so far, on the thread of the request. `maximum` is 0 while it
    /// is unknown.
    using TProgress = std::function<void(int position, int maximum)>;
    /// Called for each file: `problem` is empty when the node has taken it. Returning false ends the request,
    /// and the other files stay unsent.
    using TFileSent = std::function<bool(const QString& path, const QString& problem)>;

    TDCMNetClass();
    ~TDCMNetClass() override;
    TDCMNetClass(const TDCMNetClass&) = delete;
    TDCMNetClass& operator=(const TDCMNetClass&) = delete;

    /// Gets the finished requests of windows. Null when nobody keeps a history.
    static INetworkHistory* History;

    /// The address of the node. AE titles are padded to 16 characters.
    QString IP, Port;
    QString ServerAlias;  ///< the node's name for people
    QString LocalAET() const { return FlocalAET; }
    void SetLocalAET(const QString& title);
    QString RemoteAET() const { return FRemoteAET; }
    void SetRemoteAET(const QString& title);

    QString DefaultCharacterSet() const;  ///< character set of queries; "ISO_IR 100" unless set
    void SetDefaultCharacterSet(const QString& name) { FDefaultCharacterSet = name; }
    QString FilterModality;     ///< "CT", or several joined by "\"; checked on the answers too
    QString FilterDescription;  ///< set by FindSCUStudy from its filter
    TStoreSettings StoreSettings;

    /// Finds the studies that fit the filter. The filter's texts are sent as they are, so they may hold
    /// wildcards and ranges. Each entry of LocalDB tells of a study in the local database: its UID and
    /// ":locked", ":read", ":local" or ":PresState". After a failure QueryResult holds the studies that had
    /// arrived.
    bool FindSCUStudy(const TStudyInfo& Filter, TArrStudyInfo& QueryResult, const QStringList& LocalDB = {});
    /// Finds the series of one study. They replace QueryResult.Series.
    bool FindSCUSeries(const TSeriesInfo& Filter, TStudyInfo& QueryResult);
    /// Finds the images of one series. They replace QueryResult.Images.
    bool FindSCUImage(const TImageInfo& Filter, TSeriesInfo& QueryResult);
    /// Finds the studies that have series of this institution. Each gets the institution names that were
    /// found.
    bool FindSUIDsByInstitutionName(const QString& InstitutionName,
                                    QHash<QString, QStringList>& StudyInstanceUIDs);
    bool FindWorklist(TWorklistItem Filter, TArrStudyInfo& QueryResult);
    /// Called during FindSCUStudy with the rows that are new, at most 20 times a second, on the thread of the
    /// request.
    std::function<void(const TArrStudyInfo& rows)> OnRows;

    /// Makes the node send the study, or one series of it, to DestAET, or to LocalAET when that is empty.
    /// False when any image failed, or the node has none.
    bool MoveSCUStudy(const QString& SUID, const TProgress& ProgBar, const QString& DestAET);
    bool MoveSCUSeries(const QString& SUID, const QString& SerInstUID, const TProgress& ProgBar,
                       const QString& DestAET);
    /// For a progress over several moves: each fills one of Parts + 1 equal slices of 1000. From now on moves
    /// fill the slice at Index, counted from 0.
    void StaticProgressbarMode(int Parts, int Index);
    void LeaveStaticProgressbarMode() { FStatProgBarMode = false; }

    /// Sends a file, or all files of a folder and its subfolders. With an empty syntax none is preferred.
    bool StoreSCU(const QString& Path, const QString& PreferredTransferSyntax, bool AlwaysOfferLEI,
                  const TProgress& ProgBar = {});
    /// Sends files over one association. OnFile is called for each, also for files that are missing or cut
    /// off; these are not sent.
    bool StoreFiles(const QStringList& Paths, const QString& PreferredTransferSyntax, bool AlwaysOfferLEI,
                    const TFileSent& OnFile = {}, const TProgress& ProgBar = {});
    /// Prints a DICOM image file.
    bool DicomPrint(const QString& Filename, const TPrintConfig& Config);
    /// Asks whether the node answers at all.
    bool EchoSCU();

    /// Ends the request under way within seconds, and refuses later ones. From any thread.
    void Cancel();

    /// Why the last request failed: "Called AE title not recognized". Empty after success.
    QString LastError() const { return m_lastError; }
    /// The LastError of a move for which the node has sent nothing.
    static constexpr const char* NoSuchImages = "The node has no such images";
    /// Whether the other side took the last request but refused a value in it. Asking again is no use.
    bool IsValueRefused() const {
        return m_lastStatus == 0x0105 || m_lastStatus == 0x0106 || m_lastStatus == 0xB604 ||
               m_lastStatus == 0xB60A;  // 0xB604, 0xB60A: the picture is printed smaller than asked
    }
    /// Whether the film may have been exposed although the last print failed: the printer was told to expose
    /// it and has not reported a failure.
    bool MayBeExposed() const { return m_mayBeExposed; }
    /// The node for people: "Night archive (NIGHTSTORE, 10.20.4.12:104)".
    QString NodeDescription() const;

    /// How many images all moves and sends of this object have transferred, and how many are expected. The
    /// number for a move is known from the node's first answer on. From any thread.
    int ImagesDone() const { return m_imagesDone; }
    int ImagesExpected() const { return m_imagesExpected; }
    /// The time since the last request began, or since the node last reported an image. From any thread.
    std::chrono::milliseconds SilentFor() const {
        return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - m_lastAnswer.load());
    }

    /// Facts about the last request, for the history.
    int JobCount() const { return FJobCount; }
    int JobsDone() const { return FJobsDone; }
    int ProcessType() const { return FProctype; }  ///< 6 a query, 2 a print
    QDateTime StartTime() const { return FStartTime; }
    bool Success() const { return FSuccess; }
    /// 1 when the last query could not be built: the filter does not fit the character set.
    int LastStatusFindSCUStudy() const { return FLastStatusFindSCUStudy; }

private:
    using Clock = std::chrono::steady_clock;
    class CurrentRequest;
    template <void (TDCMNetClass::*Handler)()>
    static void Callback();

    void BeginQuery();
    bool Find(const QueryKeys& keys, const char16_t* model, TolvaneCallback answer);
    bool EndQuery(bool isDone);
    bool RefuseFilter();
    void KeepMarks(const QStringList& LocalDB);
    void Mark(TStudyInfo& row) const;
    bool IsWanted(const AnswerValues& answer) const;
    void FindStudyCallback();
    void FindSeriesCallback();
    void FindImageCallback();
    void FindWorklistCallback();
    void DeliverNewRows();

    bool Move(const QString& level, const QString& SUID, const QString& SerInstUID, const TProgress& ProgBar,
              const QString& DestAET);
    void MoveCallback();
    void BeginImages(int expected);
    void CountImages(int done, int all);
    void SetUp(IDcmStoreScu& sender, const QString& PreferredTransferSyntax, bool AlwaysOfferLEI) const;
    bool Store(IDcmStoreScu& sender);
    void StoreCallback();

    /// Whether a request can be made. If not, LastError has the reason.
    bool MayStart(const void* request, const QString& source);
    /// Keeps and logs the reason why a request has failed.
    bool Fail(const QString& reason, const QString& source);
    /// Returns `isDone`. If it is false, keeps and logs the toolkit's reason.
    bool Conclude(bool isDone, const QString& source);

    QString FDefaultCharacterSet;
    QString FlocalAET, FRemoteAET;
    int FJobCount = 0, FJobsDone = 0, FProctype = 0;
    int FLastStatusFindSCUStudy = 0;
    bool FSuccess = false;
    QDateTime FStartTime;
    QString m_lastError;
    quint32 m_lastStatus = 0;  ///< status that the node gave when a request failed last
    bool m_mayBeExposed = false;

    TagExposition m_exposition;
    TFindResponse FFindResponse = {};
    TMoveResponse FMoveResponse = {};
    TStoreResponse m_storeResponse = {};
    QMultiHash<QString, QString> m_localMarks;  ///< the entries of LocalDB in a study query: UID and mark
    QRegularExpression m_descriptionPattern;
    TArrStudyInfo FQueryResults;
    QSet<QString> m_answered;  ///< study, patient and modalities of each answer
    qsizetype m_rowsDelivered = 0;
    QElapsedTimer m_lastDelivery;
    TProgress FProgBar;
    /// The most images that the node has reported during this move. Some nodes count back to 0 in their last
    /// answer.
    int m_mostCompleted = 0;
    bool FStatProgBarMode = false;
    int FStatParts = 0, FStatPos = 0;
    TFileSent m_onFile;
    /// Images that earlier requests have transferred, and images that this one is expected to transfer.
    int m_imagesBefore = 0, m_imagesAnnounced = 0;
    int m_imagesLost = 0;  ///< images that earlier moves announced and did not bring
    std::atomic<int> m_imagesDone = 0, m_imagesExpected = 0;
    std::atomic<Clock::time_point> m_lastAnswer = Clock::now();

    std::atomic<bool> m_isCancelled = false;
    std::mutex m_requestLock;   ///< guards m_request
    void* m_request = nullptr;  ///< the toolkit's object while its request runs
};
