#pragma once

#include <stdexcept>
#include <string>

#include "platform/disc/Codes.h"

namespace Burning {

/// The sentence for a code, with the code behind it: "... (Code: 0xc0aa1001)".
std::string errorDescription(disc::Code code);

/// Thrown when an operation on a recorder or a disc fails.
class BurningError : public std::runtime_error {
public:
    BurningError(disc::Code code, const std::string& text) : std::runtime_error(text), m_code(code) {}

    disc::Code code() const { return m_code; }

private:
    disc::Code m_code;
};

/// Throws a BurningError with `text` and the code's description, unless the code says success.
void check(disc::Code code, const std::string& text = {});

}  // namespace Burning
