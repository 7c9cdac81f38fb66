/*
 * Turns disc codes into readable text and exceptions. A code without a text becomes "Unknown
 * error", still followed by its number in hexadecimal.
 */
#include "burning/Errors.h"

#include <cstdio>

namespace Burning {

std::string errorDescription(disc::Code code) {
    const std::string_view text = disc::textOf(code);
    char number[32];
    std::snprintf(number, sizeof number, " (Code: 0x%08x)", unsigned(code));
    return std::string(text.empty() ? "Unknown error" : text) + number;
}

void check(disc::Code code, const std::string& text) {
    if (code != disc::succeeded) throw BurningError(code, text + errorDescription(code));
}

}  // namespace Burning
