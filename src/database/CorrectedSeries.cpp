/*
 * Marks a series as corrected by a hidden file in its folder, whose mere existence is the mark.
 */
#include "database/CorrectedSeries.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>

#include "platform/DurableFiles.h"

namespace {

// An empty file; no object's name begins with a dot.
QString markIn(const QString& folder) {
    return QDir(folder).filePath(".corrected");
}

}  // namespace

bool CorrectedSeries::mark(const QString& folder) {
    // The mark counts as made only when the folder has been flushed, too.
    return QFile(markIn(folder)).open(QIODevice::WriteOnly) && DurableFiles::flush(folder);
}

void CorrectedSeries::unmark(const QString& folder) {
    QFile::remove(markIn(folder));
}

bool CorrectedSeries::isMarked(const QString& folder) {
    return QFileInfo::exists(markIn(folder));
}
