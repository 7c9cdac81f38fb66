/*
 * Imports the studies of an old table into SQLite, one after the other, as a chain of background
 * reads and callbacks. Start lists studies and files, Listed checks the result, and NextStudy
 * reads one study. StudyRead enters its row and sorts out images that are already there; NextFiles
 * enters the rest in batches and then calls NextStudy again. Nothing else drives the loop, so
 * every branch has to lead to the next step or to End, which emits Finished.
 */
#include "database/legacy/Migration.h"

#include <QDirIterator>
#include <QFile>
#include <QFileInfo>
#include <algorithm>

#include "core/Background.h"
#include "core/FolderContents.h"
#include "core/Logger.h"
#include "core/Texts.h"
#include "database/HeaderClass.h"
#include "database/Regeneration.h"
#include "database/SQLiteConnection.h"
#include "database/legacy/PacsDataBase.h"

namespace {

const char* const source = "DBMIGRATOR";
constexpr int filesAtOnce = 200;  // files that are read before m_cancelled is looked at again

void log(TLogLevel level, const QString& text) {
    TLogger::getInstance()->Log(level, source, text);
}

// Renames the table. Older backups stay.
bool setAside(const QString& table) {
    QString target = table + ".imported.bak";
    // QFile::rename does not overwrite, so a free name is looked for first. Numbers start at 2, as
    // the name without one counts as the first.
    for (int number = 2; QFile::exists(target); ++number)
        target = AppendNumber(table + ".imported.bak", number);
    return QFile::rename(table, target);
}

// Restores commas from the images, since older installations wrote "^" instead whenever a study's marks
// changed.
void restoreCommas(TStudyInfo& row, const QStringList& files) {
    TStudyInfo header;
    for (const QString& file : files)
        if (QFile::exists(file) && THeaderClass().ReadObjectHeader(file, header)) break;
    // A text is replaced only if commas are the sole difference: "A,B" in the image and "A^B" in
    // the row give "A,B", while "A^C" stays. If no file could be read, the header is empty and
    // nothing changes.
    for (QString TStudyInfo::*text :
         {&TStudyInfo::PatientID, &TStudyInfo::PatientName, &TStudyInfo::AccessionNumber,
          &TStudyInfo::StudyDescription, &TStudyInfo::PhysiciansName})
        if (QString(header.*text).replace(',', '^') == row.*text) row.*text = header.*text;
}

QStringList filesIn(const QString& folder) {
    QStringList files;
    // Qt takes an empty path for the current folder, whose files would then be counted as the
    // study's.
    if (folder.isEmpty()) return files;
    QDirIterator entries(folder, {"*.dcm"}, QDir::Files, QDirIterator::Subdirectories);
    while (entries.hasNext()) files << entries.next();
    return files;
}

// The files that a study has by its tables. Where a table is lost, all files in its folder of the image box
// count.
QStringList filesOf(TPACSDatabaseClass& old, const ImageBox& box, const QString& study) {
    QStringList files, series;
    old.getAllSerInstUIDs(study, series, false, false);
    if (series.isEmpty()) return filesIn(box.studyFolder(study));
    for (const QString& uid : std::as_const(series)) {
        const QStringList objects = old.ObjectsOf(study, uid);
        for (const QString& sop : objects) files << box.imageFile(study, uid, sop);
        // A series without objects falls back to its own folder, while the others keep to their
        // tables. Paths from the tables may name files that no longer exist.
        if (objects.isEmpty()) files << filesIn(box.seriesFolder(study, uid));
    }
    return files;
}

}  // namespace

Migration::Migration(const QString& databaseDir, QObject* parent)
    : QObject(parent),
      m_table(TableIn(databaseDir)),
      m_imageBox(TSQLiteConnection::GetInstance()->ImageBoxDir()),
      m_old(std::make_shared<TPACSDatabaseClass>(databaseDir, m_imageBox)) {}

Migration::~Migration() = default;

QString Migration::TableIn(const QString& databaseDir) {
    return databaseDir.isEmpty() ? QString()
                                 : FindEntryIgnoringCase(databaseDir, {TPACSDatabaseClass::studyTable});
}

void Migration::Start() {
    log(LOG_BASIC, "The database migration from 'LRStudy.dir' to SQLite has been initiated.");
    if (m_table.isEmpty()) {
        TLogger::getInstance()->LogError(
            "The SQLite import has been aborted because 'LRStudy.dir' was not found.", source);
        return End(NoTable);
    }
    // Captures copies and a shared pointer instead of `this`, so the work in the background does
    // not depend on this object.
    const auto list = [old = m_old, box = m_imageBox] {
        Contents contents;
        contents.hasFiles = QDirIterator(box, {"*.dcm"}, QDir::Files, QDirIterator::Subdirectories).hasNext();
        if (!contents.hasFiles) return contents;
        old->getAllSUIDsInDB(contents.studies);
        contents.studies.removeDuplicates();
        for (const QString& study : std::as_const(contents.studies))
            contents.images += int(filesOf(*old, ImageBox(box), study).size());
        return contents;
    };
    RunInBackground(this, list, [this](const auto& contents) { Listed(contents.ValueOr()); });
}

void Migration::Listed(const Contents& contents) {
    if (!contents.hasFiles) {
        TLogger::getInstance()->LogError(
            "No data found in (" + m_imageBox +
                "). Either the Imagebox is empty or the path is not set correctly in the Steward.",
            source);
        return End(NoFiles);
    }
    if (contents.studies.isEmpty()) {
        TLogger::getInstance()->LogError(
            "Aborting SQLite import due to 'LRStudy.dir' being empty or corrupt.", source);
        return End(NoStudies);
    }
    m_studies = contents.studies;
    m_all = contents.images;
    NextStudy();
}

void Migration::NextStudy() {
    emit Progress(m_done, m_skipped, m_all);
    if (m_cancelled) return End(Cancelled);
    // Done needs at least one study with a file present; otherwise End leaves the old table under
    // its name.
    if (m_next == m_studies.size()) return End(m_hasFoundFiles ? Done : NoFiles);
    const QString study = m_studies[m_next++];
    log(LOG_DEBUG, QStringLiteral("Importing study %1 - importing progess: %2 of %3studies")
                       .arg(study)
                       .arg(m_next)
                       .arg(m_studies.size()));
    const auto read = [old = m_old, study, box = ImageBox(m_imageBox)] {
        Study found;
        if (old->SetStudyInstanceUID(study)) found.row = old->getStudyInfo();
        found.files = filesOf(*old, box, study);
        found.hasFiles = std::any_of(found.files.begin(), found.files.end(),
                                     [](const QString& file) { return QFile::exists(file); });
        restoreCommas(found.row, found.files);
        return found;
    };
    // An empty result means that reading failed: the UID is noted and the chain goes on with the
    // next study.
    RunInBackground(this, read, [this, study](const auto& found) {
        if (found) return StudyRead(*found);
        m_failed << study;
        NextStudy();
    });
}

void Migration::StudyRead(const Study& study) {
    TSQLiteConnection& database = *TSQLiteConnection::GetInstance();
    if (study.row.StudyInstanceUID.isEmpty()) return NextStudy();
    if (!study.hasFiles) {  // nobody could open it
        log(LOG_WARNING, "None of the files of study " + study.row.StudyInstanceUID + " is there.");
        m_failed << (study.files.isEmpty() ? QStringList(study.row.StudyInstanceUID) : study.files);
        m_done += int(study.files.size());
        return NextStudy();
    }
    m_hasFoundFiles = true;
    try {
        database.InsertStudy(study.row);
        database.LoadSeriesFromDB(study.row.StudyInstanceUID);
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException(source, e, study.row.StudyInstanceUID);
        m_failed << study.files;
        m_done += int(study.files.size());
        return NextStudy();
    }
    m_files.clear();
    int known = 0;
    // completeBaseName cuts off just the last suffix: "1.2.3.dcm" gives "1.2.3", where baseName
    // would give "1". Images that are found count as skipped and done, so a repeated import reads
    // just the missing ones.
    for (const QString& file : study.files)
        if (database.GetImageBySopIUID(QFileInfo(file).completeBaseName()))
            ++known;
        else
            m_files << file;
    m_skipped += known;
    m_done += known;
    const QString& uid = study.row.StudyInstanceUID;
    if (study.row.Locked) database.UpdateLockFlag(uid, true);
    // A study that has got more images since is not marked as read.
    m_readStudy = study.row.Read && database.NumberOfFiles(uid) <= known ? uid : QString();
    NextFiles();
}

void Migration::NextFiles() {
    if (m_files.isEmpty() || m_cancelled) {
        // Set after the study's last batch, or on cancelling. With 4 images known and 4 in SQLite
        // before the batches, m_readStudy holds the UID; with 5 in SQLite it is empty and the flag
        // is not touched.
        if (!m_readStudy.isEmpty()) TSQLiteConnection::GetInstance()->UpdateReadFlag(m_readStudy, true);
        return NextStudy();
    }
    // 450 files make batches of 200, 200 and 50. Cancelling takes effect between them, so a batch
    // that is being read is still entered.
    const QStringList files = m_files.mid(0, filesAtOnce);
    m_files = m_files.mid(filesAtOnce);
    const auto read = [files, box = m_imageBox] {
        Regeneration::Content content;
        QStringList present;
        for (const QString& file : files) (QFile::exists(file) ? present : content.failed) << file;
        for (const QString& file : std::as_const(content.failed))
            log(LOG_DEBUG,
                file +
                    " was not found. Please ensure the file exists in the correct location and retry the "
                    "operation. The file has been skipped for now.");
        Regeneration::Content read = Regeneration::Read(present, box);
        read.failed << content.failed;
        return read;
    };
    RunInBackground(this, read, [this, files](const auto& content) {
        // Without a result, all files of the batch count as failed. m_done grows by the whole
        // batch either way, since it counts files dealt with, not successes.
        m_failed << (content ? content->failed + EnterRows(content->objects) : files);
        m_done += int(files.size());
        emit Progress(m_done, m_skipped, m_all);
        NextFiles();
    });
}

// The table is renamed only after a complete run. TableIn looks for it by its name, so after any
// other outcome it is found again and the import can be repeated.
void Migration::End(Outcome outcome) {
    if (outcome == Done && !setAside(m_table))
        TLogger::getInstance()->LogError(m_table + " could not be renamed: it will be offered again", source);
    if (outcome == Done)
        log(LOG_BASIC,
            "The database migration from 'LRStudy.dir' to the SQLite database has been completed.");
    if (outcome == Cancelled) log(LOG_BASIC, "Database migration aborted by user.");
    emit Finished(outcome);
}
