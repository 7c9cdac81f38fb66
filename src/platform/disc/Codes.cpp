/*
 * Turns result codes into sentences for the user, and errno values of failed system calls into
 * result codes.
 */
#include "platform/disc/Codes.h"

#include <cerrno>
#include <utility>

namespace disc {

std::string_view textOf(Code code) {
    static constexpr std::pair<Code, std::string_view> texts[] = {
        {cancelled, "The operation was cancelled."},
        {noMedium, "There is no disc in the recorder."},
        {notBlank, "The disc is not blank."},
        {mediumNotSupported, "The recorder cannot write or erase this kind of disc."},
        {recorderInUse, "The recorder is used by another program."},
        {noPermission, "This user may not use the recorder."},
        {writeFailed, "The disc could not be written."},
        {verificationFailed, "The disc does not hold what was written."},
        {dataTooLarge, "The data do not fit on the disc."},
        {sourceUnreadable, "A file could not be read, or has changed meanwhile."},
        {recorderGone, "The recorder is not there any more."},
        {recorderRefused, "The recorder refused the operation."},
        {cannotStayOpen, "Nothing can be added to this kind of disc later."},
    };
    for (const auto& [known, text] : texts)
        if (known == code) return text;
    // Also reached for `succeeded`, which has no sentence in the table.
    return {};
}

// Several causes share one code where the user is told the same: a read-only file system counts as
// a missing permission, and a device node that has vanished (ENOENT) as a recorder that is gone.
// An errno without a case of its own becomes recorderRefused, so a failure is not taken for
// success, even when the number is 0.
Code codeOfErrno(int number) {
    switch (number) {
        case EACCES:
        case EPERM:
        case EROFS:
            return noPermission;
        case EBUSY:
            return recorderInUse;
        case ENOENT:
        case ENODEV:
        case ENXIO:
            return recorderGone;
        case ENOMEDIUM:
            return noMedium;
        default:
            return recorderRefused;
    }
}

}  // namespace disc
