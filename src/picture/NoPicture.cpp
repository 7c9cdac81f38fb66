/*
 * Explains in the user's language why a loaded object has no picture. WhyNoPicture returns nothing
 * when a frame exists and otherwise chooses by the recorded problem. An undecodable image is
 * examined from the particular to the general: no header, a film compression, too large a frame,
 * and finally damage or an unknown kind.
 */
#include "picture/NoPicture.h"

#include "codec/FrameLayout.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/SopClassNames.h"
#include "picture/ViewState.h"
#include "ui/language/Language.h"

namespace {

// The compression of a film that only video players decode; empty for other objects.
QString filmCompression(const TdcmHdrObj& header) {
    constexpr QLatin1StringView root("1.2.840.10008.1.2.4.");
    const QString syntax = header.ReadTagValue(0x0002, 0x0010);
    // Takes the number behind the root up to the next dot, so both 4.100 and 4.100.1 give 100.
    // Other syntaxes give 0 and thus an empty result. 102 gives H.264.
    const int number = syntax.startsWith(root) ? syntax.mid(root.size()).section('.', 0, 0).toInt() : 0;
    if (number < 100 || number > 108) return {};
    return number < 102   ? QStringLiteral("MPEG-2")
           : number < 107 ? QStringLiteral("H.264")
                          : QStringLiteral("H.265");
}

bool isTooLarge(const DICOMdata& data) {
    // Each factor is widened before multiplying: 40000 x 40000 x 3 samples are 4.8 billion, more
    // than 32 bits hold.
    const quint64 samples = quint64(data.Rows) * quint64(data.Cols) * quint64(data.SamplesPerPixel);
    return samples * quint64(data.Allocbits_per_pixel) / 8 > FrameLayout::maxFrameBytes;
}

}  // namespace

QString WhyNoPicture(const LoadedImage& image) {
    if (image.frame) return {};
    const auto say = [](const char* name, const char* text) {
        return TNyLocalize::Localize("TdView", QLatin1String("TdView.") + QLatin1String(name), text);
    };
    // Begins with a line break, so the kind of object stands on its own line below the message.
    const QString kind = "\n" + SOPClassUIDToName(image.data.SopClassUID);
    switch (image.problem) {
        // No problem and yet no frame: the object is a document or report that was never meant to
        // give a picture.
        case LoadedImage::Problem::None:
            return image.kind == LoadedImage::Kind::Pdf
                       ? say("Document", "This is a document, not a picture.")
                       : say("Report", "This is a report, not a picture.");
        case LoadedImage::Problem::Missing:
            return say("Missing", "The file does not exist any more.");
        case LoadedImage::Problem::NoDicom:
            return say("NoDicom", "This file is no DICOM file.");
        case LoadedImage::Problem::NoPicture:
            return say("NoPicture", "This object holds no picture and cannot be shown here:") + kind;
        case LoadedImage::Problem::FloatValues:
            return say("FloatValues",
                       "The values of this image are floating-point numbers, which are not shown:") +
                   kind;
        case LoadedImage::Problem::Undecodable:
            // Must come before the next test, which dereferences the header.
            if (!image.header) return QStringLiteral("Error reading image.");
            // The name of the compression is inserted after translation, so translations must keep
            // the %s.
            if (const QString film = filmCompression(*image.header); !film.isEmpty())
                return say("Film", "Films that are compressed as %s are not shown:").replace("%s", film) +
                       kind;
            if (isTooLarge(image.data)) return say("TooLarge", "This image is too large to be shown:") + kind;
            return say("Undecodable", "This object is damaged or of an unknown kind and cannot be shown:") +
                   kind;
    }
    return {};
}
