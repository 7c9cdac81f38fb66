#pragma once

#include <QString>

/// Writes a copy of a DICOM file in another transfer syntax (a toolkit code, see toolkit/tolvane_api.h).
/// `quality` is that of lossy JPEG, or the ratio of JPEG 2000. On failure `error` tells why, and a former
/// target stays.
bool TranscodeDicomFile(const QString& source, const QString& target, int quality, int syntax,
                        QString& error);
/// Writes a copy in explicit VR little endian, as TranscodeDicomFile does.
bool DecompressDicomFile(const QString& source, const QString& target, QString& error);
