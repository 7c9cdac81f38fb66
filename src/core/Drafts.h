#pragma once

#include <QByteArray>
#include <QString>
#include <QStringList>

/// What somebody is working on and has not stored yet, in files that only he can read, one for each kind of
/// work and study. They outlive whatever ends the program.
namespace Drafts {

/// The path of a study's draft, which need not exist. `kind` is the ending of its name.
QString fileOf(const QString& studyUid, const QString& kind);
/// The existing drafts of this kind, the latest first.
QStringList filesOf(const QString& kind);
/// Replaces a draft completely, or leaves the former one and logs an error. It does not wait for the disc,
/// since it is called every few moments while somebody works.
void write(const QString& file, const QByteArray& content);

}  // namespace Drafts
