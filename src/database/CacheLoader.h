#pragma once

#include <QSet>

#include "database/StudyRecords.h"

class DatabaseFile;
class Query;
struct StudyChange;

/// Reads rows into the cache. The record of a study or series stays the same object as long as its row
/// exists, and takes over whatever has changed there, so references to it hold.
class CacheLoader {
public:
    CacheLoader(DatabaseFile& file, TSQLiteORMCache& cache) : m_file(file), m_cache(cache) {}

    /// Brings all studies up to date with the file: adds new ones, and drops deleted ones with their series.
    void loadModel();
    void loadStudy(const QString& studyUid);
    /// Takes over what a worker has read. A study that has changed here meanwhile is read again.
    void take(const std::vector<StudyChange>& changes);
    /// Reads a study with its series and images.
    void loadSeries(const QString& studyUid);
    /// Reads one image of a cached series.
    void loadImage(const QString& sopUid);

    /// Studies that are new, were deleted or have other values than the cache knew.
    const QStringList& changedStudies() const { return m_changed; }

private:
    void take(const StudyChange& change);
    QSet<QString> readImages(Query& rows);
    void loadImagesOf(TSeries& series);

    DatabaseFile& m_file;
    TSQLiteORMCache& m_cache;
    QStringList m_changed;
};
