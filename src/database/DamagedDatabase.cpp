#include "database/DamagedDatabase.h"

#include <sqlite3.h>

#include <QFile>
#include <QFileInfo>

#include "core/Files.h"
#include "core/Logger.h"
#include "database/DatabaseFile.h"
#include "database/ImageBox.h"
#include "platform/SharedUse.h"

namespace {

const char* const source = "DamagedDatabase";

void takeOver(SQLite::Statement& row, DatabaseFile& file) {
    const auto text = [&](int column) { return QString::fromStdString(row.getColumn(column).getString()); };
    (Query(file, "INSERT OR IGNORE INTO patient (patient_id, patient_name, created_time) VALUES (?, ?, ?)")
     << text(3) << text(4) << text(1))
        .run();
    (Query(file,
           "INSERT OR IGNORE INTO study (study_iuid, created_time, read, locked, local_patient_id) VALUES "
           "(?, ?, ?, ?, "
           "(SELECT local_patient_id FROM patient WHERE patient_id = ? AND patient_name = ?))")
     << text(0) << text(1) << row.getColumn(2).getInt() << row.getColumn(5).getInt() << text(3) << text(4))
        .run();
}

}  // namespace

bool DamagedDatabase::isMeant(int errorCode) {
    return errorCode == SQLITE_CORRUPT || errorCode == SQLITE_NOTADB;
}

QString DamagedDatabase::putAside(const QString& folder) {
    const QString path = DatabaseFile::pathIn(folder);
    SharedUse use(DatabaseFile::useFileIn(folder));
    if (!use.BeAlone()) return {};
    const QString aside = KeepUnreadableFile(path);
    if (aside.isEmpty()) return {};
    // The journal holds rows that the file does not have yet.
    QFile::rename(path + "-wal", aside + "-wal");
    QFile::remove(path + "-shm");
    return aside;
}

void DamagedDatabase::takeOverMarks(const QString& damagedFile, DatabaseFile& file, const ImageBox& box) {
    Change change(file);
    // From both ends: an unreadable page in the middle keeps back only what lies on it.
    for (const char* order : {"ASC", "DESC"}) {
        try {
            SQLite::Database damaged(damagedFile.toStdString(), SQLite::OPEN_READWRITE);
            SQLite::Statement row(
                damaged, std::string("SELECT study_iuid, study.created_time, read, patient_id, patient_name, "
                                     "locked FROM study JOIN patient USING (local_patient_id) ORDER BY "
                                     "study.rowid ") +
                             order);
            while (row.executeStep())
                if (QFileInfo(box.studyFolder(QString::fromStdString(row.getColumn(0)))).isDir())
                    takeOver(row, file);
            break;
        } catch (const std::exception& e) {
            TLogger::getInstance()->Log(LOG_WARNING, source, QString::fromUtf8(e.what()));
        }
    }
    change.commit();
}
