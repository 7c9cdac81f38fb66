#pragma once

#include <QStringList>

/// The commands of probe, each in a file of its own and in the table of main.cpp. They get the arguments
/// after their name, write results to standard output and return the exit status. An exception (core/Error.h)
/// becomes a line on standard error and status 1; for a UsageError this line is the command's usage.

struct UsageError {};

int runDicomdir(const QStringList& args);
int runDump(const QStringList& args);
int runEcho(const QStringList& args);
int runFind(const QStringList& args);
int runFrame(const QStringList& args);
int runImport(const QStringList& args);
int runMove(const QStringList& args);
int runRender(const QStringList& args);
int runSeries(const QStringList& args);
int runStore(const QStringList& args);
int runStudies(const QStringList& args);

/// Prints a line on standard output, in UTF-8.
void print(const QString& line);
