#pragma once

#include <QString>
#include <QStringList>

#include "core/LoggableObject.h"
#include "servercontrol/halvex_api.h"

/// Asks for and starts the storage server of this installation through the module halvex. The calls wait for
/// the server, up to some seconds: make them on one worker thread, one at a time.
///
/// All answer a status: 1 the server runs; IsError tells the errors, whose text is then in `error`, a buffer
/// of `errlen` characters.
class TServerCtrl : public TLoggableObject {
public:
    /// GetStatus of a server that runs and can take images.
    static constexpr quint32 IsReady = 1;
    /// What an operation answers that the module does not have.
    static constexpr quint32 NotBound = 0xF000;

    /// Loads the module ("halvex.dll", a folder in front is of no effect). Without it every call is an error.
    explicit TServerCtrl(const QString& LibPath);

    quint32 GetStatus(char16_t* error, quint32 errlen) const { return Call(FGetStatus, error, errlen); }
    quint32 GetProcessType(char16_t* error, quint32 errlen) const {
        return Call(FGetProcessType, error, errlen);
    }
    quint32 Start(char16_t* error, quint32 errlen) const { return Call(FStart, error, errlen); }
    quint32 Stop(char16_t* error, quint32 errlen) const { return Call(FStop, error, errlen); }

    /// The port of the running server; 0: not known.
    quint32 GetPort() const;

    /// Something that the server has told and this program has not got yet: its name, then its values. Empty:
    /// no more.
    QStringList GetNotice() const;
    /// Somebody has seen all that this program has got: the next one does not tell it again.
    void ForgetNotices() const { Call(FForgetNotices, nullptr, 0); }

    static bool IsError(quint32 status) { return (status & 0xF000) == 0xF000; }

private:
    static quint32 Call(ServerFunction function, char16_t* error, quint32 errlen);

    ServerFunction FGetStatus = nullptr, FGetProcessType = nullptr, FStart = nullptr, FStop = nullptr,
                   FGetNotice = nullptr, FForgetNotices = nullptr, FGetPort = nullptr;
};
