#include "Commands.h"
#include "core/Error.h"
#include "dicom/DcmHdrObj.h"

int runDump(const QStringList& args) {
    if (args.size() != 1) throw UsageError();
    TdcmHdrObj header;
    header.OnNotification = [](const QString& message) {
        std::fprintf(stderr, "%s\n", message.toUtf8().constData());
    };
    header.SetFileName(args[0]);
    if (!header.IsValid()) throw Error(args[0] + " holds no DICOM elements");
    QStringList lines;
    header.FillStringList(lines);
    for (const QString& line : lines) print(line);
    return 0;
}
