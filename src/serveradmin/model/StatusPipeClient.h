#pragma once

#include <cstdint>
#include <string>

/// The only message on the status pipe of the storage server, one as request and one as reply.
struct DcmPipeMessage {
    uint32_t command = 0;  ///< a DcmPipeCommand in a request, 0 in a reply
    uint32_t status = 0;   ///< a DcmPipeStatus in a reply
    char text[512] = {};   ///< unused
};
static_assert(sizeof(DcmPipeMessage) == 520);

enum DcmPipeCommand : uint32_t { PipeIsRunning = 1, PipeMode = 2, PipeStop = 4 };

/// What the server answers.
enum DcmPipeStatus : uint32_t {
    PipeStopRequested = 0,
    PipeServerRunning = 1,
    PipeServerNotReady = 2,
    PipeApplicationMode = 4,
    PipeServiceMode = 8,
    PipeUnknownCommand = 0xF002,
    PipeCannotStop = 0xF003,
    PipeServiceRefusesStop = 0xF200  ///< a service is stopped through the service manager
};

/// How a request went, seen from the client.
enum DcmPipeResult : uint32_t {
    PipeOk = 0,
    PipeIllegalParameter = 0xF006,
    PipeCannotOpen = 0xF007,
    PipeCannotWrite = 0xF009,
    PipeCannotRead = 0xF010
};

/// Sends one request to a server on this computer and waits for its reply: 1 second, for a stop 5 seconds.
/// `errorText` is written on failure only. May be called from any thread.
DcmPipeResult SendPipeRequest(std::string& errorText, const std::string& pipeName,
                              const DcmPipeMessage& request, DcmPipeMessage& reply);

/// True when the storage server answers that it runs.
bool IsServerRunning();

/// 0 application, 1 service. False when the server does not run or does not tell.
bool GetServerMode(int& mode);
