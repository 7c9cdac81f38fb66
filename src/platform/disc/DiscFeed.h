#pragma once

#include <atomic>
#include <vector>

#include "platform/disc/BlockSource.h"

namespace burn {
extern "C" {
struct burn_source;
}
}  // namespace burn

namespace disc {

/// 64 bits that differ when any 8 bytes of the data do.
std::uint64_t checksumOf(const std::byte* data, std::size_t size);

/// Hands a BlockSource to libburn, which wants single blocks: reads a piece of 1 MiB at a time and remembers its
/// checksum.
class DiscFeed {
public:
    static constexpr std::uint32_t pieceBlocks = 512;

    explicit DiscFeed(BlockSource& source);

    /// A new source for libburn, to be freed by burn_source_free. It must not outlive this object.
    burn::burn_source* newSource();

    /// Why the data came to an early end.
    Code code() const { return m_code; }
    std::uint32_t blocksRead() const { return m_blocksRead; }
    /// One for each piece, complete once everything was read.
    const std::vector<std::uint64_t>& checksums() const { return m_checksums; }

private:
    int give(unsigned char* to, int size);
    bool readPiece();

    BlockSource& m_source;
    std::vector<std::byte> m_piece;
    std::size_t m_given = 0;  ///< bytes of the piece
    std::vector<std::uint64_t> m_checksums;
    std::atomic<std::uint32_t> m_blocksRead = 0;
    std::atomic<Code> m_code = succeeded;
};

}  // namespace disc
