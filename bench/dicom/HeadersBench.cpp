// Reading the headers of 3,000 slices, against DCMTK's own reader on the same files.
//   headers_bench [FOLDER]      without a folder a phantom series is made
#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dctk.h>

#include <QCoreApplication>
#include <QDirIterator>
#include <QElapsedTimer>
#include <QTemporaryDir>
#include <algorithm>
#include <cstdio>
#include <functional>

#include "dicom/DcmHdrObj.h"
#include "support/Phantom.h"

namespace {

// The list is made before any clock starts, so walking through the folders is not measured, and
// all readers get the same files in the same order.
QStringList filesBelow(const QString& folder) {
    QStringList files;
    for (QDirIterator it(folder, QDir::Files, QDirIterator::Subdirectories); it.hasNext();)
        files << it.next();
    return files;
}

// The best of five rounds, in microseconds for each file.
double measure(const QStringList& files, const std::function<bool(const QString&)>& read) {
    double best = 1e9;
    for (int round = 0; round < 5; ++round) {
        QElapsedTimer timer;
        timer.start();
        // Only files that were read successfully are counted, but the time of all goes in, so
        // failures make the result worse. 3000 files in 600 ms give 200 us. The maximum avoids a
        // division by zero when nothing was read.
        const auto count = std::count_if(files.begin(), files.end(), read);
        best = std::min(best, double(timer.nsecsElapsed()) / 1000 / double(std::max<qsizetype>(1, count)));
    }
    return best;
}

bool readHere(const QString& file) {
    // This tag is the SOP Instance UID, the same value that readByDcmtk looks up, so both must get
    // equally far to succeed.
    return !TdcmHdrObj(file).ReadTagValue(0x0008, 0x0018).isEmpty();
}

bool readByDcmtk(const QString& file, bool stopsBeforePixels) {
    DcmFileFormat format;
    const QByteArray name = file.toUtf8();
    // Values longer than 1024 bytes are not loaded at once but left in the file until they are
    // needed. This holds for both ways of reading.
    const OFCondition result = stopsBeforePixels
                                   ? format.loadFileUntilTag(name.constData(), EXS_Unknown, EGL_noChange,
                                                             1024, ERM_autoDetect, DCM_PixelData)
                                   : format.loadFile(name.constData(), EXS_Unknown, EGL_noChange, 1024);
    OFString uid;
    return result.good() && format.getDataset()->findAndGetOFString(DCM_SOPInstanceUID, uid).good();
}

}  // namespace

int main(int argc, char** argv) {
    QCoreApplication application(argc, argv);
    OFLog::configure(OFLogger::OFF_LOG_LEVEL);  // the time for warnings would count as reading
    const QTemporaryDir folder;
    if (argc < 2) {
        Phantom phantom(Phantom::CT);
        phantom.slices = 3000;
        phantom.write(folder.path());
    }
    const QStringList files = filesBelow(argc > 1 ? QString::fromLocal8Bit(argv[1]) : folder.path());
    std::printf("%lld files, time for each header\n", qlonglong(files.size()));
    // This reader goes first and may find the files not yet cached by the system. Taking the best
    // round keeps that out of the result.
    std::printf("TdcmHdrObj                     %7.1f us\n", measure(files, readHere));
    std::printf("DCMTK, up to the pixel data    %7.1f us\n",
                measure(files, [](const QString& f) { return readByDcmtk(f, true); }));
    std::printf("DCMTK, whole file              %7.1f us\n",
                measure(files, [](const QString& f) { return readByDcmtk(f, false); }));
}
