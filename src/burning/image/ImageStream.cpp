/*
 * Produces the image block by block while it is being written. read() goes strictly forward:
 * m_position and m_part carry over from call to call, gaps between the parts become zeros, and
 * each part is either made in memory or copied from its file. The parts have to be sorted and must
 * not overlap. When a file fails, its path is kept for the caller's message.
 */
#include "burning/image/ImageStream.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

namespace Burning {

ImageStream::ImageStream(std::shared_ptr<const void> layout, std::vector<ImagePart> parts,
                         std::uint32_t blocks, std::uint32_t leadingBlocks)
    : m_layout(std::move(layout)),
      m_parts(std::move(parts)),
      m_blocks(blocks),
      m_leadingBlocks(leadingBlocks) {}

ImageStream::~ImageStream() {
    closeFile();
}

void ImageStream::closeFile() {
    if (m_file >= 0) ::close(m_file);
    // Keeps the destructor from closing the same descriptor twice.
    m_file = -1;
}

disc::Code ImageStream::read(std::byte* to, std::uint32_t count) {
    while (count > 0) {
        const ImagePart* part = m_part < m_parts.size() ? &m_parts[m_part] : nullptr;
        // Each round covers one gap or one part at most. At position 10 with 32 blocks wanted and
        // a part of 3 blocks at 16, the rounds are 6 zero blocks, 3 blocks of the part, then what
        // follows.
        std::uint32_t run = count;
        if (!part || m_position < part->firstBlock) {
            if (part) run = std::min(run, part->firstBlock - m_position);
            std::fill_n(to, std::size_t(run) * blockSize, std::byte(0));
        } else {
            const std::uint32_t block = m_position - part->firstBlock;
            run = std::min(run, part->blocks - block);
            if (!part->file) {
                readRecords(*part, block, to, run);
            } else if (!readFile(*part, block, to, run)) {
                m_unreadable = part->file->source;
                return disc::sourceUnreadable;
            }
            // Moves on only after the part's last block; a longer part goes on in the next call.
            if (block + run == part->blocks) ++m_part;
        }
        m_position += run;
        to += std::size_t(run) * blockSize;
        count -= run;
    }
    return disc::succeeded;
}

void ImageStream::readRecords(const ImagePart& part, std::uint32_t block, std::byte* to,
                              std::uint32_t count) {
    // The whole part is made at its first block and kept, so later calls can copy the rest from
    // it.
    if (block == 0) m_records = part.make().padTo(blockSize);
    const auto bytes =
        m_records.view().subspan(std::size_t(block) * blockSize, std::size_t(count) * blockSize);
    std::copy(bytes.begin(), bytes.end(), to);
}

bool ImageStream::readFile(const ImagePart& part, std::uint32_t block, std::byte* to, std::uint32_t count) {
    // The descriptor stays open between calls, and its own offset marks where to go on. If opening
    // fails, the read below fails as well.
    if (block == 0) m_file = ::open(part.file->source.c_str(), O_RDONLY | O_CLOEXEC);
    const std::uint64_t start = std::uint64_t(block) * blockSize;
    const std::size_t room = std::size_t(count) * blockSize;
    // The last block is seldom full: of 5000 bytes, block 2 holds 904, and 1144 zeros follow.
    const std::size_t wanted = std::min<std::uint64_t>(room, part.file->size - start);
    for (std::size_t done = 0; done < wanted;) {
        const ssize_t bytes = ::read(m_file, to + done, wanted - done);
        if (bytes < 0 && errno == EINTR) continue;
        // An end of file here means that the file has become shorter since the layout.
        if (bytes <= 0) return false;
        done += std::size_t(bytes);
    }
    std::fill(to + wanted, to + room, std::byte(0));
    if (block + count < part.blocks) return true;
    std::byte more;
    // Tries one byte past the recorded size: if there is one, the file has grown, and the copy
    // would be cut off.
    const bool isWhole = ::read(m_file, &more, 1) == 0;
    closeFile();
    return isWhole;
}

}  // namespace Burning
