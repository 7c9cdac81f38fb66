#include "browser/ProgramStart.h"

#include <QApplication>
#include <QDirIterator>
#include <QElapsedTimer>
#include <QFileInfo>
#include <QScreen>
#include <QSessionManager>
#include <QTimer>
#include <QWindow>

#include "browser/ServerWatch.h"
#include "browser/StudyBrowserForm.h"
#include "browser/calls/OutsideCalls.h"
#include "browser/calls/RisInterface.h"
#include "browser/dialogs/KeptReports.h"
#include "browser/dialogs/LogForm.h"
#include "browser/dialogs/ProvidedWindows.h"
#include "browser/dialogs/SplashScreen.h"
#include "companions/RemoteCall.h"
#include "companions/UrlScheme.h"
#include "core/Background.h"
#include "core/Config.h"
#include "core/Dates.h"
#include "core/Logger.h"
#include "database/Archive.h"
#include "database/DatabaseWatch.h"
#include "dicom/DICOM.h"
#include "dicom/EncodedTexts.h"
#include "network/BackgroundRequest.h"
#include "network/DcmNetThreadHandler.h"
#include "platform/Folders.h"
#include "platform/Messages.h"
#include "platform/QuitSignals.h"
#include "ui/Busy.h"
#include "ui/ImageUtils.h"
#include "ui/MessageDialog.h"
#include "ui/Styles.h"
#include "ui/SystemCheck.h"
#include "ui/Vendor.h"
#include "ui/language/Language.h"
#include "ui/language/LanguageCopy.h"
#include "ui/language/Texts.h"
#include "viewer/ViewerForm.h"

using namespace std::chrono_literals;

namespace {

TNyInfo* info() {
    return TConfig::GetInstance()->GetInfo();
}

// The environment variable with the log level of the DICOM toolkit. The server reads it, too.
const char* const toolkitLogVariable = "TESSARO_DCMTKLOG";

// Logs what the DICOM toolkit says in any thread. Lines for which the user has set the variable are always
// logged.
void logToolkitLine(quint32 level, const char16_t* text) {
    constexpr quint32 debug = 10000;
    static const bool isAskedFor = qEnvironmentVariableIsSet(toolkitLogVariable);
    TLogger::getInstance()->Log(isAskedFor       ? LOG_BASIC
                                : level <= debug ? LOG_DEBUG
                                                 : LOG_DICOM,
                                "tolvane", TDICOM::LogLevelToStr(level) + ": " + QString::fromUtf16(text));
}

void connectToolkitLog() {
    constexpr int warnings = 30000;
    bool isNumber = false;
    const int chosen = qEnvironmentVariableIntValue(toolkitLogVariable, &isNumber);
    TDICOM* toolkit = TDICOM::GetInstance();
    for (const char16_t* log : {toolkit->GetLogNameDcmtk(), toolkit->GetLogNameDicom()}) {
        toolkit->ConfigureCallbackAppender(log, &logToolkitLine, u"");
        toolkit->SetLogLevel(log, quint32(isNumber ? chosen : warnings));
    }
}

// Deletes only files that are older than this start, since the others belong to present work or to other
// programs of the suite.
void deleteOlderThan(const QString& folder, const QDateTime& start) {
    QDirIterator files(folder, QDir::Files | QDir::Hidden | QDir::System, QDirIterator::Subdirectories);
    while (files.hasNext()) {
        files.next();
        if (files.fileInfo().lastModified() < start) QFile::remove(files.filePath());
    }
}

// Shows a window and waits until it is painted, before work begins that would prevent this.
void showNow(QWidget& window) {
    constexpr int longestWait = 300;  // ms
    window.show();
    QElapsedTimer since;
    since.start();
    QTimer wakeUp;  // ends a wait without events
    wakeUp.start(longestWait);
    while (!window.windowHandle()->isExposed() && !since.hasExpired(longestWait))
        QCoreApplication::processEvents(QEventLoop::ExcludeUserInputEvents | QEventLoop::WaitForMoreEvents);
    window.repaint();
}

}  // namespace

ProgramStart::ProgramStart(Furnish furnish) : m_furnish(std::move(furnish)) {}

ProgramStart::~ProgramStart() = default;

qint64 ProgramStart::TakeMessage(const MailMessage& message) {
    if (!m_browser) return 0;
    if (message.number == Messages::bringToFront) {
        if (!m_browser->isVisible()) return 0;
        // A busy reader is not interrupted. The studies of a call come to the front later by themselves.
        if (!UserIsBusy() && !m_viewer->HoldsStudies()) m_browser->BringToFront();
        return 1;
    }
    if (message.number == Messages::studyRegistered && m_isReading)
        m_browser->Watch()->StudyRegistered(message.text());
    return 1;
}

// Call right after the instance lock was taken, so that messages of other programs are kept until the viewer
// is ready.
void ProgramStart::OpenMailboxes() {
    m_mailbox = std::make_unique<Mailbox>(
        Messages::studyBrowser, [this](const MailMessage& message) { return TakeMessage(message); });
    if (!m_mailbox->open()) TLogger::getInstance()->LogError(m_mailbox->errorString(), "Mailbox");
    m_viewerMailbox = std::make_unique<Mailbox>(Messages::viewerForm, [this](const MailMessage& message) {
        if (message.number != Messages::bringToFront || !m_viewer || !m_viewer->isVisible()) return 0;
        m_viewer->raise();
        m_viewer->activateWindow();
        return 1;
    });
    m_viewerMailbox->open();
    m_ris = std::make_unique<TOrvHisRisInterface>();
    m_ris->Open();
}

// Call before the settings are read, so that the log can say what is wrong with them.
void ProgramStart::StartLog() {
    TLogger* log = TLogger::getInstance();
    log->SetDailyFile(info()->LogDir(), info()->GetApplicationName());
    log->SetLogDestination(TLogger::ToCallback | TLogger::ToFile);
    log->SetLogLimit(LOG_BASIC);
}

void ProgramStart::SetUpLog() {
    TLogger* log = TLogger::getInstance();
    log->SetSuppressDICOMMessages(!info()->GetAdditionalSettings()->LogDICOMComm);
    log->SetLogLimit(info()->GetAdditionalSettings()->LogOnDebugLevel ? LOG_DEBUG : LOG_BASIC);
}

bool ProgramStart::ReadSettings() {
    ReadLanguageIni(info()->GetCustomIniPath());  // for the questions of the check
    if (!TSystemCheck::Complies(*info())) return false;
    StartLog();
    info()->InitializeObject();
    ReadUnnamedTextsIn(info()->GetLocalSettings()->DefaultCharacterSet);
    SetUpLog();
    QList<QRect> workAreas;
    for (const QScreen* screen : QApplication::screens()) workAreas << screen->availableGeometry();
    info()->GetApplicationsForms()->AssureWindowsAreLocatedOnScreen(
        QApplication::primaryScreen()->availableGeometry(), workAreas);
    ApplyVCLStyle();
    const QString texts = info()->GetCustomIniPath();
    if (!Folders::isDiscEdition() && !RenewLanguageCopy(texts, info()->GetLocalSettings()->Language)) {
        TConfig::GetInstance()->AddUnreadableFile(texts);
        info()->ReadCurrentLanguage();
    }
    if (!ReadLanguageIni(texts)) TLogger::getInstance()->LogError("custom.ini could not be loaded.");
    return true;
}

void ProgramStart::ShowSplashScreen() {
    m_splash =
        std::make_unique<TSplashScreen>(info()->GetApplicationName() + ' ' + info()->GetApplicationVersion());
    showNow(*m_splash);
}

void ProgramStart::MakeWindows() {
    QPixmap icon;
    if (icon.loadFromData(VendorResource("icon"))) QApplication::setWindowIcon(icon);
    m_log = std::make_unique<TLogForm>();
    m_browser = std::make_unique<TStudyBrowserForm>();
    m_viewer = std::make_unique<TViewerForm>();
    m_browser->SetViewer(m_viewer.get(), m_ris.get());
    m_furnish(*m_browser, *m_log);
    m_calls = new OutsideCalls(m_browser.get());
    // exit() is needed, since quit() would ask every other window first, and one that stays open would keep
    // the program alive.
    QObject::connect(m_browser.get(), &TStudyBrowserForm::Closed, qApp, [this] {
        m_isClosed = true;
        QCoreApplication::exit();
    });
    // At the desktop's log-out the user is asked about running work while he can still answer.
    QObject::connect(qApp, &QGuiApplication::commitDataRequest, m_browser.get(),
                     [this](QSessionManager& session) {
                         if (m_isClosed || !session.allowsInteraction()) return;
                         if (m_browser->MayStopWork())
                             m_browser->EndWithoutQuestions();
                         else
                             session.cancel();
                         session.release();
                     });
    m_signals = std::make_unique<QuitSignals>([this] { EndForSystem(); });
    m_unanswered.setInterval(20s);
    QObject::connect(&m_unanswered, &QTimer::timeout, m_browser.get(), [this] {
        if (!m_browser->IsWorking()) m_browser->EndWithoutQuestions();
    });
}

// Ends the program when the system asks for it, which does not wait for ever. Findings and reports that are
// not stored stay in the user's drafts for the next start, so the user is asked only about work that would be
// cut off.
void ProgramStart::EndForSystem() {
    if (m_isClosed || m_unanswered.isActive()) return;
    m_isEndedBySystem = true;
    m_unanswered.start();
    const bool works = m_browser->IsWorking();  // the program then ends soon after this work
    if (m_browser->MayStopWork()) return m_browser->EndWithoutQuestions();
    if (works) return;
    m_unanswered.stop();
    m_isEndedBySystem = m_isClosed;
}

bool ProgramStart::Begin(const QStringList& parameters) {
    OpenMailboxes();
    if (!ReadSettings()) return false;
    ShowSplashScreen();
    try {
        MakeWindows();
    } catch (const std::exception& e) {
        ShowMessage(nullptr, {.text = QString::fromUtf8(e.what()), .type = QMessageBox::Critical});
        return false;
    }
    ReadServerSettings();
    // The text is shown since reading a large database takes seconds.
    m_browser->ShowNothing(TNyLocalize::Localize("StatusReadingList", "The study list is being read..."));
    showNow(*m_browser);
    m_ris->CallWindowControl(7);
    m_browser->OpenDatabase();
    m_isReading = true;
    DeleteOldStudies();
    m_browser->StartPages();
    m_browser->ShowStatus({});
    // The window is painted and usable before the rest follows.
    QTimer::singleShot(0, m_browser.get(), [this, parameters] { Complete(parameters); });
    return true;
}

void ProgramStart::ReadServerSettings() {
    TServerSettings& server = *info()->GetServerSettings();
    if (!Folders::isDiscEdition())
        server.ReadServerConfig();
    else if (info()->GetCustomSettings()->PellamViewerCacheOnHarddisc)
        server.EnableHardDiskCaching(info()->CommonAppDataDir() + "Studies/");
    else
        server.DisableHardDiskCaching();  // files are read from the disc each time
}

// Asks the user when most studies are old, since the cause may be a wrong clock or a slip in Steward.
bool ProgramStart::MayDeleteOldStudies(int days) {
    const auto [due, all] = Archive::Instance().CountOldStudies(days);
    if (4 * due <= 3 * all) return true;
    m_browser->StartWatching();  // so that devices can send while the question is open
    const QString question = TNyLocalize::Localize(
        "ImageboxMostAreOld",
        "%d of %d studies were received more than %d days ago. Do you want to delete them?");
    const QString reason = TNyLocalize::Localize(
        "ImageboxWhyOld", "Today is %s. Steward says after how many days studies are deleted.");
    return ShowMessage(
               m_browser.get(),
               {.text = FillPlaceholders(question,
                                         {QString::number(due), QString::number(all), QString::number(days)}),
                .details = FillPlaceholders(reason, {FormatSettings().DateToStr(QDate::currentDate())}),
                .type = QMessageBox::Warning,
                .buttons = QMessageBox::Yes | QMessageBox::Cancel,
                .defaultButton = QMessageBox::Cancel}) == QMessageBox::Yes;
}

void ProgramStart::DeleteOldStudies() {
    const TServerSettings& server = *info()->GetServerSettings();
    if (!Archive::Instance().IsOpen() || server.OverFlowMode == 0 || server.OverFlowDays <= 0) return;
    if (!MayDeleteOldStudies(server.OverFlowDays)) return;
    m_browser->ShowStatus(TNyLocalize::Localize("ImageboxCleanUp", "Imagebox clean-up in progress"));
    const QStringList gone = Archive::Instance().ManageStudyOverflow(
        server.OverFlowDays, [this](int studies) { m_splash->SetProgressMax(studies); },
        [this] {
            m_splash->UpdateProgress();
            QCoreApplication::processEvents(QEventLoop::ExcludeUserInputEvents);
        });
    m_browser->ShowStatus({});
    if (gone.isEmpty()) return;
    const QString text = FillPlaceholders(
        TNyLocalize::Localize("ImageboxDeleted", "Deleted by age, as Steward says: %s"), {gone.join("; ")});
    // The text is shown after the server's first message, which would replace it.
    QObject::connect(
        m_browser->Parts().server, &ServerWatch::Beaten, m_browser.get(),
        [browser = m_browser.get(), text] { browser->ShowStatus(text); }, Qt::SingleShotConnection);
}

void ProgramStart::TellOfDamagedSettings() {
    const QStringList files = TConfig::GetInstance()->UnreadableFiles();
    if (files.isEmpty()) return;
    ShowMessage(m_browser.get(), {.text = TNyLocalize::Localize(
                                      "SettingsDamaged",
                                      "Some settings are damaged and could not be read. The program begins "
                                      "with its own; the damaged files are kept."),
                                  .details = files.join('\n'),
                                  .type = QMessageBox::Warning});
}

void ProgramStart::Complete(const QStringList& parameters) {
    m_splash.reset();
    // If the user has closed the program while a message was open, exit() has only ended the event loop of
    // that message. So it is called again.
    if (m_isClosed) return QCoreApplication::exit();
    connectToolkitLog();
    if (!Folders::isDiscEdition()) {
        m_browser->StartWatching();
        OfferMigration(*m_browser);
    }
    m_ris->Start(m_calls, TRemoteCall::BuildForwardedParameters(parameters));
    RunInBackground("CleanUp", [begun = m_begun] { CleanUp(begun); });
    RegisterUrlScheme();
    TellOfDamagedSettings();
    // Comes last, since the user may answer this question late. Calls of other programs are taken meanwhile.
    if (!Folders::isDiscEdition() && !m_isClosed) OfferKeptReports(*m_browser, *m_viewer);
}

void ProgramStart::CleanUp(const QDateTime& begun) {
    deleteOlderThan(info()->TempDir(), begun);
    const int days = info()->GetAdditionalSettings()->DeleteLogFilesAfterNumberOfDays;
    // Logs without a date belong to the storage server, which goes on writing into them.
    if (days > 0) DeleteFilesOlderThan(info()->LogDir(), "*_*-*-*.log", days);
}

void ProgramStart::End() {
    m_isReading = false;
    m_unanswered.stop();
    m_signals.reset();
    TDcmNetThreadHandler::Instance().KillAllDCMNetThreadsInPipe();
    m_viewer.reset();
    m_browser.reset();
    m_ris.reset();  // else a retrieve that is ending could report images to the deleted browser
    m_log.reset();
    m_mailbox.reset();  // from now on a call has to start another viewer
    const bool isSaved = !info()->GetLocalSettings() || TConfig::GetInstance()->WriteIni();
    // During a log-out nobody would answer a message.
    if (!isSaved && !m_isEndedBySystem)
        ShowMessage(nullptr,
                    {.text = TNyLocalize::Localize("SettingsNotSaved", "The settings could not be saved."),
                     .details = info()->CommonAppDataDir(),
                     .type = QMessageBox::Warning});
    const bool ended = TDcmNetThreadHandler::Instance().WaitForEnd(10s) && BackgroundRequest::WaitForAll(5s);
    EndWorkers();
    if (ended) return;
    // The program ends at once, since a thread that still waits for a node must not outlive what it uses.
    TLogger::getInstance()->LogError("Network jobs did not end in time");
    std::quick_exit(0);
}
