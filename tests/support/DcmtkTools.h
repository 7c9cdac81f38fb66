#pragma once

#include <QProcess>
#include <QStringList>

/// What a program prints, errors included. "cannot be run" when it does not start or does not end within 30
/// seconds.
inline QString output(const QString& program, const QStringList& arguments) {
    QProcess process;
    process.setProcessChannelMode(QProcess::MergedChannels);
    process.start(program, arguments);
    return process.waitForFinished(30000) ? QString::fromUtf8(process.readAll())
                                          : QStringLiteral("cannot be run");
}

/// The errors that dcmpschk reports for a presentation state, without those about private elements of group
/// 0071, which it takes for private creators.
inline QStringList faultsOf(const QString& file) {
    QStringList faults = output("dcmpschk", {file}).split("Error: ").mid(1);
    faults.removeIf([](const QString& fault) { return fault.contains("(0071,00"); });
    return faults;
}

/// The errors that dciodvfy finds in an object. It is not a part of DCMTK, so it judges independently.
inline QStringList errorsOf(const QString& file) {
    return output("dciodvfy", {file}).split('\n').filter("Error");
}
