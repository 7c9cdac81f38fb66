#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "burning/image/ImageEntry.h"

namespace Burning {

/// Some blocks of an image: either a file's data, or records that are made when their turn comes.
struct ImagePart {
    std::uint32_t firstBlock = 0;
    std::uint32_t blocks = 0;
    std::function<Bytes()> make;
    const ImageEntry* file = nullptr;
};

/// A finished image, read from its first block to its last. Between the parts there are zeros.
class ImageStream : public disc::BlockSource {
public:
    /// The parts are in the order of their blocks. The stream keeps `layout`, to which the parts refer.
    /// `leadingBlocks`: how many blocks come before the data of the first file.
    ImageStream(std::shared_ptr<const void> layout, std::vector<ImagePart> parts, std::uint32_t blocks,
                std::uint32_t leadingBlocks);
    ~ImageStream() override;

    std::uint32_t blocks() const override { return m_blocks; }
    std::uint32_t leadingBlocks() const override { return m_leadingBlocks; }
    disc::Code read(std::byte* to, std::uint32_t count) override;

    /// After `sourceUnreadable`: the file that cannot be read any more, or has another size than at first.
    const std::filesystem::path& unreadableFile() const { return m_unreadable; }

private:
    void readRecords(const ImagePart& part, std::uint32_t block, std::byte* to, std::uint32_t count);
    bool readFile(const ImagePart& part, std::uint32_t block, std::byte* to, std::uint32_t count);
    void closeFile();

    std::shared_ptr<const void> m_layout;
    std::vector<ImagePart> m_parts;
    std::uint32_t m_blocks;
    std::uint32_t m_leadingBlocks;
    std::uint32_t m_position = 0;
    std::size_t m_part = 0;
    Bytes m_records;
    int m_file = -1;
    std::filesystem::path m_unreadable;
};

}  // namespace Burning
