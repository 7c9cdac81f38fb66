#pragma once

#include <QString>

class DatabaseFile;
class ImageBox;

/// Replaces a study database that SQLite calls damaged by a new one, which is filled from the image box.
namespace DamagedDatabase {

/// Whether this error code of SQLite says that the file is damaged.
bool isDamage(int errorCode);

/// Renames the database file and returns its new path. Empty when that fails or a program has it open.
QString putAside(const QString& folder);

/// Enters the studies of a former database file, with patient and marks only, since all else is in the
/// images. Leaves out studies without a folder in the image box. False when some studies could not be read.
bool takeOverMarks(const QString& damagedFile, DatabaseFile& file, const ImageBox& box);

/// Renames a damaged file whose marks have been taken over. Call eraseFormer when all studies are in the new
/// database: the old file names everybody, even patients who were made anonymous since.
void release(const QString& damagedFile);
void eraseFormer(const QString& folder);

}  // namespace DamagedDatabase
