/*
 * Plans a disc image without reading the files' data. Entries are gathered under one root;
 * createResult() then gives out block numbers in ascending order, first to UDF, then to the ISO
 * trees, then to the files, and describes each used range as an ImagePart. The parts, sorted by
 * position, go to an ImageStream together with the layout they point into.
 */
#include "burning/image/FileSystemImage.h"

#include <algorithm>
#include <ctime>
#include <optional>
#include <utility>

#include "burning/image/IsoTree.h"
#include "burning/image/UdfVolume.h"

namespace Burning {

namespace {

constexpr std::uint32_t descriptorsStart = 16;
// Drives write this many blocks at a time and pad a shorter last write. The image's length is a multiple of
// it, so that the last anchor stays in the last block.
constexpr std::uint32_t blocksPerWrite = 32;

// One block of the volume recognition sequence: type 0, the five-letter identifier, version 1,
// then zeros.
Bytes recognition(std::string_view identifier) {
    return Bytes().u8(0).append(identifier).u8(1).padTo(blockSize);
}

std::uint32_t layOutFiles(ImageEntry& folder, std::uint32_t block, std::vector<ImagePart>& parts) {
    for (const auto& entry : folder.entries) {
        if (entry->isFolder) {
            block = layOutFiles(*entry, block, parts);
            continue;
        }
        // An empty file gets a number but no part. From block 300 on, files of 5000, 0 and 2048
        // bytes begin at 300, 303 and 303, and 304 is returned as the next free block.
        entry->firstBlock = block;
        const std::uint32_t blocks = blocksFor(entry->size);
        if (blocks > 0) parts.push_back({block, blocks, {}, entry.get()});
        block += blocks;
    }
    return block;
}

}  // namespace

struct FileSystemImage::Layout {
    std::unique_ptr<ImageEntry> root;
    std::vector<IsoTree> isoTrees;
    std::optional<UdfVolume> udf;
};

FileSystemImage::FileSystemImage(std::uint32_t fileSystems, std::u16string volumeName,
                                 std::string application)
    : m_fileSystems(fileSystems),
      m_volumeName(std::move(volumeName)),
      m_application(std::move(application)),
      m_root(std::make_unique<ImageEntry>()) {
    m_root->isFolder = true;
    m_root->modified = std::time(nullptr);
}

void FileSystemImage::addFile(const std::filesystem::path& path) {
    m_root->entries.push_back(ImageEntry::file(path));
}

void FileSystemImage::addTree(const std::filesystem::path& path) {
    m_root->entries.push_back(ImageEntry::folder(path));
}

std::unique_ptr<ImageStream> FileSystemImage::createResult() {
    const std::time_t now = std::time(nullptr);
    auto layout = std::make_shared<Layout>();
    // Leaves m_root null, which is why a second call is not possible.
    layout->root = std::exchange(m_root, nullptr);
    const ImageEntry& root = *layout->root;
    // Joliet alone also brings the tree with short names, so the value 2 gives two trees.
    if (m_fileSystems & (Iso9660 | Joliet)) layout->isoTrees.emplace_back(root, IsoTree::Names::Short);
    if (m_fileSystems & Joliet) layout->isoTrees.emplace_back(root, IsoTree::Names::Joliet);
    UdfVolume& udf = layout->udf.emplace(root, m_volumeName, m_application, now);

    std::vector<ImagePart> parts;
    std::uint32_t block = udf.layOut(parts);
    for (IsoTree& tree : layout->isoTrees) block = tree.layOut(block, parts);
    const std::uint32_t firstFile = block;
    block = layOutFiles(*layout->root, block, parts);

    const std::uint32_t least = block + UdfVolume::lastAnchorDistance + 1;
    // Rounds up to whole writes: 1000 blocks become 1024.
    const std::uint32_t blocks = (least + blocksPerWrite - 1) / blocksPerWrite * blocksPerWrite;
    udf.addVolumeParts(blocks, parts);
    // The block count has to match what the function below produces: a descriptor for each tree, a
    // terminator if there are trees, and three recognition blocks. That is 6 with both trees and 3
    // with UDF alone. The function holds a bare pointer to the layout, which the stream keeps
    // alive.
    parts.push_back({descriptorsStart,
                     std::uint32_t(layout->isoTrees.size() + (layout->isoTrees.empty() ? 0 : 1) + 3),
                     [layout = layout.get(), name = m_volumeName, application = m_application, now, blocks] {
                         Bytes bytes;
                         for (const IsoTree& tree : layout->isoTrees)
                             bytes.append(tree.volumeDescriptor(name, application, now, blocks));
                         if (!layout->isoTrees.empty()) bytes.u8(255).append("CD001").u8(1).padTo(blockSize);
                         for (const char* identifier : {"BEA01", "NSR02", "TEA01"})
                             bytes.append(recognition(identifier));
                         return bytes;
                     }});
    // The stream walks the parts once from front to back, but these last ones were added after the
    // files.
    std::sort(parts.begin(), parts.end(),
              [](const ImagePart& a, const ImagePart& b) { return a.firstBlock < b.firstBlock; });
    return std::make_unique<ImageStream>(std::move(layout), std::move(parts), blocks, firstFile);
}

}  // namespace Burning
