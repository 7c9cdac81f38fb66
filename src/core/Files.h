#pragma once

#include <QByteArray>
#include <QFileDevice>
#include <QString>
#include <QStringList>
#include <compare>
#include <functional>
#include <optional>

class QIODevice;

/// Single files: their state, their parts, their versions, and how they are written.

/// Exact time of the last change and size. Equal values mean an unchanged file.
struct TFileAge {
    qint64 Modified = 0;
    qint64 Size = 0;

    auto operator<=>(const TFileAge&) const = default;
};

/// The TFileAge of a file as it is now. For a missing file all zero, with a line in the log.
TFileAge ComputeFileAge(const QString& fileName);
/// Time of the last change in the file system's own fine ticks, only to be compared; 0 for a missing file.
qint64 GetFileDateStamp(const QString& fileName);
qint64 GetFileSizeByName(const QString& fileName);  ///< 0 for a missing file

/// Writes a file completely or not at all: a temporary file is written, then renamed. It gets the permissions
/// before any content; without them an existing file keeps its own. Throws Error.
void WriteFile(const QString& fileName, const QByteArray& content,
               std::optional<QFileDevice::Permissions> permissions = std::nullopt);
/// Writes a file whose content is not in memory. `write` writes the content into the device that it gets,
/// best by WriteAll, which throws when the disc is full.
void WriteFile(const QString& fileName, const std::function<void(QIODevice&)>& write,
               std::optional<QFileDevice::Permissions> permissions = std::nullopt);
/// Throws Error when not all of it could be written.
void WriteAll(QIODevice& file, const QByteArray& content);
/// Permissions of files that hold passwords: the user's alone, or the group's in a machine-wide installation.
QFileDevice::Permissions SecretFilePermissions();

/// Moves a file that cannot be read out of the way, so that a later save does not destroy it, and logs an
/// error with both names. Returns the new path ("name.damaged-20240131-101112"), or an empty text when the
/// file could not be moved.
QString KeepUnreadableFile(const QString& fileName);

/// Divides a file into parts "name.1_3", "name.2_3" and so on beside it, and appends their paths to the list.
/// The last part of a file whose size is a multiple of partSize is empty. Throws Error.
void SplitFile(const QString& fileName, int partSize, QStringList& partNames);
/// Puts the parts of SplitFile together. Throws Error, and leaves no target, when one is missing.
void JoinFileParts(const QString& baseName, const QString& targetFile, int partCount);

/// The version of one of the suite's programs or modules, "5.7.3.1200", cut to 1, 2 or 3 parts (any other
/// number: 4). Empty when the file carries none.
QString GetFileVersionString(const QString& fileName, int parts);
/// Whether a version is at least the one required: same number of parts, compared as numbers.
bool VersionIsAtLeast(const QString& actual, const QString& required);

struct TEXEVersionData {
    QString CompanyName, FileDescription, FileVersion, InternalName, LegalCopyright, LegalTrademarks,
        OriginalFileName, ProductName, ProductVersion, Comments, PrivateBuild, SpecialBuild;
};
/// Throws Error when the file carries no version.
void ReadFileVersionInfo(TEXEVersionData& info, const QString& fileName);
