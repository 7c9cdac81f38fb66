#pragma once

#include <QByteArray>
#include <QString>
#include <QStringList>

/// What somebody is working on and has not stored yet, in files that only he can read, one for each kind of
/// work and study. They outlive whatever ends the program.
namespace Drafts {

/// The file of a study's draft, whether it is there or not. `kind`: its ending.
QString fileOf(const QString& studyUid, const QString& kind);
/// All that are there, the latest first.
QStringList filesOf(const QString& kind);
/// Written every few moments while somebody works: nothing waits for the disc. The file is complete or the
/// one before it. A failure is a line in the log.
void write(const QString& file, const QByteArray& content);

}  // namespace Drafts
