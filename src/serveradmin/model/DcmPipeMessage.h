#pragma once

#include <QByteArray>
#include <cstdint>
#include <string>

/// The only message on the status pipe of the storage server: a connection carries one as request and one as
/// reply.
struct DcmPipeMessage {
    /// The number of bytes of a message on the pipe.
    static constexpr int wireSize = 520;

    uint32_t command = 0;  ///< a DcmPipeCommand in a request, 0 in a reply
    uint32_t status = 0;   ///< a DcmPipeStatus in a reply
    char text[512] = {};   ///< why the server is not ready, in UTF-8

    void SetText(const std::string& value);
    std::string GetText() const;

    QByteArray toBytes() const;
    /// Reads a message. Bytes that are missing at the end count as zero.
    static DcmPipeMessage fromBytes(const QByteArray& bytes);
};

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
