#pragma once

#include <QString>
#include <QStringList>

#include "core/LoggableObject.h"
#include "servercontrol/halvex_api.h"

/// Asks for and starts the storage server of this installation through the module halvex. The calls wait for
/// the server, up to some seconds: make them on one worker thread, one at a time.
///
/// Each returns a status, see halvex_api.h. If it is an error (IsError), `error`, a buffer of `errlen`
/// characters, holds the reason.
class TServerCtrl : public TLoggableObject {
public:
    /// What GetStatus returns for a server that runs and can take images.
    static constexpr quint32 IsReady = 1;
    /// The status of an operation that the module does not have.
    static constexpr quint32 NotBound = 0xF000;

    /// Loads the module, such as "halvex.dll". A folder in front of its name counts only in the full path of
    /// an existing file. Without the module every call returns an error.
    explicit TServerCtrl(const QString& LibPath);

    quint32 GetStatus(char16_t* error, quint32 errlen) const { return Call(FGetStatus, error, errlen); }
    quint32 GetProcessType(char16_t* error, quint32 errlen) const {
        return Call(FGetProcessType, error, errlen);
    }
    quint32 Start(char16_t* error, quint32 errlen) const { return Call(FStart, error, errlen); }
    quint32 Stop(char16_t* error, quint32 errlen) const { return Call(FStop, error, errlen); }

    /// The port of the running server; 0: not known.
    quint32 GetPort() const;

    /// The next notice of the server that this program has not got yet: its name, then its values. Empty when
    /// there are no more.
    QStringList GetNotice() const;
    /// Call when somebody has seen the notices that this program got. No other program gets them any more.
    void ForgetNotices() const { Call(FForgetNotices, nullptr, 0); }

    static bool IsError(quint32 status) { return (status & 0xF000) == 0xF000; }

private:
    static quint32 Call(ServerFunction function, char16_t* error, quint32 errlen);

    ServerFunction FGetStatus = nullptr, FGetProcessType = nullptr, FStart = nullptr, FStop = nullptr,
                   FGetNotice = nullptr, FForgetNotices = nullptr, FGetPort = nullptr;
};
