#pragma once

#include <QSet>

#include "database/StudyRecords.h"

class DatabaseFile;
class Query;

/// Reads rows into the cache. A record stays the same object as long as its row exists, so references to it
/// hold.
class CacheLoader {
public:
    CacheLoader(DatabaseFile& file, TSQLiteORMCache& cache) : m_file(file), m_cache(cache) {}

    /// All patients and studies as the file has them: new ones are added, those without row dropped with
    /// their series.
    void loadModel();
    /// One study with its patient, as the file has it.
    void loadStudy(const QString& studyUid);
    /// The same with its series and images.
    void loadSeries(const QString& studyUid);
    /// One image of a cached series.
    void loadImage(const QString& sopUid);

    /// Studies that another process has deleted, marked or registered anew, as far as they were cached; after
    /// loadModel also those that it has added.
    const QStringList& changedByOthers() const { return m_changed; }

private:
    void readPatients(Query& rows);
    /// Returns the UIDs read.
    QSet<QString> readStudies(Query& rows);
    void attachPatient(TStudy& study);
    void dropStudy(const QString& studyUid);
    QSet<QString> readImages(Query& rows);
    void loadImagesOf(TSeries& series);
    void deriveValues(const QList<TStudy*>& studies);

    DatabaseFile& m_file;
    TSQLiteORMCache& m_cache;
    QStringList m_changed;
};
