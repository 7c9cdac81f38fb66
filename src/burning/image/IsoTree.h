#pragma once

#include <functional>

#include "burning/image/ImageStream.h"

namespace Burning {

/// The folders of an image as ISO 9660 has them, with short names, or with the longer ones of Joliet.
class IsoTree {
public:
    enum class Names { Short, Joliet };

    /// `root` outlives the tree.
    IsoTree(const ImageEntry& root, Names names);

    /// Puts path tables and folders at `block` and behind it; returns the first block after them.
    std::uint32_t layOut(std::uint32_t block, std::vector<ImagePart>& parts);

    /// The record by which a reader finds the tree.
    Bytes volumeDescriptor(const std::u16string& volumeName, const std::string& application, std::time_t now,
                           std::uint32_t imageBlocks) const;

private:
    struct Item {
        std::u16string name;
        const ImageEntry* entry;
        std::size_t folder;  ///< a folder's index in m_folders
    };
    struct Folder {
        std::u16string name;
        const ImageEntry* entry;
        std::size_t parent;
        std::vector<Item> items;  ///< sorted by name
        std::uint32_t block = 0;
        std::uint32_t size = 0;
    };

    std::vector<Item> namedItems(const ImageEntry& folder) const;
    std::string encoded(const std::u16string& name) const;
    Bytes text(const std::u16string& value, std::size_t width) const;
    Bytes record(const std::string& name, std::time_t modified, std::uint32_t block, std::uint32_t size,
                 int flags) const;
    Bytes content(const Folder& folder) const;
    Bytes pathTable(bool isBigEndian) const;

    Names m_names;
    std::vector<Folder> m_folders;  ///< level by level, as the path tables want them
    std::uint32_t m_pathTableSize = 0;
    std::uint32_t m_littleTable = 0, m_bigTable = 0;
};

}  // namespace Burning
