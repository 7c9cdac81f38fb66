#pragma once

#include <QStringList>

/// The commands of probe, each in a file of its own and in the table of main.cpp. They get the arguments
/// behind their name, write results to standard output and return the exit status. What they throw
/// (core/Error.h) becomes a line on standard error and status 1; so does UsageError, together with the
/// command's usage.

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

/// A line of UTF-8 on standard output.
void print(const QString& line);
