#include "database/DiscReserve.h"

#include <QFile>
#include <QFileInfo>
#include <QStorageInfo>
#include <algorithm>

#include "database/DatabaseFile.h"
#include "platform/DurableFiles.h"

namespace {

// Enough to delete the rows of some thousand images.
constexpr qint64 size = 16 << 20;
constexpr qint64 least = 1 << 20;  // enough to delete one study

qint64 spaceBeside(const QString& path) {
    return QStorageInfo(QFileInfo(path).path()).bytesAvailable();
}

}  // namespace

DiscReserve::DiscReserve(const QString& databaseFolder)
    : m_path(DatabaseFile::pathIn(databaseFolder) + "-reserve") {}

void DiscReserve::keep() const {
    const qint64 kept = QFileInfo(m_path).size();
    const qint64 wanted = std::min(size, (kept + spaceBeside(m_path)) / 2);
    if (kept >= wanted || wanted < least) return;
    // Everybody who may write the database can renew the reserve, too.
    if (DurableFiles::allocate(m_path, wanted))
        QFile::setPermissions(m_path, QFile::permissions(m_path.chopped(8)));
}

bool DiscReserve::releaseOnFullDisc() const {
    return spaceBeside(m_path) < size && QFile::remove(m_path);
}
