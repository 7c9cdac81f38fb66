/*
 * Reads the state and version of single files, and writes, splits and joins them. Whatever is
 * written here goes through the WriteFile that takes a function: it opens a SavedFile, lets the
 * function fill it and commits at the end, so an Error thrown on the way leaves the commit out.
 * SplitFile and JoinFileParts both build their names with partName and move the bytes with copy,
 * which is why the number of parts has to be the same in both.
 */
#include "core/Files.h"

#include <QDateTime>
#include <QFile>
#include <QFileInfo>
#include <algorithm>
#include <filesystem>

#include "core/Error.h"
#include "core/Logger.h"
#include "platform/Folders.h"
#include "platform/Module.h"
#include "platform/SharedFolder.h"

namespace {

std::filesystem::path nativePath(const QString& fileName) {
    return QFile::encodeName(fileName).toStdString();
}

// Replaces the ending of a file's name. A dot in a folder's name begins no ending.
QString withExtension(const QString& fileName, const QString& extension) {
    // In "a.b/scan" the last dot stands before the last slash, so nothing is cut. "a/scan.dcm"
    // loses ".dcm". Without dot and slash both positions are -1, and the name stays whole.
    const qsizetype dot = fileName.lastIndexOf('.');
    return (dot > fileName.lastIndexOf('/') ? fileName.left(dot) : fileName) + extension;
}

QString partName(const QString& fileName, qint64 part, qint64 count) {
    return withExtension(fileName, QString(".%1_%2").arg(part).arg(count));
}

void openFile(QFile& file, QIODevice::OpenMode mode) {
    if (!file.open(mode)) throw Error(file.fileName() + ": " + file.errorString());
}

// Copies the rest of the source, or `limit` bytes of it.
void copy(QFile& source, QIODevice& target, qint64 limit = std::numeric_limits<qint64>::max()) {
    constexpr qint64 block = 1 << 20;
    while (limit > 0) {
        const QByteArray bytes = source.read(std::min(block, limit));
        // Nothing read means the end of the source or an error; the check after the loop tells
        // them apart.
        if (bytes.isEmpty()) break;
        WriteAll(target, bytes);
        limit -= bytes.size();
    }
    if (source.error() != QFileDevice::NoError) throw Error(source.fileName() + ": " + source.errorString());
}

}  // namespace

TFileAge ComputeFileAge(const QString& fileName) {
    try {
        // These overloads throw for a missing file, which leads to the log line and the zeros
        // below.
        const std::filesystem::path path = nativePath(fileName);
        return {qint64(std::filesystem::last_write_time(path).time_since_epoch().count()),
                qint64(std::filesystem::file_size(path))};
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException("ComputeFileAge", e);
        return {};
    }
}

qint64 GetFileDateStamp(const QString& fileName) {
    std::error_code error;
    // The overload with an error code does not throw, so a missing file gives 0 without a line in
    // the log.
    const auto time = std::filesystem::last_write_time(nativePath(fileName), error);
    return error ? 0 : qint64(time.time_since_epoch().count());
}

qint64 GetFileSizeByName(const QString& fileName) {
    return QFileInfo(fileName).size();
}

void WriteFile(const QString& fileName, const std::function<void(QIODevice&)>& write,
               std::optional<QFileDevice::Permissions> permissions) {
    SavedFile file(fileName);
    if (!file.open(QIODevice::WriteOnly)) throw Error(fileName + ": " + file.errorString());
    if (permissions && !file.setPermissions(*permissions)) throw Error(fileName + ": " + file.errorString());
    write(file);
    // A full disc shows when the last bytes leave the buffer; commit alone does not look at that.
    if (!file.flush() || !file.commit()) throw Error(fileName + ": " + file.errorString());
}

void WriteFile(const QString& fileName, const QByteArray& content,
               std::optional<QFileDevice::Permissions> permissions) {
    WriteFile(
        fileName, [&](QIODevice& file) { WriteAll(file, content); }, permissions);
}

void WriteAll(QIODevice& file, const QByteArray& content) {
    // A failed write returns -1 and a partial one a smaller count; both differ from the size.
    if (file.write(content) != content.size()) throw Error(file.errorString());
}

QFileDevice::Permissions SecretFilePermissions() {
    const QFileDevice::Permissions user = QFileDevice::ReadOwner | QFileDevice::WriteOwner;
    return Folders::isMachineWide() ? user | QFileDevice::ReadGroup | QFileDevice::WriteGroup : user;
}

QString KeepUnreadableFile(const QString& fileName) {
    const QString base = fileName + ".damaged-" + QDateTime::currentDateTime().toString("yyyyMMdd-HHmmss");
    QString kept = base;
    // Two files kept within the same second get different names: the second one ends in "-2", the
    // next in "-3".
    for (int n = 2; QFile::exists(kept); ++n) kept = base + "-" + QString::number(n);
    const bool moved = QFile::rename(fileName, kept);
    TLogger::getInstance()->LogError(moved ? fileName + " could not be read. It is kept as " + kept
                                           : fileName + " could not be read, nor moved to " + kept);
    return moved ? kept : QString();
}

void SplitFile(const QString& fileName, int partSize, QStringList& partNames) {
    if (partSize <= 0) throw Error("A part needs a size");
    QFile source(fileName);
    openFile(source, QIODevice::ReadOnly);
    // The count is part of each name, so it must be known before the first part is written. With
    // partSize 4, 10 bytes give 3 parts of 4, 4 and 2 bytes, 8 bytes give 3 parts of 4, 4 and 0,
    // and an empty file gives one empty part.
    const qint64 count = source.size() / partSize + 1;
    for (qint64 part = 1; part <= count; ++part) {
        const QString name = partName(fileName, part, count);
        // The source stays open and keeps its position, so each part goes on where the one before
        // ended.
        WriteFile(name, [&](QIODevice& target) { copy(source, target, partSize); });
        partNames += name;
    }
}

void JoinFileParts(const QString& baseName, const QString& targetFile, int partCount) {
    // When a part is missing, the file of an earlier attempt must not pass for the joined one.
    QFile::remove(targetFile);
    WriteFile(targetFile, [&](QIODevice& target) {
        for (int part = 1; part <= partCount; ++part) {
            // partCount must be the count that SplitFile used: part 2 of 3 is looked for as
            // ".2_3". A part that cannot be opened throws out of WriteFile before the commit.
            QFile source(partName(baseName, part, partCount));
            openFile(source, QIODevice::ReadOnly);
            copy(source, target);
        }
    });
}

QString GetFileVersionString(const QString& fileName, int parts) {
    const QStringList version =
        Module::versionValues(fileName).value("FileVersion").split('.', Qt::SkipEmptyParts);
    // For "5.7.3.1200", parts = 2 gives "5.7", while 0 or 7 gives all four. A shorter version is
    // returned as far as it goes.
    return version.mid(0, parts >= 1 && parts <= 3 ? parts : 4).join('.');
}

bool VersionIsAtLeast(const QString& actual, const QString& required) {
    const QStringList actualParts = actual.split('.'), requiredParts = required.split('.');
    if (actual.isEmpty() || actualParts.size() != requiredParts.size()) return false;
    for (qsizetype i = 0; i < actualParts.size(); ++i) {
        // The first part that differs decides. "5.10" is at least "5.9" because 10 - 9 is
        // positive, though it would sort lower as text. A part that is no number counts as 0.
        const int difference = actualParts[i].toInt() - requiredParts[i].toInt();
        if (difference != 0) return difference > 0;
    }
    return true;
}

void ReadFileVersionInfo(TEXEVersionData& info, const QString& fileName) {
    const QMap<QString, QString> values = Module::versionValues(fileName);
    if (values.isEmpty()) throw Error(fileName + " carries no version");
    // The values fill the struct by position, so their order must be that of its declaration. All
    // are texts, so the compiler would not notice a swap. A value that the file lacks becomes
    // empty.
    info = {values["CompanyName"],      values["FileDescription"], values["FileVersion"],
            values["InternalName"],     values["LegalCopyright"],  values["LegalTrademarks"],
            values["OriginalFileName"], values["ProductName"],     values["ProductVersion"],
            values["Comments"],         values["PrivateBuild"],    values["SpecialBuild"]};
}
