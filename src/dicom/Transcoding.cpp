/*
 * Copies a DICOM file into another transfer syntax with a toolkit dataset that lives only for the
 * call. Loading, conversion and saving follow each other, and the first step that fails ends the
 * work with its name and the toolkit's reason in `error`.
 */
#include "dicom/Transcoding.h"

#include "dicom/DICOM.h"

namespace {

constexpr int explicitLittleEndian = 2;

bool transcode(const QString& source, const QString& target, int quality, int syntax, QString& error) {
    const DatasetPtr dataset = NewDataset();
    // Returns false so that a step can return it directly; the dataset must still exist, as it
    // holds the reason.
    const auto fail = [&](const char* step) {
        const QString reason =
            dataset ? QString::fromUtf16(dataset->GetLastError()) : QStringLiteral("no DICOM toolkit");
        error = QStringLiteral("%1 failed (%2)").arg(step, reason);
        return false;
    };
    if (!dataset || !dataset->LoadFile(source.toStdU16String().c_str())) return fail("Loading");
    // A file already in the wanted syntax is only saved anew, so its pixels are not compressed
    // again.
    if (dataset->GetOriginalXfer() != syntax &&
        !dataset->ChooseRepresentation(syntax, quality, nullptr, false))
        return fail("Conversion");
    // Explicit lengths, group lengths recalculated, padding as it was. After a failure the toolkit removes
    // what it has written.
    return dataset->SaveFile(target.toStdU16String().c_str(), syntax, 1, 3, 0, 0, 0) || fail("Saving");
}

}  // namespace

bool TranscodeDicomFile(const QString& source, const QString& target, int quality, int syntax,
                        QString& error) {
    return transcode(source, target, quality, syntax, error);
}

bool DecompressDicomFile(const QString& source, const QString& target, QString& error) {
    return transcode(source, target, 1, explicitLittleEndian, error);
}
