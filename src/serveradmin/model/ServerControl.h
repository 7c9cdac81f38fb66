#pragma once

#include <functional>
#include <string>

/// Starts and stops the storage server of this installation, as an application or as a service. An operation
/// takes up to some ten seconds (a service half a minute), so it belongs into a worker thread.
class ServerControl {
public:
    /// The steps and what can go wrong. The values are the numbers of their captions.
    enum Caption {
        NoCaption = -1,
        CannotStart = 103,
        CannotStop = 104,
        UnknownError = 106,
        RefusesToStop = 107,
        CannotInstallService = 108,
        ServiceInstalled = 109,
        CannotUninstallService = 110,
        ServiceUninstalled = 111,
        CannotStartService = 112,
        CannotStopService = 113,
        OutOfResources = 114,
        CannotCommunicate = 115,
        InstallingService = 116,
        UninstallingService = 117,
        StartingService = 118,
        StoppingService = 119,
        StartingApplication = 120,
        StoppingApplication = 121
    };

    struct Result {
        Caption problem = NoCaption;
        Caption detail = NoCaption;
        std::string reason;  ///< the reason as the system or the server gave it

        bool succeeded() const { return problem == NoCaption; }
    };

    /// `progress` is called for each step when it begins, and again while it takes time.
    explicit ServerControl(std::function<void(Caption)> progress = {});

    /// Succeeds also when the server does not run.
    Result StopServer();
    /// Starts the server as an application (0) or a service (1). Succeeds when the server answers.
    Result StartServer(int mode);
    /// InstallService succeeds also when the service exists, UninstallService when there is none.
    Result InstallService();
    Result UninstallService();

    /// How the server of this installation starts: 1 as a service, when that is installed, else 0.
    static int InstalledMode();

    /// Starts without waiting for the server's answer.
    Result LaunchServer(int mode);
    /// True as soon as the server answers, false when it did not in this time or has given up.
    bool WaitForServer(int milliseconds, Caption step = NoCaption);
    /// Why the server that was launched has given up; empty when it has not.
    std::string StartFailure() const;

private:
    Result stopApplication();
    Result stopService();
    Result runQuorin(const char* argument, Caption step, Caption problem, Caption success);
    bool waitUntil(bool running, int milliseconds, Caption step);

    const std::function<void(Caption)> m_progress;
    qint64 m_launchTime = 0;
};
