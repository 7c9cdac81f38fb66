/*
 * Turns a tree of image entries into the directory structures of ISO 9660, with short or Joliet
 * names. The constructor flattens the folders into one list, level by level, and gives each item a
 * name unique in its folder. layOut then hands out blocks and adds parts whose functions build
 * path tables and folder contents later. volumeDescriptor reads the positions that layOut stored,
 * so it has to come after it. The parts hold `this`: the tree must stay alive at its address until
 * they have run, and the files' first blocks must be set by then.
 */
#include "burning/image/IsoTree.h"

#include <algorithm>
#include <limits>
#include <map>
#include <set>
#include <stdexcept>

namespace Burning {

namespace {

constexpr std::uint32_t largestExtent = 0xFFFFF800;  // the largest whole number of blocks below 4 GiB
constexpr int folderFlag = 0x02, moreFollowsFlag = 0x80;
constexpr std::size_t longestJolietName = 64;

/// A name as stem and ending. The stem may still be longer than the file system allows.
struct NameParts {
    std::u16string stem, ending;
    std::size_t room;  ///< the most letters for the stem
};

// Works on single UTF-16 units, so a character outside the basic plane becomes two underscores.
char16_t shortLetter(char16_t letter) {
    if (letter >= u'a' && letter <= u'z') return char16_t(letter - u'a' + u'A');
    const bool isPlain = (letter >= u'A' && letter <= u'Z') || (letter >= u'0' && letter <= u'9');
    return isPlain ? letter : u'_';
}

char16_t jolietLetter(char16_t letter) {
    return letter < 0x20 || std::u16string_view(u"*/:;?\\").find(letter) != std::u16string_view::npos
               ? u'_'
               : letter;
}

NameParts partsOf(const ImageEntry& entry, IsoTree::Names names) {
    const bool isShort = names == IsoTree::Names::Short;
    std::size_t dot = entry.isFolder ? std::u16string::npos : entry.name.rfind(u'.');
    // A dot in front is no separator: ".profile" has the stem "_PROFILE" and no ending, instead of
    // an empty stem.
    if (dot == 0) dot = std::u16string::npos;
    NameParts parts{entry.name.substr(0, dot), {}, 8};
    if (dot != std::u16string::npos) parts.ending = entry.name.substr(dot + 1);
    const auto letter = isShort ? shortLetter : jolietLetter;
    std::transform(parts.stem.begin(), parts.stem.end(), parts.stem.begin(), letter);
    std::transform(parts.ending.begin(), parts.ending.end(), parts.ending.begin(), letter);
    // "Report.final.html" is split at the last dot, giving the stem "REPORT_FINAL" and, after this
    // cut, the ending "HTM".
    if (isShort) parts.ending.resize(std::min<std::size_t>(parts.ending.size(), 3));
    // Short names of files always have their dot.
    if (!parts.ending.empty() || (isShort && !entry.isFolder)) parts.ending.insert(0, 1, u'.');
    // Joliet shares 64 letters between stem and ending. The ending has its dot by now and is cut
    // to 32, so at least 32 remain for the stem: ".jpeg" leaves 59.
    if (!isShort) {
        parts.ending.resize(std::min(parts.ending.size(), longestJolietName / 2));
        parts.room = longestJolietName - parts.ending.size();
    }
    return parts;
}

// The number takes its place from the end of the stem, so the name keeps within its limit: stem
// "HOLIDAYS" with number 12 gives "HOLIDA12". Zero stands for no number.
std::u16string numbered(const NameParts& parts, int number) {
    std::u16string digits;
    if (number > 0)
        for (char digit : std::to_string(number)) digits.push_back(char16_t(digit));
    return parts.stem.substr(0, parts.room - digits.size()) + digits + parts.ending;
}

// ISO 9660 counts zones in quarters of an hour: two hours east give 8, five hours west give -20,
// stored as a signed byte.
int quartersFromGreenwich(const std::tm& time) {
    return int(time.tm_gmtoff / (15 * 60));
}

/// The date of a volume descriptor: 16 digits, then the zone.
Bytes longDate(std::time_t time) {
    std::tm local{};
    localtime_r(&time, &local);
    char digits[17];
    // Fourteen digits of date and time and "00" for the hundredths make 16, and the terminating
    // zero fills the array.
    std::strftime(digits, sizeof digits, "%Y%m%d%H%M%S00", &local);
    return Bytes().append(digits).u8(std::uint8_t(quartersFromGreenwich(local)));
}

}  // namespace

IsoTree::IsoTree(const ImageEntry& root, Names names) : m_names(names) {
    // The root is its own parent, so its second record and its path table entry point back to
    // itself.
    m_folders.push_back({{}, &root, 0, {}});
    // The list grows while the loop runs, which yields the order level by level. A push_back may
    // move all elements, so folders are addressed by index here and the finished items are stored
    // after the inner loop.
    for (std::size_t index = 0; index < m_folders.size(); ++index) {
        std::vector<Item> items = namedItems(*m_folders[index].entry);
        for (Item& item : items) {
            if (!item.entry->isFolder) continue;
            item.folder = m_folders.size();
            m_folders.push_back({item.name, item.entry, index, {}});
        }
        m_folders[index].items = std::move(items);
    }
    // Path tables number the folders from 1 in 16 bits, so 65535 is the highest number possible.
    if (m_folders.size() > std::numeric_limits<std::uint16_t>::max())
        throw std::length_error("There are too many folders for ISO 9660.");
}

std::vector<IsoTree::Item> IsoTree::namedItems(const ImageEntry& folder) const {
    std::set<std::u16string> taken;
    std::map<std::u16string, int> numbers;  // the last number given to each name
    std::vector<Item> items;
    for (const auto& entry : folder.entries) {
        const NameParts parts = partsOf(*entry, m_names);
        std::u16string name = numbered(parts, 0);
        // Different names can become equal: "a+b.txt" and "a-b.txt" both give "A_B.TXT", and the
        // second becomes "A_B1.TXT". A numbered name may be taken as well, so the loop goes on
        // until the insertion succeeds.
        if (!taken.insert(name).second) {
            int& number = numbers[name];
            do name = numbered(parts, ++number);
            while (!taken.insert(name).second);
        }
        // The folder index is a placeholder; the constructor replaces it for folders.
        items.push_back({std::move(name), entry.get(), 0});
    }
    std::sort(items.begin(), items.end(), [](const Item& a, const Item& b) { return a.name < b.name; });
    return items;
}

std::string IsoTree::encoded(const std::u16string& name) const {
    std::string bytes;
    for (char16_t letter : name) {
        // Joliet stores the high byte first.
        if (m_names == Names::Joliet) bytes.push_back(char(letter >> 8));
        bytes.push_back(char(letter));
    }
    return bytes;
}

Bytes IsoTree::text(const std::u16string& value, std::size_t width) const {
    const bool isJoliet = m_names == Names::Joliet;
    // The width counts bytes, so Joliet gets half as many letters: a field of 37 bytes holds 18
    // letters.
    std::u16string padded = value.substr(0, isJoliet ? width / 2 : width);
    padded.resize(isJoliet ? width / 2 : width, u' ');
    return Bytes().field(encoded(padded), width);
}

Bytes IsoTree::record(const std::string& name, std::time_t modified, std::uint32_t block, std::uint32_t size,
                      int flags) const {
    std::tm local{};
    localtime_r(&modified, &local);
    // The fixed fields take 33 bytes, and a record must have an even length. "A.TXT;1" gives 33 +
    // 7 = 40; "DOCS" needs a padding byte, 33 + 4 + 1 = 38.
    const bool isPadded = name.size() % 2 == 0;
    Bytes bytes;
    bytes.u8(std::uint8_t(33 + name.size() + isPadded)).u8(0).both32(block).both32(size);
    // The year is one byte counted from 1900, so dates are limited to 1900 to 2155. The seconds
    // are capped further down, as tm_sec can be 60 in a leap second.
    bytes.u8(std::uint8_t(std::clamp(local.tm_year, 0, 255)))
        .u8(std::uint8_t(local.tm_mon + 1))
        .u8(std::uint8_t(local.tm_mday))
        .u8(std::uint8_t(local.tm_hour))
        .u8(std::uint8_t(local.tm_min))
        .u8(std::uint8_t(std::min(local.tm_sec, 59)))
        .u8(std::uint8_t(quartersFromGreenwich(local)));
    bytes.u8(std::uint8_t(flags)).zeros(2).both16(1).u8(std::uint8_t(name.size())).append(name);
    return bytes.zeros(isPadded);
}

Bytes IsoTree::content(const Folder& folder) const {
    Bytes bytes;
    const auto append = [&bytes](const Bytes& record) {
        // A record may not cross a block boundary. With 2030 of 2048 bytes used, a record of 40
        // moves to the next block and zeros fill the gap.
        if (bytes.size() % blockSize + record.size() > blockSize) bytes.padTo(blockSize);
        bytes.append(record);
    };
    const Folder& parent = m_folders[folder.parent];
    // One byte of value 0 names the folder itself and one of value 1 its parent; both come before
    // the sorted items.
    append(record(std::string(1, '\0'), folder.entry->modified, folder.block, folder.size, folderFlag));
    append(record(std::string(1, '\1'), parent.entry->modified, parent.block, parent.size, folderFlag));
    for (const Item& item : folder.items) {
        if (item.entry->isFolder) {
            const Folder& child = m_folders[item.folder];
            append(record(encoded(item.name), item.entry->modified, child.block, child.size, folderFlag));
            continue;
        }
        const std::string name = encoded(item.name + u";1");
        std::uint64_t rest = item.entry->size;
        std::uint32_t block = item.entry->firstBlock;
        // A larger file gets several records of the same name, all but the last flagged. 5 GiB
        // become 4294965248 and 1073743872 bytes. An empty file still gets its one record.
        for (; rest > largestExtent; rest -= largestExtent, block += largestExtent / blockSize)
            append(record(name, item.entry->modified, block, largestExtent, moreFollowsFlag));
        append(record(name, item.entry->modified, block, std::uint32_t(rest), 0));
    }
    return bytes.padTo(blockSize);
}

Bytes IsoTree::pathTable(bool isBigEndian) const {
    Bytes bytes;
    for (const Folder& folder : m_folders) {
        const std::string name = folder.name.empty() ? std::string(1, '\0') : encoded(folder.name);
        // The numbers count from 1, while m_folders counts from 0.
        const auto parent = std::uint16_t(folder.parent + 1);
        bytes.u8(std::uint8_t(name.size())).u8(0);
        if (isBigEndian)
            bytes.big32(folder.block).big16(parent);
        else
            bytes.u32(folder.block).u16(parent);
        bytes.append(name).zeros(name.size() % 2);
    }
    return bytes;
}

std::uint32_t IsoTree::layOut(std::uint32_t block, std::vector<ImagePart>& parts) {
    // The size depends on the names alone, so it can be measured before the folders have blocks.
    m_pathTableSize = std::uint32_t(pathTable(false).size());
    const std::uint32_t tableBlocks = blocksFor(m_pathTableSize);
    m_littleTable = block;
    m_bigTable = block + tableBlocks;
    parts.push_back({m_littleTable, tableBlocks, [this] { return pathTable(false); }});
    parts.push_back({m_bigTable, tableBlocks, [this] { return pathTable(true); }});
    block += 2 * tableBlocks;
    for (Folder& folder : m_folders) {
        folder.block = block;
        // Subfolders may have no block or size yet, but these fields have a fixed width. The
        // length is final; the right numbers appear when the part's function runs.
        folder.size = std::uint32_t(content(folder).size());
        // The reference stays valid because m_folders does not grow after the constructor.
        parts.push_back({block, blocksFor(folder.size), [this, &folder] { return content(folder); }});
        block += blocksFor(folder.size);
    }
    return block;
}

Bytes IsoTree::volumeDescriptor(const std::u16string& volumeName, const std::string& application,
                                std::time_t now, std::uint32_t imageBlocks) const {
    const bool isJoliet = m_names == Names::Joliet;
    std::u16string name = volumeName;
    std::transform(name.begin(), name.end(), name.begin(), isJoliet ? jolietLetter : shortLetter);
    const Folder& root = m_folders.front();
    const std::u16string maker(application.begin(), application.end());

    Bytes bytes;
    bytes.u8(isJoliet ? 2 : 1).append("CD001").u8(1).u8(0);
    bytes.append(text({}, 32)).append(text(name, 32)).zeros(8).both32(imageBlocks);
    // The escape sequence tells readers that the names are Joliet's, in two-byte letters.
    bytes.field(isJoliet ? "%/E" : "", 32).both16(1).both16(1).both16(blockSize).both32(m_pathTableSize);
    bytes.u32(m_littleTable).u32(0).big32(m_bigTable).big32(0);
    bytes.append(record(std::string(1, '\0'), root.entry->modified, root.block, root.size, folderFlag));
    bytes.append(text({}, 128)).append(text({}, 128)).append(text({}, 128)).append(text(maker, 128));
    for (int file = 0; file < 3; ++file) bytes.append(text({}, 37));
    bytes.append(longDate(now)).append(longDate(now));
    // Sixteen zero digits mean that no date of expiry or of effect is given.
    for (int date = 0; date < 2; ++date) bytes.fill(16, '0').u8(0);
    return bytes.u8(1).padTo(blockSize);
}

}  // namespace Burning
