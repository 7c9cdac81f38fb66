/*
 * Gives the small picture of an image, from a kept BMP if possible. It looks beside the image file
 * first, then in a folder under temp, and takes the first BMP that is not older than the image and
 * can be read. Otherwise it renders the image and keeps the result for the next call.
 */
#include "imageview/Thumbnail.h"

#include "imageview/DisplayState.h"
#include "imageview/RenderView.h"
#include "imageview/ViewState.h"
#include "platform/Folders.h"

#include <QCryptographicHash>
#include <QDir>
#include <QFileInfo>
#include <QSaveFile>

namespace {

constexpr QSize Size(200, 200);

/// "a.dcm" has "a.bmp", its third frame "a_#FRM3.bmp".
QString nameOf(const FrameKey& key) {
    // Only the last suffix is cut: "a.b.dcm" gives "a.b".
    const QString base = QFileInfo(key.file).completeBaseName();
    return key.frame > 1 ? base + "_#FRM" + QString::number(key.frame) + ".bmp" : base + ".bmp";
}

/// For read-only places: one name for each file, whatever its folder is.
QString placeOfOurOwn(const FrameKey& key) {
    const QByteArray hash =
        QCryptographicHash::hash(QFileInfo(key.file).absoluteFilePath().toUtf8(), QCryptographicHash::Sha1)
            .toHex();
    return Folders::temp() + "thumbnails/" + QString::fromLatin1(hash.left(16)) + "/" + nameOf(key);
}

bool isCurrent(const QString& thumbnail, const FrameKey& key) {
    const QFileInfo picture(thumbnail), image(key.file);
    return picture.exists() && picture.lastModified() >= image.lastModified();
}

bool save(const QImage& picture, const QString& name) {
    QSaveFile file(name);
    // QSaveFile puts the file in place at commit, so a failed write leaves no half picture under
    // the name.
    return file.open(QIODevice::WriteOnly) && picture.save(&file, "BMP") && file.commit();
}

}  // namespace

QImage Thumbnail(const FrameKey& key) {
    const QString beside = QFileInfo(key.file).absolutePath() + "/" + nameOf(key), own = placeOfOurOwn(key);
    for (const QString& name : {beside, own})
        if (isCurrent(name, key))
            if (const QImage kept(name); !kept.isNull()) return kept;

    const ViewState state = StateOfFile(key);
    if (!state.picture) return {};
    const QSize size = GeometryOf(state, Size).pictureRect().size();
    const QImage picture =
        RenderView(state, size, ViewLayer::Picture | ViewLayer::Overlay | ViewLayer::Shutters);
    // The folder under temp is made only when saving beside the image has failed. The picture is
    // returned even if neither place takes it.
    if (!picture.isNull() && !save(picture, beside) && QDir().mkpath(QFileInfo(own).path()))
        save(picture, own);
    return picture;
}
