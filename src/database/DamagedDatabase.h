#pragma once

#include <QString>

class DatabaseFile;
class ImageBox;

/// What becomes of a study database that SQLite calls damaged: it is put aside, and a new one is filled from
/// the image box.
namespace DamagedDatabase {

/// Whether an error of SQLite says so.
bool isMeant(int errorCode);

/// Gives the file another name. Empty while any program has it open.
QString putAside(const QString& folder);

/// Enters the studies of a former database file, as far as they can be read and have files, with nothing
/// but their patient and marks: what else belongs to them stands in the images. False: some could not be
/// read.
bool takeOverMarks(const QString& damagedFile, DatabaseFile& file, const ImageBox& box);

/// Nobody needs it any more: it is erased when all studies are in the new one. It names everybody, also who
/// was made anonymous since.
void letGo(const QString& damagedFile);
void eraseFormer(const QString& folder);

}  // namespace DamagedDatabase
