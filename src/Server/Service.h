#pragma once

#include <QString>
#include <QStringList>
#include <memory>

#include "Server/DcmCriticalSection.h"
#include "platform/EventLog.h"
#include "platform/ServiceHost.h"
#include "platform/ServiceManager.h"

/// A program that runs on a console or as a service, and installs, removes and stops this service.
class CService {
public:
    /// The service runs the present program.
    CService(const QString& name, const QString& displayName, const QString& description);
    virtual ~CService() = default;
    CService(const CService&) = delete;
    CService& operator=(const CService&) = delete;

    /// Does what the first argument (without the program's name) asks for. Without arguments the program runs
    /// as a service. Returns the exit code.
    int ProcessCommandLine(const QStringList& arguments);

    /// Installs the service. On failure `errorText` holds the step, the error's number and its text.
    bool Install(QString& errorText);
    /// Stops the service and removes it. Succeeds also when there is none. Uninstall and Stop wait up to
    /// `timeoutMs` for the service's end. Their failures are in the system log, too.
    bool Uninstall(QString& errorText, int timeoutMs);
    virtual bool Stop(QString& errorText, int timeoutMs);

protected:
    virtual void PrintUsage() = 0;
    /// The service's work, until OnStop ends it. False when it could not be done: then the program ends with
    /// an error, and the service manager starts it again.
    virtual bool Run() = 0;
    /// Makes Run end. Called from any thread, also more than once.
    virtual void OnStop() = 0;
    /// See ServiceDescription::folders.
    virtual QStringList Folders() const { return {}; }

    /// Tells the service manager, when there is one, the state of the service.
    bool SetStatus(ServiceStatus::State state, quint32 checkPoint = 0, quint32 waitHint = 0);
    void LogEvent(EventLog::Type type, quint32 event, const QString& insertion) const;
    bool IsConsoleMode() const { return m_consoleMode; }
    const QString& DisplayName() const { return m_displayName; }

private:
    bool StartDispatcher();
    bool RunConsole();
    bool fail(QString& errorText, const char* step, quint32 event);

    const QString m_name;
    const QString m_displayName;
    const QString m_description;
    bool m_consoleMode = false;
    ServiceManager m_manager;
    std::unique_ptr<ServiceHost> m_host;
    DcmCriticalSection m_statusLock;  ///< guards the status, which several threads report
};
