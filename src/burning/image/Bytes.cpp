/*
 * Builds on-disc records by appending to one growing byte vector; each call returns the object, so
 * that fields can be chained in their order on the disc.
 */
#include "burning/image/Bytes.h"

#include <algorithm>

namespace Burning {

Bytes& Bytes::little(std::uint64_t value, int bytes) {
    // Lowest byte first: 0x1234 in two bytes becomes 34 12, and 12 34 in big().
    for (int i = 0; i < bytes; ++i) m_bytes.push_back(std::byte(value >> (8 * i)));
    return *this;
}

Bytes& Bytes::big(std::uint64_t value, int bytes) {
    for (int i = bytes - 1; i >= 0; --i) m_bytes.push_back(std::byte(value >> (8 * i)));
    return *this;
}

Bytes& Bytes::fill(std::size_t count, std::uint8_t value) {
    m_bytes.insert(m_bytes.end(), count, std::byte(value));
    return *this;
}

Bytes& Bytes::append(const Bytes& other) {
    m_bytes.insert(m_bytes.end(), other.m_bytes.begin(), other.m_bytes.end());
    return *this;
}

Bytes& Bytes::append(std::string_view text) {
    for (char character : text) m_bytes.push_back(std::byte(character));
    return *this;
}

Bytes& Bytes::field(std::string_view text, std::size_t width, char filler) {
    text = text.substr(0, width);
    return append(text).fill(width - text.size(), std::uint8_t(filler));
}

Bytes& Bytes::padTo(std::size_t multiple) {
    // The outer remainder keeps a full record unchanged: for 2048, a size of 7 gains 2041 zeros
    // and a size of 2048 none.
    return zeros((multiple - size() % multiple) % multiple);
}

}  // namespace Burning
