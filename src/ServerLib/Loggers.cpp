/*
 * Provides two named loggers, texts for system error numbers and a rolling appender for log files.
 * The appender opens its file through SharedFolder and tries again at a later event when the
 * stream has failed.
 */
#include "ServerLib/Loggers.h"

#include <dcmtk/oflog/fileap.h>
#include <dcmtk/oflog/layout.h>
#include <fcntl.h>
#include <unistd.h>

#include <QDir>
#include <QFileInfo>
#include <cerrno>
#include <string>
#include <utility>

#include "platform/SharedFolder.h"

namespace {

// Appends to the log file. The toolkit's own appender begins the file anew when a line could not be written,
// so a full disc would cost all former lines. It would also write wherever a link leads.
class LogFileAppender : public dcmtk::log4cplus::RollingFileAppender {
public:
    // The base class gets /dev/null, so its constructor does not touch the real log file. The name
    // is put in afterwards, for openToAppend and for the base class's rollover.
    LogFileAppender(const OFString& file, long maxSize, int backupCount)
        : RollingFileAppender("/dev/null", maxSize, backupCount) {
        filename = file;
        openToAppend();
    }

protected:
    void append(const dcmtk::log4cplus::spi::InternalLoggingEvent& event) override {
        // A failed stream gets one new opening per event. If that fails too, this event is dropped
        // and the next one tries again.
        if (!out.good()) openToAppend();
        if (out.good()) RollingFileAppender::append(event);
    }

private:
    void openToAppend() {
        out.close();
        // Closing a stream that was not open sets its fail bit, and older errors would stay as
        // well. Cleared here, good() tells about the new opening alone.
        out.clear();
        const int file =
            SharedFolder::open(QString::fromUtf8(filename.c_str()), O_WRONLY | O_APPEND | O_CREAT, 0666);
        // A standard stream cannot adopt a descriptor, so it opens the same file again through
        // /proc and the first descriptor can be closed. With -1 the path does not exist, and the
        // stream is left failed.
        out.open("/proc/self/fd/" + std::to_string(file), std::ios::app);
        if (file >= 0) ::close(file);
    }
};

}  // namespace

OFLogger getScpLogger() {
    static const OFLogger logger = OFLog::getLogger("orv.dicom.scp");
    return logger;
}

OFLogger getScuLogger() {
    static const OFLogger logger = OFLog::getLogger("orv.dicom.scu");
    return logger;
}

const char* GetErrnoText(int number) {
    static constexpr std::pair<int, const char*> texts[] = {
        {EPERM, "Operation not permitted"},
        {ENOENT, "No such file or directory"},
        {ESRCH, "No such process"},
        {EINTR, "Interrupted function"},
        {EIO, "I/O error"},
        {ENXIO, "No such device or address"},
        {E2BIG, "Argument list too long"},
        {ENOEXEC, "Exec format error"},
        {EBADF, "Bad file number"},
        {ECHILD, "No spawned processes"},
        {EAGAIN, "No more processes or not enough memory or maximum nesting level reached"},
        {ENOMEM, "Not enough memory"},
        {EACCES, "Permission denied"},
        {EFAULT, "Bad address "},
        {EBUSY, "Device or resource busy"},
        {EEXIST, "File exists"},
        {EXDEV, "Cross-device link"},
        {ENODEV, "No such device"},
        {ENOTDIR, "Not a directory"},
        {EISDIR, "Is a directory"},
        {EINVAL, "Invalid argument"},
        {ENFILE, "Too many files open in system"},
        {EMFILE, "Too many open files"},
        {ENOTTY, "Inappropriate I/O control operation"},
        {EFBIG, "File too large"},
        {ENOSPC, "No space left on device"},
        {ESPIPE, "Invalid seek"},
        {EROFS, "Read-only file system"},
        {EMLINK, "Too many links"},
        {EPIPE, "Broken pipe"},
        {EDOM, "Math argument"},
        {ERANGE, "Result too large"},
        {EDEADLK, "Resource deadlock would occur"},
        {ENAMETOOLONG, "Filename too long"},
        {ENOLCK, "No locks available"},
        {ENOSYS, "Function not supported"},
        {ENOTEMPTY, "Directory not empty"},
        {EILSEQ, "Illegal byte sequence"},
    };
    // Searches from the top: ENOENT gives "No such file or directory", while 0 matches no entry
    // and gets the text below.
    for (const auto& [known, text] : texts)
        if (known == number) return text;
    return "No or unknown error";
}

dcmtk::log4cplus::SharedAppenderPtr MakeLogFileAppender(const OFString& file, long maxSize, int backupCount) {
    // The folder must come first, because the appender's constructor already opens the file.
    QDir().mkpath(QFileInfo(QString::fromUtf8(file.c_str())).path());
    dcmtk::log4cplus::SharedAppenderPtr appender(new LogFileAppender(file, maxSize, backupCount));
    // The time has no separators and ends in milliseconds: 14:25:30 and 123 ms is written as
    // 142530123.
    appender->setLayout(OFunique_ptr<dcmtk::log4cplus::Layout>(
        new dcmtk::log4cplus::PatternLayout("%D{%y%m%d:%H%M%S%q} [%-5t] %-7p %m%n")));
    return appender;
}
