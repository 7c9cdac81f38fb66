#pragma once

#include <QStringList>

/// Why a pipe could not be used, by the numbers that the robot's manual names.
enum PipeError {
    pipeNotFound = 2,
    pipeAccessDenied = 5,
    pipeNoMemory = 8,
    pipeNoHost = 53,
    pipeNoLogonServer = 1311
};

/// What the log says about an error and how to get rid of it.
struct PipeAdvice {
    QString text;
    QStringList hints;
};

/// The advice for an error; empty for an unknown number.
PipeAdvice AdviceFor(int error);
