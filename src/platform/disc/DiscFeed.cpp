#include "platform/disc/DiscFeed.h"

#include <libburn.h>
#include <pthread.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace disc {

namespace {

/// libburn ends its reading thread by cancelling it, which must not happen in the middle of C++ code.
class NotCancelled {
public:
    NotCancelled() { pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &m_before); }
    ~NotCancelled() { pthread_setcancelstate(m_before, nullptr); }

private:
    int m_before = 0;
};

}  // namespace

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

DiscFeed::DiscFeed(BlockSource& source) : m_source(source) {
    m_checksums.reserve(source.blocks() / pieceBlocks + 1);
}

burn::burn_source* DiscFeed::newSource() {
    auto* source = static_cast<burn::burn_source*>(std::calloc(1, sizeof(burn::burn_source)));
    if (!source) return nullptr;
    source->refcount = 1;
    source->data = this;
    source->read = [](burn::burn_source* self, unsigned char* buffer, int size) {
        const NotCancelled whole;
        return static_cast<DiscFeed*>(self->data)->give(buffer, size);
    };
    source->get_size = [](burn::burn_source* self) {
        return off_t(static_cast<DiscFeed*>(self->data)->m_source.blocks()) * blockSize;
    };
    source->set_size = [](burn::burn_source*, off_t) { return 1; };
    source->free_data = [](burn::burn_source*) {};
    return source;
}

int DiscFeed::give(unsigned char* to, int size) {
    if (m_given == m_piece.size() && !readPiece()) return m_code == succeeded ? 0 : -1;
    const std::size_t count = std::min(std::size_t(size), m_piece.size() - m_given);
    std::memcpy(to, m_piece.data() + m_given, count);
    m_given += count;
    return int(count);
}

bool DiscFeed::readPiece() {
    const std::uint32_t count = std::min(pieceBlocks, m_source.blocks() - m_blocksRead);
    m_given = 0;
    m_piece.resize(std::size_t(count) * blockSize);
    if (count == 0) return false;
    m_code = m_source.read(m_piece.data(), count);
    if (m_code != succeeded) {
        m_piece.clear();
        return false;
    }
    m_checksums.push_back(checksumOf(m_piece.data(), m_piece.size()));
    m_blocksRead += count;
    return true;
}

}  // namespace disc
