#pragma once

#include "Server/Service.h"
#include "platform/WakeEvent.h"

/// The storage server as a program: runs the server in a thread of its own until it is asked to stop or ends
/// by itself.
class QuorinService : public CService {
public:
    QuorinService();

    /// Stops the service, or a server that was started as an application.
    bool Stop(QString& errorText, int timeoutMs) override;

protected:
    void PrintUsage() override;
    bool Run() override;
    void OnStop() override;
    QStringList Folders() const override;

private:
    WakeEvent m_stopRequested;
};
