#pragma once

#include <QString>
#include <QStringList>

/// Other programs, and what the machine offers.

/// Starts a program and does not wait. True when it was started.
bool RunProcess(const QString& program, const QStringList& arguments = {}, const QString& folder = QString());
/// Whether this user has another process of this program. `exeName` is a program of the suite or one of the
/// search path.
bool IsProcessRunning(const QString& exeName);
/// Ends all processes that IsProcessRunning finds.
void TerminateProcessesByName(const QString& exeName);

/// Starts a program and returns when it has ended or could not be started. When this application is closing,
/// it returns at once, and the program runs on. Events are handled meanwhile, so the caller's own command
/// must be disabled.
void ShellExecuteAndWait(const QString& folder, const QString& fileName, const QStringList& arguments);

quint64 GetAvailablePhysicalMemoryMB();
/// Whether a path lies on a disc that is built in, not on a network or a medium.
bool IsFixedDrive(const QString& path);
