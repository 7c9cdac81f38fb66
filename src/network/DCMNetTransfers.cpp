// The requests of the network client that move images.
#include <QFileInfo>
#include <algorithm>
#include <cmath>

#include "codec/FileStructure.h"
#include "dicom/DICOM.h"
#include "dicom/DatasetTags.h"
#include "network/CurrentRequest.h"

namespace {

constexpr auto studyRootMove = u"1.2.840.10008.5.1.4.1.2.2.2";
constexpr auto grayscalePrint = u"1.2.840.10008.5.1.1.9";
constexpr int gaugeMaximum = 1000;
// The value of a count that the node has left out of its answer.
constexpr quint16 notTold = 65535;
constexpr quint16 warnings = 0xB000;  // 0xB000 to 0xBFFF

const char16_t* asUtf16(const QString& text) {
    return reinterpret_cast<const char16_t*>(text.utf16());
}

// Turns a count that was left out into 0, so that it can be added; otherwise it would add 65535
// images.
int told(quint16 count) {
    return count == notTold ? 0 : count;
}

}  // namespace

bool TDCMNetClass::MoveSCUStudy(const QString& SUID, const TProgress& ProgBar, const QString& DestAET) {
    return Move("Study", SUID, {}, ProgBar, DestAET);
}

bool TDCMNetClass::MoveSCUSeries(const QString& SUID, const QString& SerInstUID, const TProgress& ProgBar,
                                 const QString& DestAET) {
    return Move("Series", SUID, SerInstUID, ProgBar, DestAET);
}

// Maps one request onto a share of a bar that runs to 1000. The extra part keeps the divisor above
// zero for Parts = 0. With Parts = 4 a share is 1000 / 5 = 200, and Index = 2 starts at 400.
void TDCMNetClass::StaticProgressbarMode(int Parts, int Index) {
    FStatProgBarMode = true;
    FStatParts = Parts + 1;
    FStatPos = Index;
}

// Starts the counts of a new request on top of those of the requests before it, so the totals go
// on growing from one request to the next.
void TDCMNetClass::BeginImages(int expected) {
    m_imagesBefore = m_imagesDone;
    m_imagesAnnounced = expected;
    CountImages(0, expected);
}

void TDCMNetClass::CountImages(int done, int all) {
    m_lastAnswer = Clock::now();
    m_imagesDone = m_imagesBefore + done;
    // The larger of the two counts is taken, so a later, smaller answer does not shrink the total.
    // With 97 images before, 3 lost and 50 announced, 97 + 3 + 50 = 150 are expected.
    m_imagesExpected = m_imagesBefore + m_imagesLost + std::max(all, m_imagesAnnounced);
}

// Asks the node to send a study, or one series when SerInstUID is given, to DestAET. MoveCallback
// notes the counts of the answers while the request runs; afterwards the final status and those
// counts together decide on success.
bool TDCMNetClass::Move(const QString& level, const QString& SUID, const QString& SerInstUID,
                        const TProgress& ProgBar, const QString& DestAET) {
    const QString source = "MoveSCU";
    const std::unique_ptr<IDcmMoveScu, ToolkitDeleter> mover(TDICOM::GetInstance()->CreateMoveScu());
    if (!MayStart(mover.get(), source)) return false;
    const DatasetPtr query = NewDataset();
    SetTagString(*query, TTagArray{0x0008, 0x0052}, level.toUpper());
    SetTagString(*query, TTagArray{0x0020, 0x000D}, SUID);
    if (!SerInstUID.isEmpty()) SetTagString(*query, TTagArray{0x0020, 0x000E}, SerInstUID);

    FProgBar = ProgBar;
    m_mostCompleted = 0;
    // Images that earlier requests announced but did not bring stay in the expected total: 100
    // expected and 97 done give 3. This must come before BeginImages, which overwrites the
    // expected count.
    m_imagesLost = m_imagesExpected - m_imagesDone;
    BeginImages(0);
    FMoveResponse = {};
    // Starts as left out, not as 0, so that the last check can tell a node that reported no
    // completed images from one that gave no count.
    FMoveResponse.numberOfCompletedSubOperations = notTold;
    mover->SetAbstractSyntax(studyRootMove);
    mover->SetCallback(Callback<&TDCMNetClass::MoveCallback>, &FMoveResponse, 1);
    mover->SetDataset(query.get());
    mover->SetMoveDestination(asUtf16(DestAET.trimmed().isEmpty() ? FlocalAET : DestAET));
    const CurrentRequest current(*this, mover.get());
    if (!mover->Move(asUtf16(FlocalAET), asUtf16(FRemoteAET), asUtf16(IP), quint16(Port.trimmed().toUInt())))
        return Conclude(false, source);
    // "Warning" says that some images have failed, or only that some were taken with a remark.
    const quint16 status = mover->GetMoveStatus();
    // The top four bits name the class of a status: 0xB007 & 0xF000 is 0xB000, a warning, while
    // 0xA702 gives 0xA000, a failure.
    const bool isWarning = (status & 0xF000) == warnings;
    const int failed = FMoveResponse.numberOfFailedSubOperations;
    if (status != 0 && (!isWarning || (failed == 0 && FMoveResponse.numberOfWarningSubOperations == 0))) {
        const QString text = DimseStatusToStr(status);
        if (!text.isEmpty() && !m_isCancelled) GetLogger()->LogError("Move " + level + " Status " + text);
        return Conclude(false, source);
    }
    if (failed > 0) return Fail(QStringLiteral("%1 images could not be moved").arg(failed), source);
    // A node that does not know the study reports success, too.
    if (FMoveResponse.numberOfCompletedSubOperations != notTold && m_mostCompleted == 0)
        return Fail(NoSuchImages, source);
    return true;
}

void TDCMNetClass::MoveCallback() {
    const int completed = told(FMoveResponse.numberOfCompletedSubOperations);
    m_mostCompleted = std::max(m_mostCompleted, completed + FMoveResponse.numberOfWarningSubOperations);
    // A node may leave out the remaining count in its last answer, so the largest sum so far is
    // kept. 40 completed, 1 failed and 59 remaining make 100; a final answer with 60 completed, 1
    // failed and no remaining count makes 61, and the total stays at 100.
    m_imagesAnnounced =
        std::max(m_imagesAnnounced, completed + told(FMoveResponse.numberOfWarningSubOperations) +
                                        told(FMoveResponse.numberOfFailedSubOperations) +
                                        told(FMoveResponse.numberOfRemainingSubOperations));
    CountImages(m_mostCompleted, m_imagesAnnounced);
    if (!FProgBar) return;
    const int all = m_imagesAnnounced;
    // Without a total no share can be computed, since it is divided by all; the plain counts are
    // passed on instead.
    if (!FStatProgBarMode || all == 0) {
        FProgBar(completed, all);
        return;
    }
    const double step = double(gaugeMaximum) / FStatParts;
    // With a step of 200 and FStatPos = 2, 30 of 60 images give 100 + 400 = 500. An index beyond
    // the parts is held at the maximum below.
    const double position = std::nearbyint(step * completed / all) + std::nearbyint(FStatPos * step);
    FProgBar(std::min(int(position), gaugeMaximum), gaugeMaximum);
}

void TDCMNetClass::SetUp(IDcmStoreScu& sender, const QString& PreferredTransferSyntax,
                         bool AlwaysOfferLEI) const {
    sender.InitEncoder(StoreSettings.CreateNewSOPInstanceUID, StoreSettings.ConvertToSecondaryCapture);
    sender.AlwaysOfferLEI(AlwaysOfferLEI);
    sender.SetSingleTransferSyntaxSOPPairs(StoreSettings.SetSingleTransferSyntaxSOPPairs);
    sender.AddTransferSyntaxUID(asUtf16(PreferredTransferSyntax.trimmed()));
    sender.SetJpegLossyQuality(quint32(StoreSettings.JPEGLossyCompressionQuality));
    sender.SetJ2kRatio(quint32(StoreSettings.J2KLossyCompressionRatio));
}

bool TDCMNetClass::StoreSCU(const QString& Path, const QString& PreferredTransferSyntax, bool AlwaysOfferLEI,
                            const TProgress& ProgBar) {
    const QFileInfo path(Path);
    // Whatever is not a folder goes to StoreFiles, even a path that does not exist, since that
    // method works out the reason and reports it.
    if (!path.isDir()) return StoreFiles({Path}, PreferredTransferSyntax, AlwaysOfferLEI);
    const std::unique_ptr<IDcmStoreScu, ToolkitDeleter> sender(TDICOM::GetInstance()->CreateStoreScu());
    if (!MayStart(sender.get(), "StoreSCU")) return false;
    SetUp(*sender, PreferredTransferSyntax, AlwaysOfferLEI);
    // Drops the handler of an earlier StoreFiles, which StoreCallback would otherwise call for the
    // files of this folder.
    m_onFile = {};
    FProgBar = ProgBar;
    if (sender->AddFolder(asUtf16(Path), true) == 0) return Fail("No DICOM files in " + Path, "StoreSCU");
    BeginImages(int(sender->GetFileCount()));
    return Store(*sender);
}

// Sends the readable files and reports the others, so one bad file does not hold up the rest, but
// the result is then false. A bad file goes to OnFile with its problem before anything is sent;
// StoreCallback calls the same handler while the request runs.
bool TDCMNetClass::StoreFiles(const QStringList& Paths, const QString& PreferredTransferSyntax,
                              bool AlwaysOfferLEI, const TFileSent& OnFile, const TProgress& ProgBar) {
    const std::unique_ptr<IDcmStoreScu, ToolkitDeleter> sender(TDICOM::GetInstance()->CreateStoreScu());
    if (!MayStart(sender.get(), "StoreSCU")) return false;
    SetUp(*sender, PreferredTransferSyntax, AlwaysOfferLEI);
    m_onFile = OnFile;
    BeginImages(int(Paths.size()));
    FProgBar = ProgBar;
    QString unreadable;
    for (const QString& path : Paths) {
        if (m_isCancelled) return Conclude(false, "StoreSCU");
        const QString missing = QString::fromStdString(FileStructure::missingPart(path.toStdString()));
        if (missing.isEmpty() && sender->AddFile(asUtf16(path))) continue;
        // Existence is tested first, so that an absent file is not called damaged.
        const QString problem = !QFileInfo::exists(path) ? "No such file"
                                : missing.isEmpty()      ? "No DICOM file"
                                                         : "The file is cut off or damaged";
        unreadable = problem + ": " + path + (missing.isEmpty() ? "" : " (" + missing + ')');
        GetLogger()->LogError(unreadable, "StoreSCU");
        // A false from the handler stops everything: the files added so far are not sent either.
        if (OnFile && !OnFile(path, problem)) return false;
    }
    // Without a file to send no request is made. An empty list thus succeeds, while a list of
    // nothing but bad files fails by the test of unreadable below.
    const bool isStored = sender->GetFileCount() == 0 || Store(*sender);
    if (!unreadable.isEmpty() && m_lastError.isEmpty()) m_lastError = unreadable;
    return isStored && unreadable.isEmpty();
}

bool TDCMNetClass::Store(IDcmStoreScu& sender) {
    m_storeResponse = {};
    sender.SetCallback(Callback<&TDCMNetClass::StoreCallback>, &m_storeResponse, 1);
    const CurrentRequest current(*this, &sender);
    return Conclude(
        sender.Store(asUtf16(FlocalAET), asUtf16(FRemoteAET), asUtf16(IP), quint16(Port.trimmed().toUInt())),
        "StoreSCU");
}

void TDCMNetClass::StoreCallback() {
    const quint16 status = m_storeResponse.status;
    QString problem;
    // A warning such as 0xB000 means that the node has stored the image, so problem stays empty as
    // for status 0.
    if (status != 0 && (status & 0xF000) != warnings) {
        problem = TDICOM::GetInstance()->GetRequestError();
        if (problem.isEmpty()) problem = QStringLiteral("Status 0x%1").arg(status, 4, 16);
    }
    CountImages(int(m_storeResponse.sent), int(m_storeResponse.total));
    // The bar counts failed images as dealt with, the image count does not: 7 sent and 2 failed of
    // 10 show 9 of 10 but add 7 images.
    if (FProgBar) FProgBar(int(m_storeResponse.sent + m_storeResponse.failed), int(m_storeResponse.total));
    const bool goesOn = !m_onFile || m_onFile(QString::fromUtf16(m_storeResponse.filename), problem);
    // Store has not returned yet, so the files that are left can be stopped just by cancelling the
    // request from within its callback.
    if (!goesOn || m_isCancelled) TDICOM::GetInstance()->CancelRequest(m_request);
}

bool TDCMNetClass::DicomPrint(const QString& Filename, const TPrintConfig& Config) {
    FStartTime = QDateTime::currentDateTime();
    FProctype = 2;
    FJobCount = FJobsDone = 1;
    // Success starts as false, so a print that MayStart refuses also ends in the error log below.
    FSuccess = m_mayBeExposed = false;
    TPrintResponse exposure = {};  // filled once the printer was told to expose the film
    const std::unique_ptr<IDcmPrintScu, ToolkitDeleter> printer(TDICOM::GetInstance()->CreatePrintScu());
    if (MayStart(printer.get(), "PRINT")) {
        printer->SetAbstractSyntax(grayscalePrint);
        printer->UsePrinterSopBeforePrint(true);
        printer->SetFilmSession(asUtf16(QString::number(Config.NumberOfCopies)),
                                asUtf16(Config.PrintPriority), asUtf16(Config.MediumType),
                                asUtf16(Config.FilmDestination));
        printer->SetFilmBox(asUtf16(Config.FilmOrientation), asUtf16(Config.FilmSize),
                            asUtf16(Config.Magnification), asUtf16(Config.BorderDensity.toUpper()),
                            asUtf16(Config.EmptyImageDensity.toUpper()), Config.MinDensity, Config.MaxDensity,
                            asUtf16(Config.Trim));
        printer->SetImageBox(asUtf16(Filename), Config.UseRequestedImageSize,
                             asUtf16(QString::number(Config.RequestedImageSize, 'g', 8)),
                             asUtf16(Config.RequestedDecimateCropBehavior));
        printer->SetCallback([] {}, &exposure, 1);
        const CurrentRequest current(*this, printer.get());
        FSuccess = Conclude(printer->Print(asUtf16(FlocalAET), asUtf16(FRemoteAET), asUtf16(IP),
                                           quint16(Port.trimmed().toUInt())),
                            "PRINT");
        // The print failed as a whole, but a page had been exposed without an error, so a film may
        // come out all the same and a second try could give a duplicate.
        m_mayBeExposed = !FSuccess && exposure.currentpage > 0 && exposure.status == 0;
    }
    if (FSuccess) {
        GetLogger()->Log(LOG_BASIC, "PRINT", "DICOM print association successful");
    } else {
        GetLogger()->LogError("DICOM printscu association failed", "PRINT");
        GetLogger()->Log(LOG_BASIC, "PRINT", "Closed.\r\nTask processed with errors");
    }
    return FSuccess;
}

bool TDCMNetClass::EchoSCU() {
    const QString source = "EchoSCU";
    const std::unique_ptr<IDcmEchoScu, ToolkitDeleter> echo(TDICOM::GetInstance()->CreateEchoScu());
    if (!MayStart(echo.get(), source)) return false;
    const CurrentRequest current(*this, echo.get());
    return Conclude(
        echo->Echo(asUtf16(FlocalAET), asUtf16(FRemoteAET), asUtf16(IP), quint16(Port.trimmed().toUInt())),
        source);
}
