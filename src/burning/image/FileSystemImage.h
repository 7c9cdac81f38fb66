#pragma once

#include "burning/image/ImageStream.h"

namespace Burning {

/// Lays out files and folders as the image of a data disc: always in UDF, and also in ISO 9660 and Joliet
/// when asked to. All file systems share the files' data, and nothing is copied before the image is read.
class FileSystemImage {
public:
    enum FileSystem : std::uint32_t { Iso9660 = 1, Joliet = 2, Udf = 4 };

    /// `application` is named on the disc as its maker.
    FileSystemImage(std::uint32_t fileSystems, std::u16string volumeName, std::string application);

    /// Adds a file to the disc's root, under its own name. Throws when it cannot be read.
    void addFile(const std::filesystem::path& path);
    /// Adds the folder itself to the disc's root, with everything in it.
    void addTree(const std::filesystem::path& path);

    /// The image. Call once for each object. Throws a length_error when a name is too long, a file too large
    /// or the number of folders too high for one of the file systems.
    std::unique_ptr<ImageStream> createResult();

private:
    struct Layout;

    std::uint32_t m_fileSystems;
    std::u16string m_volumeName;
    std::string m_application;
    std::unique_ptr<ImageEntry> m_root;
};

}  // namespace Burning
