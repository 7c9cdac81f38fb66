#pragma once

#include <QString>
#include <QStringList>

class QProcess;

/// Programs of the suite and outside ones. They are started with a list of arguments, never through a shell.
class Program {
public:
    /// The file that a name stands for: "Win32\\Brisk.exe" and "Brisk" are Brisk beside this program; a name
    /// that is not there is looked for on the search path; an absolute path stands for itself. Empty when
    /// absent.
    static QString find(const QString& name);

    /// Starts a program that lives on by itself, without a terminal. Result: its process number, or 0 with a
    /// reason in `error`.
    static qint64 start(const QString& name, const QStringList& arguments = {}, QString* error = nullptr,
                        const QString& workingFolder = {});

    /// Starts a prepared QProcess like start(). The program inherits no open files or connections, since a
    /// connection to an archive would otherwise stay open after this program has closed it.
    static bool startAlone(QProcess& process, qint64* number);

    /// The process number of a running instance that belongs to this user, other than this process; 0 when
    /// none.
    static qint64 running(const QString& name);

    /// Asks a process to end, and ends it by force when it still runs after `timeoutMs`. True when it is
    /// gone.
    static bool end(qint64 process, int timeoutMs = 5000);
};
