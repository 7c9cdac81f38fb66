#pragma once

#include "database/Registration.h"

class DatabaseFile;
class ImageBox;

/// Writes the rows of objects, each call in one transaction unless it says otherwise. Existing rows stay as
/// they are, but for replaced objects and a patient's registration time.
namespace ObjectRows {

/// Enters patient, study, series and image of one object, unless its file is no longer at path or the
/// database has it in another series or study. Throws SQLite::Exception.
EnteredRows enter(DatabaseFile& file, const TStudyInfo& study, const QString& path);

/// Enters several objects in one transaction. When it throws, none of them has been entered.
QList<EnteredRows> enter(DatabaseFile& file, const QList<PlacedFile>& objects);

/// Enters patient and study alone.
void enterStudy(DatabaseFile& file, const TStudyInfo& study);

/// Deletes a patient who has no study. Call within a transaction.
void removePatientWithoutStudy(DatabaseFile& file, int patient);

/// Makes the rows of these objects of a study anew, and deletes rows whose files have gone. Rows of other
/// objects stay, and so do the study's marks and registration date. Deletes an empty study.
void renewStudy(DatabaseFile& file, const QString& studyUid, const QList<PlacedFile>& objects,
                const ImageBox& box);

/// Deletes the rows of these images, and of series, studies and patients that have none left; enters those of
/// the objects. Studies that stay keep marks and registration date, new ones take over the marks of the
/// images' study. Returns the changed studies. Throws, and changes nothing, when an object is refused.
QStringList replace(DatabaseFile& file, const QStringList& sopUids, const QList<PlacedFile>& objects);

/// The patient's number; -1 when there is none. Blanks at the ends do not count.
int findPatient(DatabaseFile& file, const QString& id, const QString& name);

}  // namespace ObjectRows
