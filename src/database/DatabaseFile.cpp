/*
 * Opens the study database, creates missing tables and runs statements on it. A Query borrows a
 * prepared statement that DatabaseFile keeps, takes parameters with << from left to right, and
 * after next() gives the columns with >> in the order of the SELECT. A Change puts several queries
 * into one transaction, which counts only after commit(). Errors of SQLite are logged on their way
 * to the caller. Dates and times are stored as text, and the readers here rely on the exact form
 * that the operators << write.
 */
#include "database/DatabaseFile.h"

#include <sqlite3.h>

#include <QDir>
#include <QElapsedTimer>
#include <QFile>
#include <QThread>
#include <type_traits>

#include "core/Error.h"
#include "core/Files.h"
#include "core/FolderContents.h"
#include "core/Logger.h"
#include "dicom/PatientIdentity.h"

namespace {

// Limits three waits: for the use file, for locks inside SQLite, and for the change of the journal
// mode.
constexpr int patienceMs = 10'000;

// Runs at each opening. Existing tables are skipped, so a column added here does not get into
// databases that already exist. A patient is the pair of ID and name: the same ID with another
// name is another row.
const char* const schema[] = {
    R"(CREATE TABLE IF NOT EXISTS study (
        study_iuid text NOT NULL,
        local_patient_id INTEGER NOT NULL,
        study_id text,
        study_date date,
        study_time time,
        accession_number text,
        study_description text,
        ref_physician_name text,
        patient_birthdate date,
        patient_sex text,
        created_time timestamp,
        "read" boolean DEFAULT '0' NOT NULL,
        locked boolean DEFAULT '0' NOT NULL,
        PRIMARY KEY (study_iuid),
        FOREIGN KEY (local_patient_id) REFERENCES patient(local_patient_id)))",
    R"(CREATE TABLE IF NOT EXISTS series (
        series_iuid text NOT NULL,
        study_iuid text NOT NULL,
        series_number text,
        modality text,
        series_description text,
        series_date date,
        series_time time,
        institution_name text,
        perf_physician_name text,
        protocol_name text,
        patient_position text,
        body_part text,
        laterality text,
        created_time timestamp,
        PRIMARY KEY (series_iuid),
        FOREIGN KEY (study_iuid) REFERENCES study(study_iuid)))",
    R"(CREATE TABLE IF NOT EXISTS patient (
        local_patient_id INTEGER NOT NULL PRIMARY KEY AUTOINCREMENT,
        patient_id text NOT NULL,
        patient_name text NOT NULL,
        created_time timestamp,
        UNIQUE (patient_id, patient_name)))",
    R"(CREATE TABLE IF NOT EXISTS image (
        sop_iuid text NOT NULL,
        sop_cuid text NOT NULL,
        series_iuid text NOT NULL,
        instance_number text,
        acquisition_date date,
        acquisition_time time,
        acquisition_number text,
        instance_creation_date date,
        instance_creation_time time,
        image_type text,
        image_orientation_patient text,
        image_position_patient text,
        slice_location text,
        number_of_frames text,
        echo_time text,
        repetition_time text,
        echo_number text,
        diffusion_bvalue text,
        diffusion_gradient_orientation text,
        temporal_position_identifier text,
        trigger_time text,
        created_time timestamp,
        PRIMARY KEY (sop_iuid),
        FOREIGN KEY (series_iuid) REFERENCES series(series_iuid)))",
    "CREATE TABLE IF NOT EXISTS study_archive (study_iuid text NOT NULL PRIMARY KEY, archive text NOT NULL)",
    "CREATE INDEX IF NOT EXISTS idx_study_local_patient_id ON study (local_patient_id)",
    "CREATE INDEX IF NOT EXISTS idx_series_study_iuid ON series (study_iuid)",
    "CREATE INDEX IF NOT EXISTS idx_image_series_iuid ON image (series_iuid)"};

// Whether a text fits a pattern, in which "%" stands for any letters and "_" for one.
bool matches(const QString& pattern, const QString& text) {
    // `behindAny` is the place after the last "%", and `tried` is where the text covered by it
    // ends. On a mismatch this "%" takes one letter more. With "%AB" and "AAB", the first A fits
    // and then B fails against the second A; the search goes on from there with `tried` 1 and
    // succeeds. Going back to the last "%" is enough, since the ones before it have matched as
    // early as possible.
    qsizetype p = 0, t = 0, behindAny = -1, tried = 0;
    while (t < text.size()) {
        if (p < pattern.size() && pattern[p] == '%') {
            behindAny = ++p;
            tried = t;
        } else if (p < pattern.size() && (pattern[p] == '_' || pattern[p] == text[t])) {
            ++p;
            ++t;
        } else if (behindAny >= 0) {
            p = behindAny;
            t = ++tried;
        } else {
            return false;
        }
    }
    while (p < pattern.size() && pattern[p] == '%') ++p;
    // The text is used up here, so what is left of the pattern may only have been "%".
    return p == pattern.size();
}

// The text has to be fetched before its length, since fetching can convert the value and so change
// the number of bytes. NULL becomes an empty text.
QString textOf(sqlite3_value* value) {
    const auto* bytes = reinterpret_cast<const char*>(sqlite3_value_text(value));
    return QString::fromUtf8(bytes, sqlite3_value_bytes(value));
}

// Replaces SQLite's own LIKE, which ignores the case of a to z only.
void likeInEveryScript(sqlite3_context* context, int, sqlite3_value** values) {
    // SQLite passes the pattern first and the column second. NULL stays NULL, as with the built-in
    // LIKE, so such rows are not found.
    if (sqlite3_value_type(values[1]) == SQLITE_NULL) return sqlite3_result_null(context);
    sqlite3_result_int(context, matches(textOf(values[0]).toCaseFolded(), textOf(values[1]).toCaseFolded()));
}

// Joins the words of a part of a name, each in the form of ComparableWord.
QString formOfWords(const QString& part) {
    QString form;
    for (const QString& word : part.split(' ')) form += ComparableWord(word);
    return form;
}

// Whether a name in any spelling fits a pattern of StudySearch. Words with a blank between them in the
// pattern can be in one part of the name or in two.
void isNameLike(sqlite3_context* context, int, sqlite3_value** values) {
    QString pattern = textOf(values[0]);
    const QString name = textOf(values[1]);
    // The quick test is for names that begin with A to Z. Other letters may change in
    // ComparableName, so those names go through the full comparison.
    const QChar first = name.isEmpty() ? QChar() : name[0].toUpper();
    const bool isPlain = first >= 'A' && first <= 'Z';
    // The first letter rules out most names quickly.
    const bool canFit = !pattern.isEmpty() && (!isPlain || pattern[0] == first || pattern[0] == '%');
    if (!canFit) return sqlite3_result_int(context, false);
    QString spelling = ComparableName(name, formOfWords);
    // Must be asked before the blanks are removed from the pattern below. For "ANNA MARIA%" a
    // spelling "ANNA^MARIA" becomes "ANNAMARIA" and fits "ANNAMARIA%". A "^" in the pattern keeps
    // the parts of the name apart.
    if (pattern.contains(' ') && !pattern.contains('^')) spelling.remove('^');
    sqlite3_result_int(context, matches(pattern.remove(' '), spelling));
}

// Runs a step of the database, logs its error and throws it on.
template <class Step>
auto logged(Step step) -> std::invoke_result_t<Step> {
    // Exceptions of other types pass through without an entry in the log.
    try {
        return step();
    } catch (const SQLite::Exception& e) {
        TLogger::getInstance()->LogException("SQLiteError", e);
        throw;
    }
}

// The path of the database file, which is made when it is missing. SQLite itself would make a file that the
// group of service and users cannot write. It gives the files beside it the same rights.
std::string existingFile(const QString& folder) {
    if (folder.isEmpty()) throw Error("No folder for the study database is set.");
    QFile file(DatabaseFile::pathIn(folder));
    const QFile::Permissions permissions = SecretFilePermissions();
    // NewOnly makes the opening fail when the file exists, so a present database is never emptied.
    // The rights are set once more because the process's umask can reduce them on creation. SQLite
    // takes the empty file for a new database.
    if (file.open(QIODevice::WriteOnly | QIODevice::NewOnly, permissions)) file.setPermissions(permissions);
    return file.fileName().toStdString();
}

// Tries again for some time while another process is busy, since SQLite does not wait here when the file is
// new.
void useWriteAheadJournal(SQLite::Database& database) {
    QElapsedTimer elapsed;
    elapsed.start();
    for (;;) {
        try {
            const std::string mode = database.execAndGet("PRAGMA journal_mode=WAL").getString();
            if (mode != "wal")
                TLogger::getInstance()->Log(
                    LOG_WARNING, "SQLiteError",
                    "No write-ahead journal on this disk, but \"" + QString::fromStdString(mode) + "\".");
            return;
        } catch (const SQLite::Exception& e) {
            // Errors other than "busy" are thrown at once. The time counts from the first attempt.
            if (e.getErrorCode() != SQLITE_BUSY || elapsed.elapsed() > patienceMs) throw;
            QThread::msleep(10);
        }
    }
}

// Reads digits of a column's "yyyy-mm-dd" or "hh:mm:ss.zzz"; -1 when one of them is no digit.
int digits(const char* text, int from, int count) {
    // Does not check the length; the callers have to. For "2024-05-17", from 5 and count 2, the
    // number goes from 0 to 5.
    int number = 0;
    for (int i = from; i < from + count; ++i) {
        if (text[i] < '0' || text[i] > '9') return -1;
        number = number * 10 + (text[i] - '0');
    }
    return number;
}

// NULL has length 0 and gives an invalid date. What follows the tenth character is ignored, so a
// full timestamp gives its date.
QDate readDate(const char* text, int length) {
    if (length < 10) return {};
    return QDate(digits(text, 0, 4), digits(text, 5, 2), digits(text, 8, 2));
}

QTime readTime(const char* text, int length) {
    if (length < 8) return {};
    // "14:05:09" has no fraction and gets 0, "14:05:09.250" gets 250. An unreadable fraction also
    // counts as 0 and does not spoil the time.
    const int milliseconds = length >= 12 ? digits(text, 9, 3) : 0;
    return QTime(digits(text, 0, 2), digits(text, 3, 2), digits(text, 6, 2), qMax(0, milliseconds));
}

}  // namespace

QString DatabaseFile::pathIn(const QString& folder) {
    return QDir(folder).filePath(LocalDatabaseName);
}

// A file of its own, so that it keeps its name and its lock when the database itself is renamed.
QString DatabaseFile::useFileIn(const QString& folder) {
    return pathIn(folder) + "-use";
}

// The use is shared before the file is opened, so that nobody can put the database aside in
// between. The initializer of m_database already works with m_use, which therefore has to be
// declared first in the class.
DatabaseFile::DatabaseFile(const QString& folder)
    : m_use(useFileIn(folder)), m_database(logged([&] {
          m_use.Share(patienceMs);
          return SQLite::Database(existingFile(folder), SQLite::OPEN_READWRITE | SQLite::OPEN_CREATE,
                                  patienceMs);
      })) {
    logged([&] {
        // The operator LIKE calls the function of this name with two arguments. LIKE with ESCAPE
        // calls one with three and keeps SQLite's own behaviour.
        m_database.createFunction("like", 2, true, nullptr, likeInEveryScript, nullptr, nullptr, nullptr);
        m_database.createFunction("is_name_like", 2, true, nullptr, isNameLike, nullptr, nullptr, nullptr);
        // Stands before the transaction, since SQLite changes neither the journal mode nor
        // foreign_keys inside one.
        useWriteAheadJournal(m_database);
        // The patient insert replaces the row that studies refer to, so references must not be enforced.
        m_database.exec(
            "PRAGMA foreign_keys=OFF; PRAGMA temp_store=MEMORY; PRAGMA synchronous=FULL; "
            "PRAGMA secure_delete=ON");
        // Takes the write lock at the start. Programs that open a new database together thus wait
        // for one another, where a later upgrade from reading to writing could fail at once.
        SQLite::Transaction transaction(m_database, SQLite::TransactionBehavior::IMMEDIATE);
        for (const char* statement : schema) m_database.exec(statement);
        transaction.commit();
    });
}

// True when the file was renamed or deleted after it was opened; this connection would go on using
// the old one. If SQLite cannot tell, the answer stays false.
bool DatabaseFile::hasGone() {
    int hasMoved = 0;
    sqlite3_file_control(m_database.getHandle(), nullptr, SQLITE_FCNTL_HAS_MOVED, &hasMoved);
    return hasMoved != 0;
}

void DatabaseFile::execute(const char* sql) {
    logged([&] { m_database.exec(sql); });
}

bool DatabaseFile::flushJournal() {
    Query query(*this, "PRAGMA wal_checkpoint(TRUNCATE)");
    // Starts as busy, so that a missing answer counts as failure. The first column of the answer
    // is 0 when the checkpoint was not blocked.
    int isBusy = 1;
    if (query.next()) query >> isBusy;
    return !isBusy;
}

// With secure_delete, deleted content is overwritten in the new pages, but these are at first in
// the journal only. The checkpoint brings them into the file and empties the journal, where older
// pages could still show the rows. It does not wait for other programs.
void DatabaseFile::forgetDeleted() {
    try {
        m_database.setBusyTimeout(0);
        flushJournal();
    } catch (const SQLite::Exception&) {
        // Deleted rows stay in the journal until the next deletion, or until the last program closes the
        // database.
    }
    // Reached after a caught error too; otherwise later statements would fail at the first lock.
    m_database.setBusyTimeout(patienceMs);
}

// The number changes when another connection commits, not by changes of this one. Compare it only
// with earlier values from the same DatabaseFile.
qint64 DatabaseFile::dataVersion() {
    Query query(*this, "PRAGMA data_version");
    qint64 version = 0;
    if (query.next()) query >> version;
    return version;
}

// The statement stays for the next Query with this SQL. Two such queries must not be in use at the
// same time, as they would share parameters and current row. If preparing fails, the empty entry
// is filled at the next call.
SQLite::Statement& DatabaseFile::prepared(const char* sql) {
    std::unique_ptr<SQLite::Statement>& statement = m_statements[sql];
    if (!statement) statement = logged([&] { return std::make_unique<SQLite::Statement>(m_database, sql); });
    return *statement;
}

QHash<QString, QString> StudiesWith(const QString& folder, const QStringList& series, const QString& object) {
    QHash<QString, QString> studies;
    const QString path = DatabaseFile::pathIn(folder);
    // Opening for reading would throw if there were no file. A missing database simply knows no
    // studies.
    if (series.isEmpty() || folder.isEmpty() || !QFile::exists(path)) return studies;
    SQLite::Database rows(path.toStdString(), SQLite::OPEN_READONLY, patienceMs);
    SQLite::Statement row(rows,
                          "SELECT study_iuid FROM image JOIN series USING (series_iuid) WHERE sop_iuid = ? "
                          "UNION ALL SELECT study_iuid FROM series WHERE series_iuid = ?");
    for (const QString& uid : series) {
        row.bind(1, object.toStdString());
        row.bind(2, uid.toStdString());
        // One row is taken: the study of the object if that has a row, otherwise the study of the
        // series. A series without either is missing from the result.
        if (row.executeStep()) studies[uid] = QString::fromStdString(row.getColumn(0).getString());
        // SQLite refuses new parameters for a statement that has been stepped and not reset.
        row.reset();
    }
    return studies;
}

Query::Query(DatabaseFile& file, const char* sql) : m_statement(file.prepared(sql)) {}

Query::~Query() {
    // Ends the reading, which would otherwise hold up a checkpoint, and does not throw. The
    // parameters keep their values in the statement, so the next Query has to set all of them.
    m_statement.tryReset();
}

Query& Query::operator<<(const QString& text) {
    m_statement.bind(m_parameter++, text.toStdString());
    return *this;
}

Query& Query::operator<<(qint64 number) {
    m_statement.bind(m_parameter++, int64_t(number));
    return *this;
}

// "0012" is bound as the number 12, while "12a" and an empty text are bound as they are.
Query& Query::operator<<(const NumberText& number) {
    bool isNumber = false;
    const qint64 value = number.text.toLongLong(&isNumber);
    return isNumber ? *this << value : *this << number.text;
}

// An invalid date is bound as NULL. It must not be skipped, since the next value would then take
// its place and the statement could still hold an old one.
Query& Query::operator<<(const QDate& date) {
    if (date.isValid()) return *this << date.toString("yyyy-MM-dd");
    m_statement.bind(m_parameter++);
    return *this;
}

Query& Query::operator<<(const QTime& time) {
    if (time.isValid()) return *this << time.toString("HH:mm:ss.zzz");
    m_statement.bind(m_parameter++);
    return *this;
}

Query& Query::operator<<(const QDateTime& moment) {
    if (moment.isValid()) return *this << moment.toString("yyyy-MM-dd HH:mm:ss.zzz");
    m_statement.bind(m_parameter++);
    return *this;
}

bool Query::next() {
    // Each row is read from its first column again, even if the last one was not read to its end.
    m_column = 0;
    return logged([&] { return m_statement.executeStep(); });
}

QStringList Query::texts() {
    QStringList texts;
    QString text;
    while (next()) {
        *this >> text;
        texts.append(text);
    }
    return texts;
}

// Returns the number of changed rows. Meant for statements without result rows; a SELECT throws
// here.
int Query::run() {
    return logged([&] { return m_statement.exec(); });
}

Query& Query::operator>>(QString& text) {
    // As in textOf, the text comes before the length. NULL reads as an empty text.
    const SQLite::Column value = column();
    const char* bytes = value.getText();
    text = QString::fromUtf8(bytes, value.getBytes());
    return *this;
}

// NULL reads as 0 here and in the other operators for numbers, so a caller cannot tell the two
// apart.
Query& Query::operator>>(qint64& number) {
    number = column().getInt64();
    return *this;
}

Query& Query::operator>>(int& number) {
    number = column().getInt();
    return *this;
}

Query& Query::operator>>(bool& flag) {
    flag = column().getInt() != 0;
    return *this;
}

Query& Query::operator>>(double& number) {
    number = column().getDouble();
    return *this;
}

Query& Query::operator>>(QDate& date) {
    const SQLite::Column value = column();
    const char* bytes = value.getText();
    date = readDate(bytes, value.getBytes());
    return *this;
}

Query& Query::operator>>(QTime& time) {
    const SQLite::Column value = column();
    const char* bytes = value.getText();
    time = readTime(bytes, value.getBytes());
    return *this;
}

// Waits for the write lock now, not at the first INSERT. Without commit() the destructor rolls
// back. SQLite does not nest transactions, so a second Change on the same file throws while one is
// open.
Change::Change(DatabaseFile& file)
    : m_transaction(logged([&] {
          return std::make_unique<SQLite::Transaction>(file.m_database,
                                                       SQLite::TransactionBehavior::IMMEDIATE);
      })) {}

// When this throws, the transaction is still open and is rolled back with the object.
void Change::commit() {
    logged([&] { m_transaction->commit(); });
}
