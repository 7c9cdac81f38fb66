#pragma once

#include <QDateTime>
#include <QStringList>
#include <QTimer>
#include <functional>
#include <memory>

#include "platform/Mailbox.h"

class OutsideCalls;
class QuitSignals;
class TLogForm;
class TOrvHisRisInterface;
class TSplashScreen;
class TStudyBrowserForm;
class TViewerForm;

/// Starts and ends the viewer. Make it when this is the only running viewer and the application object
/// exists.
class ProgramStart {
public:
    /// Adds the other windows to the browser, such as settings, import and mail.
    using Furnish = std::function<void(TStudyBrowserForm&, TLogForm&)>;

    explicit ProgramStart(Furnish furnish);
    ~ProgramStart();
    ProgramStart(const ProgramStart&) = delete;
    ProgramStart& operator=(const ProgramStart&) = delete;

    /// Reads the settings, makes the windows and lists the first studies. False when the program has to end;
    /// the user has been told why.
    bool Begin(const QStringList& parameters);
    /// Call after the last window has closed. Ends windows and jobs, and stores the settings.
    void End();

private:
    void OpenMailboxes();
    bool ReadSettings();
    void StartLog();
    void SetUpLog();
    void TellOfDamagedSettings();
    void ShowSplashScreen();
    void MakeWindows();
    static void ReadServerSettings();
    bool MayDeleteOldStudies(int days);
    void DeleteOldStudies();
    void Complete(const QStringList& parameters);
    void EndForSystem();
    static void CleanUp(const QDateTime& begun);
    qint64 TakeMessage(const MailMessage& message);

    const QDateTime m_begun = QDateTime::currentDateTime();
    const Furnish m_furnish;
    std::unique_ptr<Mailbox> m_mailbox, m_viewerMailbox;
    std::unique_ptr<TOrvHisRisInterface> m_ris;
    std::unique_ptr<TSplashScreen> m_splash;  ///< null when the browser can be used
    std::unique_ptr<TLogForm> m_log;          ///< outlives the other windows, since they log to their end
    std::unique_ptr<TViewerForm> m_viewer;
    std::unique_ptr<TStudyBrowserForm> m_browser;
    std::unique_ptr<QuitSignals> m_signals;
    QTimer m_unanswered;  ///< runs while the system waits for the program's end
    OutsideCalls* m_calls = nullptr;
    bool m_isClosed = false, m_isEndedBySystem = false;
    /// Whether notices of new images are passed on. Not before the database has been opened, which reads all
    /// studies anyway, and not while the program ends.
    bool m_isReading = false;
};
