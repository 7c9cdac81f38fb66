#pragma once

#include <QRect>

#include "dicom/DcmHdrObj.h"
#include "picture/pixels/Filters.h"

/// Changes to the pixels of staged files, which keep their depth, and the way back. All of it reads and
/// writes large files: call it from a worker, one call at a time for each file. False: the file is as it was,
/// and the log has the reason.

enum class PictureTurn { UpsideDown, LeftToRight, Clockwise, Anticlockwise };

bool TurnStagedPicture(const QString& file, PictureTurn turn);  ///< shutters turn with it
bool InvertStagedPicture(const QString& file);
bool FilterStagedPicture(const QString& file, Filter filter);
/// Pixels in which something was drawn.
bool ReplaceStagedPicture(const QString& file, const PixelFrame& picture);
/// What lies outside is covered; in image pixels.
bool SetStagedShutter(const QString& file, const QRect& area);

/// Makes black in the pixels of an object, read from this file, what its shutters cover: others do not know
/// them. A film whose colours stand in a table stays as it is.
void BlackenCoveredPixels(TdcmHdrObj& object, const QString& file);

/// Every change keeps the file that it found. ".bak" is the first version, ".lvbak1", ".lvbak2" are steps.
bool KeepFirstVersion(const QString& file);
bool KeepVersion(const QString& file);
int HighestVersion(const QString& file);  ///< 0 without one
bool StepBack(const QString& file);
/// The steps stay: a step back then undoes this, too.
bool SetBackToOrigin(const QString& file);
void DeleteStagedFile(const QString& file);  ///< with all its versions

/// Puts a picture in the place of the object's own. What says where its pixels lie in the body goes.
void PutPicture(TdcmHdrObj& object, const PixelFrame& picture, const QByteArray& interpretation);
