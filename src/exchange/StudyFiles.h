#pragma once

#include "database/StudyInfo.h"

class QFile;
class QWidget;

/// What leaves the house of ticked studies, whoever carries it: discs, mails, other programs.

/// A ticked study, as it is called now, with the series that go along and all their objects, in the order in
/// which they are shown. From the database, or as the row knows its own files where there is none. A ticked
/// series that is not here has no objects. UI thread.
TStudyInfo WithObjects(const TStudyInfo& ticked);

/// Since devices go on sending while studies leave the house: those of which the database has more by now
/// than these files, with the number of the others. UI thread.
QStringList ArrivedMeanwhile(const TArrStudyInfo& ticked, const QStringList& files);
QString ArrivedMeanwhileText();
QStringList FilesOf(const TArrStudyInfo& studies);
/// Tells it, when there is something.
void TellArrivedMeanwhile(QWidget* window, const TArrStudyInfo& ticked, const QStringList& files);

/// Why an object cannot leave the house whole: its file is missing or cut off. Empty for all others. For a
/// worker.
QString MissingPart(const QString& file);

/// Copies a stored object, which is its owner's alone: whoever may read the folder can read the copy. False
/// when that fails; `file` says why. The copy can still wait in the memory: DurableFiles::flushDisc brings
/// all copies to the disc at once. For a worker.
bool CopyForReaders(QFile& file, const QString& copy);

/// Objects of a series that lie in its folder without being registered; others can lie there, too. For a
/// worker.
QStringList UnlistedFiles(const TSeriesInfo& series);
