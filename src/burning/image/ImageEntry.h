#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "burning/image/Bytes.h"
#include "platform/disc/BlockSource.h"

namespace Burning {

using disc::blockSize;

constexpr std::uint32_t blocksFor(std::uint64_t bytes) {
    return std::uint32_t((bytes + blockSize - 1) / blockSize);
}

/// A file or folder of an image that is being laid out.
struct ImageEntry {
    std::u16string name;
    std::filesystem::path source;  ///< the file whose data are copied; empty for a folder
    bool isFolder = false;
    bool isExecutable = false;
    std::time_t modified = 0;
    std::uint64_t size = 0;        ///< bytes of the file; 0 for a folder
    std::uint32_t firstBlock = 0;  ///< where the file's data begin; all file systems share them
    std::vector<std::unique_ptr<ImageEntry>> entries;

    /// Describes a file. Throws a system_error with its name when it cannot be read.
    static std::unique_ptr<ImageEntry> file(const std::filesystem::path& path);
    /// The folder with everything in it. Links to files count as files; links to folders, sockets and the
    /// like are left out. Throws as file() does.
    static std::unique_ptr<ImageEntry> folder(const std::filesystem::path& path);
};

/// A file's name as text. Names that are no UTF-8 are read byte by byte, so that none of them is lost.
std::u16string nameText(const std::filesystem::path& name);

}  // namespace Burning
