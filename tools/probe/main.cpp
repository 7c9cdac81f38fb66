#include <QApplication>
#include <QCoreApplication>
#include <clocale>
#include <cstdio>
#include <memory>

#include "Commands.h"
#include "core/Singleton.h"

namespace {

struct Command {
    const char* name;
    const char* usage;
    int (*run)(const QStringList& args);
    bool paints = false;  // needs fonts and pictures; works without a display
};

constexpr Command commands[] = {
    {"dicomdir", "FILE                  the tree of a DICOMDIR and whether its files are there", runDicomdir},
    {"dump", "FILE                  all elements as the suite reads them", runDump},
    {"echo", "AET@HOST:PORT [--from AET]", runEcho},
    {"find", "AET@HOST:PORT [--from AET] [KEYWORD=VALUE...]   studies, one to a line", runFind},
    {"frame", "FILE[#FRMn] OUT.raw   the stored values, 8 or 16 bits little endian, colour as R, G, B",
     runFrame},
    {"import", "FILE_OR_FOLDER        registers files in the study database", runImport},
    {"move", "AET@HOST:PORT [--from AET] --to AET STUDY_UID", runMove},
    {"render",
     "FILE[#FRMn] OUT.png [--window CENTER WIDTH] [--size WxH] [--state PRESENTATION_STATE] [--plain]",
     runRender, true},
    {"series", "STUDY_UID             the series of a local study and what they show", runSeries},
    {"store", "AET@HOST:PORT [--from AET] FILE_OR_FOLDER...", runStore},
    {"studies", "[FILTER]              local studies whose patient name or ID begins so", runStudies},
};

int showUsage() {
    for (const Command& command : commands)
        std::fprintf(stderr, "probe %-9s %s\n", command.name, command.usage);
    return 1;
}

int runCommand(const Command& command, const QStringList& args) {
    try {
        return command.run(args);
    } catch (const UsageError&) {
        std::fprintf(stderr, "usage: probe %s %s\n", command.name, command.usage);
    } catch (const std::exception& e) {
        std::fprintf(stderr, "probe %s: %s\n", command.name, e.what());
    }
    return 1;
}

}  // namespace

void print(const QString& line) {
    std::puts(line.toUtf8().constData());
}

int main(int argc, char** argv) {
    const QByteArray name = argc > 1 ? argv[1] : "";
    for (const Command& command : commands) {
        if (name != command.name) continue;
        if (command.paints && !qEnvironmentVariableIsSet("QT_QPA_PLATFORM"))
            qputenv("QT_QPA_PLATFORM", "offscreen");
        const std::unique_ptr<QCoreApplication> application(
            command.paints ? new QApplication(argc, argv) : new QCoreApplication(argc, argv));
        std::setlocale(LC_NUMERIC, "C");
        const int status = runCommand(command, QCoreApplication::arguments().mid(2));
        FreeAllSingletons();
        return status;
    }
    return showUsage();
}
