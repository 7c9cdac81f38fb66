#include "serveradmin/steward/CommandLine.h"

#include <cstdio>
#include <string>

#include "serveradmin/model/OldConfiguration.h"

namespace {

int finished(bool done, const char* failure) {
    if (!done) fprintf(stderr, "%s\n", failure);
    return done ? 0 : 1;
}

}  // namespace

std::optional<int> CommandLine::HandleCommandLine(const QStringList& arguments) {
    for (qsizetype i = 0; i < arguments.size(); ++i) {
        const QString& argument = arguments[i];
        const qsizetype values = arguments.size() - i - 1;
        if ((argument == "--convert" || argument == "-c") && values >= 1)
            return finished(ConvertOldConfiguration(arguments[i + 1].toStdString()),
                            "The old configuration could not be converted.");
        if ((argument == "--new" || argument == "-n") && values >= 2)
            return finished(
                CreateNewConfiguration(arguments[i + 1].toStdString(), arguments[i + 2].toStdString()),
                "The configuration could not be written.");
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
                             "--new aetitle port\t\tcreate new configuration with\n"
                             "\t\t\t'aetitle' and port\n"
                             "\t\t\tformat\n"
                             "-n aetitle port\t\tsame as '--new'\n"
                             "-?\t\t\tshow this help\n"
                             "-h\t\t\tshow this help\n"
                             "--help\t\t\tshow this help\n";
    fputs(text.c_str(), stdout);
}
