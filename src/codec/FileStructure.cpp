// The walk keeps a stack of open levels (dataset, sequence, item, fragments of compressed pixels) and looks
// at nothing but tags and lengths. It reads a file as DCMTK does, tolerance included, so that what passes
// here holds no surprise there.
//
// Without the data dictionary a sequence of defined length cannot be told from other values in implicit VR.
// There a value that begins with an item tag is walked on trial: when it turns out to be no sequence, the
// walk goes on behind it.
#include "codec/FileStructure.h"

#include <zlib.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <string_view>
#include <vector>

namespace {

constexpr std::uint64_t endless = UINT64_MAX;
constexpr std::uint32_t undefinedLength = 0xFFFFFFFF;
constexpr std::uint64_t maxInflated = std::uint64_t(1) << 30;

constexpr std::uint32_t directoryRecords = 0x00041220;
constexpr std::uint32_t pixelData = 0x7FE00010;
constexpr std::uint32_t itemStart = 0xFFFEE000;
constexpr std::uint32_t itemEnd = 0xFFFEE00D;
constexpr std::uint32_t sequenceEnd = 0xFFFEE0DD;

// Bytes in sequence, read in large steps and leapt over where possible.
class Source {
public:
    virtual ~Source() = default;

    std::uint64_t position() const { return passed; }

    // Copies the next bytes without moving on; tells how many there were.
    std::size_t peek(unsigned char* to, std::size_t size) {
        while (available() < size && more(window)) {
        }
        const std::size_t count = std::min(size, available());
        std::copy_n(window.begin() + std::ptrdiff_t(used), count, to);
        return count;
    }

    // False when the end comes first.
    bool skip(std::uint64_t count) {
        passed += count;
        while (true) {
            const auto here = std::min<std::uint64_t>(count, available());
            used += std::size_t(here);
            count -= here;
            if (count == 0) return true;
            window.clear();
            used = 0;
            count = leap(count);
            if (count > 0 && !more(window)) return false;
        }
    }

protected:
    // Appends the next bytes; false at the end.
    virtual bool more(std::vector<unsigned char>& window) = 0;
    // Moves on without reading and returns what is left to skip.
    virtual std::uint64_t leap(std::uint64_t count) { return count; }

private:
    std::size_t available() const { return window.size() - used; }

    std::vector<unsigned char> window;
    std::size_t used = 0;
    std::uint64_t passed = 0;
};

class MemorySource : public Source {
public:
    explicit MemorySource(std::string_view bytes) : rest(bytes) {}

protected:
    bool more(std::vector<unsigned char>& window) override {
        const std::string_view next = rest.substr(0, 4096);
        window.insert(window.end(), next.begin(), next.end());
        rest.remove_prefix(next.size());
        return !next.empty();
    }
    std::uint64_t leap(std::uint64_t count) override {
        const std::uint64_t step = std::min<std::uint64_t>(count, rest.size());
        rest.remove_prefix(std::size_t(step));
        return count - step;
    }

private:
    std::string_view rest;
};

class FileSource : public Source {
public:
    FileSource(std::ifstream& file, std::uint64_t size) : file(file), left(size) {}

protected:
    bool more(std::vector<unsigned char>& window) override {
        const auto step = std::size_t(std::min<std::uint64_t>(left, 16 * 1024));
        const std::size_t before = window.size();
        window.resize(before + step);
        left -= step;
        if (step > 0 && file.read(reinterpret_cast<char*>(window.data() + before), std::streamsize(step)))
            return true;
        window.resize(before);
        return false;
    }
    std::uint64_t leap(std::uint64_t count) override {
        const std::uint64_t step = std::min(count, left);
        file.seekg(std::streamoff(step), std::ios::cur);
        left -= step;
        return count - step;
    }

private:
    std::ifstream& file;
    std::uint64_t left;
};

class InflatedSource : public Source {
public:
    explicit InflatedSource(Source& packed) : packed(packed) {
        good = inflateInit2(&stream, -MAX_WBITS) == Z_OK;
    }
    ~InflatedSource() override { inflateEnd(&stream); }

    // True when all was unpacked, up to the mark at the end.
    bool isComplete() const { return last == Z_STREAM_END; }

protected:
    bool more(std::vector<unsigned char>& window) override {
        std::array<unsigned char, 16 * 1024> output;
        stream.next_out = output.data();
        stream.avail_out = uInt(output.size());
        while (good && stream.avail_out == output.size()) {
            const std::size_t size = packed.peek(input.data(), input.size());
            stream.next_in = input.data();
            stream.avail_in = uInt(size);
            last = inflate(&stream, Z_NO_FLUSH);
            good = size > 0 && last == Z_OK && stream.total_out < maxInflated;
            packed.skip(size - stream.avail_in);
        }
        const std::size_t made = output.size() - stream.avail_out;
        window.insert(window.end(), output.begin(), output.begin() + std::ptrdiff_t(made));
        return made > 0;
    }

private:
    Source& packed;
    z_stream stream = {};
    std::array<unsigned char, 4096> input;
    int last = Z_OK;
    bool good;
};

struct Syntax {
    bool isExplicit = true;
    bool isBigEndian = false;
    bool isDeflated = false;

    std::uint32_t number(const unsigned char* bytes, int size) const {
        std::uint32_t value = 0;
        for (int i = 0; i < size; ++i) value = value << 8 | bytes[isBigEndian ? i : size - 1 - i];
        return value;
    }
    std::uint32_t tag(const unsigned char* bytes) const {
        return number(bytes, 2) << 16 | number(bytes + 2, 2);
    }
};

enum class Length { Short, Long, None };  // how an explicit element writes its length; None: no such VR

Length lengthOf(std::string_view vr) {
    constexpr std::string_view longOnes = "OB OD OF OL OV OW SQ SV UC UN UR UT UV ox px lt";
    constexpr std::string_view shortOnes =
        "AE AS AT CS DA DS DT FD FL IS LO LT PN SH SL SS ST TM UI UL US xs up";
    const auto holds = [vr](std::string_view list) {
        for (std::size_t i = 0; i < list.size(); i += 3)
            if (list.substr(i, 2) == vr) return true;
        return false;
    };
    return holds(longOnes) ? Length::Long : holds(shortOnes) ? Length::Short : Length::None;
}

bool isCapital(char c) {
    return c >= 'A' && c <= 'Z';
}

Syntax detect(const unsigned char* start) {
    Syntax syntax;
    syntax.isExplicit = lengthOf({reinterpret_cast<const char*>(start) + 4, 2}) != Length::None;
    const std::uint32_t little = syntax.number(start, 2);
    syntax.isBigEndian = little > 0xFF && (little & 0xFF) == 0;
    return syntax;
}

class Walk {
public:
    explicit Walk(Source& source) : in(&source) {}

    FileStructure::Result run() {
        walkFile();
        constexpr std::uint64_t elementSize = 500;  // measured with DCMTK, for the shortest ones
        result.memory = std::uint64_t(elements) * elementSize + inflatedSize;
        return result;
    }

private:
    enum class Kind { Dataset, Item, Sequence, Fragments };

    struct Level {
        Kind kind;
        Syntax syntax;
        std::uint64_t end;    // endless: closed by a delimiter
        std::uint64_t limit;  // nothing inside may reach beyond
        bool onTrial = false;
    };

    struct Element {
        std::uint32_t tag = 0;
        std::string vr;  // empty in implicit VR
        std::uint32_t length = 0;
    };

    bool fail(FileStructure::Finding finding, std::string problem) {
        result = {finding, std::move(problem), in->position(), 0};
        return false;
    }
    bool damaged(std::string problem) { return fail(FileStructure::Finding::Damaged, std::move(problem)); }

    void walkFile() {
        std::array<unsigned char, 132> start = {};
        const std::size_t size = in->peek(start.data(), start.size());
        const bool hasPreamble = size == start.size() && std::memcmp(start.data() + 128, "DICM", 4) == 0;
        if (hasPreamble) in->skip(132);
        if (!hasPreamble && !looksLikeDataset(start.data(), size)) {
            fail(FileStructure::Finding::NoDicom, "This is no DICOM file");
            return;
        }
        if (!readMeta()) return;
        if (!syntax.isDeflated) return walkDataset();
        InflatedSource inflated(*in);
        in = &inflated;
        walkDataset();
        inflatedSize = inflated.position();
        if (result.isSound() && !inflated.isComplete()) damaged("The packed part of the file is damaged");
    }

    static bool looksLikeDataset(const unsigned char* start, std::size_t size) {
        if (size < 8) return false;
        const Syntax found = detect(start);
        const std::uint32_t group = found.number(start, 2);
        return group >= 2 && group <= 0x28 && group % 2 == 0;
    }

    // Group 0002 is explicit little endian in good files; DCMTK accepts it in implicit VR too.
    bool readMeta() {
        std::string syntaxUid;
        std::array<unsigned char, 8> header;
        while (in->peek(header.data(), 8) == 8 && header[0] == 2 && header[1] == 0) {
            Syntax meta = detect(header.data());
            Element element;
            if (!readElement(meta, endless, element)) return false;
            if (element.length == undefinedLength) return damaged("Meta information of undefined length");
            if (element.tag == 0x00020010 && element.length <= 66) {
                std::array<unsigned char, 66> value;
                const std::size_t size = in->peek(value.data(), element.length);
                syntaxUid.assign(value.begin(), value.begin() + std::ptrdiff_t(size));
            }
            if (!in->skip(element.length)) return damaged("The file ends inside the meta information");
        }
        while (!syntaxUid.empty() && (syntaxUid.back() == '\0' || syntaxUid.back() == ' '))
            syntaxUid.pop_back();
        chooseSyntax(syntaxUid);
        return true;
    }

    void chooseSyntax(std::string_view uid) {
        constexpr std::string_view known = "1.2.840.10008.1.2";
        std::array<unsigned char, 8> header = {};
        if (!uid.starts_with(known)) {
            in->peek(header.data(), header.size());
            syntax = detect(header.data());
            return;
        }
        uid.remove_prefix(known.size());
        syntax.isExplicit = !uid.empty();
        syntax.isBigEndian = uid == ".2";
        syntax.isDeflated = uid == ".1.99" || uid == ".4.95";
    }

    void walkDataset() {
        levels.push_back({Kind::Dataset, syntax, endless, endless});
        while (!levels.empty()) {
            if (elements > FileStructure::maxElements) {
                fail(FileStructure::Finding::Excessive, "More elements than any image has");
                return;
            }
            if (!step() && !leaveTrial()) return;
            if (levels.size() > 1 + 2 * std::size_t(FileStructure::maxDepth)) {
                fail(FileStructure::Finding::Excessive, "Too many sequences inside each other");
                return;
            }
        }
    }

    bool step() {
        const Level& level = levels.back();
        if (in->position() >= level.end) {
            levels.pop_back();
            return true;
        }
        unsigned char next;
        if (in->peek(&next, 1) == 0) {
            // Edited DICOMDIRs often keep the lengths that their records had before.
            const bool isComplete = level.kind == Kind::Dataset || (isDirectory && level.end != endless);
            if (!isComplete) return damaged("The file ends inside a sequence");
            levels.pop_back();
            return true;
        }
        ++elements;
        return level.kind == Kind::Dataset || level.kind == Kind::Item ? takeElement() : takeItem();
    }

    // A value that looked like a sequence and was none: on behind it.
    bool leaveTrial() {
        if (result.finding != FileStructure::Finding::Damaged) return false;
        const auto trial =
            std::find_if(levels.rbegin(), levels.rend(), [](const Level& l) { return l.onTrial; });
        if (trial == levels.rend() || !in->skip(trial->end - in->position())) return false;
        levels.erase(std::prev(trial.base()), levels.end());
        result = {};
        return true;
    }

    bool fits(std::uint64_t size, std::uint64_t limit) const {
        return limit == endless || (in->position() <= limit && size <= limit - in->position());
    }

    bool takeItem() {
        const Level level = levels.back();
        std::array<unsigned char, 8> header;
        if (!fits(8, level.limit) || in->peek(header.data(), 8) < 8)
            return damaged("The file ends inside a sequence");
        const std::uint32_t tag = level.syntax.tag(header.data());
        const std::uint32_t length = level.syntax.number(header.data() + 4, 4);
        if (tag != itemStart && tag != sequenceEnd)
            return damaged("A sequence holds something else than items");
        in->skip(8);
        if (tag == sequenceEnd) {
            levels.pop_back();
            return true;
        }
        if (length != undefinedLength && !fits(length, level.limit))
            return damaged("An item is longer than its place");
        if (level.kind == Kind::Fragments) {
            if (length == undefinedLength || !in->skip(length))
                return damaged("The file ends inside the pixel data");
            return true;
        }
        const std::uint64_t end = length == undefinedLength ? endless : in->position() + length;
        levels.push_back({Kind::Item, level.syntax, end, level.limit});
        return true;
    }

    bool readElement(const Syntax& form, std::uint64_t limit, Element& element) {
        std::array<unsigned char, 12> header;
        const std::size_t size = in->peek(header.data(), header.size());
        if (size < 8 || !fits(8, limit)) return damaged("The file ends inside an element");
        element.tag = form.tag(header.data());
        if (!form.isExplicit || element.tag >> 16 == 0xFFFE) {
            element.length = form.number(header.data() + 4, 4);
            return in->skip(8);
        }
        element.vr.assign(reinterpret_cast<const char*>(header.data()) + 4, 2);
        Length length = lengthOf(element.vr);
        // Newer value representations will all have long lengths; anything else is a slip of some device.
        if (length == Length::None)
            length = isCapital(element.vr[0]) && isCapital(element.vr[1]) ? Length::Long : Length::Short;
        if (length == Length::Short) {
            element.length = form.number(header.data() + 6, 2);
            return in->skip(8);
        }
        if (size < 12 || !fits(12, limit)) return damaged("The file ends inside an element");
        element.length = form.number(header.data() + 8, 4);
        return in->skip(12);
    }

    bool takeElement() {
        const Level level = levels.back();
        Element element;
        if (!readElement(level.syntax, level.limit, element)) return false;
        if (element.tag == itemEnd) {
            // In the dataset itself it ends the parsing, whatever follows.
            levels.resize(level.kind == Kind::Dataset ? 0 : levels.size() - 1);
            return true;
        }
        if (element.tag == itemStart || element.tag == sequenceEnd) return damaged("A misplaced delimiter");
        if (element.length == undefinedLength) return openUndefined(level, element);
        if (!fits(element.length, std::min(level.limit, level.end)))
            return damaged("A value is longer than its item");
        return enterValue(level, element);
    }

    bool openUndefined(const Level& level, const Element& element) {
        const bool isBytes =
            element.vr.empty() || element.vr == "OB" || element.vr == "OW" || element.vr == "ox";
        if (isBytes && element.tag == pixelData) {
            levels.push_back({Kind::Fragments, level.syntax, endless, level.limit});
            return true;
        }
        const bool isKnown =
            !element.vr.empty() && lengthOf(element.vr) != Length::None && element.vr != "UN";
        if (isKnown && element.vr != "SQ" && !isBytes) return damaged("A plain value of undefined length");
        // Whatever the file's form, a sequence behind "UN" is in implicit little endian.
        const Syntax inner = isKnown || element.vr.empty() ? level.syntax : Syntax{false, false, false};
        levels.push_back({Kind::Sequence, inner, endless, level.limit});
        return true;
    }

    bool enterValue(const Level& level, const Element& element) {
        const std::uint64_t end = in->position() + element.length;
        isDirectory = isDirectory || element.tag == directoryRecords;
        if (element.vr == "SQ") {
            levels.push_back({Kind::Sequence, level.syntax, end, level.limit});
            return true;
        }
        const bool isOpen = element.vr.empty() || element.vr == "UN";
        const Syntax inner = element.vr.empty() ? level.syntax : Syntax{false, false, false};
        std::array<unsigned char, 4> start;
        if (isOpen && element.length >= 8 && in->peek(start.data(), 4) == 4 &&
            inner.tag(start.data()) == itemStart) {
            levels.push_back({Kind::Sequence, inner, end, end, true});
            return true;
        }
        return in->skip(element.length) || damaged("The file ends inside a value");
    }

    Source* in;
    Syntax syntax;
    std::vector<Level> levels;
    bool isDirectory = false;
    int elements = 0;
    std::uint64_t inflatedSize = 0;
    FileStructure::Result result;
};

}  // namespace

FileStructure::Result FileStructure::check(const std::string& path) {
    const std::filesystem::path name(std::u8string(path.begin(), path.end()));
    std::error_code error;
    const std::uint64_t size =
        std::filesystem::is_regular_file(name, error) ? std::filesystem::file_size(name, error) : 0;
    std::ifstream file(name, std::ios::binary);
    if (error || !file) return {Finding::Unreadable, "The file cannot be read", 0, 0};
    FileSource source(file, size);
    return Walk(source).run();
}

FileStructure::Result FileStructure::check(const void* bytes, std::size_t size) {
    MemorySource source({static_cast<const char*>(bytes), size});
    return Walk(source).run();
}
