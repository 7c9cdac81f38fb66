#include <QFileInfo>

#include "Commands.h"
#include "core/Error.h"
#include "dicom/DcmDirObj.h"

namespace {

// Prints a line for an image. False when its file is missing or cannot be read.
bool printImage(const QString& folder, const TdcmHdrObj& record) {
    const QString id = record.ReadTagValue(0x0004, 0x1500);
    const QString file = TdcmDirObj::FindReferencedFile(folder, id);
    const bool isThere = !file.isEmpty() && TdcmHdrObj(file).IsValid();
    print("      " + record.ReadTagValue(0x0004, 0x1430) + ' ' + record.ReadTagValue(0x0020, 0x0013) + "  " +
          id + (isThere ? "" : "  MISSING"));
    return isThere;
}

}  // namespace

int runDicomdir(const QStringList& args) {
    if (args.size() != 1) throw UsageError();
    TdcmDirObj directory;
    directory.OnNotification = [](const QString& message) {
        std::fprintf(stderr, "%s\n", message.toUtf8().constData());
    };
    if (!directory.LoadFromFile(args[0])) throw Error(args[0] + " is no DICOMDIR");

    const QString folder = QFileInfo(args[0]).absolutePath();
    int missing = 0;
    for (const QString& patient : directory.GetListOfPatIDs()) {
        print(patient + "  " + directory.GetPatLevelTags(patient)->ReadTagValue(0x0010, 0x0010));
        for (const QString& study : directory.GetListOfStudyUIDs(patient)) {
            const TdcmHdrObj& record = *directory.GetStudyLevelTags(patient, study, false);
            print("  " + record.ReadTagValue(0x0008, 0x0020) + "  " + record.ReadTagValue(0x0008, 0x1030));
            for (const QString& series : directory.GetListOfSeriesUIDs(patient, study)) {
                const TdcmHdrObj& entry = *directory.GetSeriesLevelTags(patient, study, series);
                print("    " + entry.ReadTagValue(0x0008, 0x0060) + ' ' + entry.ReadTagValue(0x0020, 0x0011) +
                      "  " + entry.ReadTagValue(0x0008, 0x103E));
                for (const QString& image : directory.GetListOfSOPUIDs(patient, study, series))
                    missing += !printImage(folder, *directory.GetImgLevelTags(patient, study, series, image));
            }
        }
    }
    if (missing > 0) throw Error(QStringLiteral("%1 of the files are missing").arg(missing));
    return 0;
}
