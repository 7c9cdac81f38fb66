#pragma once

#include <QRect>

#include "dicom/DcmHdrObj.h"
#include "picture/pixels/Filters.h"

/// Changes the pixels of staged files, which keep their depth, and takes changes back. These functions read
/// and write large files: call them from a worker, one at a time for each file. When one returns false, the
/// file is unchanged, and the log has the reason.

enum class PictureTurn { UpsideDown, LeftToRight, Clockwise, Anticlockwise };

bool TurnStagedPicture(const QString& file, PictureTurn turn);  ///< shutters turn with it
bool InvertStagedPicture(const QString& file);
bool FilterStagedPicture(const QString& file, Filter filter);
/// Replaces the pixels by others, in which something was drawn.
bool ReplaceStagedPicture(const QString& file, const PixelFrame& picture);
/// Covers all that lies outside of `area`, which is given in image pixels.
bool SetStagedShutter(const QString& file, const QRect& area);

/// Blackens the pixels that an object's shutters cover, since other programs ignore shutters. `file`: the
/// file from which the object was read. A film with a colour table stays as it is.
void BlackenCoveredPixels(TdcmHdrObj& object, const QString& file);

/// Keeps the content of a staged file before it is changed: ".bak" is the first version, ".lvbak1" and
/// ".lvbak2" are later ones.
bool KeepFirstVersion(const QString& file);
bool KeepVersion(const QString& file);
int HighestVersion(const QString& file);  ///< number of the last ".lvbak" version; 0 without one
bool StepBack(const QString& file);
/// Returns to the first version. The later versions stay, so StepBack then leads to the picture before the
/// last change.
bool SetBackToOrigin(const QString& file);
void DeleteStagedFile(const QString& file);  ///< deletes the file with all its versions

/// Replaces the object's picture. Elements that say where its pixels lie in the body are removed.
void PutPicture(TdcmHdrObj& object, const PixelFrame& picture, const QByteArray& interpretation);
