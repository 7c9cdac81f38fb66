/*
 * Sets up a study database in a test installation and fills it with phantom series for the disc
 * tests. The constructor sets the folders before it opens the archive, so it must run before any
 * use of Archive::Instance(). Add() writes, places and enters one series, and filesBelow() takes a
 * snapshot of a folder for comparison.
 */
#pragma once

#include <gtest/gtest.h>

#include <QDir>
#include <QDirIterator>

#include "core/Config.h"
#include "database/Archive.h"
#include "database/ImageBox.h"
#include "exchange/StudyFiles.h"
#include "support/Phantom.h"
#include "support/TestInstallation.h"

/// A study database with phantoms in it, from which discs are made.
class DiscArchive {
public:
    DiscArchive() {
        TNyInfo* info = TConfig::GetInstance()->GetInfo();
        info->InitializeObject();
        info->GetServerSettings()->DatabaseDir = installation.path("db");
        info->GetServerSettings()->ImageBoxDir = installation.path("box") + '/';
        EXPECT_EQ(Archive::Instance().Open(), "");
    }

    /// Stores the series and returns its study's row, ticked as a whole.
    TStudyInfo Add(const Phantom& phantom) {
        QList<PlacedFile> files;
        // A new folder for each call, in1, in2 and so on, so series do not mix.
        const QString folder = installation.path("in" + QString::number(++m_series));
        for (const QString& file : phantom.write(folder))
            files << *PlaceFile(file,
                                {.imageBoxDir = Archive::Instance().Box().folder(), .decompress = false});
        EXPECT_TRUE(Archive::Instance().Enter(files).isEmpty());
        TStudyInfo row = *Archive::Instance().Row(phantom.studyUid);
        row.Checked = TriStateCheck::Checked;
        return row;
    }

    const TestInstallation installation;

private:
    int m_series = 0;
};

/// All files below a folder with their content.
inline QMap<QString, QByteArray> filesBelow(const QString& folder) {
    // The map is sorted by path, so its keys can be compared directly. Empty folders do not
    // appear.
    QMap<QString, QByteArray> files;
    QDirIterator entries(folder, QDir::Files | QDir::Hidden, QDirIterator::Subdirectories);
    while (entries.hasNext()) {
        QFile file(entries.next());
        EXPECT_TRUE(file.open(QIODevice::ReadOnly));
        files[QDir(folder).relativeFilePath(file.fileName())] = file.readAll();
    }
    return files;
}
