#include <QFile>
#include <clocale>
#include <cstdio>

#include "CommandLine.h"
#include "platform/Installation.h"
#include "platform/InstanceLock.h"

int main(int argc, char** argv) {
    setlocale(LC_NUMERIC, "C");
    QString error;
    if (!Installation::prepare(&error)) {
        fprintf(stderr, "%s\n", qPrintable(error));
        return 1;
    }
    // While one Steward runs, a second one ends at once, whatever it was started for.
    InstanceLock lock("ADMINTOOL-4E8065EF-4AF6-402d-8B1D-4C6F73A20A1D");
    if (!lock.lock()) return 0;

    QStringList arguments;
    for (int i = 1; i < argc; ++i) arguments += QFile::decodeName(argv[i]);
    if (const std::optional<int> code = CommandLine::HandleCommandLine(arguments)) return *code;
    fputs("Steward has no windows yet; \"Steward -h\" tells what it does from the command line.\n", stderr);
    return 1;
}
