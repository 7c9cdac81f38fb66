/*
 * Turns messages that other programs put into one mailbox into calls on an IRisTarget, and sends
 * notifications the other way. Until Start has set the target, Take only queues what arrives;
 * later Handle sorts messages by their number into command lines, image notices and numbered
 * commands. Outgoing messages go through Notify to the mailboxes that registered by command, or to
 * a well-known one if none did. The handlers use FTarget without a check, so it must be set before
 * any of them runs.
 */
#include "browser/calls/RisInterface.h"

#include <QtEndian>

#include "core/Logger.h"
#include "core/Texts.h"
#include "platform/Messages.h"

namespace {

constexpr char source[] = "HIS/RIS Interface";

// Other programs send these numbers, so the values must not change. HandleCommand ignores a number
// from the gaps, such as 2.
enum RisCommand {
    RegisterReceiver = 0,
    OpenStudy = 1,
    EndProgram = 5,
    ShowBrowser = 7,
    CloseTopmost = 8,
    ExportImages = 9,
    WriteLog = 50
};
constexpr int studyOpenedCode = 1;

bool isOpenRequest(const TCommandLineParser& parameters) {
    for (const char* name : {"i", "g", "pid", "suid", "acc"})
        if (parameters.IsParamPresent(name)) return true;
    return false;
}

QString zeroEndedText(const QByteArray& data) {
    const MailMessage message{0, data.size() / 2, 0, data};
    const QString text = message.text();
    // Without a zero character indexOf gives -1, and left(-1) keeps the whole text.
    return text.left(text.indexOf(QChar(0)));
}

}  // namespace

TOrvHisRisInterface::TOrvHisRisInterface(QObject* parent)
    : QObject(parent),
      FMailbox(Messages::risInterface, [this](const MailMessage& message) { return Take(message); }) {}

bool TOrvHisRisInterface::Open() {
    if (FMailbox.open()) return true;
    TLogger::getInstance()->LogError(FMailbox.errorString(), source);
    return false;
}

void TOrvHisRisInterface::Start(IRisTarget* target, const QString& ownCommandLine) {
    FTarget = target;
    if (!ownCommandLine.isEmpty()) Handle(MailMessage::withText(Messages::commandLine, ownCommandLine));
    while (!FKept.isEmpty()) Handle(FKept.takeFirst());
}

qint64 TOrvHisRisInterface::Take(const MailMessage& message) {
    // A message also queues while Start still has others waiting, so that it does not overtake
    // them. The sender of a queued command line gets 0, since nothing has opened yet.
    if (FTarget && FKept.isEmpty()) return Handle(message);
    FKept.append(message);
    return message.number == Messages::commandLine ? 0 : 1;
}

qint64 TOrvHisRisInterface::Handle(const MailMessage& message) {
    try {
        if (message.number == Messages::commandLine)
            return HandleCommandLine(message.text()) == CallEnd::Opened ? Messages::callHasOpened : 0;
        if (message.number == Messages::imageReceived) HandleImageReceived(message.text());
        // The first number names the sender, the second the command.
        if (message.number == Messages::copyData) HandleCommand(int(message.second), message.bytes);
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException(source, e);
    }
    return 1;
}

CallEnd TOrvHisRisInterface::HandleCommandLine(const QString& text) {
    // Names and numbers of patients stay out of the usual log.
    TLogger::getInstance()->Log(
        LOG_DEBUG, "Command Line",
        "start parameters [" + QString(text).replace(QChar(0x7F), ' ').trimmed() + "]");
    // Declared outside the try block so that the handler below can still ask it for "app".
    TCommandLineParser parameters;
    try {
        parameters.SetCommandLine(text);
    } catch (const ECommandLineError& e) {
        TLogger::getInstance()->LogException(source, e);
        return FTarget->RefuseCall(QString::fromUtf8(e.what()), parameters.IsParamPresent("app"));
    }
    const bool append = parameters.IsParamPresent("app");
    // With "load" the keys do not start a search, and the paths decide. A call with neither keys
    // nor paths opens nothing and ends as List, which Handle answers with 0.
    if (isOpenRequest(parameters) && !parameters.IsParamPresent("load"))
        return FTarget->RemoteOpenStudy(parameters, append);
    return parameters.Paths().isEmpty() ? CallEnd::List
                                        : FTarget->ImagesAsParameter(parameters.Paths(), append);
}

void TOrvHisRisInterface::HandleImageReceived(const QString& text) {
    // Text with a leading colon is a plain log line; other text is the calling title of a sender.
    if (text.startsWith(':')) return TLogger::getInstance()->Log(LOG_DICOM, text);
    FTarget->ImageReceived(text);
    TLogger::getInstance()->Log(LOG_DICOM, "receiving image from AET " + text);
}

void TOrvHisRisInterface::HandleCommand(int code, const QByteArray& data) {
    const auto tooShort = [&] {
        TLogger::getInstance()->LogError(
            QString("Command %1 with only %2 bytes is ignored").arg(code).arg(data.size()), source);
    };
    switch (code) {
        case RegisterReceiver:
            if (data.size() < 4) return tooShort();
            // The set holds each mailbox once, so registering twice does not double its
            // notifications.
            FHandleList.insert(qFromLittleEndian<quint32>(data.constData()));
            break;
        case OpenStudy:
            // The record is read first, so one that is too short leaves the secondary windows
            // open.
            if (const auto record = TRisStudyRecord::FromBytes(data)) {
                FTarget->CloseSecondaryWindows();
                FTarget->OpenRisStudy(*record);
            } else {
                tooShort();
            }
            break;
        case EndProgram:
            FTarget->CloseSecondaryWindows();
            FTarget->CloseProgram();
            break;
        case ShowBrowser:
            FTarget->CloseSecondaryWindows();
            FTarget->BringBrowserToFront();
            break;
        case CloseTopmost:
            FTarget->CloseTopmostWindow();
            break;
        case ExportImages:
            if (data.isEmpty()) return tooShort();
            // The first byte is the length. Through quint8 a length of 200 stays 200 where char is
            // signed, instead of turning negative. If it exceeds the data, mid returns just the
            // bytes present.
            FTarget->ExportSelectedImages(DecodeAnsi(data.mid(1, quint8(data[0]))));
            break;
        case WriteLog:
            TLogger::getInstance()->Log(LOG_DEBUG, "OnRISMessage", zeroEndedText(data));
            break;
        default:
            break;
    }
}

void TOrvHisRisInterface::CallWindowControl(int code) {
    Notify(code);
}

void TOrvHisRisInterface::CallStudyOpen(const TStudyInfo& study) {
    Notify(studyOpenedCode, RisStudyOpenRecord(study));
}

// Posts the message without waiting, so that an information system that hangs does not stop the viewer.
void TOrvHisRisInterface::Notify(int code, const QByteArray& data) {
    const MailMessage message{Messages::copyData, FMailbox.number(), code, data};
    // Read before the removal below: when the last receiver drops out during this call, the
    // fallback is used only from the next notification on.
    const bool registered = !FHandleList.isEmpty();
    // The predicate itself does the posting, and a receiver that cannot be reached is forgotten.
    FHandleList.removeIf([&](quint32 receiver) { return !Mailbox::post(receiver, message); });
    if (registered) return;
    if (const quint32 receiver = Mailbox::find(Messages::risNotification)) Mailbox::post(receiver, message);
}
