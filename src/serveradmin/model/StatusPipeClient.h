#pragma once

#include <cstdint>
#include <string>

#include "serveradmin/model/DcmPipeMessage.h"

/// How a request went, seen from the client.
enum DcmPipeResult : uint32_t {
    PipeOk = 0,
    PipeIllegalParameter = 0xF006,
    PipeCannotOpen = 0xF007,
    PipeCannotWrite = 0xF009,
    PipeCannotRead = 0xF010
};

/// Sends one request to a server on this computer and waits up to 1 second for its reply, for a stop up to 5
/// seconds. `errorText` is written on failure only. May be called from any thread.
DcmPipeResult SendPipeRequest(std::string& errorText, const std::string& pipeName,
                              const DcmPipeMessage& request, DcmPipeMessage& reply);

/// Sends a command to the storage server. Returns its DcmPipeStatus, or the DcmPipeResult of a failure. Every
/// value above 0xF000 is an error. `errorText` gets its reason, or why a server is not ready.
uint32_t AskServer(DcmPipeCommand command, std::string* errorText = nullptr);

/// True when the storage server answers that it runs.
bool IsServerRunning();
/// True when the storage server answers, even that it is not ready: it runs and has its port.
bool IsServerThere();

/// Sets `mode` to 0 for an application, 1 for a service. False when the server does not run or does not tell.
bool GetServerMode(int& mode);
