#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

namespace Burning {

/// A record of a file system, written field by field.
class Bytes {
public:
    Bytes& u8(std::uint8_t value) { return little(value, 1); }
    Bytes& u16(std::uint16_t value) { return little(value, 2); }
    Bytes& u32(std::uint32_t value) { return little(value, 4); }
    Bytes& u64(std::uint64_t value) { return little(value, 8); }
    Bytes& big16(std::uint16_t value) { return big(value, 2); }
    Bytes& big32(std::uint32_t value) { return big(value, 4); }
    /// Adds the value in little endian, then once more in big endian.
    Bytes& both16(std::uint16_t value) { return u16(value).big16(value); }
    Bytes& both32(std::uint32_t value) { return u32(value).big32(value); }

    Bytes& zeros(std::size_t count) { return fill(count, 0); }
    Bytes& fill(std::size_t count, std::uint8_t value);
    Bytes& append(const Bytes& other);
    Bytes& append(std::string_view text);
    /// The text, cut or filled up to `width`.
    Bytes& field(std::string_view text, std::size_t width, char filler = '\0');
    /// Adds zeros until the size is a multiple of `multiple`.
    Bytes& padTo(std::size_t multiple);

    std::size_t size() const { return m_bytes.size(); }
    std::span<const std::byte> view() const { return m_bytes; }

private:
    Bytes& little(std::uint64_t value, int bytes);
    Bytes& big(std::uint64_t value, int bytes);

    std::vector<std::byte> m_bytes;
};

}  // namespace Burning
