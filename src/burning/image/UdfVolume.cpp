/*
 * Builds the structures of a UDF volume from a tree of image entries. The constructor checks the
 * limits and flattens the tree into m_items; an item's index then determines its file entry's
 * block, its unique id and the links from its folder. layOut places the file set, the file entries
 * and the folder contents in the partition, and addVolumeParts puts the descriptors around it once
 * the image's length is known. The parts build their bytes later through `this`, so the volume
 * must stay at its address until then and the files' first blocks must be set.
 */
#include "burning/image/UdfVolume.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <random>
#include <stdexcept>

#include "codec/CharacterSets.h"

namespace Burning {

namespace {

// Numbers of the descriptors.
enum Tag {
    primaryVolume = 1,
    anchor = 2,
    implementationUse = 4,
    partition = 5,
    logicalVolume = 6,
    unallocatedSpace = 7,
    terminator = 8,
    logicalIntegrity = 9,
    fileSetDescriptor = 256,
    fileIdentifier = 257,
    fileEntryDescriptor = 261
};

constexpr std::uint16_t revision = 0x0102;
constexpr std::uint32_t mainSequence = 32, reserveSequence = 48, sequenceBlocks = 16;
constexpr std::uint32_t integrityBlock = 64, firstAnchor = 256;
// The upper two bits of an extent's length hold its type, so a length has to stay below 2^30.
// Whole blocks let the next extent begin at a block boundary.
constexpr std::uint32_t largestExtent = (1u << 30) - blockSize;
// A file entry takes 176 bytes with its tag and 8 for each extent: 176 + 234 * 8 = 2048, exactly
// one block.
constexpr std::size_t tagSize = 16, maxExtents = 234;
constexpr std::uint64_t firstUniqueId = 16;  // the numbers below belong to the system, 0 to the root
// Each class of users has five bits. The first mask sets the read bit for others, group and owner;
// the second adds the execute bit, which folders need as well.
constexpr std::uint32_t readable = 0x1084, readableAndExecutable = 0x14A5;
constexpr int folderBit = 0x02, parentBit = 0x08;

// CRC with the polynomial 0x1021, starting at 0 and taking the highest bit first. The table is
// made on the first call and shared by later ones.
std::uint16_t crcOf(std::span<const std::byte> bytes) {
    static const auto table = [] {
        std::array<std::uint16_t, 256> values{};
        for (unsigned i = 0; i < values.size(); ++i) {
            unsigned value = i << 8;
            for (int bit = 0; bit < 8; ++bit) value = value & 0x8000 ? value << 1 ^ 0x1021 : value << 1;
            values[i] = std::uint16_t(value);
        }
        return values;
    }();
    std::uint16_t crc = 0;
    // The upper byte of the old value, combined with the next byte, selects the table entry; the
    // lower byte moves up.
    for (std::byte byte : bytes) crc = std::uint16_t(crc << 8) ^ table[(crc >> 8 ^ unsigned(byte)) & 0xFF];
    return crc;
}

/// A descriptor: its tag, which has a checksum of the body, and the body.
Bytes tagged(Tag tag, std::uint32_t location, const Bytes& body) {
    Bytes head;
    head.u16(tag).u16(2);
    Bytes rest;
    rest.u8(0).u16(0).u16(crcOf(body.view())).u16(std::uint16_t(body.size())).u32(location);
    // The checksum is the fifth byte of the tag and adds up the other 15, so the tag is built in
    // two pieces around it.
    unsigned sum = 0;
    for (std::byte byte : head.view()) sum += unsigned(byte);
    for (std::byte byte : rest.view()) sum += unsigned(byte);
    return head.u8(std::uint8_t(sum)).append(rest).append(body);
}

/// A descriptor of 512 bytes in a block of its own, as most descriptors are.
Bytes wholeBlock(Tag tag, std::uint32_t location, Bytes body) {
    // The body may have at most 496 bytes; with a longer one the unsigned subtraction would wrap
    // around.
    body.zeros(512 - tagSize - body.size());
    return tagged(tag, location, body).padTo(blockSize);
}

/// Encodes a text: one byte for each letter where that is enough, otherwise two.
std::string compressed(const std::u16string& text) {
    // An empty text has no bytes at all, not even the one that tells the width of its letters.
    if (text.empty()) return {};
    const bool isWide = std::any_of(text.begin(), text.end(), [](char16_t letter) { return letter > 0xFF; });
    std::string bytes(1, isWide ? 16 : 8);
    for (char16_t letter : text) {
        if (isWide) bytes.push_back(char(letter >> 8));
        bytes.push_back(char(letter));
    }
    return bytes;
}

/// A text in a field of fixed width, whose last byte tells its length. What does not fit is cut off.
Bytes textField(std::u16string text, std::size_t width) {
    std::string bytes = compressed(text);
    // Letters are dropped and the rest encoded anew, so a two-byte letter is not cut in half. A
    // field of 32 holds 30 narrow letters or 15 wide ones. Losing the last wide letter can make
    // the remaining text narrow.
    for (; bytes.size() > width - 1; bytes = compressed(text)) text.pop_back();
    return Bytes().field(bytes, width - 1).u8(std::uint8_t(bytes.size()));
}

Bytes characterSet() {
    return Bytes().u8(0).field("OSTA Compressed Unicode", 63);
}

Bytes implementation() {
    constexpr int unixSystem = 4, linuxSystem = 5;
    return Bytes().u8(0).field("*Veltmark Embrix", 23).u8(unixSystem).u8(linuxSystem).zeros(6);
}

Bytes domain() {
    constexpr int writeProtected = 3;
    return Bytes().u8(0).field("*OSTA UDF Compliant", 23).u16(revision).u8(writeProtected).zeros(5);
}

Bytes timestamp(std::time_t time) {
    std::tm local{};
    localtime_r(&time, &local);
    constexpr int localTime = 1 << 12;
    const int minutes = int(local.tm_gmtoff / 60);
    // The lower 12 bits hold the zone in minutes as a signed number: five hours west are -300, or
    // 0xED4, and with the type for local time 0x1ED4.
    return Bytes()
        .u16(std::uint16_t(localTime | (minutes & 0xFFF)))
        .u16(std::uint16_t(local.tm_year + 1900))
        .u8(std::uint8_t(local.tm_mon + 1))
        .u8(std::uint8_t(local.tm_mday))
        .u8(std::uint8_t(local.tm_hour))
        .u8(std::uint8_t(local.tm_min))
        .u8(std::uint8_t(std::min(local.tm_sec, 59)))
        .zeros(3);
}

/// The address of data in the partition: their length and their first block.
Bytes place(std::uint32_t bytes, std::uint32_t block) {
    // The zeros include the partition's number, 0, as there is just one partition.
    return Bytes().u32(bytes).u32(block).zeros(8);
}

/// 16 characters that no other disc has: readers tell discs apart by them.
std::string uniqueText(std::time_t now) {
    char text[17];
    // Eight hexadecimal digits from the time and eight random ones, so two discs made in the same
    // second still differ.
    std::snprintf(text, sizeof text, "%08X%08X", unsigned(now), unsigned(std::random_device()()));
    return text;
}

}  // namespace

UdfVolume::UdfVolume(const ImageEntry& root, const std::u16string& volumeName, const std::string& application,
                     std::time_t now)
    : m_volumeName(volumeName), m_application(application), m_now(now), m_setName(uniqueText(now)) {
    // The root is its own parent, which folderContent uses for its first record.
    m_items.push_back({&root, 0});
    // The list grows during the loop, so items are reached by index. `entry` refers to the tree
    // and not to the list, and therefore stays valid.
    for (std::size_t index = 0; index < m_items.size(); ++index) {
        const ImageEntry& entry = *m_items[index].entry;
        // A name's length is stored in one byte. With the byte for the letter width, 254 narrow or
        // 127 wide letters fit.
        if (compressed(entry.name).size() > 255)
            throw std::length_error("'" + CharacterSets::utf8(entry.name) +
                                    "': the name is too long for a disc.");
        if (entry.size > std::uint64_t(largestExtent) * maxExtents)
            throw std::length_error("'" + CharacterSets::utf8(entry.name) +
                                    "': the file is too large for a disc.");
        // The children are appended in one go, so child i of this folder is item firstChild + i.
        // folderContent relies on that.
        m_items[index].firstChild = m_items.size();
        for (const auto& child : entry.entries) {
            m_items[index].folders += child->isFolder;
            m_items.push_back({child.get(), index});
        }
    }
}

std::uint32_t UdfVolume::layOut(std::vector<ImagePart>& parts) {
    // The file set descriptor and the terminator behind it.
    constexpr std::uint32_t fileSetBlocks = 2;
    // entryBlock depends on this value, so it is set before the first use below.
    m_entriesStart = fileSetBlocks;
    parts.push_back({partitionStart, fileSetBlocks, [this] { return fileSet(); }});
    for (std::size_t item = 0; item < m_items.size(); ++item)
        parts.push_back({partitionStart + entryBlock(item), 1, [this, item] { return fileEntry(item); }});
    // The index one past the last item gives the first block after the entries. With four items
    // the entries take blocks 259 to 262, and folder contents begin at 263.
    std::uint32_t block = partitionStart + entryBlock(m_items.size());
    for (std::size_t item = 0; item < m_items.size(); ++item) {
        if (!m_items[item].entry->isFolder) continue;
        m_items[item].contentBlock = block;
        // The length depends on the names alone, so measuring works although other folders have no
        // place yet.
        m_items[item].contentSize = std::uint32_t(folderContent(item).size());
        const std::uint32_t blocks = blocksFor(m_items[item].contentSize);
        parts.push_back({block, blocks, [this, item] { return folderContent(item); }});
        block += blocks;
    }
    return block;
}

Bytes UdfVolume::reference(std::size_t item) const {
    return place(blockSize, entryBlock(item));
}

Bytes UdfVolume::folderContent(std::size_t item) const {
    const Item& folder = m_items[item];
    Bytes content;
    const auto append = [&](int kind, std::size_t target, const std::string& name) {
        Bytes body;
        body.u16(1).u8(std::uint8_t(kind)).u8(std::uint8_t(name.size())).append(reference(target)).u16(0);
        // Records have lengths divisible by 4. As the tag has 16 bytes, padding the body is
        // enough: "readme" takes 22 + 7 = 29 bytes, padded to 32, so 48 with the tag.
        body.append(name).padTo(4);
        // The tag names the block, counted inside the partition, in which the record begins.
        // Unlike ISO 9660 records, these may cross block boundaries.
        const std::uint32_t block =
            folder.contentBlock - partitionStart + std::uint32_t(content.size() / blockSize);
        content.append(tagged(fileIdentifier, block, body));
    };
    // The first record leads to the parent and has no name.
    append(folderBit | parentBit, folder.parent, {});
    for (std::size_t i = 0; i < folder.entry->entries.size(); ++i) {
        const ImageEntry& entry = *folder.entry->entries[i];
        append(entry.isFolder ? folderBit : 0, folder.firstChild + i, compressed(entry.name));
    }
    return content;
}

Bytes UdfVolume::fileEntry(std::size_t item) const {
    constexpr std::uint32_t nobody = 0xFFFFFFFF;
    constexpr int folderType = 4, fileType = 5, strategy = 4;
    const Item& self = m_items[item];
    const ImageEntry& entry = *self.entry;
    const std::uint64_t size = entry.isFolder ? self.contentSize : entry.size;

    Bytes extents;
    // Item and entry store blocks of the image, while extents count from the partition's start.
    std::uint32_t block = (entry.isFolder ? self.contentBlock : entry.firstBlock) - partitionStart;
    // 3 GiB need three full extents and a fourth of 6144 bytes. An empty file or folder has no
    // extent, so its block number is not used.
    for (std::uint64_t rest = size; rest > 0;) {
        const auto length = std::uint32_t(std::min<std::uint64_t>(rest, largestExtent));
        extents.u32(length).u32(block);
        block += blocksFor(length);
        rest -= length;
    }

    Bytes body;
    body.u32(0).u16(strategy).u16(0).u16(1).u8(0).u8(entry.isFolder ? folderType : fileType).zeros(6).u16(0);
    body.u32(nobody).u32(nobody).u32(entry.isFolder || entry.isExecutable ? readableAndExecutable : readable);
    // The link count: one for the record in the parent folder, and one more for each subfolder,
    // whose first record points back here.
    body.u16(std::uint16_t(1 + self.folders)).u8(0).u8(0).u32(0);
    body.u64(size).u64(blocksFor(size));
    for (int time = 0; time < 3; ++time) body.append(timestamp(entry.modified));
    body.u32(1).zeros(16).append(implementation());
    // The root has 0, item 1 has 16, item 2 has 17 and so on.
    body.u64(item == 0 ? 0 : firstUniqueId + item - 1);
    body.u32(0).u32(std::uint32_t(extents.size())).append(extents);
    return tagged(fileEntryDescriptor, entryBlock(item), body);
}

Bytes UdfVolume::fileSet() const {
    Bytes body;
    body.append(timestamp(m_now)).u16(3).u16(3).u32(1).u32(1).u32(0).u32(0);
    body.append(characterSet()).append(textField(m_volumeName, 128));
    body.append(characterSet()).append(textField(m_volumeName, 32)).zeros(32).zeros(32);
    body.append(reference(0)).append(domain());
    return wholeBlock(fileSetDescriptor, 0, body).append(wholeBlock(terminator, 1, {}));
}

Bytes UdfVolume::volumeSequence(std::uint32_t firstBlock, std::uint32_t partitionBlocks) const {
    constexpr int readOnly = 1;
    const std::u16string application(m_application.begin(), m_application.end());
    // The unique characters come first, so cutting a long name to the field's width does not
    // remove them.
    const std::u16string setName = std::u16string(m_setName.begin(), m_setName.end()) + m_volumeName;

    Bytes primary;
    primary.u32(1).u32(0).append(textField(m_volumeName, 32)).u16(1).u16(1).u16(2).u16(3).u32(1).u32(1);
    primary.append(textField(setName, 128)).append(characterSet()).append(characterSet()).zeros(16);
    primary.u8(0).field("*" + m_application, 23).zeros(8).append(timestamp(m_now)).append(implementation());

    Bytes use;
    use.u32(2).u8(0).field("*UDF LV Info", 23).u16(revision).u8(4).u8(5).zeros(4);
    use.append(characterSet())
        .append(textField(m_volumeName, 128))
        .append(textField(application, 36))
        .zeros(72);
    use.append(implementation());

    Bytes part;
    part.u32(3).u16(1).u16(0).u8(0).field("+NSR02", 23).zeros(8).zeros(128);
    part.u32(readOnly).u32(partitionStart).u32(partitionBlocks).append(implementation());

    Bytes volume;
    volume.u32(4).append(characterSet()).append(textField(m_volumeName, 128)).u32(blockSize).append(domain());
    // The first extent leads to the file set in blocks 0 and 1 of the partition. The 6 and the 1
    // are the length and the number of the partition maps; the single map is written at the end of
    // the next line.
    volume.append(place(2 * blockSize, 0)).u32(6).u32(1).append(implementation()).zeros(128);
    volume.u32(2 * blockSize).u32(integrityBlock).u8(1).u8(6).u16(1).u16(0);

    // Six descriptors, the number of blocks that addVolumeParts reserves; both must change
    // together. The two copies of the sequence differ in the locations in their tags, and so in
    // their checksums.
    return wholeBlock(primaryVolume, firstBlock, primary)
        .append(wholeBlock(implementationUse, firstBlock + 1, use))
        .append(wholeBlock(partition, firstBlock + 2, part))
        .append(wholeBlock(logicalVolume, firstBlock + 3, volume))
        .append(wholeBlock(unallocatedSpace, firstBlock + 4, Bytes().u32(5).u32(0)))
        .append(wholeBlock(terminator, firstBlock + 5, {}));
}

Bytes UdfVolume::integrity(std::uint32_t partitionBlocks) const {
    // The size counts what follows the partition's size: 32 bytes of implementation, two counts of
    // 4 and three revisions of 2.
    constexpr int closed = 1, implementationUseSize = 46;
    const auto folders = std::uint32_t(
        std::count_if(m_items.begin(), m_items.end(), [](const Item& item) { return item.entry->isFolder; }));
    Bytes body;
    // The next free unique id has to be above all those from fileEntry, the highest of which is 14
    // plus the number of items.
    body.append(timestamp(m_now)).u32(closed).zeros(8).u64(firstUniqueId + m_items.size()).zeros(24);
    body.u32(1).u32(implementationUseSize).u32(0).u32(partitionBlocks);
    body.append(implementation()).u32(std::uint32_t(m_items.size()) - folders).u32(folders);
    body.u16(revision).u16(revision).u16(revision);
    return wholeBlock(logicalIntegrity, integrityBlock, body)
        .append(wholeBlock(terminator, integrityBlock + 1, {}));
}

void UdfVolume::addVolumeParts(std::uint32_t imageBlocks, std::vector<ImagePart>& parts) const {
    const std::uint32_t lastBlock = imageBlocks - 1;
    // The partition ends right before the second anchor. For 10000 blocks, the anchors are at 256,
    // 9743 and 9999, and the partition has 9486 blocks, from 257 to 9742. Fewer than 514 blocks
    // would make the subtraction wrap around.
    const std::uint32_t partitionBlocks = lastBlock - lastAnchorDistance - partitionStart;
    // These parts lie on both sides of those from layOut, while ImageStream expects the order of
    // the blocks; a common list has to be put in order after this call.
    for (std::uint32_t start : {mainSequence, reserveSequence})
        parts.push_back(
            {start, 6, [this, start, partitionBlocks] { return volumeSequence(start, partitionBlocks); }});
    parts.push_back({integrityBlock, 2, [this, partitionBlocks] { return integrity(partitionBlocks); }});
    for (std::uint32_t block : {firstAnchor, lastBlock - lastAnchorDistance, lastBlock})
        parts.push_back({block, 1, [block] {
                             constexpr std::uint32_t bytes = sequenceBlocks * blockSize;
                             return wholeBlock(
                                 anchor, block,
                                 Bytes().u32(bytes).u32(mainSequence).u32(bytes).u32(reserveSequence));
                         }});
}

}  // namespace Burning
