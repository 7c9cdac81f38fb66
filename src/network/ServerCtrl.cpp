#include "network/ServerCtrl.h"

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
    if (!FGetStatus || !FGetProcessType || !FStart || !FStop)
        GetLogger()->LogError("Failed to assign all functions of (" + LibPath + ")");
}

quint32 TServerCtrl::Call(ServerFunction function, char16_t* error, quint32 errlen) {
    if (function) return function(error, errlen);
    if (error && errlen > 0) error[0] = u'\0';
    return NotBound;
}
