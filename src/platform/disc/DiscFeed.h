#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>
#include <vector>

#include "platform/disc/BlockSource.h"

namespace burn {
extern "C" {
struct burn_source;
}
}  // namespace burn

namespace disc {

/// A checksum of 64 bits. A difference within 8 aligned bytes always changes it.
std::uint64_t checksumOf(const std::byte* data, std::size_t size);

/// Hands a BlockSource to libburn, which asks for single blocks and must not be kept waiting: a thread reads
/// ahead, in pieces of 1 MiB, and remembers their checksums.
///
/// libburn's own buffer is not used: when its thread and the writing one end at the same moment, the drive
/// stays taken for ever.
class DiscFeed {
public:
    static constexpr std::uint32_t pieceBlocks = 512;

    explicit DiscFeed(BlockSource& source) : m_source(source) {}
    ~DiscFeed();
    DiscFeed(const DiscFeed&) = delete;
    DiscFeed& operator=(const DiscFeed&) = delete;

    /// Begins to read; returns a source for libburn, to be freed by burn_source_free before this object.
    burn::burn_source* start();
    /// Ends the feed: a thread that waits for data gets none.
    void stop();

    /// Whether libburn's writing thread has begun to take blocks, and whether it has really ended. libburn
    /// calls a drive idle while this thread still uses it.
    bool isAsked() const { return m_isAsked; }
    bool isThreadOver() const { return m_isThreadOver; }

    /// Why the data came to an early end. libburn does not hear of it, and would fill up with zeros.
    Code code() const { return m_code; }
    std::uint32_t blocksRead() const { return m_blocksRead; }
    /// One checksum for each piece; complete when everything is written.
    const std::vector<std::uint64_t>& checksums() const { return m_checksums; }

private:
    using Piece = std::vector<std::byte>;
    struct ThreadEnd;

    void readAhead();
    bool takePiece();
    int give(unsigned char* to, int size);

    BlockSource& m_source;
    std::thread m_reader;
    std::vector<std::uint64_t> m_checksums;
    std::atomic<std::uint32_t> m_blocksRead = 0;
    std::atomic<Code> m_code = succeeded;
    std::atomic<bool> m_isAsked = false, m_isThreadOver = false;

    std::mutex m_lock;  ///< guards the three members below
    std::condition_variable m_changed;
    std::deque<Piece> m_pieces;
    bool m_isOver = false;

    Piece m_piece;  ///< the piece that libburn is taking
    std::size_t m_given = 0;
};

}  // namespace disc
