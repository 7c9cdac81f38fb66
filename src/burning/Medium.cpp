/*
 * Answers questions about the disc in a drive. Each query reads a new disc::Medium through look(),
 * which hands the result code and the query's failure text to check(), and then picks out what it
 * needs. The media type also serves as the index into a table of names and rewritability.
 */
#include "burning/Medium.h"

#include "burning/Errors.h"
#include "platform/disc/BlockSource.h"

namespace Burning {

namespace {

struct TypeFacts {
    const char* name;
    bool isRewritable;
};

const TypeFacts& factsOf(MediaType type) {
    // The rows stand in the order of MediaType. The assertion below checks only their number, so a
    // new type needs its row at the matching place.
    static constexpr TypeFacts facts[] = {
        {"CD-ROM", false},   {"CDR", false},        {"CDRW", true},        {"DVD-ROM", false},
        {"DVD-RAM", false},  {"DVD+R", false},      {"DVD+RW", true},      {"DVD+R DL", false},
        {"DVD+RW DL", true}, {"DVD-R", false},      {"DVD-RW", true},      {"DVD-R DL", false},
        {"Disk", false},     {"HD DVD-ROM", false}, {"HD DVD-RAM", false}, {"HD DVDR", false},
        {"BD-ROM", false},   {"BDR", false},        {"BDRE", true},        {"Unknown", false}};
    static_assert(std::size(facts) == std::size_t(MediaType::Unknown) + 1);
    return facts[int(type)];
}

}  // namespace

const char* mediaTypeName(MediaType type) {
    return factsOf(type).name;
}

disc::Medium Medium::look(const std::string& failure) const {
    disc::Medium medium;
    check(disc::Medium::read(*m_device, medium), failure);
    return medium;
}

MediaType Medium::mediaType() const {
    return look("Unable to get current media type: ").type();
}

bool Medium::isRewritable() const {
    return factsOf(mediaType()).isRewritable;
}

bool Medium::isBlank() const {
    return look("Unable to determine if the medium is blank: ").isBlank;
}

std::int64_t Medium::mediaSize() const {
    // Widened before multiplying: 2,000,000 free sectors of 2048 bytes make 4,096,000,000 bytes,
    // too many for a signed 32-bit number.
    return std::int64_t(freeSectors()) * disc::blockSize;
}

std::int32_t Medium::freeSectors() const {
    const disc::Medium medium = look();
    return medium.isBlank ? std::int32_t(medium.freeSectors) : 0;
}

std::int32_t Medium::totalSectors() const {
    const disc::Medium medium = look();
    return medium.isBlank ? std::int32_t(medium.totalSectors) : 0;
}

}  // namespace Burning
