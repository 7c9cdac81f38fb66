#pragma once

#include "database/Registration.h"

class DatabaseFile;
class ImageBox;

/// How objects get their rows. Each call is one transaction; rows that exist stay as they are, but for
/// the time of a patient's latest registration.
namespace ObjectRows {

/// Patient, study, series and image of one object, unless its file is no longer at path or the database has
/// it in another series or study. Throws SQLite::Exception.
EnteredRows enter(DatabaseFile& file, const TStudyInfo& study, const QString& path);

/// The same for several objects in one transaction: all of them, or none and an exception.
QList<EnteredRows> enter(DatabaseFile& file, const QList<PlacedFile>& objects);

/// Patient and study alone.
void enterStudy(DatabaseFile& file, const TStudyInfo& study);

/// Within the caller's transaction: the patient goes when no study is his any more.
void removePatientWithoutStudy(DatabaseFile& file, int patient);

/// Makes the rows of a study anew: those of the objects given, and none for what has no file any more. Rows
/// of other objects stay; so do the study's marks and its registration date. A study without objects goes.
void renewStudy(DatabaseFile& file, const QString& studyUid, const QList<PlacedFile>& objects,
                const ImageBox& box);

/// The rows of these images go and those of the objects come; what belongs to no image any more goes, too.
/// Studies that stay keep marks and registration date, new ones take over the marks of the images' study.
/// Returns the studies whose rows have changed. Throws, and changes nothing, when an object is refused.
QStringList replace(DatabaseFile& file, const QStringList& sopUids, const QList<PlacedFile>& objects);

/// -1 when there is none. Blanks at the ends do not count.
int findPatient(DatabaseFile& file, const QString& id, const QString& name);

}  // namespace ObjectRows
