#pragma once

#include "database/StudyInfo.h"

class QFile;
class QWidget;

/// The files of ticked studies, for discs, mails and other programs.

/// Returns a ticked study with its present patient data, and with its ticked series and all their objects in
/// the order in which they are shown. A study that is not in the database keeps the files that its row names.
/// A ticked series that the database lacks has no objects. UI thread.
TStudyInfo WithObjects(const TStudyInfo& ticked);

/// Whether a ticked study has another patient by now than the one for whom it was ticked. Somebody can have
/// given the images to him on another computer. A corrected spelling does not count.
bool HasAnotherPatient(const TStudyInfo& ticked);
QString ChooseAgainText();

/// The files of a ticked study that the database has, but `files` lacks. UI thread.
QStringList ArrivedFiles(const TStudyInfo& ticked, const QStringList& files);
/// Names the studies of which the database has images that are not in `files`, each with the number of these
/// images. Devices can send more while a disc or mail is made. UI thread.
QStringList ArrivedMeanwhile(const TArrStudyInfo& ticked, const QStringList& files);
QString ArrivedMeanwhileText();
QStringList FilesOf(const TArrStudyInfo& studies);
/// Warns the user when the database has images of the ticked studies that are not in `files`.
void TellArrivedMeanwhile(QWidget* window, const TArrStudyInfo& ticked, const QStringList& files);

/// Why an object's file is incomplete: missing or cut off. Empty for complete ones. For a worker.
QString MissingPart(const QString& file);

/// Copies a stored object, which only its owner can read. Whoever may read the target folder can read the
/// copy. False when the copy fails; `file` has the reason. The copy can still be in memory alone:
/// DurableFiles::flushDisc brings all copies to the disc at once. For a worker.
bool CopyForReaders(QFile& file, const QString& copy);

/// The files of objects that are in the folder of this series, but not in the database. For a worker.
QStringList UnlistedFiles(const TSeriesInfo& series);
