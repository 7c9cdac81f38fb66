/*
 * Moves a damaged database out of the way and saves from it the patients and the marks of studies
 * that can still be read. The steps belong in this order: putAside, takeOverMarks into the new
 * database, release, and eraseFormer at the end. The name of the old file tells how far this has
 * come: ".damaged-" until its marks are taken over, ".former-" when it may be erased.
 */
#include "database/DamagedDatabase.h"

#include <sqlite3.h>

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QHash>
#include <functional>

#include "core/Files.h"
#include "core/Logger.h"
#include "database/DatabaseFile.h"
#include "database/ImageBox.h"
#include "platform/SharedUse.h"

namespace {

const char* const source = "DamagedDatabase";

// Reads the rows from both ends, so that an unreadable page in the middle costs only its own rows.
bool readAll(const QString& damagedFile, const char* sql,
             const std::function<void(SQLite::Statement&)>& take) {
    // If rows 41 to 50 of 100 are unreadable, the first pass gives 1 to 40 and the second 100 down
    // to 51, and the result is false. Where both passes meet the same rows, `take` gets them twice
    // and has to bear that.
    for (const char* order : {" ORDER BY rowid ASC", " ORDER BY rowid DESC"}) {
        try {
            // Opened for writing, since SQLite has to build the "-shm" file anew to read the
            // journal.
            SQLite::Database damaged(damagedFile.toStdString(), SQLite::OPEN_READWRITE);
            SQLite::Statement row(damaged, std::string(sql) + order);
            while (row.executeStep()) take(row);
            return true;
        } catch (const std::exception& e) {
            TLogger::getInstance()->Log(LOG_WARNING, source, QString::fromUtf8(e.what()));
        }
    }
    return false;
}

QString textOf(SQLite::Statement& row, int column) {
    return QString::fromStdString(row.getColumn(column).getString());
}

}  // namespace

// Expects the primary error code. An extended one, such as SQLITE_CORRUPT_VTAB, would not match.
bool DamagedDatabase::isDamage(int errorCode) {
    return errorCode == SQLITE_CORRUPT || errorCode == SQLITE_NOTADB;
}

QString DamagedDatabase::putAside(const QString& folder) {
    const QString path = DatabaseFile::pathIn(folder);
    SharedUse use(DatabaseFile::useFileIn(folder));
    // A program that still had the file open would go on writing into the renamed one.
    if (!use.BeAlone()) return {};
    const QString aside = KeepUnreadableFile(path);
    if (aside.isEmpty()) return {};
    // The journal holds rows that the file does not have yet.
    QFile::rename(path + "-wal", aside + "-wal");
    // This is just an index of the journal, which SQLite can rebuild. Left behind, it would lie
    // beside the new database.
    QFile::remove(path + "-shm");
    return aside;
}

// Only the study table has to be complete, as it holds the marks. Names of patients are in the files, too.
bool DamagedDatabase::takeOverMarks(const QString& damagedFile, DatabaseFile& file, const ImageBox& box) {
    Change change(file);
    // Keyed by the old local ID, which is worth nothing in the new database. The new ID is looked
    // up by patient ID and name when the study is entered.
    QHash<int, std::pair<QString, QString>> patients;
    readAll(damagedFile, "SELECT local_patient_id, patient_id, patient_name FROM patient",
            [&](SQLite::Statement& row) {
                patients[row.getColumn(0).getInt()] = {textOf(row, 1), textOf(row, 2)};
            });
    const bool hasAll = readAll(
        damagedFile, "SELECT study_iuid, created_time, read, locked, local_patient_id FROM study",
        [&](SQLite::Statement& row) {
            const QString study = textOf(row, 0), created = textOf(row, 1);
            if (!QFileInfo(box.studyFolder(study)).isDir()) return;
            const auto [id, name] = patients.value(row.getColumn(4).getInt());
            (Query(file,
                   "INSERT OR IGNORE INTO patient (patient_id, patient_name, created_time) VALUES (?, ?, ?)")
             << id << name << created)
                .run();
            (Query(file,
                   "INSERT OR IGNORE INTO study (study_iuid, created_time, read, locked, local_patient_id) "
                   "VALUES (?, ?, ?, ?, (SELECT local_patient_id FROM patient WHERE patient_id = ? AND "
                   "patient_name = ?))")
             << study << created << row.getColumn(2).getInt() << row.getColumn(3).getInt() << id << name)
                .run();
        });
    // Commits even when some rows were unreadable, to keep the marks that were found. An exception
    // before this line undoes all entries.
    change.commit();
    return hasAll;
}

// The journal gets the same new name, so that the pattern of eraseFormer finds both:
// "x.damaged-1-wal" becomes "x.former-1-wal".
void DamagedDatabase::release(const QString& damagedFile) {
    for (const char* ending : {"", "-wal"})
        QFile::rename(damagedFile + ending, QString(damagedFile).replace(".damaged-", ".former-") + ending);
}

void DamagedDatabase::eraseFormer(const QString& folder) {
    const QFileInfo database(DatabaseFile::pathIn(folder));
    for (const QFileInfo& file :
         database.dir().entryInfoList({database.fileName() + ".former-*"}, QDir::Files))
        QFile::remove(file.filePath());
}
