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

    /// Those of the application; the values above while it has no settings. UI thread.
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
    QString DisplayFormat;  ///< carried, not sent
    QString FilmOrientation;
    QString Magnification;
    QString FilmSize;
    QString BorderDensity;  ///< sent in capitals, as the next one
    QString Trim;
    QString EmptyImageDensity;
    QString RequestedDecimateCropBehavior;
    bool UseRequestedImageSize = false;
    double RequestedImageSize = 0;
};

/// What is asked of a worklist. Only the first group is sent.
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
/// reason in LastError. One thread uses an object at a time; only Cancel may come from another. Create it on
/// the UI thread, or set StoreSettings, where objects are to be sent.
class TDCMNetClass : public TLoggableObject {
public:
    /// Images moved or sent so far, on the thread of the request. A maximum of 0: nothing to count yet.
    using TProgress = std::function<void(int position, int maximum)>;
    /// The node has taken a file, or there was a problem. False ends the request: the other files stay
    /// unsent.
    using TFileSent = std::function<bool(const QString& path, const QString& problem)>;

    TDCMNetClass();
    ~TDCMNetClass() override;
    TDCMNetClass(const TDCMNetClass&) = delete;
    TDCMNetClass& operator=(const TDCMNetClass&) = delete;

    /// Gets the finished requests of windows; null: nobody keeps a history.
    static INetworkHistory* History;

    /// The node. Titles are kept as 16 characters.
    QString IP, Port;
    QString ServerAlias;  ///< its name for people
    QString LocalAET() const { return FlocalAET; }
    void SetLocalAET(const QString& title);
    QString RemoteAET() const { return FRemoteAET; }
    void SetRemoteAET(const QString& title);

    QString DefaultCharacterSet() const;  ///< of queries; "ISO_IR 100" unless set
    void SetDefaultCharacterSet(const QString& name) { FDefaultCharacterSet = name; }
    QString FilterModality;     ///< "CT", or several joined by "\"; checked on the answers too
    QString FilterDescription;  ///< set by FindSCUStudy from its filter
    TStoreSettings StoreSettings;

    /// Studies that fit the filter, whose texts are sent as they are (wildcards, ranges). LocalDB says what
    /// the local database knows: a Study Instance UID and ":locked", ":read", ":local" or ":PresState". After
    /// a failure QueryResult holds what had arrived.
    bool FindSCUStudy(const TStudyInfo& Filter, TArrStudyInfo& QueryResult, const QStringList& LocalDB = {});
    /// The series of one study replace QueryResult.Series.
    bool FindSCUSeries(const TSeriesInfo& Filter, TStudyInfo& QueryResult);
    /// The images of one series replace QueryResult.Images.
    bool FindSCUImage(const TImageInfo& Filter, TSeriesInfo& QueryResult);
    /// Adds to each study that has series of this institution the names found.
    bool FindSUIDsByInstitutionName(const QString& InstitutionName,
                                    QHash<QString, QStringList>& StudyInstanceUIDs);
    bool FindWorklist(TWorklistItem Filter, TArrStudyInfo& QueryResult);
    /// Called during FindSCUStudy with the rows that are new, at most 20 times a second, on the thread of the
    /// request.
    std::function<void(const TArrStudyInfo& rows)> OnRows;

    /// The node sends the study, or one series of it, to DestAET; empty: to LocalAET. False when anything of
    /// it failed, and when the node has nothing of it.
    bool MoveSCUStudy(const QString& SUID, const TProgress& ProgBar, const QString& DestAET);
    bool MoveSCUSeries(const QString& SUID, const QString& SerInstUID, const TProgress& ProgBar,
                       const QString& DestAET);
    /// From now on each move fills one of Parts + 1 slices of a progress of 1000: the one at Index.
    void StaticProgressbarMode(int Parts, int Index);
    void LeaveStaticProgressbarMode() { FStatProgBarMode = false; }

    /// Sends a file, or all files of a folder and those below it. An empty syntax: none is preferred.
    bool StoreSCU(const QString& Path, const QString& PreferredTransferSyntax, bool AlwaysOfferLEI,
                  const TProgress& ProgBar = {});
    /// Sends files over one association. OnFile hears of each, also of those that are missing or cut off:
    /// these are not sent.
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
    /// That of a move for which the node has sent nothing.
    static constexpr const char* NoSuchImages = "The node has no such images";
    /// The other side took the request, but not a value in it: asking again is no use.
    bool IsValueRefused() const {
        return m_lastStatus == 0x0105 || m_lastStatus == 0x0106 || m_lastStatus == 0xB604 ||
               m_lastStatus == 0xB60A;  // prints it smaller than asked
    }
    /// The last print has failed after the printer was told to expose the film, and it has not said that it
    /// did not.
    bool MayBeExposed() const { return m_mayBeExposed; }
    /// "Night archive (NIGHTSTORE, 10.20.4.12:104)", to stand in front of it.
    QString NodeDescription() const;

    /// Images of all moves and sends of this object: how many have arrived, and of how many. A move tells its
    /// number with the first answer. From any thread.
    int ImagesDone() const { return m_imagesDone; }
    int ImagesExpected() const { return m_imagesExpected; }
    /// Since the last request began, or the node last told of an image. From any thread.
    std::chrono::milliseconds SilentFor() const {
        return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - m_lastAnswer.load());
    }

    /// Of the last request, for the history.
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

    /// Whether a request can be made at all; the reason against it is then in LastError.
    bool MayStart(const void* request, const QString& source);
    /// Keeps and logs the reason why a request has failed.
    bool Fail(const QString& reason, const QString& source);
    /// The same with what the toolkit says.
    bool Conclude(bool isDone, const QString& source);

    QString FDefaultCharacterSet;
    QString FlocalAET, FRemoteAET;
    int FJobCount = 0, FJobsDone = 0, FProctype = 0;
    int FLastStatusFindSCUStudy = 0;
    bool FSuccess = false;
    QDateTime FStartTime;
    QString m_lastError;
    quint32 m_lastStatus = 0;  ///< of the last request that failed
    bool m_mayBeExposed = false;

    TagExposition m_exposition;
    TFindResponse FFindResponse = {};
    TMoveResponse FMoveResponse = {};
    TStoreResponse m_storeResponse = {};
    QMultiHash<QString, QString> m_localMarks;  ///< of a study query
    QRegularExpression m_descriptionPattern;
    TArrStudyInfo FQueryResults;
    QSet<QString> m_answered;  ///< studies with patient and modalities
    qsizetype m_rowsDelivered = 0;
    QElapsedTimer m_lastDelivery;
    TProgress FProgBar;
    int m_mostCompleted = 0;  ///< some nodes count back to 0 in their last answer
    bool FStatProgBarMode = false;
    int FStatParts = 0, FStatPos = 0;
    TFileSent m_onFile;
    int m_imagesBefore = 0, m_imagesAnnounced = 0;  ///< by earlier requests; of this one
    int m_imagesLost = 0;                           ///< that earlier moves have announced and not brought
    std::atomic<int> m_imagesDone = 0, m_imagesExpected = 0;
    std::atomic<Clock::time_point> m_lastAnswer = Clock::now();

    std::atomic<bool> m_isCancelled = false;
    std::mutex m_requestLock;   ///< guards what follows
    void* m_request = nullptr;  ///< the toolkit's object while its request runs
};
