#include "picture/PictureFile.h"

#include <QBuffer>
#include <QFileInfo>
#include <QImageWriter>

#include "core/Error.h"
#include "core/Files.h"

namespace {

constexpr int jpegQuality = 90;  // lines and texts stay readable

// The name under which Qt knows the form; null for endings that are none of ours.
const char* formatOf(const QString& extension) {
    static constexpr std::pair<const char*, const char*> formats[] = {
        {".JPG", "jpeg"}, {".JPEG", "jpeg"}, {".BMP", "bmp"}, {".TIF", "tiff"}, {".TIFF", "tiff"}};
    for (const auto& [ending, format] : formats)
        if (extension.compare(QLatin1String(ending), Qt::CaseInsensitive) == 0) return format;
    return nullptr;
}

}  // namespace

bool IsSupportedExportExtension(const QString& extension) {
    return formatOf(extension) != nullptr;
}

void SavePicture(const QImage& picture, const QString& fileName) {
    const QString extension = "." + QFileInfo(fileName).suffix();
    const char* format = formatOf(extension);
    if (!format)
        throw Error("File extension (" + extension.toUpper() + ") is not a supported export format.");
    if (picture.isNull()) throw Error(fileName + " was not written: there is no picture");
    // In memory first: the writers of pictures do not notice a full disc.
    QBuffer content;
    content.open(QIODevice::WriteOnly);
    QImageWriter writer(&content, format);
    writer.setQuality(jpegQuality);
    if (!writer.write(picture)) throw Error(fileName + ": " + writer.errorString());
    WriteFile(fileName, content.data());
}
