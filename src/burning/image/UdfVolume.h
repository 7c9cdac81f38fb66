#pragma once

#include "burning/image/ImageStream.h"

namespace Burning {

/// The folders and files of an image as UDF 1.02 has them: one read-only partition from block 257 on.
class UdfVolume {
public:
    static constexpr std::uint32_t partitionStart = 257;
    static constexpr std::uint32_t lastAnchorDistance = 256;  ///< between the last two anchors

    /// `root` outlives the volume. Throws a length_error with the name of an entry that UDF cannot hold.
    UdfVolume(const ImageEntry& root, const std::u16string& volumeName, const std::string& application,
              std::time_t now);

    /// Puts the records of files and folders at the partition's beginning; returns the first block after
    /// them.
    std::uint32_t layOut(std::vector<ImagePart>& parts);

    /// Adds the descriptors before and behind the partition. Call when the image's length is known.
    void addVolumeParts(std::uint32_t imageBlocks, std::vector<ImagePart>& parts) const;

private:
    struct Item {
        const ImageEntry* entry;
        std::size_t parent;
        std::uint16_t folders = 0;  ///< how many folders are in this one
        std::size_t firstChild = 0;
        std::uint32_t contentBlock = 0;  ///< where a folder's content begins in the image
        std::uint32_t contentSize = 0;
    };

    std::uint32_t entryBlock(std::size_t item) const { return m_entriesStart + std::uint32_t(item); }
    Bytes reference(std::size_t item) const;
    Bytes folderContent(std::size_t item) const;
    Bytes fileEntry(std::size_t item) const;
    Bytes fileSet() const;
    Bytes volumeSequence(std::uint32_t firstBlock, std::uint32_t partitionBlocks) const;
    Bytes integrity(std::uint32_t partitionBlocks) const;

    std::u16string m_volumeName;
    std::string m_application;
    std::time_t m_now;
    std::string m_setName;
    std::vector<Item> m_items;         ///< the root first, the entries of a folder side by side
    std::uint32_t m_entriesStart = 0;  ///< the first block of the file entries, counted inside the partition
};

}  // namespace Burning
