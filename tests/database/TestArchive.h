#pragma once

#include "database/DatabaseFile.h"
#include "database/Registration.h"
#include "database/SQLiteAdapter.h"
#include "database/SQLiteConnection.h"
#include "support/TestInstallation.h"

/// An empty study database with its image box, as a viewer has it.
class TestArchive {
public:
    TestArchive();
    ~TestArchive();

    /// The record of one image; its UIDs are made of the three numbers.
    static TStudyInfo object(int study, int series, int image);
    static QString studyUid(int study) { return QStringLiteral("1.2.3.%1").arg(study); }
    static QString seriesUid(int study, int series) {
        return studyUid(study) + QStringLiteral(".%1").arg(series);
    }
    static QString sopUid(int study, int series, int image) {
        return seriesUid(study, series) + QStringLiteral(".%1").arg(image);
    }

    /// Makes a file for the object and registers it.
    EnteredRows enter(const TStudyInfo& object);
    QString pathOf(const TStudyInfo& object) const;

    /// The first column of a query over another connection, as another program sees it.
    QStringList look(const char* sql) const;

    TestInstallation installation;
    const QString boxFolder = installation.path("box") + '/';
    TSQLiteAdapter database;
    TSQLiteConnection& connection = *TSQLiteConnection::GetInstance();
};

/// The one image of a record.
inline TImageInfo& imageOf(TStudyInfo& object) {
    return object.Series.first().Images.first();
}
