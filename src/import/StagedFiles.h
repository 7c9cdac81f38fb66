#pragma once

#include <QImage>
#include <QMap>
#include <QStringList>
#include <functional>
#include <optional>

#include "import/DcmSCObj.h"
#include "import/OrderMemory.h"

/// One picture, page or document that waits to be imported: a DICOM file of its own, still without patient.
struct StagedFile {
    QString file;
    QImage thumbnail;  ///< null for a document
    /// Neither documents nor films can be edited, and documents have no values of a picture.
    bool isDocument = false, isFilm = false;
    PatientKey patient = {};  ///< the patient whom a DICOM source names
    QString source = {};      ///< a temporary file, deleted with the last page made of it
};

/// Locked: needs a password. TooLarge: the viewer could not show it.
enum class StagingProblem { None, Unreadable, Damaged, Locked, TooLarge, Unsupported, TooShort, NotWritten };

struct StagingOutcome {
    QList<StagedFile> files;  ///< one for each page; empty when anything went wrong
    StagingProblem problem = StagingProblem::None;
};

/// The layout of the pixels in a file without any header.
struct RawLayout {
    int rows = 0, columns = 0;
    TSCType type = SC_8bit;
    bool isInverse = false;
};

/// Makes DICOM files of a picture, a PDF document, raw pixels or a DICOM file; the source stays as it is.
/// `nextName` gives each file its path. Files are read back before they count. Any thread.
StagingOutcome StageSource(const QString& source, const std::function<QString()>& nextName,
                           const RawLayout& raw = {});

/// The thumbnail of a staged picture as it looks now. Any thread.
QImage StagedThumbnail(const QString& file);
inline constexpr int StagedThumbnailSize = 90;

/// The patients whom DICOM files name, by file. Files that name none are left out. Any thread.
QMap<QString, PatientKey> PatientsOf(const QStringList& files);

/// The endings of pictures that can be imported: "jpg", in small letters.
const QStringList& PictureEndings();
bool IsPdfFile(const QString& fileName);  ///< by the ending, as the next ones
bool IsRawFile(const QString& fileName);
/// Pictures and PDF documents: what people drop to have it imported.
bool IsImportable(const QString& fileName);
