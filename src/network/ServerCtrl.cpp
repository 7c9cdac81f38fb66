/*
 * Binds the functions of a module at run time and passes the calls through Call, which answers for
 * a function that was not found. A failed load or an incomplete set is only logged, and the
 * functions that were found still work.
 */
#include "network/ServerCtrl.h"

#include <array>

#include "platform/Module.h"

TServerCtrl::TServerCtrl(const QString& LibPath) {
    Module library(LibPath);
    if (!library.load()) {
        GetLogger()->LogError("Failed loading library (" + LibPath + ")");
        return;
    }
    FGetStatus = library.resolve<ServerFunction>("GetStatus");
    FGetProcessType = library.resolve<ServerFunction>("GetProcessType");
    FStart = library.resolve<ServerFunction>("Start");
    FStop = library.resolve<ServerFunction>("Stop");
    FGetNotice = library.resolve<ServerFunction>("GetNotice");
    FForgetNotices = library.resolve<ServerFunction>("ForgetNotices");
    FGetPort = library.resolve<ServerFunction>("GetPort");
    if (!FGetNotice || !FForgetNotices || !FGetPort || !FGetStatus || !FGetProcessType || !FStart || !FStop)
        GetLogger()->LogError("Failed to assign all functions of (" + LibPath + ")");
}

quint32 TServerCtrl::GetPort() const {
    // For a missing function Call returns NotBound, 61440, which would look like a port number, so
    // the pointer is checked too.
    const quint32 port = Call(FGetPort, nullptr, 0);
    return FGetPort ? port : 0;
}

QStringList TServerCtrl::GetNotice() const {
    std::array<char16_t, 1024> text{};
    return Call(FGetNotice, text.data(), quint32(text.size())) == 1
               ? QString::fromUtf16(text.data()).split('\n')
               : QStringList();
}

quint32 TServerCtrl::Call(ServerFunction function, char16_t* error, quint32 errlen) {
    if (function) return function(error, errlen);
    // Empties the caller's buffer, so that text from an earlier call is not taken for the reason.
    if (error && errlen > 0) error[0] = u'\0';
    return NotBound;
}
