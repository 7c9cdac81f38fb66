#pragma once

#include <optional>

#include "database/StudyInfo.h"

/// Registering a file is two steps: PlaceFile puts it into the image box, EnterRows writes its rows. So the
/// file is complete before any row speaks of it, and no row waits for a copy or a decompression.

struct PlacingOptions {
    QString imageBoxDir;
    bool decompress = true;             ///< store compressed files decompressed
    bool isOwnWork = false;             ///< made here a moment ago: newer than what was corrected here
    QStringList mayChangePatient = {};  ///< studies whose stored images may become another patient's
};

/// A file in its place in the image box, not yet in the database.
struct PlacedFile {
    TStudyInfo study;  ///< the header: one series with one image; ImgFilename is the path in the image box
    QString path;
    QString source;              ///< where it came from
    bool isNew = false;          ///< the image box did not hold this object before
    bool isMove = false;         ///< the source lay in the image box folder itself and goes with success
    bool isReplacement = false;  ///< it took the place of another content: the rows follow it
    bool isCutOff = false;       ///< only a part of the object is there: its source has no more
};

/// Reads the header and puts the file under its UIDs into the image box (temporary name, then renamed). Needs
/// no database and runs in any thread. The source stays; a file that already lies in its place is not
/// touched. Nothing when it is no DICOM file, has an invalid UID, is a presentation state of another program,
/// or cannot be stored; the reason is in the log. An object that is stored already gives way to a whole file,
/// but not when it was made anonymous here or changed by itself, and not to another patient's without
/// consent. EnterRows or TakeBack must follow. When the program is killed before, the next start of a viewer
/// enters the rows. `problem` is written when the disc is in the way, as it is when it is full, and not the
/// file.
std::optional<PlacedFile> PlaceFile(const QString& fileName, const PlacingOptions& options,
                                    QString* problem = nullptr);

struct EnteredRows {
    bool stored = false;          ///< the object stands in the database, now or from before
    bool imageAdded = false;      ///< it did not stand there before
    bool isOtherPatient = false;  ///< the study's row names another patient than this object
    bool isGone = false;          ///< not stored, since the file has left its place
    explicit operator bool() const { return stored; }
};

/// Writes patient, study, series and image of one object in one transaction; rows that exist stay as they
/// are. Viewer and server enter their objects with it alike. Not stored when the file is no longer at
/// path, when a UID is invalid, when the object stands in another series or study already or when the
/// database refuses: then no row has changed, and the reason is in the log. In the viewer it belongs to the
/// UI thread, brings the rows into the cache and tells StudyNotices.
EnteredRows EnterRows(const TStudyInfo& study, const QString& path);

/// The same for a placed file, and its end: on success the source of a moved file goes, once the stored file
/// has been read back; on failure the placed file is taken back.
EnteredRows EnterRows(const PlacedFile& file);

/// The same for many files in one transaction, as a folder brings them: one flush of the disc instead of one
/// for each. Returns the paths of the sources that were not stored.
QStringList EnterRows(const QList<PlacedFile>& files);

/// The rows of these images go and those of the placed files come, in one transaction; the old images' own
/// files are the caller's. False: no row has changed, the reason is in the log, and TakeBack must follow.
bool ReplaceRows(const QStringList& sopUids, const QList<PlacedFile>& files);

/// After a correction: what the database's files still hold of rows that have gone. Any thread.
void EraseFormerRows();

/// For a placed file whose rows are not wanted any more: it leaves the image box, unless it was there before.
void TakeBack(const PlacedFile& file);

/// Whether a stored file has been read back and can take the place of its original.
bool CanReplace(const QString& stored, const QString& original);
