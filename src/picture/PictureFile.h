#pragma once

#include <QImage>
#include <QString>

/// Whether SavePicture can write files with this ending: ".JPG", ".JPEG", ".BMP", ".TIF" or ".TIFF", in any
/// case.
bool IsSupportedExportExtension(const QString& extension);

/// Writes a picture in the form that the file's ending asks for. A file of that name is replaced once the new
/// one is complete, and stays when anything fails. Throws Error. Any thread.
void SavePicture(const QImage& picture, const QString& fileName);
