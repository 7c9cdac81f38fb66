#include "picture/NoPicture.h"

#include "dicom/SopClassNames.h"
#include "picture/ViewState.h"
#include "ui/language/Language.h"

QString WhyNoPicture(const LoadedImage& image) {
    if (image.frame) return {};
    const auto say = [](const char* name, const char* text) {
        return TNyLocalize::Localize("TdView", QLatin1String("TdView.") + QLatin1String(name), text);
    };
    const QString kind = "\n" + SOPClassUIDToName(image.data.SopClassUID);
    switch (image.problem) {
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
            if (!image.header) return QStringLiteral("Error reading image.");
            return say("Undecodable", "This object is damaged or of an unknown kind and cannot be shown:") +
                   kind;
    }
    return {};
}
