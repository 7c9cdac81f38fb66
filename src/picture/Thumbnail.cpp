/*
 * Finds small pictures of images on disk and makes those that are missing. Thumbnail asks
 * KeptThumbnail first, and reads the image for MakeThumbnail only when that gives nothing. Both
 * look at the place beside the image before the temporary folder and get the names from the same
 * functions, so one call finds what another has saved.
 */
#include "picture/Thumbnail.h"

#include <QCryptographicHash>
#include <QDir>
#include <QFile>
#include <QFileInfo>

#include "picture/DisplayState.h"
#include "picture/RenderView.h"
#include "picture/ViewState.h"
#include "picture/pixels/ImageReader.h"
#include "platform/Folders.h"
#include "platform/SharedFolder.h"

namespace {

constexpr QSize Size(200, 200);
constexpr QImage::Format format = QImage::Format_RGB32;

QString frameMark(const FrameKey& key) {
    return key.frame > 1 ? "_#FRM" + QString::number(key.frame) : QString();
}

// The thumbnail beside an image: "a.bmp" for "a.dcm", "a_#FRM3.bmp" for its third frame. Empty for files with
// other names, since "1.2.3" and "1.2.4" would share "1.2.bmp".
QString placeBeside(const FrameKey& key) {
    const QFileInfo file(key.file);
    if (file.suffix().compare(QLatin1String("dcm"), Qt::CaseInsensitive) != 0) return {};
    return file.absolutePath() + "/" + file.completeBaseName() + frameMark(key) + ".bmp";
}

// The thumbnail in the temporary folder. Its name follows from the image's first bytes, not from its path:
// another disc may have another patient under that path.
QString placeOfOurOwn(const FrameKey& key) {
    constexpr qint64 Beginning = 8192;
    QFile file(key.file);
    if (!file.open(QIODevice::ReadOnly)) return {};
    QCryptographicHash hash(QCryptographicHash::Sha1);
    hash.addData(file.read(Beginning));
    // The length tells files apart whose first 8192 bytes are the same.
    hash.addData(QByteArray::number(file.size()));
    return Folders::temp() + "thumbnails/" + QString::fromLatin1(hash.result().toHex()) + frameMark(key) +
           ".bmp";
}

// Equal times count as current. An image that was replaced later than its thumbnail was made gets
// a new one.
bool isCurrent(const QString& thumbnail, const FrameKey& key) {
    const QFileInfo picture(thumbnail), image(key.file);
    return picture.exists() && picture.lastModified() >= image.lastModified();
}

bool save(const QImage& picture, const QString& name) {
    SavedFile file(name);
    // The order matters: commit is reached only after the whole picture was encoded without error.
    return file.open(QIODevice::WriteOnly) && picture.save(&file, "BMP") && file.commit();
}

}  // namespace

QImage KeptThumbnail(const FrameKey& key) {
    const QString beside = placeBeside(key);
    if (!beside.isEmpty() && isCurrent(beside, key))
        if (const QImage kept(beside); !kept.isNull()) return kept.convertToFormat(format);
    // No comparison of times here, since the name already depends on the image's content. A null
    // image stays null when converted, which tells the caller that none is kept.
    return QImage(placeOfOurOwn(key)).convertToFormat(format);
}

QImage MakeThumbnail(const FrameKey& key, const LoadedImagePtr& image) {
    const ViewState state = StateOfImage(image);
    if (!state.picture) return {};
    // Takes only the rectangle that the picture fills within the 200 x 200, so the thumbnail gets
    // no black borders.
    const QSize size = GeometryOf(state, Size).pictureRect().size();
    const QImage picture =
        RenderView(state, size, ViewLayer::Picture | ViewLayer::Overlay | ViewLayer::Shutters)
            .convertToFormat(format);
    const QString beside = placeBeside(key);
    if (picture.isNull() || (!beside.isEmpty() && save(picture, beside))) return picture;
    const QString own = placeOfOurOwn(key);
    // The result of this save is not needed: the picture is returned even when it could be kept
    // nowhere.
    if (!own.isEmpty() && QDir().mkpath(QFileInfo(own).path())) save(picture, own);
    return picture;
}

QImage Thumbnail(const FrameKey& key) {
    const QImage kept = KeptThumbnail(key);
    return kept.isNull() ? MakeThumbnail(key, ImageReader().Read(key)) : kept;
}
