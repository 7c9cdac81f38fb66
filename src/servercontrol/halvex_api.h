#pragma once

#include <cstdint>

/// The interface of the module halvex, through which the viewer asks for and starts the storage server of its
/// installation. Needs neither Qt nor DCMTK.
///
/// Every function answers a status; one whose bits 0xF000 are all set is an error. `error` then holds a text
/// in UTF-16, cut to `errlen` units with its end; after a success it is empty. Both may be null and 0. The
/// calls wait for the server, Start up to 5 seconds: one worker thread should make them, one at a time.

/// The server cannot be reached.
constexpr std::uint32_t serverUnreachable = 0xF007;

using ServerFunction = std::uint32_t (*)(char16_t* error, std::uint32_t errlen);

extern "C" {

/// The server's state: 1 ready, 2 running but unable to take images, with the reason in `error`.
std::uint32_t GetStatus(char16_t* error, std::uint32_t errlen);
/// Returns 4 when the server runs as an application, 8 when it is a service.
std::uint32_t GetProcessType(char16_t* error, std::uint32_t errlen);
/// Starts the server unless it runs already. Returns 1 when it runs. The service of all users is started by
/// systemd and the administrator; this tries it only once after each Stop.
std::uint32_t Start(char16_t* error, std::uint32_t errlen);
/// Asks the server to stop. Returns 0 when it was asked.
std::uint32_t Stop(char16_t* error, std::uint32_t errlen);
/// The port on which the running server listens, whatever its configuration says by now; 0: not known.
std::uint32_t GetPort(char16_t* error, std::uint32_t errlen);
/// Gets the next notice of the server that this process has not got yet: its name and its values in lines, as
/// serveradmin/model/ServerNotices.h lists them. Returns 1, or 0 when there is no more.
std::uint32_t GetNotice(char16_t* notice, std::uint32_t length);
/// Call when somebody has seen the notices that this process got. No other process gets them any more.
std::uint32_t ForgetNotices(char16_t* error, std::uint32_t errlen);
}
