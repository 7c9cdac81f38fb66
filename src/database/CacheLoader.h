#pragma once

#include <QSet>

#include "database/StudyRecords.h"

class DatabaseFile;
class Query;

/// Reads rows into the cache. The record of a study or series stays the same object as long as its row
/// exists, and takes over whatever has changed there, so references to it hold.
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

    /// Studies that were deleted or have other values than the cache knew; after loadModel also those that
    /// are new.
    QStringList changedStudies() const;

private:
    void readPatients(Query& rows);
    /// Returns the UIDs read.
    QSet<QString> readStudies(Query& rows);
    TPatient* patientOf(const TStudy& study);
    void changed(TStudy& study);
    void dropStudy(const QString& studyUid);
    QSet<QString> readImages(Query& rows);
    void loadImagesOf(TSeries& series);
    void deriveValues(const QList<TStudy*>& studies);

    DatabaseFile& m_file;
    TSQLiteORMCache& m_cache;
    QStringList m_changed;
};
