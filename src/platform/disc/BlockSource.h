#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/disc/Codes.h"

namespace disc {

/// The size of a block of every data disc, in bytes.
constexpr std::uint32_t blockSize = 2048;

/// What is written onto a disc, from its first block to its last.
class BlockSource {
public:
    virtual ~BlockSource() = default;

    virtual std::uint32_t blocks() const = 0;
    /// How many blocks at the beginning lead to everything else: a quick check reads them all.
    virtual std::uint32_t leadingBlocks() const = 0;
    /// The next `count` blocks. Called strictly in order, by one thread that need not be the writing one.
    virtual Code read(std::byte* to, std::uint32_t count) = 0;
};

}  // namespace disc
