/*
 * Builds small DICOM files byte by byte in memory and checks what FileStructure::check says about
 * them: the finding, the memory estimate, whether pixels are cut off, and the form of the
 * encoding. The helpers stack up: numbers become tags, tags become elements and items, these
 * become sequences, and file() puts a preamble and a transfer syntax in front. Because lengths can
 * be passed separately from values, a test can state one that is wrong. Most expectations come in
 * pairs around a limit, one input just inside it and one just outside.
 */
#include <gtest/gtest.h>
#include <zlib.h>

#include <string>

#include "codec/FileStructure.h"

using Finding = FileStructure::Finding;

namespace {

// Low byte first, so little(10, 4) gives 0A 00 00 00. Bytes of the value beyond the size are
// dropped silently.
std::string little(std::uint32_t value, int size) {
    std::string bytes;
    for (int i = 0; i < size; ++i) bytes.push_back(char(value >> (8 * i)));
    return bytes;
}

// The two halves are swapped separately, group first: 0x00080060 becomes 08 00 60 00. Writing all
// four bytes as one little-endian number would put the element before the group.
std::string tag(std::uint32_t value) {
    return little(value >> 16, 2) + little(value & 0xFFFF, 2);
}

constexpr std::uint32_t undefined = 0xFFFFFFFF;

// The short explicit form has a length of two bytes, so a value must stay below 65536 bytes.
// Nothing is padded here; callers pass even values unless oddness is what they test.
std::string element(std::uint32_t number, const char* vr, const std::string& value) {
    return tag(number) + vr + little(std::uint32_t(value.size()), 2) + value;
}

// The long explicit form has two reserved bytes and then a length of four. The length is an
// argument of its own so that it can be undefined or disagree with the value.
std::string longElement(std::uint32_t number, const char* vr, const std::string& value,
                        std::uint32_t length) {
    return tag(number) + vr + little(0, 2) + little(length, 4) + value;
}

// Implicit form: no type is written, so a reader must know it from the tag or guess it from the
// value.
std::string implicitElement(std::uint32_t number, const std::string& value) {
    return tag(number) + little(std::uint32_t(value.size()), 4) + value;
}

std::string item(const std::string& content) {
    return tag(0xFFFEE000) + little(std::uint32_t(content.size()), 4) + content;
}

// With an undefined length only the delimiter ends the item, so a parser has to walk through the
// content to find it.
std::string openItem(const std::string& content) {
    return tag(0xFFFEE000) + little(undefined, 4) + content + tag(0xFFFEE00D) + little(0, 4);
}

const std::string sequenceEnd = tag(0xFFFEE0DD) + little(0, 4);

// The element with the transfer syntax is explicit little endian whatever the dataset uses. An odd
// UID gets a zero byte: the default has 19 characters and takes 20.
std::string file(const std::string& dataset, std::string syntax = "1.2.840.10008.1.2.1") {
    if (syntax.size() % 2) syntax.push_back('\0');
    return std::string(128, '\0') + "DICM" + element(0x00020010, "UI", syntax) + dataset;
}

const std::string modality = element(0x00080060, "CS", "CT");

// Sequences inside each other, in the three forms in which a parser meets them.
std::string nested(int depth, bool defined) {
    std::string inner = modality;
    // Each round adds one sequence with one item, so depth counts sequences. The defined length
    // must include the 8 bytes of the item header: modality has 10 bytes, its item 18, the first
    // sequence 30.
    for (int i = 0; i < depth; ++i)
        inner = defined ? longElement(0x00081140, "SQ", item(inner), std::uint32_t(item(inner).size()))
                        : longElement(0x00081140, "SQ", openItem(inner) + sequenceEnd, undefined);
    return inner;
}

std::string nestedImplicit(int depth) {
    std::string inner = implicitElement(0x00080060, "CT");
    for (int i = 0; i < depth; ++i) inner = implicitElement(0x00081140, item(inner));
    return inner;
}

std::string deflated(const std::string& bytes) {
    // Negative window bits make zlib write a raw deflate stream without its header and checksum,
    // as the deflated transfer syntax demands.
    z_stream stream = {};
    deflateInit2(&stream, 9, Z_DEFLATED, -MAX_WBITS, 9, Z_DEFAULT_STRATEGY);
    std::string packed(deflateBound(&stream, uLong(bytes.size())), '\0');
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(bytes.data()));
    stream.avail_in = uInt(bytes.size());
    stream.next_out = reinterpret_cast<Bytef*>(packed.data());
    stream.avail_out = uInt(packed.size());
    // One call finishes the stream because deflateBound has sized the buffer for the worst case;
    // the unused rest is cut off afterwards.
    deflate(&stream, Z_FINISH);
    packed.resize(stream.total_out);
    deflateEnd(&stream);
    return packed;
}

Finding check(const std::string& bytes) {
    return FileStructure::check(bytes.data(), bytes.size()).finding;
}

}  // namespace

TEST(FileStructure, SoundFilesPassInEveryForm) {
    // The second fragment contains the bytes of a sequence delimiter. A parser that searches for
    // them would stop too early; it has to step over fragments by their lengths.
    const std::string fragments = longElement(
        0x7FE00010, "OB",
        item("") + item("\xFF\x4F\xFF\x51 sequence delimiter inside: " + sequenceEnd) + sequenceEnd,
        undefined);
    // A UN value of undefined length is encoded implicitly even when the file around it is
    // explicit, so the parser must switch forms inside and back again.
    const std::string unknown =
        longElement(0x00091001, "UN", openItem(implicitElement(0x00080060, "CT")) + sequenceEnd, undefined);
    // The strings get explicit sizes because a zero byte would otherwise end them.
    const std::string bigEndian =
        std::string("\x00\x08\x00\x60", 4) + "CS" + std::string("\x00\x02", 2) + "CT";
    // A depth of 64 is the deepest that passes; the next test refuses 65. In the last case a
    // 12-byte private value starts with an item header claiming 9000 bytes, which must not turn it
    // into a broken sequence.
    const std::pair<const char*, std::string> cases[] = {
        {"explicit", file(modality + nested(64, true))},
        {"undefined lengths", file(nested(64, false))},
        {"implicit", file(nestedImplicit(64), "1.2.840.10008.1.2")},
        {"big endian", file(bigEndian, "1.2.840.10008.1.2.2")},
        {"deflated", file(deflated(nested(5, true)), "1.2.840.10008.1.2.1.99")},
        {"compressed pixels", file(fragments, "1.2.840.10008.1.2.4.90")},
        {"implicit sequence of unknown kind", file(unknown)},
        {"without preamble", modality},
        {"without preamble, implicit", implicitElement(0x00080060, "CT")},
        {"private bytes that begin like an item",
         file(implicitElement(0x00091001, tag(0xFFFEE000) + little(9000, 4) + "more") +
                  implicitElement(0x00100020, "12"),
              "1.2.840.10008.1.2")},
    };
    for (const auto& [name, bytes] : cases) {
        const auto result = FileStructure::check(bytes.data(), bytes.size());
        EXPECT_EQ(result.finding, Finding::Sound)
            << name << ": " << result.problem << " at " << result.offset;
    }
}

TEST(FileStructure, DeepNestingIsRefusedInEveryForm) {
    EXPECT_EQ(check(file(nested(65, true))), Finding::Excessive);
    EXPECT_EQ(check(file(nested(500, false))), Finding::Excessive);
    EXPECT_EQ(check(file(nestedImplicit(65), "1.2.840.10008.1.2")), Finding::Excessive);
    // The depth shows only after inflating, so the limit has to hold for the unpacked bytes too.
    EXPECT_EQ(check(file(deflated(nested(65, false)), "1.2.840.10008.1.2.1.99")), Finding::Excessive);
    EXPECT_EQ(check(file(longElement(0x00091001, "UN", nestedImplicit(65),
                                     std::uint32_t(nestedImplicit(65).size())))),
              Finding::Sound)
        << "bytes that begin with no item are a plain value";
}

TEST(FileStructure, TellsWhatAParsedFileTakes) {
    const auto memory = [](const std::string& bytes) {
        return FileStructure::check(bytes.data(), bytes.size()).memory;
    };
    constexpr std::uint32_t million = 1'000'000;
    const std::string pixels = longElement(0x7FE00010, "OB", std::string(million, '\0'), million);
    EXPECT_LT(memory(file(pixels)), 10'000) << "they can stay in the file";
    // A packed value can't be left in the file: it has to be unpacked in memory and counts in
    // full, however few bytes it takes when packed.
    EXPECT_GE(memory(file(deflated(pixels), "1.2.840.10008.1.2.1.99")), million);
    std::string items;
    // Empty items take 8 bytes each, 80,000 in all, yet at least a million is expected: the
    // estimate has to count 100 bytes or more per item, not just the file size.
    for (int i = 0; i < 10'000; ++i) items += item("");
    EXPECT_GE(memory(file(longElement(0x00081140, "SQ", items, std::uint32_t(items.size())))), million);
}

TEST(FileStructure, LengthsThatLieAreFound) {
    const std::string tooLong = longElement(0x00041220, "SQ", item(modality), 4000);
    struct Case {
        const char* name;
        std::string bytes;
        Finding finding = Finding::Damaged;
    };
    // CutOff is expected where a value or fragment claims more bytes than the file has left,
    // Damaged where the structure contradicts itself. The 500 spaces make room for the claimed 400
    // bytes, so only a comparison with the enclosing item finds that error.
    const Case cases[] = {
        {"value beyond the file", file(longElement(0x7FE00010, "OW", "12345678", 0x7FFFFFFE)),
         Finding::CutOff},
        {"packed value beyond the file",
         file(deflated(longElement(0x7FE00010, "OW", "12345678", 0x7FFFFFFE)), "1.2.840.10008.1.2.1.99"),
         Finding::CutOff},
        {"value beyond its item",
         file(longElement(0x00081140, "SQ", item(tag(0x00080060) + "CS" + little(400, 2) + "CT"), 20) +
              std::string(500, ' '))},
        {"no end of sequence", file(longElement(0x00081140, "SQ", openItem(modality), undefined))},
        {"cut inside a fragment",
         file(longElement(0x7FE00010, "OB", tag(0xFFFEE000) + little(100, 4) + "12", undefined)),
         Finding::CutOff},
        {"cut inside a tag", file(modality + "\x10")},
        {"something else than items",
         file(longElement(0x00081140, "SQ", modality, std::uint32_t(modality.size())))},
        {"packed bytes that are none", file("\xFF\xFF\xFF\xFF\xFF\xFF", "1.2.840.10008.1.2.1.99")},
    };
    for (const auto& [name, bytes, finding] : cases) EXPECT_EQ(check(bytes), finding) << name;
    // The records of an edited DICOMDIR may have a wrong length.
    EXPECT_EQ(check(file(tooLong)), Finding::Sound);
}

namespace {

std::string number(std::uint32_t value) {
    return little(value, 2);
}

// 4 x 2 pixels of this many bits, in two frames.
std::string pixelHeader(std::uint32_t bits, const std::string& colours = "MONOCHROME2") {
    // A frame has 8 pixels, so 16 bits make 16 bytes a frame and 32 for both. Text of odd length
    // gets a space: MONOCHROME2 grows from 11 to 12 characters.
    return element(0x00280002, "US", number(colours[0] == 'Y' ? 3 : 1)) +
           element(0x00280004, "CS", colours + (colours.size() % 2 ? " " : "")) +
           element(0x00280008, "IS", "2 ") + element(0x00280010, "US", number(2)) +
           element(0x00280011, "US", number(4)) + element(0x00280100, "US", number(bits));
}

std::string pixels(std::uint32_t tag, const char* vr, std::uint32_t size) {
    return longElement(tag, vr, std::string(size, 'p'), size);
}

}  // namespace

TEST(FileStructure, TellsWhatIsCutOff) {
    const std::string frame = item("jpeg"), table = item("");
    // The sequence is closed properly even when a frame is left out, so only comparing fragments
    // with the number of frames reveals the loss.
    const auto compressed = [&](const std::string& fragments) {
        return pixelHeader(8) + longElement(0x7FE00010, "OB", fragments + sequenceEnd, undefined);
    };
    const char* const jpeg = "1.2.840.10008.1.2.4.70";
    // The pixel header inside the icon describes no pixels of the file itself and must not make a
    // report look cut off.
    const std::string icon =
        longElement(0x00880200, "SQ", item(pixelHeader(8)), std::uint32_t(item(pixelHeader(8)).size()));
    struct Case {
        const char* name;
        std::string bytes;
        bool isCutOff;
    };
    // YBR_FULL_422 shares colours between two pixels, which makes 2 bytes a pixel instead of 3: 16
    // a frame, 32 in all. A film may keep all its frames in one fragment, so there the count
    // proves nothing.
    const Case cases[] = {
        {"whole", file(pixelHeader(16) + pixels(0x7FE00010, "OW", 32)), false},
        {"a frame is missing", file(pixelHeader(16) + pixels(0x7FE00010, "OW", 16)), true},
        {"pixels are missing", file(pixelHeader(16)), true},
        {"parametric map", file(pixelHeader(32) + pixels(0x7FE00008, "OF", 64)), false},
        {"half a parametric map", file(pixelHeader(64) + pixels(0x7FE00009, "OD", 64)), true},
        {"shared colours", file(pixelHeader(8, "YBR_FULL_422") + pixels(0x7FE00010, "OB", 32)), false},
        {"shared colours, a frame less", file(pixelHeader(8, "YBR_FULL_422") + pixels(0x7FE00010, "OB", 16)),
         true},
        {"compressed", file(compressed(table + frame + frame), jpeg), false},
        {"compressed, a frame less", file(compressed(table + frame), jpeg), true},
        {"film", file(compressed(table + frame), "1.2.840.10008.1.2.4.102"), false},
        {"pixels stay on a server", file(pixelHeader(16) + longElement(0x00287FE0, "UR", "", 0)), false},
        {"a header that contradicts itself", file(pixelHeader(12) + pixels(0x7FE00010, "OW", 4)), false},
        {"a report", file(modality), false},
        {"an icon without pixels", file(modality + icon), false},
        {"a few bytes behind the pixels", file(pixelHeader(16) + pixels(0x7FE00010, "OW", 32) + "\0\0\0"),
         false},
    };
    for (const auto& [name, bytes, isCutOff] : cases) {
        const auto result = FileStructure::check(bytes.data(), bytes.size());
        EXPECT_EQ(result.isCutOff, isCutOff) << name << ": " << result.problem;
    }
    const std::string packed =
        file(deflated(pixelHeader(16) + pixels(0x7FE00010, "OW", 32)), "1.2.840.10008.1.2.1.99");
    // Each file is paired with the size at which its pixel element, or its packed dataset, begins.
    // Every shorter version from there up to one byte less than the whole must be seen as cut off.
    // The indices depend on the order of the cases above.
    const std::pair<std::string, std::size_t> wholeFiles[] = {
        {cases[0].bytes, file(pixelHeader(16)).size()},
        {cases[7].bytes, file(pixelHeader(8), jpeg).size()},
        {packed, file("", "1.2.840.10008.1.2.1.99").size()}};
    for (const auto& [whole, first] : wholeFiles)
        for (std::size_t size = first; size < whole.size(); ++size)
            EXPECT_TRUE(FileStructure::check(whole.data(), size).isCutOff) << size << " of " << whole.size();
}

TEST(FileStructure, TellsWhatAWriterWouldChange) {
    // Turns the flags into letters in the fixed order u, d, g, p, i, so that one comparison also
    // catches a flag that should not be set.
    const auto form = [](const std::string& dataset) {
        const std::string bytes = file(dataset);
        const FileStructure::Form form = FileStructure::check(bytes.data(), bytes.size()).form;
        return std::string() + (form.hasUndefinedLengths ? "u" : "") + (form.hasDefinedLengths ? "d" : "") +
               (form.hasGroupLengths ? "g" : "") + (form.hasPadding ? "p" : "") +
               (form.isIrregular ? "i" : "");
    };
    const std::string name = element(0x00100010, "PN", "Name");
    // Compressed pixels always have an undefined length around fragments of defined length, so
    // neither may count as a choice of the writer.
    const std::string pixels =
        longElement(0x7FE00010, "OB", item("") + item("1234") + sequenceEnd, undefined);
    EXPECT_EQ(form(modality + name + pixels), "");
    EXPECT_EQ(form(nested(1, false)), "u");
    EXPECT_EQ(form(nested(1, true)), "d");
    EXPECT_EQ(form(longElement(0x00081140, "SQ", item(modality) + sequenceEnd, undefined)), "ud");
    EXPECT_EQ(form(element(0x00080000, "UL", little(10, 4)) + modality), "g");
    EXPECT_EQ(form(modality + longElement(0xFFFCFFFC, "OB", "  ", 2)), "p");
    EXPECT_EQ(form(name + modality), "i") << "not in order";
    EXPECT_EQ(form(modality + modality), "i") << "twice";
    EXPECT_EQ(form(element(0x00080060, "CS", "CTX")), "i") << "odd";
    // The tag is a standard one with a known type, so UN is odd here; in the private group 0009
    // below it is normal.
    EXPECT_EQ(form(longElement(0x00080060, "UN", "CT", 2)), "i") << "unknown";
    EXPECT_EQ(form(longElement(0x00091001, "UN", "CT", 2)), "") << "private";
}

TEST(FileStructure, OtherFilesAreNoDicom) {
    // The bare DICM lacks the 128 bytes before it, and the 500 zeros are long enough for a
    // preamble but have no DICM behind it.
    for (const std::string& bytes :
         {std::string(), std::string("DICM"), std::string("<?xml version=\"1.0\"?>"), std::string(500, '\0'),
          std::string("\xFF\xD8\xFF\xE0 JFIF picture")})
        EXPECT_EQ(check(bytes), Finding::NoDicom) << bytes;
    EXPECT_EQ(FileStructure::check("/no/such/file").finding, Finding::Unreadable);
}
