#include <QDir>
#include <QFileInfo>
#include <QLoggingCategory>
#include <QMutex>
#include <QRegularExpression>

#include "CLog.h"
#include "PipeErrors.h"
#include "platform/Folders.h"
#include "platform/MessagePipe.h"
#include "platform/OutsideNames.h"
#include "robot/perrin_api.h"

#define PERRIN_EXPORT extern "C" __attribute__((visibility("default")))

namespace {

constexpr qsizetype longestFolder = 260;
constexpr int noLimit = -1;

/// Logs each step when QT_LOGGING_RULES is "perrin.debug=true".
Q_LOGGING_CATEGORY(trace, "perrin", QtWarningMsg)

/// The settings and the log that all calls share, one object for the process.
class Perrin {
public:
    static Perrin& Instance() {
        static Perrin& only = *new Perrin;  // a call may still run when the program ends
        return only;
    }

    void SetLogDirectory(const QString& directory) {
        const QMutexLocker lock(&m_lock);
        m_log.SetDirectory(directory);
    }

    void SetPipeFormat(const QString& format) {
        const QMutexLocker lock(&m_lock);
        m_pipeFormat = format;
    }

    QString PipeName(const QString& address) const {
        const QMutexLocker lock(&m_lock);
        const qsizetype place = m_pipeFormat.indexOf("%s");
        return place < 0 ? m_pipeFormat : m_pipeFormat.left(place) + address + m_pipeFormat.mid(place + 2);
    }

    void Analyse(int error) const {
        qCDebug(trace, "Analysing Errorcode %d", error);
        const QMutexLocker lock(&m_lock);
        m_log.WriteAdvice(error);
    }

private:
    mutable QMutex m_lock;
    QString m_pipeFormat = R"(\\%s\pipe\RobotPipe)";
    CLog m_log;
};

bool isThisComputer(const QString& host) {
    return host == "127.0.0.1" || host == "." || host.compare("localhost", Qt::CaseInsensitive) == 0;
}

/// The path of "\\host\pipe\NAME" in this computer's folder of pipes. Each other computer has a folder of its
/// own there, whose pipes the administrator forwards to it. Empty for any other text.
QString localName(const QString& pipe) {
    static const QRegularExpression form(R"(^\\\\([^\\]+)\\pipe\\([^\\]+)$)",
                                         QRegularExpression::CaseInsensitiveOption);
    const QRegularExpressionMatch match = form.match(pipe);
    const QString host = match.captured(1), name = match.captured(2);
    if (!OutsideNames::isPlainName(name)) return {};
    if (isThisComputer(host)) return name;
    return OutsideNames::isPlainName(host) ? host + "/" + name : QString();
}

int reasonFor(const QString& name) {
    const QFileInfo socket(Folders::run() + name);
    if (!socket.dir().exists()) return pipeNoHost;
    return socket.exists() && !socket.isWritable() ? pipeAccessDenied : pipeNotFound;
}

/// Connects to the robot's pipe for one message of this size. Null after a failure, with its `error`.
std::unique_ptr<MessagePipe> openPipe(const QString& address, int messageSize, int* error) {
    qCDebug(trace, "Establish connection to %s", qUtf8Printable(address));
    const QString name = localName(Perrin::Instance().PipeName(address));
    std::unique_ptr<MessagePipe> pipe;
    if (!name.isEmpty()) pipe = MessagePipe::connectTo(name, noLimit, messageSize);
    if (!pipe) {
        *error = name.isEmpty() ? int(pipeNotFound) : reasonFor(name);
        qCDebug(trace, "ERROR %d: Could not open pipe.", *error);
        Perrin::Instance().Analyse(*error);
    }
    return pipe;
}

}  // namespace

PERRIN_EXPORT std::int32_t CheckConnection(const char* ipAddress) {
    int error = 0;
    return ipAddress && openPipe(QString::fromUtf8(ipAddress), 1, &error);
}

PERRIN_EXPORT std::int32_t RobotBurn(const char* ipAddress, const char16_t* projectFolder) {
    if (!ipAddress || !projectFolder) return robotNotReached;
    const QString folder = QString::fromUtf16(projectFolder);
    if (folder.size() > longestFolder) return robotNotReached;
    // The service reads UTF-16 up to the zero, with nothing in front.
    const QByteArray message(reinterpret_cast<const char*>(folder.utf16()), (folder.size() + 1) * 2);
    int error = 0;
    const auto pipe = openPipe(QString::fromUtf8(ipAddress), int(message.size()), &error);
    if (!pipe) return error == pipeNoLogonServer ? robotNoLogonServer : robotNotReached;
    qCDebug(trace) << "Path to folder:" << folder;
    if (pipe->write(message, noLimit)) return robotSent;
    qCDebug(trace, "Sending Message failed");
    return robotWriteFailed;
}

PERRIN_EXPORT void SetLogFileDirectory(const char16_t* directory) {
    if (directory) Perrin::Instance().SetLogDirectory(QString::fromUtf16(directory));
}

PERRIN_EXPORT void SetPipePath(const char16_t* format) {
    if (format) Perrin::Instance().SetPipeFormat(QString::fromUtf16(format));
}
