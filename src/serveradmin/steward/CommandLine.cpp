/*
 * Carries out tasks without a window and turns their outcome into an exit code: 0 when done, else
 * 1 with the reason on stderr. HandleCommandLine goes through the arguments and returns at the
 * first action it can carry out, so later ones have no effect.
 */
#include "serveradmin/steward/CommandLine.h"

#include <cstdio>
#include <string>

#include "platform/Folders.h"
#include "serveradmin/model/OldConfiguration.h"
#include "serveradmin/model/ServerControl.h"
#include "serveradmin/model/StatusPipeClient.h"

namespace {

// Callers pass the text for a failure in any case; it is printed only when `done` is false.
int finished(bool done, const std::string& failure) {
    if (!done) fprintf(stderr, "%s\n", failure.c_str());
    return done ? 0 : 1;
}

// Changes the server's AE title and port. A running server is started again with them, in its present mode.
// When it cannot be stopped, nothing changes: it would take them at some later start, when nobody expects it.
int SetTitleAndPort(const std::string& title, const std::string& port) {
    // Checked before the server is touched, so that a typing error does not interrupt it.
    if (!AreTitleAndPort(title, port))
        return finished(false, "A title has 1 to 16 letters, a port is a number from 1 to 65535.");
    int mode = 0;
    // Must be asked before the stop, since a stopped server can no longer tell that it was
    // running, nor in which mode.
    const bool isRunning = GetServerMode(mode);
    ServerControl server;
    const ServerControl::Result stopped = server.StopServer();
    // On a machine-wide installation the message ends with the same command under sudo, such as:
    // Steward -n "ARCHIVE" 11112.
    if (!stopped.succeeded())
        return finished(false, "The server could not be stopped, and nothing has changed. " + stopped.reason +
                                   (Folders::isMachineWide() ? "\nsudo " + Folders::program().toStdString() +
                                                                   "Steward -n \"" + title + "\" " + port
                                                             : ""));
    const bool isSaved = CreateNewConfiguration(title, port);
    // Comes before the look at isSaved, so that a failed write does not leave a server stopped
    // that was running. One that was not running stays stopped.
    const ServerControl::Result started = isRunning ? server.StartServer(mode) : ServerControl::Result{};
    if (!isSaved) return finished(false, "The configuration could not be written.");
    return finished(started.succeeded(), "The server could not be started again. " + started.reason);
}

}  // namespace

std::optional<int> CommandLine::HandleCommandLine(const QStringList& arguments) {
    for (qsizetype i = 0; i < arguments.size(); ++i) {
        const QString& argument = arguments[i];
        // The number of arguments after this one. An option with too few of them is passed over
        // like an unknown word: "-n ARCHIVE" leaves 1 where 2 are needed, so the loop goes on and
        // the result is empty.
        const qsizetype values = arguments.size() - i - 1;
        if ((argument == "--convert" || argument == "-c") && values >= 1)
            return finished(ConvertOldConfiguration(arguments[i + 1].toStdString()),
                            "The old configuration could not be converted.");
        if ((argument == "--new" || argument == "-n") && values >= 2)
            return SetTitleAndPort(arguments[i + 1].toStdString(), arguments[i + 2].toStdString());
        if (argument == "--help" || argument == "-?" || argument == "-h") {
            ShowUsage();
            return 0;
        }
    }
    return {};
}

void CommandLine::ShowUsage() {
    const std::string text = "Steward - Veltmark.\n" + std::string(50, '*') +
                             "\n\n"
                             "USAGE:\n"
                             "--convert filename\t\tconvert 'filename' from old\n"
                             "\t\t\tconfiguration format to new XML\n"
                             "\t\t\tformat\n"
                             "-c filename\t\tsame as '--convert'\n"
                             "--new aetitle port\t\tgive the server this title and\n"
                             "\t\t\tport, and start it again\n"
                             "-n aetitle port\t\tsame as '--new'\n"
                             "-?\t\t\tshow this help\n"
                             "-h\t\t\tshow this help\n"
                             "--help\t\t\tshow this help\n";
    fputs(text.c_str(), stdout);
}
