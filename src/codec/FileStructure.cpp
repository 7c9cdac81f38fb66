// The walk keeps a stack of open levels (dataset, sequence, item, fragments of compressed pixels) and looks
// at nothing but tags and lengths. It reads a file as DCMTK does, tolerance included, so that what passes
// here holds no surprise there.
//
// Without the data dictionary a sequence of defined length cannot be told from other values in implicit VR.
// So a value that begins with an item tag is read as a sequence on trial: when it turns out to be none, the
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

#include "codec/FrameLayout.h"

namespace {

// One switch for the whole process. Set it before a check starts, since a walk reads it again at
// each element of undefined length.
bool isUnknownAsInFile = false;

// As an end or a limit it means that there is none: no position reaches it, and fits() accepts any
// size.
constexpr std::uint64_t endless = UINT64_MAX;
constexpr std::uint32_t undefinedLength = 0xFFFFFFFF;
// Unpacking stops once this much has come out, so that a small deflated file cannot keep the walk
// busy without bound.
constexpr std::uint64_t maxInflated = std::uint64_t(1) << 30;

// Tags are written as the group in the upper 16 bits and the element in the lower.
constexpr std::uint32_t directoryRecords = 0x00041220;
constexpr std::uint32_t pixelData = 0x7FE00010;
constexpr std::uint32_t padding = 0xFFFCFFFC;
constexpr std::uint32_t itemStart = 0xFFFEE000;
constexpr std::uint32_t itemEnd = 0xFFFEE00D;
constexpr std::uint32_t sequenceEnd = 0xFFFEE0DD;

// The bytes to check, one after the other. They are read in large steps, and skipped unread where possible.
class Source {
public:
    virtual ~Source() = default;

    // Counts the bytes skipped so far. For deflated data these are unpacked bytes, not places in
    // the file.
    std::uint64_t position() const { return m_passed; }
    // The number of bytes up to the end. For deflated data it is the most that there can be.
    std::uint64_t rest() const { return available() + unread(); }

    // Copies the next bytes without moving on; tells how many there were.
    std::size_t peek(unsigned char* to, std::size_t size) {
        // Reads on until the window holds enough or the source is dry. Bytes already in the window
        // stay, so peeking twice gives the same bytes.
        while (available() < size && more(m_window)) {
        }
        const std::size_t count = std::min(size, available());
        std::copy_n(m_window.begin() + std::ptrdiff_t(m_used), count, to);
        return count;
    }

    // Skips bytes. False when the end comes before.
    bool skip(std::uint64_t count) {
        // Added in full at once, so after a skip that failed the position is where the skip should
        // have ended.
        m_passed += count;
        while (true) {
            const auto here = std::min<std::uint64_t>(count, available());
            m_used += std::size_t(here);
            count -= here;
            if (count == 0) return true;
            // Window and offset are reset together, or available() would wrap below zero.
            m_window.clear();
            m_used = 0;
            // Memory and file sources jump here without reading. A deflated source cannot, so it
            // returns the count unchanged and the loop unpacks window after window.
            count = leap(count);
            if (count > 0 && !more(m_window)) return false;
        }
    }

protected:
    // Appends the next bytes; false at the end.
    virtual bool more(std::vector<unsigned char>& window) = 0;
    // Moves on without reading and returns what is left to skip.
    virtual std::uint64_t leap(std::uint64_t count) { return count; }
    // The bytes that have not yet entered the window.
    virtual std::uint64_t unread() const = 0;

private:
    std::size_t available() const { return m_window.size() - m_used; }

    std::vector<unsigned char> m_window;
    // How much of the window is already passed; at most its size.
    std::size_t m_used = 0;
    std::uint64_t m_passed = 0;
};

// Looks at bytes that belong to the caller and must outlive it.
class MemorySource : public Source {
public:
    explicit MemorySource(std::string_view bytes) : m_rest(bytes) {}

protected:
    bool more(std::vector<unsigned char>& window) override {
        // Small steps, since a walk mostly needs headers and leaps over the values. At the end the
        // piece is empty and the result false.
        const std::string_view next = m_rest.substr(0, 4096);
        window.insert(window.end(), next.begin(), next.end());
        m_rest.remove_prefix(next.size());
        return !next.empty();
    }
    std::uint64_t leap(std::uint64_t count) override {
        const std::uint64_t step = std::min<std::uint64_t>(count, m_rest.size());
        m_rest.remove_prefix(std::size_t(step));
        return count - step;
    }

    std::uint64_t unread() const override { return m_rest.size(); }

private:
    std::string_view m_rest;
};

// Expects the stream to stand at its start and the size to be that of the file.
class FileSource : public Source {
public:
    FileSource(std::ifstream& file, std::uint64_t size) : m_file(file), m_left(size) {}

protected:
    bool more(std::vector<unsigned char>& window) override {
        // The remaining size bounds the step, so a last piece of 100 bytes is asked for as 100 and
        // not as 16384.
        const auto step = std::size_t(std::min<std::uint64_t>(m_left, 16 * 1024));
        const std::size_t before = window.size();
        window.resize(before + step);
        m_left -= step;
        if (step > 0 && m_file.read(reinterpret_cast<char*>(window.data() + before), std::streamsize(step)))
            return true;
        // A read that comes up short counts as the end, and the bytes made ready for it are taken
        // off again.
        window.resize(before);
        return false;
    }
    std::uint64_t leap(std::uint64_t count) override {
        // Bounded by the known size, because seeking behind the end of a file can succeed without
        // an error.
        const std::uint64_t step = std::min(count, m_left);
        m_file.seekg(std::streamoff(step), std::ios::cur);
        m_left -= step;
        return count - step;
    }

    std::uint64_t unread() const override { return m_left; }

private:
    std::ifstream& m_file;
    std::uint64_t m_left;
};

class InflatedSource : public Source {
public:
    explicit InflatedSource(Source& packed) : m_packed(packed) {
        // Negative window bits mean raw deflate data without the zlib header, which is how DICOM
        // packs a dataset.
        m_good = inflateInit2(&m_stream, -MAX_WBITS) == Z_OK;
    }
    ~InflatedSource() override { inflateEnd(&m_stream); }

    // True when all was unpacked, up to the mark at the end.
    bool isComplete() const { return m_last == Z_STREAM_END; }

protected:
    bool more(std::vector<unsigned char>& window) override {
        std::array<unsigned char, 16 * 1024> output;
        m_stream.next_out = output.data();
        m_stream.avail_out = uInt(output.size());
        // Inflate may take input without giving output, so this repeats until at least one byte
        // has come out or nothing more can.
        while (m_good && m_stream.avail_out == output.size()) {
            const std::size_t size = m_packed.peek(m_input.data(), m_input.size());
            m_stream.next_in = m_input.data();
            m_stream.avail_in = uInt(size);
            m_last = inflate(&m_stream, Z_NO_FLUSH);
            // Stops for lack of input, on an error, at the end mark or at the size limit. Bytes
            // made in that last round are still delivered below.
            m_good = size > 0 && m_last == Z_OK && m_stream.total_out < maxInflated;
            // Passes only what inflate has used; the rest is peeked again in the next round.
            m_packed.skip(size - m_stream.avail_in);
        }
        const std::size_t made = output.size() - m_stream.avail_out;
        window.insert(window.end(), output.begin(), output.begin() + std::ptrdiff_t(made));
        return made > 0;
    }

    std::uint64_t unread() const override { return maxInflated - m_stream.total_out; }

private:
    Source& m_packed;
    z_stream m_stream = {};
    std::array<unsigned char, 4096> m_input;
    int m_last = Z_OK;
    bool m_good;
};

struct Syntax {
    bool isExplicit = true;
    bool isBigEndian = false;
    bool isDeflated = false;

    // Puts the number together byte by byte, so the byte order of the host does not matter. The
    // bytes 10 02 give 0x0210 in little endian and 0x1002 in big endian.
    std::uint32_t number(const unsigned char* bytes, int size) const {
        std::uint32_t value = 0;
        for (int i = 0; i < size; ++i) value = value << 8 | bytes[isBigEndian ? i : size - 1 - i];
        return value;
    }
    // A tag is two numbers of 16 bits, each in its own byte order. Little endian 28 00 10 00 is
    // 0x00280010; read as one number it would be 0x00100028.
    std::uint32_t tag(const unsigned char* bytes) const {
        return number(bytes, 2) << 16 | number(bytes + 2, 2);
    }
};

// Compares the pixels that the dataset announces with those that it holds.
class PixelBalance {
public:
    // Remembers what an element of the dataset itself says of the pixels. `value`: the element's first bytes.
    void note(std::uint32_t tag, std::string_view value, const Syntax& syntax) {
        // A value of fewer than two bytes leaves the field as it was.
        const auto number = [&](std::int64_t& target) {
            if (value.size() >= 2)
                target = syntax.number(reinterpret_cast<const unsigned char*>(value.data()), 2);
        };
        switch (tag) {
            case 0x00280002:
                return number(m_header.samplesPerPixel);
            case 0x00280004:
                m_header.photometricInterpretation = value;
                return;
            case 0x00280008:
                // The number of frames is text. The copy into a string supplies the final zero
                // that atoll needs.
                m_header.frames = std::atoll(std::string(value).c_str());
                return;
            case 0x00280010:
                return number(m_header.rows);
            case 0x00280011:
                return number(m_header.columns);
            case 0x00280100:
                return number(m_header.bitsAllocated);
            case 0x00287FE0:
                m_isElsewhere = true;
                return;
        }
    }
    void notePlain(std::uint64_t length) { m_plain = length; }
    void noteFragment(std::uint32_t length) {
        // The first item is the table of offsets and is not counted, nor are empty fragments: a
        // table and two filled fragments count as 2.
        m_fragments += m_hasOffsets && length > 0;
        m_hasOffsets = true;
    }
    // Remembers whether the pixels are a film, in which one stream holds all frames.
    void noteSyntax(std::string_view uid) {
        // The prefix has 22 characters, so one more must follow: it matches 4.100 or 4.102, but
        // not 4.10 itself.
        m_isFilm = uid.starts_with("1.2.840.10008.1.2.4.10") && uid.size() > 22;
    }

    // Whether there are fewer pixels than announced. False when the header contradicts itself, since it then
    // does not say how many there should be.
    bool isShort() const {
        const auto layout = FrameLayout::check(m_header);
        if (!layout || m_isElsewhere) return false;
        // A frame may be spread over several fragments, so only too few of them prove a loss.
        if (m_hasOffsets) return m_fragments < (m_isFilm ? 1 : layout->frames);
        const auto isStoredAs = [this](const char* sharing) {
            return m_header.photometricInterpretation.find(sharing) != std::string::npos;
        };
        // Two neighbouring pixels share their colour values here, so the full size would be too
        // much to ask.
        if (isStoredAs("_422")) return m_plain < layout->subsampledFrameBytes() * layout->frames;
        // With colour shared by four pixels, half of the bytes remain: 640 x 480 with three 8-bit
        // samples is 921600 bytes in full and 460800 in this form.
        return m_plain < (isStoredAs("_420") ? layout->totalBytes() / 2 : layout->totalBytes());
    }
    // Asks for some pixels first, because isShort() is also false when the header does not say how
    // many there should be.
    bool isComplete() const { return (m_plain > 0 || m_fragments > 0) && !isShort(); }

private:
    FrameHeader m_header;
    std::uint64_t m_plain = 0;
    std::uint32_t m_fragments = 0;  // without the table of offsets that stands before them
    bool m_hasOffsets = false, m_isFilm = false;
    bool m_isElsewhere = false;  // a server delivers the pixels
};

enum class Length { Short, Long, None };  // how an explicit element writes its length; None: no such VR

Length lengthOf(std::string_view vr) {
    // The names in small letters are those that DCMTK uses internally.
    constexpr std::string_view longOnes = "OB OD OF OL OV OW SQ SV UC UN UR UT UV ox px lt";
    constexpr std::string_view shortOnes =
        "AE AS AT CS DA DS DT FD FL IS LO LT PN SH SL SS ST TM UI UL US xs up";
    const auto holds = [vr](std::string_view list) {
        // An entry is two letters and a space. Steps of 3 keep a match from starting in the middle
        // of one.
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
    // In implicit VR these bytes belong to the length, which hardly ever spells a known name.
    syntax.isExplicit = lengthOf({reinterpret_cast<const char*>(start) + 4, 2}) != Length::None;
    // Group 0x0008 reads as 0x0008 if it is little endian, but as 0x0800 if it is big endian. A
    // low byte of zero below a filled high byte thus gives the order away.
    const std::uint32_t little = syntax.number(start, 2);
    syntax.isBigEndian = little > 0xFF && (little & 0xFF) == 0;
    return syntax;
}

class Walk {
public:
    // Good for one run, since the state gathers up. A pointer is kept because walkFile() exchanges
    // the source for deflated data.
    explicit Walk(Source& source) : m_in(&source) {}

    FileStructure::Result run() {
        // Comes first, because fail() replaces the whole result and would wipe out the memory and
        // form set below.
        walkFile();
        constexpr std::uint64_t elementSize = 500;  // bytes that a short element takes in DCMTK, as measured
        m_result.memory = std::uint64_t(m_elements) * elementSize + m_inflatedSize;
        m_result.form = m_form;
        // Pixels are weighed only in a file of sound structure. The finding stays as it is, so a
        // caller learns of missing pixels from isCutOff and the problem.
        if (m_result.isSound() && (m_elements == 0 || m_pixels.isShort())) {
            m_result.isCutOff = true;
            m_result.problem =
                m_elements == 0 ? "The file ends before its first value" : "Pixels are missing";
        }
        return m_result;
    }

private:
    enum class Kind { Dataset, Item, Sequence, Fragments };

    // End and limit differ on purpose: a level closes at its end, while items are held against the
    // limit alone. A sequence whose length is too small can thus still hold its items.
    struct Level {
        Kind kind;
        Syntax syntax;
        std::uint64_t end;    // endless: closed by a delimiter
        std::uint64_t limit;  // nothing inside may reach beyond
        // Damage inside such a level can be undone by leaveTrial().
        bool onTrial = false;
        // The tag before, to see whether tags ascend.
        std::uint32_t lastTag = 0;
    };

    struct Element {
        std::uint32_t tag = 0;
        std::string vr;  // empty in implicit VR
        std::uint32_t length = 0;
    };

    // Returns false so that a caller can report and leave in one statement.
    bool fail(FileStructure::Finding finding, std::string problem) {
        const bool isCutOff = finding == FileStructure::Finding::CutOff;
        m_result = {finding, std::move(problem), m_in->position(), 0, {}, isCutOff};
        return false;
    }
    bool damaged(std::string problem) { return fail(FileStructure::Finding::Damaged, std::move(problem)); }
    bool tooLong(std::uint64_t length, std::string problem) {
        // A length that goes beyond the file means that the file was cut; one that only leaves its
        // container is damage. With 100 bytes left in an item, a length of 200 is damage if 5000
        // bytes follow and a cut if 150 do.
        const bool isOutside = length > m_in->rest();
        return fail(isOutside ? FileStructure::Finding::CutOff : FileStructure::Finding::Damaged,
                    std::move(problem));
    }
    // Marks the file as cut off whatever the finding is. Without a length the finding is Damaged,
    // as 0 cannot exceed the rest.
    bool endsEarly(std::string problem, std::uint64_t length = 0) {
        tooLong(length, std::move(problem));
        m_result.isCutOff = true;
        return false;
    }

    void walkFile() {
        std::array<unsigned char, 132> start = {};
        const std::size_t size = m_in->peek(start.data(), start.size());
        // A preamble of 128 bytes and the letters DICM open a regular file. Since they were only
        // peeked at, a file without them is still read from its first byte.
        const bool hasPreamble = size == start.size() && std::memcmp(start.data() + 128, "DICM", 4) == 0;
        if (hasPreamble) m_in->skip(132);
        if (!hasPreamble && !looksLikeDataset(start.data(), size)) {
            fail(FileStructure::Finding::NoDicom, "This is no DICOM file");
            return;
        }
        if (!readMeta()) return;
        if (!m_syntax.isDeflated) return walkDataset();
        // Lives until this method returns, and m_in points to it from here on, so run() must not
        // touch m_in afterwards.
        InflatedSource inflated(*m_in);
        m_in = &inflated;
        walkDataset();
        m_inflatedSize = inflated.position();
        // Broken deflate data looks like a plain end to the walk. Only the end mark of the packed
        // stream tells the difference.
        if (m_result.isSound() && !inflated.isComplete()) endsEarly("The packed part of the file is damaged");
    }

    // Without a preamble the first group must be even and between 0x0002 and 0x0028. A text that
    // begins with "He" reads as group 0x6548 and is refused.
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
        // Runs until another group begins and does not rely on the group length. The header is
        // only peeked at, and readElement() reads it again.
        while (m_in->peek(header.data(), 8) == 8 && header[0] == 2 && header[1] == 0) {
            Syntax meta = detect(header.data());
            Element element;
            if (!readElement(meta, endless, element)) return false;
            if (element.length == undefinedLength) return damaged("Meta information of undefined length");
            // A UID has at most 64 characters. A longer value is passed over, and the syntax is
            // then detected from the dataset.
            if (element.tag == 0x00020010 && element.length <= 66) {
                std::array<unsigned char, 66> value;
                // Leaves the value in place, for the skip below passes every value alike.
                const std::size_t size = m_in->peek(value.data(), element.length);
                syntaxUid.assign(value.begin(), value.begin() + std::ptrdiff_t(size));
            }
            if (!m_in->skip(element.length)) return endsEarly("The file ends inside the meta information");
        }
        // UIDs are padded to even length with a zero byte, by some writers with a space.
        while (!syntaxUid.empty() && (syntaxUid.back() == '\0' || syntaxUid.back() == ' '))
            syntaxUid.pop_back();
        // Must wait until group 0002 is passed, as detection looks at the first bytes of the
        // dataset.
        chooseSyntax(syntaxUid);
        m_pixels.noteSyntax(syntaxUid);
        return true;
    }

    void chooseSyntax(std::string_view uid) {
        constexpr std::string_view known = "1.2.840.10008.1.2";
        std::array<unsigned char, 8> header = {};
        // A missing or private UID says nothing about the coding, so the first element has to.
        if (!uid.starts_with(known)) {
            m_in->peek(header.data(), header.size());
            m_syntax = detect(header.data());
            return;
        }
        // What is left decides: nothing is implicit, ".1" explicit little endian, ".2" big endian.
        // Compressed syntaxes such as ".4.90" are explicit little endian too.
        uid.remove_prefix(known.size());
        m_syntax.isExplicit = !uid.empty();
        m_syntax.isBigEndian = uid == ".2";
        m_syntax.isDeflated = uid == ".1.99" || uid == ".4.95";
    }

    void walkDataset() {
        // The dataset has no length of its own, and the end of the file closes it.
        m_levels.push_back({Kind::Dataset, m_syntax, endless, endless});
        while (!m_levels.empty()) {
            if (m_elements > FileStructure::maxElements) {
                fail(FileStructure::Finding::Excessive, "More elements than any image has");
                return;
            }
            // A failed step ends the walk unless a level on trial can take the blame.
            if (!step() && !leaveTrial()) return;
            // Each nesting adds a sequence and an item, hence twice the depth, and one level for
            // the dataset. The levels live in a vector, so deep nesting does not use up the call
            // stack.
            if (m_levels.size() > 1 + 2 * std::size_t(FileStructure::maxDepth)) {
                fail(FileStructure::Finding::Excessive, "Too many sequences inside each other");
                return;
            }
        }
    }

    // Does one thing at a time: closes a level, or takes one element or item. Returns false after
    // a failure has been recorded.
    bool step() {
        const Level& level = m_levels.back();
        // The position may lie beyond the end, since items are held against the limit only. Outer
        // levels that end here too are closed by the next steps.
        if (m_in->position() >= level.end) {
            m_levels.pop_back();
            return true;
        }
        unsigned char next;
        if (m_in->peek(&next, 1) == 0) {
            // Edited DICOMDIRs often keep the lengths that their records had before.
            const bool isComplete = level.kind == Kind::Dataset || (m_isDirectory && level.end != endless);
            if (!isComplete) return endsEarly("The file ends inside a sequence");
            m_levels.pop_back();
            return true;
        }
        ++m_elements;
        return level.kind == Kind::Dataset || level.kind == Kind::Item ? takeElement() : takeItem();
    }

    // Goes on behind a value that looked like a sequence and was none. False when there is no such value.
    bool leaveTrial() {
        // Damage may come from reading plain bytes as a sequence. Other findings, such as too many
        // elements, stand.
        if (m_result.finding != FileStructure::Finding::Damaged &&
            m_result.finding != FileStructure::Finding::CutOff)
            return false;
        // Searches from the innermost level outwards, so that as little as possible is given up.
        const auto trial =
            std::find_if(m_levels.rbegin(), m_levels.rend(), [](const Level& l) { return l.onTrial; });
        if (trial == m_levels.rend() || !m_in->skip(trial->end - m_in->position())) return false;
        // The base of a reverse iterator lies one behind its element, so prev() leads to the trial
        // level itself. It goes together with everything opened inside it.
        m_levels.erase(std::prev(trial.base()), m_levels.end());
        // Forgets the failure only; the element count and the notes on form from the trial remain.
        m_result = {};
        return true;
    }

    bool fits(std::uint64_t size, std::uint64_t limit) const {
        // Subtracts instead of adding, so that a huge size cannot overflow. The position is
        // compared first to keep the difference from wrapping.
        return limit == endless || (m_in->position() <= limit && size <= limit - m_in->position());
    }

    bool takeItem() {
        // A copy, because adding a level may move the vector's contents.
        const Level level = m_levels.back();
        std::array<unsigned char, 8> header;
        if (m_in->peek(header.data(), 8) < 8) return endsEarly("The file ends inside a sequence");
        if (!fits(8, level.limit)) return damaged("An item is longer than its place");
        const std::uint32_t tag = level.syntax.tag(header.data());
        const std::uint32_t length = level.syntax.number(header.data() + 4, 4);
        // This is also how a trial on a plain value usually ends, and leaveTrial() then takes
        // over.
        if (tag != itemStart && tag != sequenceEnd)
            return damaged("A sequence holds something else than items");
        m_in->skip(8);
        if (tag == sequenceEnd) {
            m_levels.pop_back();
            return true;
        }
        // Measured against the limit and not against the end of the sequence.
        if (length != undefinedLength && !fits(length, level.limit))
            return tooLong(length, "An item is longer than its place");
        if (level.kind == Kind::Fragments) {
            if (length == undefinedLength) return damaged("Pixel data without a length");
            if (!m_in->skip(length)) return endsEarly("The file ends inside the pixel data", length);
            // Two levels are the dataset and its fragments. The fragments of an icon lie deeper
            // and must not count as frames.
            if (m_levels.size() == 2) m_pixels.noteFragment(length);
            return true;
        }
        noteLength(length);
        const std::uint64_t end = length == undefinedLength ? endless : m_in->position() + length;
        m_levels.push_back({Kind::Item, level.syntax, end, level.limit});
        return true;
    }

    // Reads a header and moves on to the value. The header must fit within the limit; whether the
    // value does is left to the caller.
    bool readElement(const Syntax& form, std::uint64_t limit, Element& element) {
        std::array<unsigned char, 12> header;
        const std::size_t size = m_in->peek(header.data(), header.size());
        if (size < 8) return endsInElement();
        if (!fits(8, limit)) return damaged("An element is longer than its place");
        element.tag = form.tag(header.data());
        // Delimiters of group 0xFFFE carry no VR even in explicit syntax.
        if (!form.isExplicit || element.tag >> 16 == 0xFFFE) {
            element.length = form.number(header.data() + 4, 4);
            return m_in->skip(8);
        }
        element.vr.assign(reinterpret_cast<const char*>(header.data()) + 4, 2);
        Length length = lengthOf(element.vr);
        // Newer value representations will all have long lengths; anything else is a slip of some device.
        if (length == Length::None)
            length = isCapital(element.vr[0]) && isCapital(element.vr[1]) ? Length::Long : Length::Short;
        // Short form: tag, VR and a length of 2 bytes, 8 bytes in all.
        if (length == Length::Short) {
            element.length = form.number(header.data() + 6, 2);
            return m_in->skip(8);
        }
        // Long form: 2 reserved bytes follow the VR, then a length of 4 bytes, 12 in all.
        if (size < 12) return endsInElement();
        if (!fits(12, limit)) return damaged("An element is longer than its place");
        element.length = form.number(header.data() + 8, 4);
        return m_in->skip(12);
    }

    // Reports that the file ends inside an element. When all pixels are there, the file does not count as cut
    // off: some writers leave a few bytes behind the pixels.
    bool endsInElement() {
        endsEarly("The file ends inside an element");
        // One level means that the end lies in the dataset itself and not in a sequence. The
        // finding stays; only the mark is taken back.
        if (m_levels.size() == 1 && m_pixels.isComplete()) m_result.isCutOff = false;
        return false;
    }

    bool takeElement() {
        const Level level = m_levels.back();
        Element element;
        if (!readElement(level.syntax, level.limit, element)) return false;
        // Closes an item even if it has a defined length.
        if (element.tag == itemEnd) {
            // In the dataset itself this tag ends the parsing, whatever follows.
            m_levels.resize(level.kind == Kind::Dataset ? 0 : m_levels.size() - 1);
            return true;
        }
        if (element.tag == itemStart || element.tag == sequenceEnd) return damaged("A misplaced delimiter");
        // Must come before a level is opened, since noteForm() keeps the last tag in the innermost
        // one.
        noteForm(element);
        if (element.length == undefinedLength) return openUndefined(level, element);
        // A value must respect both the length of its item and the limit around it. Where neither
        // exists, endless is the minimum and lets it pass.
        if (!fits(element.length, std::min(level.limit, level.end)))
            return tooLong(element.length, "A value is longer than its item");
        return enterValue(level, element);
    }

    void noteLength(std::uint32_t length) {
        (length == undefinedLength ? m_form.hasUndefinedLengths : m_form.hasDefinedLengths) = true;
    }

    void noteForm(const Element& element) {
        // Private groups are odd. There "UN" is normal, while for a public tag it means that some
        // program did not know the element.
        const bool isPublic = (element.tag >> 16) % 2 == 0;
        // Other programs read an unknown value of undefined length in another syntax.
        const bool isReadOtherwise = isUnknownAsInFile && element.length == undefinedLength;
        const bool isUnknown = element.vr == "UN" && (isPublic || isReadOtherwise);
        const bool isNamed =
            element.vr.empty() || (isCapital(element.vr[0]) && lengthOf(element.vr) != Length::None);
        const bool isOdd = element.length != undefinedLength && element.length % 2 != 0;
        std::uint32_t& lastTag = m_levels.back().lastTag;
        // A repeated tag is as irregular as a descending one.
        if (element.tag <= lastTag || !isNamed || isUnknown || isOdd) m_form.isIrregular = true;
        lastTag = element.tag;
        // Element 0 of a group, such as 0x00080000, holds the length of the group.
        if (element.tag % 0x10000 == 0) m_form.hasGroupLengths = true;
        if (element.tag == padding) m_form.hasPadding = true;
    }

    bool openUndefined(const Level& level, const Element& element) {
        const bool isBytes =
            element.vr.empty() || element.vr == "OB" || element.vr == "OW" || element.vr == "ox";
        // Compressed pixels are the one case of bare fragments. Whatever else has an undefined
        // length is walked as a sequence or refused.
        if (isBytes && element.tag == pixelData) {
            m_levels.push_back({Kind::Fragments, level.syntax, endless, level.limit});
            return true;
        }
        const bool isKnown =
            !element.vr.empty() && lengthOf(element.vr) != Length::None && element.vr != "UN";
        // An "LO" cannot go without a length. "OB" and "OW" outside the pixel data pass and are
        // walked as sequences in the syntax around them.
        if (isKnown && element.vr != "SQ" && !isBytes) return damaged("A plain value of undefined length");
        // A sequence marked as "UN" is in implicit little endian, unless the parser is set otherwise.
        noteLength(undefinedLength);
        const Syntax inner =
            isKnown || element.vr.empty() || isUnknownAsInFile ? level.syntax : Syntax{false, false, false};
        m_levels.push_back({Kind::Sequence, inner, endless, level.limit});
        return true;
    }

    void notePixels(const Syntax& syntax, const Element& element) {
        // Pixels may also be stored as floating point numbers, under tags of their own.
        constexpr std::uint32_t floats = 0x7FE00008, doubles = 0x7FE00009;
        if (element.tag == pixelData || element.tag == floats || element.tag == doubles)
            m_pixels.notePlain(element.length);
        if (element.tag >> 16 != 0x0028) return;
        std::array<unsigned char, 16> value;
        // Only peeks, since enterValue() still has to pass the value. Its first 16 bytes are
        // enough for the numbers and names looked at here.
        const std::size_t size =
            m_in->peek(value.data(), std::min<std::size_t>(element.length, value.size()));
        m_pixels.note(element.tag, {reinterpret_cast<const char*>(value.data()), size}, syntax);
    }

    bool enterValue(const Level& level, const Element& element) {
        const std::uint64_t end = m_in->position() + element.length;
        // An icon inside a sequence has rows and columns of its own, which must not replace those
        // of the image.
        if (level.kind == Kind::Dataset) notePixels(level.syntax, element);
        m_isDirectory = m_isDirectory || element.tag == directoryRecords;
        if (element.vr == "SQ") {
            noteLength(element.length);
            // Hands on the outer limit instead of its own end, so a wrong sequence length does not
            // condemn the items.
            m_levels.push_back({Kind::Sequence, level.syntax, end, level.limit});
            return true;
        }
        const bool isOpen = element.vr.empty() || element.vr == "UN";
        const Syntax inner = element.vr.empty() ? level.syntax : Syntax{false, false, false};
        std::array<unsigned char, 4> start;
        // An item header takes 8 bytes, so a shorter value cannot be a sequence. In little endian
        // its tag is stored as FE FF 00 E0.
        if (isOpen && element.length >= 8 && m_in->peek(start.data(), 4) == 4 &&
            inner.tag(start.data()) == itemStart) {
            noteLength(element.length);
            // Here the end is the limit too: nothing read on trial may pass the value, so
            // leaveTrial() can go on right behind it.
            m_levels.push_back({Kind::Sequence, inner, end, end, true});
            return true;
        }
        return m_in->skip(element.length) || endsEarly("The file ends inside a value", element.length);
    }

    Source* m_in;
    Syntax m_syntax;
    std::vector<Level> m_levels;
    PixelBalance m_pixels;
    bool m_isDirectory = false;
    // Counts items as well as elements. Both the limit in walkDataset() and the memory estimate
    // rest on it.
    int m_elements = 0;
    std::uint64_t m_inflatedSize = 0;
    // Kept apart from the result, which fail() and leaveTrial() replace as a whole.
    FileStructure::Form m_form;
    FileStructure::Result m_result;
};

}  // namespace

void FileStructure::setUnknownAsInFile(bool asInFile) {
    isUnknownAsInFile = asInFile;
}

FileStructure::Result FileStructure::check(const std::string& path) {
    // The path is taken as UTF-8, whatever the system's own encoding is.
    const std::filesystem::path name(std::u8string(path.begin(), path.end()));
    std::error_code error;
    // The error code keeps the file system calls from throwing. What is no regular file counts as
    // empty.
    const std::uint64_t size =
        std::filesystem::is_regular_file(name, error) ? std::filesystem::file_size(name, error) : 0;
    std::ifstream file(name, std::ios::binary);
    if (error || !file) return {Finding::Unreadable, "The file cannot be read", 0, 0, {}, false};
    FileSource source(file, size);
    return Walk(source).run();
}

// The bytes must stay in place until the call returns; the source only refers to them.
FileStructure::Result FileStructure::check(const void* bytes, std::size_t size) {
    MemorySource source({static_cast<const char*>(bytes), size});
    return Walk(source).run();
}

std::string FileStructure::missingPart(const std::string& path) {
    const Result result = check(path);
    const bool isOther = result.finding == Finding::NoDicom || result.finding == Finding::Unreadable;
    // Damage that does not come from a cut yields an empty string, just as a complete file does.
    return result.isCutOff || isOther ? result.problem : std::string();
}
