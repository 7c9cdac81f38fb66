#pragma once

#include <optional>

#include "database/StudyInfo.h"

/// Registering a file is two steps: PlaceFile puts it into the image box, EnterRows writes its rows. So the
/// file is complete before any row speaks of it, and no row waits for a copy or a decompression.

struct PlacingOptions {
    QString imageBoxDir;
    bool decompress = true;             ///< store compressed files decompressed
    bool isOwnWork = false;             ///< made here a moment ago, so newer than any correction
    QStringList mayChangePatient = {};  ///< studies whose stored images may become another patient's
};

/// A file in its place in the image box, not yet in the database.
struct PlacedFile {
    TStudyInfo study;  ///< the header: one series with one image; ImgFilename is the path in the image box
    QString path;
    QString source;              ///< path of the original file
    bool isNew = false;          ///< the image box did not hold this object before
    bool isMove = false;         ///< the source lay in the image box itself and is deleted on success
    bool isReplacement = false;  ///< it has replaced other content, so its rows must change
    bool isCutOff = false;       ///< only a part of the object is there: its source has no more
};

/// Reads the header and puts the file under its UIDs into the image box (temporary name, then renamed). Needs
/// no database and runs in any thread. The source stays; a file that already lies in its place is not
/// touched. Nothing when it is no DICOM file, holds raw data, has an invalid UID or cannot be stored; the
/// reason is in the log. A complete file replaces the stored object, unless that was made anonymous here, or
/// corrected without the rest of its series. A copy of lower quality, such as a lossy one, does not replace
/// it either, nor does a file that names another patient, unless `mayChangePatient` has its study. EnterRows
/// or TakeBack must follow. When the program is killed before, the next start of a viewer enters the rows.
/// `problem` gets the reason when the file is in order but cannot be stored, as on a full disc.
std::optional<PlacedFile> PlaceFile(const QString& fileName, const PlacingOptions& options,
                                    QString* problem = nullptr);

struct EnteredRows {
    bool stored = false;          ///< the database has the object, from this call or from before
    bool imageAdded = false;      ///< the database did not have the image before
    bool isOtherPatient = false;  ///< the study's row names another patient than this object
    bool isGone = false;          ///< not stored, since the file has left its place
    explicit operator bool() const { return stored; }
};

/// Writes patient, study, series and image of one object in one transaction; rows that exist stay as they
/// are. Not stored when the file is no longer at path, a UID is invalid, the object is in another series or
/// study already or the database refuses: then no row has changed, and the reason is in the log. In the
/// viewer it belongs to the UI thread, brings the rows into the cache and has StudyNotices report them.
EnteredRows EnterRows(const TStudyInfo& study, const QString& path);

/// Enters the rows of a placed file. On success the source of a moved file is deleted once the stored file
/// has been read back; on failure the placed file is taken back.
EnteredRows EnterRows(const PlacedFile& file);

/// Enters the rows of many placed files in one transaction, so that the disc is flushed once and not for
/// each. Returns the paths of the sources that were not stored.
QStringList EnterRows(const QList<PlacedFile>& files);

/// Deletes the rows of these images and enters those of the placed files, in one transaction. The files of
/// the old images stay. False: no row has changed, and the reason is in the log.
bool ReplaceRows(const QStringList& sopUids, const QList<PlacedFile>& files);

/// Erases what the database's files still hold of deleted rows, such as former names. Any thread.
void EraseFormerRows();

/// Removes a placed file whose rows are not wanted any more, unless it was in the image box before.
void TakeBack(const PlacedFile& file);

/// Whether `stored` can be read and has the same object as `original`, so that the original may be deleted.
bool CanReplace(const QString& stored, const QString& original);
