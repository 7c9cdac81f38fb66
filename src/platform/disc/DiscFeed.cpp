/*
 * A reader thread fills a bounded queue with pieces of the source, and libburn's writing thread
 * empties it through the callbacks that start() sets up. One mutex and one condition variable
 * serve both directions: each side waits on them for room or for data, and stop() wakes both. The
 * destructor joins the reader, so the source must live until then.
 */
#include "platform/disc/DiscFeed.h"

#include <libburn.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace disc {

namespace {

constexpr std::size_t piecesAhead = 32;

}  // namespace

// Each step can be undone (xor, multiplying by an odd number, xor with the own upper half), so two
// sums that differ once stay different while the following words are equal. Bytes after the last
// full 8 count only through the size: of 20 bytes, 16 are read.
std::uint64_t checksumOf(const std::byte* data, std::size_t size) {
    std::uint64_t sum = size;
    for (std::size_t at = 0; at + sizeof(std::uint64_t) <= size; at += sizeof(std::uint64_t)) {
        std::uint64_t word;
        std::memcpy(&word, data + at, sizeof word);
        sum = (sum ^ word) * 0x9E3779B97F4A7C15u;
        sum ^= sum >> 32;
    }
    return sum;
}

/// Notes the end of a libburn thread that takes blocks. The thread owns an object of this class, which is
/// destroyed when the thread ends.
struct DiscFeed::ThreadEnd {
    DiscFeed* feed = nullptr;
    ~ThreadEnd() {
        if (feed) feed->m_isThreadOver = true;
    }
};

DiscFeed::~DiscFeed() {
    // Must come before the join, or a reader waiting at a full queue would never end.
    stop();
    if (m_reader.joinable()) m_reader.join();
}

void DiscFeed::stop() {
    const std::lock_guard lock(m_lock);
    m_isOver = true;
    m_changed.notify_all();
}

burn::burn_source* DiscFeed::start() {
    auto* source = static_cast<burn::burn_source*>(std::calloc(1, sizeof(burn::burn_source)));
    if (!source) return nullptr;
    source->refcount = 1;
    source->data = this;
    source->read = [](burn::burn_source* self, unsigned char* buffer, int size) {
        return static_cast<DiscFeed*>(self->data)->give(buffer, size);
    };
    source->get_size = [](burn::burn_source* self) {
        return off_t(static_cast<DiscFeed*>(self->data)->m_source.blocks()) * blockSize;
    };
    source->set_size = [](burn::burn_source*, off_t) { return 1; };
    source->free_data = [](burn::burn_source*) {};
    m_reader = std::thread(&DiscFeed::readAhead, this);
    return source;
}

void DiscFeed::readAhead() {
    while (m_blocksRead < m_source.blocks() && m_code == succeeded) {
        const std::uint32_t count = std::min(pieceBlocks, m_source.blocks() - m_blocksRead);
        Piece piece(std::size_t(count) * blockSize);
        m_code = m_source.read(piece.data(), count);
        if (m_code != succeeded) break;
        m_checksums.push_back(checksumOf(piece.data(), piece.size()));
        m_blocksRead += count;
        std::unique_lock lock(m_lock);
        m_changed.wait(lock, [this] { return m_isOver || m_pieces.size() < piecesAhead; });
        if (m_isOver) return;
        m_pieces.push_back(std::move(piece));
        m_changed.notify_all();
    }
    // Also reached after a failed read, so that takePiece() does not wait for ever.
    stop();
}

bool DiscFeed::takePiece() {
    std::unique_lock lock(m_lock);
    m_changed.wait(lock, [this] { return m_isOver || !m_pieces.empty(); });
    // Looks at the queue and not at m_isOver, so pieces queued before the end are still handed
    // out.
    if (m_pieces.empty()) return false;
    m_piece = std::move(m_pieces.front());
    m_pieces.pop_front();
    m_given = 0;
    m_changed.notify_all();
    return true;
}

int DiscFeed::give(unsigned char* to, int size) {
    // Constructed at the thread's first call; its destructor then reports the thread's end.
    thread_local ThreadEnd end;
    end.feed = this;
    m_isAsked = true;
    if (m_given == m_piece.size() && !takePiece()) return 0;
    const std::size_t count = std::min(std::size_t(size), m_piece.size() - m_given);
    std::memcpy(to, m_piece.data() + m_given, count);
    m_given += count;
    return int(count);
}

}  // namespace disc
