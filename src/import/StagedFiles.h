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
    /// Documents and films cannot be edited. Documents have none of the values that pictures have.
    bool isDocument = false, isFilm = false;
    PatientKey patient = {};  ///< the patient whom a DICOM source names
    QString source = {};      ///< a temporary source; deleted when its last page has left the list
};

/// Why a file could not be staged. Locked: it needs a password. TooLarge: the viewer could not show it.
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
bool IsPdfFile(const QString& fileName);  ///< tells by the name's ending, like the next two
bool IsRawFile(const QString& fileName);
/// Whether this is a picture or a PDF document: these are imported when they are dropped on a window.
bool IsImportable(const QString& fileName);
