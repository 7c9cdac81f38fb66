#pragma once

#include <SQLiteCpp/SQLiteCpp.h>

#include <QDateTime>
#include <QHash>
#include <QString>
#include <QStringList>
#include <memory>
#include <unordered_map>

#include "platform/SharedUse.h"

/// One connection to the file "Tessaro_Database.db", which viewer and server write at the same time.
///
/// Rules that keep both right: every change is one Change (BEGIN IMMEDIATE ... COMMIT), they do not nest, and
/// none spans a file copy, a decode or the network. Every statement is reset when its Query ends, since one
/// left half read hides the other process's rows. Nobody renames or replaces the file while a program runs.
class DatabaseFile {
public:
    static QString pathIn(const QString& folder);
    /// The file that shows whether a program has the database open: see SharedUse.
    static QString useFileIn(const QString& folder);

    /// Opens the file, or makes it with its tables. While another process writes, this and each later
    /// statement wait up to 10 s. Logs an SQLite::Exception before it throws it.
    explicit DatabaseFile(const QString& folder);

    /// Whether the file was deleted or replaced. What is written is lost then.
    bool hasGone();
    /// Runs statements without parameters or results.
    void execute(const char* sql);
    /// Writes all rows from the journal into the file, and both to the disc. False when somebody was just
    /// reading.
    bool flushJournal();
    /// Removes deleted rows from the journal, unless somebody is reading just now. Waits for nobody.
    void forgetDeleted();
    /// A number that changes when another connection has committed.
    qint64 dataVersion();

private:
    friend class Query;
    friend class Change;

    SQLite::Statement& prepared(const char* sql);

    SharedUse m_use;
    SQLite::Database m_database;
    /// Prepared statements by the address of their text, which is a literal.
    std::unordered_map<const char*, std::unique_ptr<SQLite::Statement>> m_statements;
};

/// The studies in which these series are now, by series; those that are not here are left out. With `object`
/// the study of that image counts first, as its series can have got another UID. Reads the file in `folder`
/// as it is and waits for no writer. Any thread. Throws SQLite::Exception.
QHash<QString, QString> StudiesWith(const QString& folder, const QStringList& series,
                                    const QString& object = {});

/// A text that is stored as a number when it is a whole number: "007" becomes 7.
struct NumberText {
    QString text;
};

/// One run of a prepared statement, which is made on its first use and kept. `sql` is a string literal.
/// Parameters are bound with << and the columns of a row read with >>, each in its order:
///
///     Query query(file, "SELECT series_iuid, series_number FROM series WHERE study_iuid = ?");
///     query << study;
///     while (query.next()) query >> uid >> number;
///
/// A failure is logged under "SQLiteError" and thrown as SQLite::Exception. The same statement must not be
/// run within its own run.
class Query {
public:
    Query(DatabaseFile& file, const char* sql);
    ~Query();
    Query(const Query&) = delete;
    Query& operator=(const Query&) = delete;

    Query& operator<<(const QString& text);
    Query& operator<<(qint64 number);
    Query& operator<<(int number) { return *this << qint64(number); }
    Query& operator<<(bool flag) { return *this << qint64(flag); }
    Query& operator<<(const NumberText& number);
    /// Dates and times in the forms that the columns hold; an invalid one is stored as NULL.
    Query& operator<<(const QDate& date);
    Query& operator<<(const QTime& time);
    Query& operator<<(const QDateTime& moment);

    bool next();          ///< steps to the next row
    int run();            ///< the number of rows changed
    QStringList texts();  ///< the first column of all rows

    /// NULL reads as empty, 0, false or invalid.
    Query& operator>>(QString& text);
    Query& operator>>(qint64& number);
    Query& operator>>(int& number);
    Query& operator>>(bool& flag);
    Query& operator>>(double& number);
    Query& operator>>(QDate& date);
    Query& operator>>(QTime& time);

private:
    SQLite::Column column() { return m_statement.getColumn(m_column++); }

    SQLite::Statement& m_statement;
    int m_parameter = 1;
    int m_column = 0;
};

/// A transaction that writes. Rolled back unless committed.
class Change {
public:
    explicit Change(DatabaseFile& file);
    void commit();

private:
    std::unique_ptr<SQLite::Transaction> m_transaction;
};
