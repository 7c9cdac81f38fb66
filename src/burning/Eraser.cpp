/*
 * Erases a disc in the calling thread, gives each report the caller's number, and turns a failure
 * code into an exception.
 */
#include "burning/Eraser.h"

#include "burning/Errors.h"
#include "platform/disc/EraseFormat.h"

namespace Burning {

void Eraser::erase(std::uint64_t context, const Progress& progress) {
    disc::EraseFormat format(m_device);
    format.advise([&](int elapsed, int expected) {
        if (progress) progress({context, elapsed, expected});
    });
    check(format.eraseMedia(), "Unable to erase medium: ");
}

}  // namespace Burning
