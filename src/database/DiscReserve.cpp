#include "database/DiscReserve.h"

#include <QFile>
#include <QFileInfo>
#include <QStorageInfo>

#include "database/DatabaseFile.h"
#include "platform/DurableFiles.h"

namespace {

// Enough to delete the rows of some thousand images.
constexpr qint64 size = 16 << 20;

qint64 spaceBeside(const QString& path) {
    return QStorageInfo(QFileInfo(path).path()).bytesAvailable();
}

}  // namespace

DiscReserve::DiscReserve(const QString& databaseFolder)
    : m_path(DatabaseFile::pathIn(databaseFolder) + "-reserve") {}

void DiscReserve::keep() const {
    if (QFileInfo::exists(m_path) || spaceBeside(m_path) <= 10 * size) return;
    // Whoever may write the database may give the space up.
    if (DurableFiles::allocate(m_path, size))
        QFile::setPermissions(m_path, QFile::permissions(m_path.chopped(8)));
}

bool DiscReserve::releaseOnFullDisc() const {
    return spaceBeside(m_path) < size && QFile::remove(m_path);
}
