/*
 * Turns files and folders on the computer into a tree of ImageEntry objects. folder() calls itself
 * for subfolders and file() for files, which records size, time and mode but no data. The size
 * fixed here decides how many blocks the file gets.
 */
#include "burning/image/ImageEntry.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "codec/CharacterSets.h"

namespace Burning {

namespace {

[[noreturn]] void refuse(const std::filesystem::path& path, int number) {
    throw std::filesystem::filesystem_error("open", path, std::error_code(number, std::generic_category()));
}

}  // namespace

std::u16string nameText(const std::filesystem::path& name) {
    const std::string& bytes = name.native();
    std::u16string text = CharacterSets::utf16(bytes);
    // A replacement character marks bytes that were not UTF-8. Then each byte becomes one
    // character, so E9 turns into U+00E9.
    if (text.find(u'\uFFFD') == std::u16string::npos) return text;
    text.clear();
    // Unsigned, because a negative char would be widened to U+FFE9 instead.
    for (unsigned char byte : bytes) text.push_back(byte);
    return text;
}

std::unique_ptr<ImageEntry> ImageEntry::file(const std::filesystem::path& path) {
    // Opened, not merely examined, so that a missing right to read shows up now and not during the
    // burn.
    const int descriptor = ::open(path.c_str(), O_RDONLY | O_CLOEXEC);
    struct stat facts {};
    if (descriptor < 0) refuse(path, errno);
    // The error number is saved first, since close() may change errno.
    const int number = ::fstat(descriptor, &facts) < 0 ? errno : 0;
    ::close(descriptor);
    if (number) refuse(path, number);

    auto entry = std::make_unique<ImageEntry>();
    entry->name = nameText(path.filename());
    entry->source = path;
    entry->isExecutable = facts.st_mode & S_IXUSR;
    entry->modified = facts.st_mtime;
    entry->size = std::uint64_t(facts.st_size);
    return entry;
}

std::unique_ptr<ImageEntry> ImageEntry::folder(const std::filesystem::path& path) {
    auto folder = std::make_unique<ImageEntry>();
    folder->name = nameText(path.filename());
    folder->isFolder = true;
    struct stat facts {};
    // If this fails, the time stays 0; the folder is still listed below, and that throws if it
    // cannot be read.
    if (::stat(path.c_str(), &facts) == 0) folder->modified = facts.st_mtime;
    for (const std::filesystem::directory_entry& entry : std::filesystem::directory_iterator(path)) {
        if (entry.is_regular_file())
            folder->entries.push_back(file(entry.path()));
        else if (entry.is_directory() && !entry.is_symlink())
            folder->entries.push_back(ImageEntry::folder(entry.path()));
    }
    // The order in which a directory lists its entries is not defined; sorting makes it depend on
    // the names alone.
    std::sort(folder->entries.begin(), folder->entries.end(),
              [](const auto& a, const auto& b) { return a->name < b->name; });
    return folder;
}

}  // namespace Burning
