/*
 * Notes a file of the image box by an empty mark whose name holds three UIDs, so that find() can
 * rebuild the path from the name alone. A mark stays until unmark() is called, or until find()
 * sees that its file is gone.
 */
#include "database/UnfinishedFiles.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>

#include "core/FolderContents.h"
#include "database/ImageBox.h"
#include "platform/Rights.h"

namespace {

// The marks are not in the server's folder ".incoming", since each start of the server empties it.
const QString marks = QStringLiteral(".importing");

// BOX/STUDY/SERIES/SOP.dcm is marked by BOX/.importing/STUDY_SERIES_SOP.
QString markOf(const QString& file) {
    const QStringList parts = file.split('/');
    const qsizetype box = parts.size() - 3;
    const QString name = parts.mid(box).join('_').chopped(4);
    return parts.first(box).join('/') + '/' + marks + '/' + name;
}

void removeParts(const QString& file) {
    DeleteFilesByMask(QFileInfo(file).path() + '/', QFileInfo(file).fileName() + ".*");
}

}  // namespace

void UnfinishedFiles::mark(const QString& file) {
    QFile mark(markOf(file));
    // Append creates a missing mark and leaves an existing one as it is. The folder is made only
    // when this fails, and then a second attempt follows.
    if (mark.open(QIODevice::Append)) return;
    Rights::makeFolder(QFileInfo(mark).path());
    mark.open(QIODevice::Append);
}

void UnfinishedFiles::unmark(const QString& file) {
    QFile::remove(markOf(file));
}

QStringList UnfinishedFiles::find(const ImageBox& box) {
    QStringList files;
    for (const QString& name : QDir(box.folder() + marks).entryList(QDir::Files)) {
        const QStringList uids = name.split('_');
        // A name that does not split into three parts yields no path, and its file is left alone.
        const QString file = uids.size() == 3 ? box.imageFile(uids[0], uids[1], uids[2]) : QString();
        if (file.isEmpty()) continue;
        removeParts(file);
        if (QFileInfo::exists(file))
            files.append(file);
        else
            unmark(file);
    }
    return files;
}
