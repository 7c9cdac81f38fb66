#pragma once

#include <cstdint>
#include <string_view>

namespace disc {

/// What an operation on a recorder answers: `succeeded`, or the reason why it did not.
using Code = std::int32_t;

constexpr Code succeeded = 0;
constexpr Code cancelled = Code(0xC0AA0002);
constexpr Code noMedium = Code(0xC0AA1001);
constexpr Code notBlank = Code(0xC0AA1002);
constexpr Code mediumNotSupported = Code(0xC0AA1003);
constexpr Code recorderInUse = Code(0xC0AA1004);
constexpr Code noPermission = Code(0xC0AA1005);
constexpr Code writeFailed = Code(0xC0AA1006);
constexpr Code verificationFailed = Code(0xC0AA1007);
constexpr Code dataTooLarge = Code(0xC0AA1008);
constexpr Code sourceUnreadable = Code(0xC0AA1009);
constexpr Code recorderGone = Code(0xC0AA100A);
constexpr Code recorderRefused = Code(0xC0AA100B);
constexpr Code cannotStayOpen = Code(0xC0AA100C);

/// A sentence for the user, in English; empty for a code that is none of these.
std::string_view textOf(Code code);

/// The code for a system call that failed with this errno.
Code codeOfErrno(int number);

}  // namespace disc
