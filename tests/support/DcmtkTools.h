#pragma once

#include <QProcess>
#include <QStringList>

/// What one of them prints; another text when it cannot be run.
inline QString output(const QString& program, const QStringList& arguments) {
    QProcess process;
    process.setProcessChannelMode(QProcess::MergedChannels);
    process.start(program, arguments);
    return process.waitForFinished(30000) ? QString::fromUtf8(process.readAll())
                                          : QStringLiteral("cannot be run");
}

/// What the checking tool finds in a presentation state, but for the private elements that it takes for
/// creators.
inline QStringList faultsOf(const QString& file) {
    QStringList faults = output("dcmpschk", {file}).split("Error: ").mid(1);
    faults.removeIf([](const QString& fault) { return fault.contains("(0071,00"); });
    return faults;
}

/// What a checking program of another house finds wrong in an object.
inline QStringList errorsOf(const QString& file) {
    return output("dciodvfy", {file}).split('\n').filter("Error");
}
