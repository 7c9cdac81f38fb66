#pragma once

#include <cstdint>

/// The interface of the module Perrin, which hands disc projects to the disc-publishing robot. The robot's
/// service listens on a pipe of its computer. Narrow texts are UTF-8.
///
/// The calls wait for a busy service without a limit, so make them in a worker thread.

/// What RobotBurn returns.
enum RobotResult : std::int32_t {
    robotSent = 1,
    robotNoLogonServer = 3,
    robotNotReached = 4,  ///< also for a missing argument, or a folder of more than 260 characters
    robotWriteFailed = 6
};

extern "C" {

/// 1 when the service at this address can be reached. The service sees a connection without a message.
std::int32_t CheckConnection(const char* ipAddress);

/// Tells the service the folder of the next project. The service opens it under the same path.
std::int32_t RobotBurn(const char* ipAddress, const char16_t* projectFolder);

/// Sets the directory of Perrin.log, which gets the reason, with advice, when the service cannot be reached.
/// The text ends with a slash, since the file's name is put right behind it. Without this call there is no
/// log.
void SetLogFileDirectory(const char16_t* directory);

/// The pipe's name, with "%s" in the place of the address; by default "\\%s\pipe\RobotPipe".
void SetPipePath(const char16_t* format);
}
