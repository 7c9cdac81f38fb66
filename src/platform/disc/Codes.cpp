#include "platform/disc/Codes.h"

#include <cerrno>

namespace disc {

std::string_view textOf(Code code) {
    switch (code) {
        case cancelled: return "The operation was cancelled.";
        case noMedium: return "There is no disc in the recorder.";
        case notBlank: return "The disc is not blank.";
        case mediumNotSupported: return "The recorder cannot write or erase this kind of disc.";
        case recorderInUse: return "The recorder is used by another program.";
        case noPermission: return "This user may not use the recorder.";
        case writeFailed: return "The disc could not be written.";
        case verificationFailed: return "The disc does not hold what was written.";
        case dataTooLarge: return "The data do not fit on the disc.";
        case sourceUnreadable: return "A file could not be read, or has changed meanwhile.";
        case recorderGone: return "The recorder is not there any more.";
        case recorderRefused: return "The recorder refused the operation.";
        case cannotStayOpen: return "Nothing can be added to this kind of disc later.";
        default: return {};
    }
}

Code codeOfErrno(int number) {
    switch (number) {
        case EACCES:
        case EPERM:
        case EROFS: return noPermission;
        case EBUSY: return recorderInUse;
        case ENOENT:
        case ENODEV:
        case ENXIO: return recorderGone;
        case ENOMEDIUM: return noMedium;
        default: return recorderRefused;
    }
}

}  // namespace disc
