/*
 * Turns a command line into one text and hands it to the mailbox of the running viewer. Parameters
 * are first cleaned and their file names completed, then joined, and sent once the viewer's
 * mailbox has appeared. The viewer's answer decides whether its window is called to the front. The
 * calls that bring a window forward share one helper, which finds a mailbox and sends it a
 * message.
 */
#include "companions/RemoteCall.h"

#include <QDeadlineTimer>
#include <QDir>
#include <QFileInfo>
#include <QThread>

#include "core/IniFile.h"
#include "platform/MachineSettings.h"
#include "platform/Mailbox.h"
#include "platform/Messages.h"

namespace {

constexpr QChar separator(0x7F);
constexpr int pauseMs = 100;
constexpr int answerLimitMs = 60000;  // the viewer searches and opens a study before it answers

// Strips just one leading sign, so "--help" is matched by the name "-help".
bool isSwitch(const QString& parameter, const QString& name) {
    return (parameter.startsWith('/') || parameter.startsWith('-')) &&
           parameter.mid(1).compare(name, Qt::CaseInsensitive) == 0;
}

// Whether IDs follow this parameter. An ID must not become a path when a file happens to have the same name.
bool takesIdentities(const QString& parameter) {
    return parameter == "pid" || parameter == "suid" || parameter == "acc";
}

// Compares with exact case, unlike isSwitch: "/PID" is not taken as a name.
bool isName(const QString& parameter) {
    static const QStringList names = {"acc", "app", "g", "i", "l", "load", "pid", "suid"};
    return names.contains(parameter);
}

QString withoutPrefix(const QString& parameter) {
    return parameter.startsWith('/') || parameter.startsWith('-') ? parameter.mid(1) : parameter;
}

// True only if the window itself answers 1. A missing answer counts as 0.
bool bringToForeground(const char* mailboxClass) {
    const quint32 window = Mailbox::find(mailboxClass);
    return window != 0 && Mailbox::send(window, {Messages::bringToFront}).value_or(0) == 1;
}

// Looks before it checks the deadline, so even a wait of 0 ms makes one attempt. Returns 0 when
// time is up.
quint32 waitForViewer(int waitMs) {
    const QDeadlineTimer deadline(waitMs);
    while (true) {
        if (const quint32 viewer = Mailbox::find(Messages::risInterface)) return viewer;
        if (deadline.hasExpired()) return 0;
        QThread::msleep(pauseMs);
    }
}

}  // namespace

const char TRemoteCall::Usage[] =
    "  pid ID           the studies of this patient\n"
    "  acc NUMBER...    the studies with these accession numbers, up to 10\n"
    "  suid UID...      the studies with these UIDs, up to 10\n"
    "  load PATH...     files or folders, up to 10\n"
    "  g FILE           the patient whom a GDT file names\n"
    "  app              beside those that are open\n"
    "  i                opens the import window for the patient\n";

bool TRemoteCall::AsksForHelp(const QStringList& parameters) {
    if (parameters.size() != 1) return false;
    return HasSwitch(parameters, "help") || HasSwitch(parameters, "-help") || HasSwitch(parameters, "?");
}

bool TRemoteCall::HasSwitch(const QStringList& parameters, const QString& name) {
    return std::any_of(parameters.begin(), parameters.end(),
                       [&](const QString& parameter) { return isSwitch(parameter, name); });
}

QStringList TRemoteCall::ForwardedParameters(const QStringList& parameters) {
    QStringList forwarded;
    QString last;
    // The last name applies to all values up to the next name. After "pid", the value "1234" stays
    // as it is even if a file 1234 exists here. After "load", an existing "a.dcm" gets its full
    // path.
    for (QString parameter : parameters) {
        if (isSwitch(parameter, "background") || isSwitch(parameter, "debug")) continue;
        // Must come before the check for a file, which needs the real name with its blanks.
        parameter.replace("%20", " ", Qt::CaseInsensitive);
        if (isName(withoutPrefix(parameter)))
            last = withoutPrefix(parameter);
        else if (!takesIdentities(last) && QFileInfo::exists(parameter))
            parameter = QDir::current().absoluteFilePath(parameter);
        forwarded.append(parameter);
    }
    return forwarded;
}

QString TRemoteCall::BuildForwardedParameters(const QStringList& parameters) {
    const QStringList forwarded = ForwardedParameters(parameters);
    // For "pid" and "1234" the text is a blank, "pid", U+007F, "1234", U+007F.
    return forwarded.isEmpty() ? QString() : ' ' + forwarded.join(separator) + separator;
}

bool TRemoteCall::HandleCommandLineParameters(const QStringList& parameters, QString* error,
                                              int waitForViewerMs) {
    const QString text = BuildForwardedParameters(parameters);
    // Nothing to forward counts as success, as when Relay gets "/background" alone.
    if (text.isEmpty()) return true;
    const quint32 viewer = waitForViewer(waitForViewerMs);
    const MailMessage message = MailMessage::withText(Messages::commandLine, text);
    std::optional<qint64> answer;
    // Without the switch "i" the call waits up to a minute for the viewer's answer. With it the
    // message is only posted, and 0 merely records that it was taken.
    if (!HasSwitch(parameters, "i"))
        answer = Mailbox::send(viewer, message, answerLimitMs);
    else if (Mailbox::post(viewer, message))
        answer = 0;
    if (!answer && error) *error = "The running viewer did not take the command line.";
    // A viewer that has opened nothing may still show another patient's pictures, so it is not called to the
    // front.
    if (answer == Messages::callHasOpened) BringViewerToForeground();
    return answer.has_value();
}

bool TRemoteCall::BringBrowserToForeground() {
    return bringToForeground(Messages::studyBrowser);
}

bool TRemoteCall::BringViewerToForeground() {
    return bringToForeground(Messages::viewerForm);
}

bool TRemoteCall::BringImportToForeground() {
    return bringToForeground(Messages::importForm);
}

void TRemoteCall::ActivateRunningInstance(const QString& iniFilePath) {
    // The browser comes forward also when the settings file lacks this entry.
    if (IniFile(iniFilePath).ReadBool("AdditionalSettings", "RemoteCallToForeground", true))
        BringBrowserToForeground();
}

QString TRemoteCall::GetApplicationPath() {
    return MachineSettings::value(MachineSettings::productKey, "ApplicationPath");
}
