#include "database/DiscReserve.h"

#include <QFile>
#include <QFileInfo>
#include <QStorageInfo>

#include "database/DatabaseFile.h"
#include "platform/DurableFiles.h"

namespace {

/// Enough to delete the rows of some thousand images.
constexpr qint64 size = 16 << 20;

qint64 spaceBeside(const QString& path) {
    return QStorageInfo(QFileInfo(path).path()).bytesAvailable();
}

}  // namespace

DiscReserve::DiscReserve(const QString& databaseFolder)
    : path_(DatabaseFile::pathIn(databaseFolder) + "-reserve") {}

void DiscReserve::keep() const {
    if (!QFileInfo::exists(path_) && spaceBeside(path_) > 10 * size) DurableFiles::allocate(path_, size);
}

bool DiscReserve::releaseOnFullDisc() const {
    return spaceBeside(path_) < size && QFile::remove(path_);
}
