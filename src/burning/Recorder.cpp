/*
 * Passes each operation on to the shared device and gives the result code to check() before an
 * answer is returned.
 */
#include "burning/Recorder.h"

#include "burning/Errors.h"

namespace Burning {

bool Recorder::canWrite() const {
    bool answer = false;
    check(m_device->canWrite(answer));
    return answer;
}

void Recorder::ejectMedium() {
    check(m_device->ejectMedia(), "Failed to eject media: ");
}

void Recorder::closeTray() {
    check(m_device->closeTray(), "Failed to close tray: ");
}

}  // namespace Burning
