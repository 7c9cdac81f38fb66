// Every set but the Unicode-wide ones is a table between its codes and UTF-16, made once from iconv on first
// use. So a conversion needs no iconv handle, no lock and no state outside the call.
//
// A text is read with two active sets, as ISO 2022 has them: G0 for bytes below 128 (ASCII, or two-byte
// kanji) and G1 for those above. Escape sequences change one of them; the first term's sets return behind
// each delimiter.
#include "codec/CharacterSets.h"

#include <iconv.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <map>
#include <memory>
#include <mutex>

namespace {

constexpr char escapeByte = 0x1B;
constexpr char16_t replacement = 0xFFFD;

enum class Kind {
    Ascii,
    Single,      // one byte above 127, in G1
    DoubleLow,   // two bytes below 128, in G0
    DoubleHigh,  // two bytes above 127, in G1
    Whole        // no code extensions: the text is converted as one piece
};

// Owns one conversion handle. It cannot be copied, since two owners would close the same handle
// twice.
class Iconv {
public:
    Iconv(const char* to, const char* from) : m_handle(iconv_open(to, from)) {}
    ~Iconv() {
        if (isOpen()) iconv_close(m_handle);
    }
    Iconv(const Iconv&) = delete;
    Iconv& operator=(const Iconv&) = delete;

    bool isOpen() const { return m_handle != iconv_t(-1); }

    std::optional<std::string> convert(std::string_view input) {
        if (!isOpen()) return std::nullopt;
        // Resets the handle, which an earlier conversion may have left in the middle of a shift
        // state.
        iconv(m_handle, nullptr, nullptr, nullptr, nullptr);
        std::string output(input.size() * 2 + 16, '\0');
        char* from = const_cast<char*>(input.data());
        std::size_t left = input.size(), written = 0;
        // Each turn continues where iconv stopped, since it moves `from` and lowers `left`. The
        // output pointer is computed anew because resizing may move the buffer.
        while (left > 0) {
            char* to = output.data() + written;
            std::size_t room = output.size() - written;
            const std::size_t result = iconv(m_handle, &from, &left, &to, &room);
            written = std::size_t(to - output.data());
            if (result != std::size_t(-1)) continue;
            // E2BIG means that the output is full, so it is doubled and the loop goes on. Other
            // errors mean bytes that are invalid or cut off, and the whole text is refused.
            if (errno != E2BIG) return std::nullopt;
            output.resize(output.size() * 2);
        }
        output.resize(written);
        return output;
    }

private:
    iconv_t m_handle;
};

// iconv handles belong to one thread; opening one costs more than converting a name.
std::optional<std::string> convertWhole(const char* to, const char* from, std::string_view input) {
    // The keys are views and do not own their text, so `to` and `from` must live as long as the
    // thread. The callers here pass literals and names from the table of sets. A handle that could
    // not be opened is kept too and yields nullopt each time.
    thread_local std::map<std::pair<std::string_view, std::string_view>, std::unique_ptr<Iconv>> handles;
    auto& handle = handles[{to, from}];
    if (!handle) handle = std::make_unique<Iconv>(to, from);
    return handle->convert(input);
}

bool isSurrogate(char32_t c) {
    return c >= 0xD800 && c < 0xE000;
}

void appendUtf16(std::u16string& text, char32_t c) {
    if (c < 0x10000) {
        text.push_back(char16_t(c));
        return;
    }
    // 0xD7C0 is 0xD800 less 0x10000 >> 10, which saves subtracting 0x10000 first. U+1F600 gives
    // 0xD7C0 + 0x7D = 0xD83D, then 0xDC00 + 0x200 = 0xDE00.
    text.push_back(char16_t(0xD7C0 + (c >> 10)));
    text.push_back(char16_t(0xDC00 + (c & 0x3FF)));
}

void appendUtf8(std::string& text, char32_t c) {
    if (c < 0x80) {
        text.push_back(char(c));
    } else if (c < 0x800) {
        // The shift binds more tightly than the bitwise or: U+00E9 gives 0xC0 | 3 = 0xC3, then
        // 0x80 | 0x29 = 0xA9.
        text.push_back(char(0xC0 | c >> 6));
        text.push_back(char(0x80 | (c & 0x3F)));
    } else if (c < 0x10000) {
        text.push_back(char(0xE0 | c >> 12));
        text.push_back(char(0x80 | (c >> 6 & 0x3F)));
        text.push_back(char(0x80 | (c & 0x3F)));
    } else {
        text.push_back(char(0xF0 | c >> 18));
        text.push_back(char(0x80 | (c >> 12 & 0x3F)));
        text.push_back(char(0x80 | (c >> 6 & 0x3F)));
        text.push_back(char(0x80 | (c & 0x3F)));
    }
}

// Takes one character from the front. A broken byte gives U+FFFD and makes `broken` true.
char32_t takeUtf8(std::string_view& text, bool& broken) {
    // The text must not be empty.
    const auto lead = static_cast<unsigned char>(text.front());
    // Length 0 marks bytes that cannot begin a character: continuation bytes, 0xC0 and 0xC1, which
    // could begin only overlong forms, and those from 0xF5 on, which would exceed U+10FFFF.
    const std::size_t length = lead < 0x80   ? 1
                               : lead < 0xC2 ? 0
                               : lead < 0xE0 ? 2
                               : lead < 0xF0 ? 3
                               : lead < 0xF5 ? 4
                                             : 0;
    // The mask removes the length bits of the lead byte: 0x1F for two bytes, 0x0F for three, 0x07
    // for four.
    char32_t c = length == 1 ? lead : lead & (0x7F >> length);
    bool good = length > 0 && text.size() >= length;
    for (std::size_t i = 1; good && i < length; ++i) {
        const auto byte = static_cast<unsigned char>(text[i]);
        good = (byte & 0xC0) == 0x80;
        c = c << 6 | (byte & 0x3F);
    }
    // Refuses characters written longer than necessary, and surrogates, which UTF-8 may not
    // contain.
    if (length == 3) good = good && c >= 0x800 && !isSurrogate(c);
    if (length == 4) good = good && c >= 0x10000 && c <= 0x10FFFF;
    // After an error one byte is dropped and reading resumes at the next, so the bytes C3 41 give
    // U+FFFD and then "A".
    text.remove_prefix(good ? length : 1);
    if (good) return c;
    broken = true;
    return replacement;
}

char32_t takeUtf16(std::u16string_view& text) {
    const char32_t first = text.front();
    text.remove_prefix(1);
    if (!isSurrogate(first)) return first;
    // A surrogate without its partner becomes U+FFFD. The unit behind it is not consumed and is
    // read as a character of its own.
    if (first >= 0xDC00 || text.empty() || text.front() < 0xDC00 || text.front() > 0xDFFF) return replacement;
    const char32_t second = text.front();
    text.remove_prefix(1);
    return 0x10000 + ((first - 0xD800) << 10) + (second - 0xDC00);
}

// Refuses the whole text if any byte is broken, while CharacterSets::utf16 replaces such bytes and
// goes on.
std::optional<std::u16string> strictUtf16(std::string_view utf8) {
    std::u16string text;
    text.reserve(utf8.size());
    bool broken = false;
    while (!utf8.empty()) appendUtf16(text, takeUtf8(utf8, broken));
    if (broken) return std::nullopt;
    return text;
}

// The plain letter for each accented one of U+00C0 to U+017F.
constexpr std::string_view plainLetters =
    "AAAAAAACEEEEIIIIDNOOOOOxOUUUUYTsaaaaaaaceeeeiiiidnooooo/ouuuuytyAaAaAaCcCcCcCcDdDdEeEeEeEeEeGgGg"
    "GgGgHhHhIiIiIiIiIiIiJjKkkLlLlLlLlLlNnNnNnnNnOoOoOoOoRrRrRrSsSsSsSsTtTtTtUuUuUuUuUuUuWwYyYZzZzZzs";

std::string similarAscii(std::string_view character) {
    bool broken = false;
    std::string_view rest = character;
    const char32_t letter = takeUtf8(rest, broken);
    // The table is indexed by the distance from U+00C0: U+00E9 is at 41, which holds "e". It gives
    // one letter for each character, so U+00C6 becomes "A". Everything outside it is left to
    // iconv.
    if (letter >= 0xC0 && letter - 0xC0 < plainLetters.size()) return {plainLetters[letter - 0xC0]};
    // A question mark stands for what iconv cannot transliterate.
    return convertWhole("ASCII//TRANSLIT", "UTF-8", character).value_or("?");
}

bool isPlainAscii(std::string_view bytes) {
    // The escape byte is below 128 too, but it changes the active sets, so a text with it needs
    // the decoder.
    return std::all_of(bytes.begin(), bytes.end(), [](char c) { return c != escapeByte && !(c & 0x80); });
}

// Tells at which characters the sets of the first term return. Encoder and Decoder both ask here,
// so they agree on where an escape sequence is needed again.
bool endsRun(char32_t c, CharacterSets::Text kind) {
    if (c == '\t' || c == '\n' || c == '\f' || c == '\r') return true;
    // A backslash separates values, except in paragraphs, where it is part of the text.
    if (c == '\\') return kind != CharacterSets::Text::Paragraph;
    return kind == CharacterSets::Text::PersonName && (c == '^' || c == '=');
}

// Codes of one set and their characters, both ways. Codes of two bytes have their high bits set here.
class CodeTable {
public:
    // Asks iconv about each possible code once. If iconv does not know the set, each conversion
    // fails and the table stays without characters.
    CodeTable(Kind kind, const char* iconvName, std::string_view prefix) {
        Iconv toUnicode("UTF-16LE", iconvName);
        const int first = kind == Kind::Single ? 0x80 : 0xA1;
        // Large enough for the code itself to be the index: one byte, or two bytes with their high
        // bits set.
        m_characters.resize(kind == Kind::Single ? 0x100 : 0x10000);
        for (int high = first; high < 0x100; ++high) {
            if (kind == Kind::Single) {
                add(toUnicode, prefix, high, {char(high)});
                continue;
            }
            for (int low = 0xA1; low < 0xFF; ++low)
                add(toUnicode, prefix, high << 8 | low, {char(high), char(low)});
        }
        // Two codes can stand for the same character. The stable sort keeps them in the order of
        // their codes, so code() finds the lowest.
        std::stable_sort(m_codes.begin(), m_codes.end(), [](auto& a, auto& b) { return a.first < b.first; });
    }

    // 0 when nothing has this code.
    char16_t character(int code) const { return m_characters[std::size_t(code)]; }

    // 0 when this set has no such character.
    int code(char32_t character) const {
        const auto found =
            std::lower_bound(m_codes.begin(), m_codes.end(), character,
                             [](auto& entry, char32_t wanted) { return entry.first < wanted; });
        return found == m_codes.end() || found->first != character ? 0 : found->second;
    }

private:
    void add(Iconv& toUnicode, std::string_view prefix, int code, std::string bytes) {
        const auto converted = toUnicode.convert(std::string(prefix) + bytes);
        // Two bytes are one UTF-16 unit. Undefined codes, and those that give more than one unit,
        // keep the 0 that means "no character".
        if (!converted || converted->size() != 2) return;
        const auto character = char16_t(static_cast<unsigned char>((*converted)[0]) |
                                        static_cast<unsigned char>((*converted)[1]) << 8);
        m_characters[std::size_t(code)] = character;
        m_codes.emplace_back(character, code);
    }

    std::vector<char16_t> m_characters;
    std::vector<std::pair<char32_t, int>> m_codes;
};

}  // namespace

// One entry of the fixed table `all`. Sets are compared by address and table() computes an index
// from `this`, so a copy of an entry must not be used.
struct CharacterSets::Set {
    int registration;  // the number in "ISO_IR n" and "ISO 2022 IR n"; 0 for sets with a name of their own
    std::string_view name;  // used when registration is 0
    Kind kind;
    std::string_view escape;  // without the escape byte at its beginning
    const char* iconvName;
    std::string_view prefix = {};  // iconv needs it in front of each code

    const CodeTable& table() const;
    static const Set* find(std::string_view term);
    static const Set* findEscape(std::string_view text);
    // This and the next method rely on the first two places of the table, which therefore must not
    // move.
    static const Set* ascii() { return &all[0]; }
    static const Set* windows() { return &all[1]; }

    static const std::array<Set, 21> all;
};

// No escape sequence here is the beginning of another, so findEscape may take the first that fits.
// The prefixes are the shift bytes by which EUC-JP reaches its further sets: the single-byte code
// B1 goes to iconv as 8E B1. The number of entries is repeated in table().
const std::array<CharacterSets::Set, 21> CharacterSets::Set::all = {{
    {6, "", Kind::Ascii, "(B", nullptr},
    {0, "Windows-1252", Kind::Single, "", "CP1252"},
    {100, "", Kind::Single, "-A", "ISO-8859-1"},
    {101, "", Kind::Single, "-B", "ISO-8859-2"},
    {109, "", Kind::Single, "-C", "ISO-8859-3"},
    {110, "", Kind::Single, "-D", "ISO-8859-4"},
    {144, "", Kind::Single, "-L", "ISO-8859-5"},
    {127, "", Kind::Single, "-G", "ISO-8859-6"},
    {126, "", Kind::Single, "-F", "ISO-8859-7"},
    {138, "", Kind::Single, "-H", "ISO-8859-8"},
    {148, "", Kind::Single, "-M", "ISO-8859-9"},
    {166, "", Kind::Single, "-T", "TIS-620"},
    {13, "", Kind::Single, ")I", "EUC-JP", "\x8E"},
    {87, "", Kind::DoubleLow, "$B", "EUC-JP"},
    {159, "", Kind::DoubleLow, "$(D", "EUC-JP", "\x8F"},
    {149, "", Kind::DoubleHigh, "$)C", "EUC-KR"},
    {58, "", Kind::DoubleHigh, "$)A", "GB2312"},
    {192, "", Kind::Whole, "", "UTF-8"},
    {0, "GB18030", Kind::Whole, "", "GB18030"},
    {0, "GBK", Kind::Whole, "", "GBK"},
    // The Latin half of the Japanese single-byte set; its yen and overline are read as ASCII.
    {0, "", Kind::Ascii, "(J", nullptr},
}};

const CodeTable& CharacterSets::Set::table() const {
    // With one flag for each set, threads wait just for the table they need, and each table is
    // made once.
    static std::array<std::once_flag, 21> made;
    static std::array<std::unique_ptr<const CodeTable>, 21> tables;
    const std::size_t index = std::size_t(this - all.data());
    std::call_once(made[index],
                   [&] { tables[index] = std::make_unique<CodeTable>(kind, iconvName, prefix); });
    return *tables[index];
}

const CharacterSets::Set* CharacterSets::Set::find(std::string_view term) {
    // An empty term stands for ASCII, as in a value that begins with a backslash.
    if (term.empty()) return ascii();
    int number = 0;
    for (const std::string_view start : {"ISO_IR ", "ISO 2022 IR "}) {
        if (!term.starts_with(start) || term.size() == start.size()) continue;
        for (const char digit : term.substr(start.size())) {
            // The limit is tested before a digit is added, so at most four digits are read and the
            // number cannot overflow.
            if (digit < '0' || digit > '9' || number > 999) return nullptr;
            number = number * 10 + (digit - '0');
        }
    }
    // Without a number the whole term is compared with the names. Entries with neither number nor
    // name, such as the last one, can be reached just through their escape sequence.
    const auto found = std::find_if(all.begin(), all.end(), [&](const Set& set) {
        return number > 0 ? set.registration == number : !set.name.empty() && set.name == term;
    });
    // The Windows set is not given out for a term; the decoder uses it when there is no term at
    // all.
    return found == all.end() || &*found == windows() ? nullptr : &*found;
}

const CharacterSets::Set* CharacterSets::Set::findEscape(std::string_view text) {
    // `text` begins behind the escape byte.
    for (const Set& set : all)
        if (!set.escape.empty() && text.starts_with(set.escape)) return &set;
    return nullptr;
}

class CharacterSets::Decoder {
public:
    Decoder(const CharacterSets& owner, Text kind) : m_kind(kind) {
        m_first = owner.m_sets.empty() ? Set::windows() : owner.m_sets.front();
        // A first term with two-byte kanji or plain ASCII does not fill G1, so bytes above 127 are
        // refused until an escape sequence names a set for them.
        m_high = m_first->kind == Kind::Single || m_first->kind == Kind::DoubleHigh ? m_first : nullptr;
    }

    std::optional<std::u16string> run(std::string_view bytes) {
        std::u16string text;
        text.reserve(bytes.size());
        while (!bytes.empty()) {
            if (bytes.front() == escapeByte) {
                // An unknown escape sequence makes the whole text unreadable, because the meaning
                // of the following bytes is unknown.
                if (!takeEscape(bytes)) return std::nullopt;
                continue;
            }
            const char16_t character = takeCharacter(bytes);
            if (character == 0) return std::nullopt;
            text.push_back(character);
        }
        return text;
    }

private:
    bool takeEscape(std::string_view& bytes) {
        const Set* set = Set::findEscape(bytes.substr(1));
        if (!set) return false;
        bytes.remove_prefix(1 + set->escape.size());
        // Each sequence changes one half: going back to ASCII leaves the set for high bytes as it
        // was.
        if (set->kind == Kind::Ascii)
            m_low = nullptr;
        else if (set->kind == Kind::DoubleLow)
            m_low = set;
        else
            m_high = set;
        return true;
    }

    char16_t takeCharacter(std::string_view& bytes) {
        const auto byte = static_cast<unsigned char>(bytes.front());
        const bool isHigh = byte >= 0x80;
        // Spaces and control characters are read as ASCII even while kanji are active, so a line
        // break still ends a run. Above 0x20 each byte is half of a code then: 0x5E is no "^"
        // until ASCII is active again.
        const Set* set = isHigh ? m_high : byte > 0x20 ? m_low : nullptr;
        if (!set) {
            bytes.remove_prefix(1);
            if (isHigh) return 0;
            if (endsRun(byte, m_kind)) restore();
            // Some devices fill up texts with zero bytes.
            return byte == 0 ? u' ' : byte;
        }
        if (set->kind == Kind::Single) {
            bytes.remove_prefix(1);
            const char16_t found = set->table().character(byte);
            // Windows-1252 defines no character for five codes; they keep their number.
            return found == 0 && set == Set::windows() ? byte : found;
        }
        // Half a code at the end of the text counts as unreadable.
        if (bytes.size() < 2) return 0;
        // Tables hold two-byte codes with their high bits set, so kanji from G0 get them here: 30
        // 21 becomes B0A1.
        const int code = (byte << 8 | static_cast<unsigned char>(bytes[1])) | (isHigh ? 0 : 0x8080);
        bytes.remove_prefix(2);
        return set->table().character(code);
    }

    // Makes the sets of the first term active again. Korean devices often name their set only once, in front
    // of the family name. So it stays active when the first term is ASCII, which has nothing above 127.
    void restore() {
        m_low = nullptr;
        if (m_first->kind == Kind::Single || m_first->kind == Kind::DoubleHigh) m_high = m_first;
    }

    Text m_kind;
    const Set* m_first;
    const Set* m_low = nullptr;  // null: ASCII
    const Set* m_high;           // null: nothing above 127
};

// The counterpart of Decoder. It follows the sets that a reader will have active and writes an
// escape sequence where the next character needs another one.
class CharacterSets::Encoder {
public:
    // Keeps a reference to the owner's sets, so the owner must outlive the encoder.
    Encoder(const CharacterSets& owner, Text kind) : m_sets(owner.m_sets), m_kind(kind) {
        m_first = m_sets.empty() ? Set::ascii() : m_sets.front();
        m_firstHigh = m_first->kind == Kind::Single || m_first->kind == Kind::DoubleHigh ? m_first : nullptr;
        m_high = m_firstHigh;
    }

    bool add(char32_t character) {
        if (character < 0x80) {
            // The sets are restored before the byte is written, so a delimiter is read as ASCII.
            // Other ASCII characters need just G0 back; the set for high bytes may stay active.
            if (endsRun(character, m_kind))
                restore();
            else
                restoreLow();
            m_bytes.push_back(char(character));
            return true;
        }
        // The sets are tried in the order of the terms, and the first that has the character wins.
        // ASCII was handled above, and sets converted as a whole have no table.
        for (const Set* set : m_sets) {
            if (set->kind == Kind::Ascii || set->kind == Kind::Whole) continue;
            const int code = set->table().code(character);
            if (code == 0) continue;
            write(*set, code);
            return true;
        }
        return false;
    }

    std::string finish() {
        // The text must end with the first term's sets active, like each part before a delimiter.
        // The bytes are moved out, so this is the last call.
        restore();
        return std::move(m_bytes);
    }

private:
    void escape(std::string_view sequence) {
        m_bytes.push_back(escapeByte);
        m_bytes.append(sequence);
    }

    void write(const Set& set, int code) {
        const bool isLow = set.kind == Kind::DoubleLow;
        // A reference to the pointer, so that the assignment below updates the member for the
        // right half.
        const Set*& active = isLow ? m_low : m_high;
        // Characters from the same set in a row share one escape sequence. The first term's high
        // set is active from the start and needs none.
        if (active != &set) escape(set.escape);
        active = &set;
        // Kanji in G0 lose the high bits that the table adds: B0A1 is written as 30 21.
        if (set.kind != Kind::Single) m_bytes.push_back(char(isLow ? code >> 8 & 0x7F : code >> 8));
        m_bytes.push_back(char(isLow ? code & 0x7F : code));
    }

    void restoreLow() {
        // If the first term is 13, G0 returns to the Latin half of the Japanese set; Decoder reads
        // both sequences as ASCII.
        if (m_low) escape(m_first->registration == 13 ? "(J" : "(B");
        m_low = nullptr;
    }

    void restore() {
        restoreLow();
        // If the first term has no high set, there is no sequence to return to. The high set is
        // still forgotten below, so its sequence is written again behind each delimiter that
        // precedes such a character.
        if (m_firstHigh && m_high != m_firstHigh) escape(m_firstHigh->escape);
        m_high = m_firstHigh;
    }

    const std::vector<const Set*>& m_sets;
    Text m_kind;
    const Set* m_first;
    const Set* m_firstHigh;
    const Set* m_low = nullptr;
    const Set* m_high;
    std::string m_bytes;
};

CharacterSets::CharacterSets(std::string_view specificCharacterSet) {
    const auto trimmed = [](std::string_view term) {
        while (!term.empty() && (term.back() == ' ' || term.back() == '\0')) term.remove_suffix(1);
        while (!term.empty() && term.front() == ' ') term.remove_prefix(1);
        return term;
    };
    std::string_view rest = trimmed(specificCharacterSet);
    // Without any term m_sets stays empty, which toUtf16 treats differently from a named ASCII
    // set.
    if (rest.empty()) return;
    while (true) {
        const std::size_t end = std::min(rest.find('\\'), rest.size());
        const Set* set = Set::find(trimmed(rest.substr(0, end)));
        // One unknown term is enough to make this false for good.
        m_known = m_known && set;
        // The first place decides which sets return at delimiters, so an unknown first term is
        // replaced by ASCII. Unknown later terms are left out. An empty first term followed by
        // "ISO 2022 IR 87" gives ASCII and then kanji.
        if (set || m_sets.empty()) m_sets.push_back(set ? set : Set::ascii());
        if (end == rest.size()) return;
        rest.remove_prefix(end + 1);
    }
}

namespace {

// Whether a text has control characters. These show that it was read in the wrong set: in others the same
// bytes are quotation marks.
bool hasControls(const std::u16string& text) {
    return std::any_of(text.begin(), text.end(), [](char16_t c) { return c >= 0x80 && c < 0xA0; });
}

}  // namespace

std::atomic<const CharacterSets::Set*> CharacterSets::s_unnamed = nullptr;

void CharacterSets::readUnnamedIn(std::string_view term) {
    // Applies to the whole program from now on. An unknown term has the same effect as an empty
    // one. The pointer leads into the static table and so does not dangle.
    s_unnamed = term.empty() ? nullptr : Set::find(term);
}

std::string CharacterSets::termOfUnnamed(std::string_view bytes) {
    // Loaded once, so that a change by another thread cannot mix two sets in this call.
    const Set* chosen = s_unnamed;
    const std::string term = !chosen                    ? std::string()
                             : chosen->registration > 0 ? "ISO_IR " + std::to_string(chosen->registration)
                                                        : std::string(chosen->name);
    // The chosen set is named just if the bytes can be read in it without control characters;
    // otherwise the answer is Latin-1.
    const auto text = term.empty() ? std::nullopt : CharacterSets(term).toUtf16(bytes);
    return text && !hasControls(*text) ? term : "ISO_IR 100";
}

bool CharacterSets::isUtf8() const {
    return !m_sets.empty() && m_sets.front()->registration == 192;
}

std::optional<std::u16string> CharacterSets::toUtf16(std::string_view bytes, Text kind) const {
    // Without escape sequences such bytes mean the same in each set here, so no table or handle is
    // needed.
    if (isPlainAscii(bytes)) return std::u16string(bytes.begin(), bytes.end());
    // Without a term the set chosen through readUnnamedIn is tried first. `named` has a set, so
    // the inner call does not come here again. If the result fails or looks wrong, the decoder
    // below reads the bytes as Windows-1252.
    if (const Set* chosen = m_sets.empty() ? s_unnamed.load() : nullptr) {
        CharacterSets named;
        named.m_sets = {chosen};
        if (auto text = named.toUtf16(bytes, kind); text && !hasControls(*text)) return text;
    }
    if (isUtf8()) return strictUtf16(bytes);
    // In these sets the second byte of a character can be below 128 and look like a backslash, so
    // the text must not be read byte by byte with delimiters.
    if (!m_sets.empty() && m_sets.front()->kind == Kind::Whole) {
        const auto text = convertWhole("UTF-8", m_sets.front()->iconvName, bytes);
        return text ? strictUtf16(*text) : std::nullopt;
    }
    return Decoder(*this, kind).run(bytes);
}

std::u16string CharacterSets::toLikelyUtf16(std::string_view bytes, Text kind) const {
    // Tries the own sets first, then Latin-1, then the reading without a term.
    for (const CharacterSets& sets : {*this, CharacterSets("ISO_IR 100"), CharacterSets()})
        if (auto text = sets.toUtf16(bytes, kind)) return std::move(*text);
    // An unknown escape sequence can make all three fail. Then each byte becomes the character of
    // the same number, so there is a result in any case.
    std::u16string text(bytes.size(), u' ');
    std::transform(bytes.begin(), bytes.end(), text.begin(), [](char c) { return char16_t(c & 0xFF); });
    return text;
}

std::optional<std::string> CharacterSets::toUtf8(std::string_view bytes, Text kind) const {
    if (isPlainAscii(bytes)) return std::string(bytes);
    const auto text = toUtf16(bytes, kind);
    if (!text) return std::nullopt;
    return utf8(*text);
}

std::optional<std::string> CharacterSets::fromUtf16(std::u16string_view text, Text kind) const {
    return fromUtf8(utf8(text), kind);
}

std::optional<std::string> CharacterSets::fromUtf8(std::string_view text, Text kind) const {
    // With UTF-8 as the target the text is returned as it came, without a check of its bytes.
    if (isPlainAscii(text) || isUtf8()) return std::string(text);
    if (!m_sets.empty() && m_sets.front()->kind == Kind::Whole)
        return convertWhole(m_sets.front()->iconvName, "UTF-8", text);
    Encoder encoder(*this, kind);
    bool broken = false;
    // A single character that no set contains makes the whole result empty; fromUtf8Similar is the
    // way around that.
    while (!text.empty())
        if (!encoder.add(takeUtf8(text, broken))) return std::nullopt;
    return encoder.finish();
}

std::string CharacterSets::fromUtf8Similar(std::string_view text, Text kind) const {
    if (auto exact = fromUtf8(text, kind)) return *exact;
    std::string fitting;
    bool broken = false;
    while (!text.empty()) {
        const std::string_view start = text;
        takeUtf8(text, broken);
        // The bytes that takeUtf8 has just consumed, found by comparing the lengths before and
        // after.
        const std::string_view character = start.substr(0, start.size() - text.size());
        // Each character is tested alone, but the text is encoded in one piece at the end, so that
        // the escape sequences come out right. For Latin-1, U+017D is replaced by "Z" while U+00E9
        // stays.
        if (fromUtf8(character, kind))
            fitting += character;
        else
            fitting += similarAscii(character);
    }
    // If even the replaced text cannot be encoded, the result is an empty string.
    return fromUtf8(fitting, kind).value_or(std::string());
}

CharacterSets::Text CharacterSets::kindOf(std::string_view valueRepresentation) {
    // The kind decides which characters endsRun takes for delimiters, so the same bytes can be
    // read differently in a name and in a paragraph.
    if (valueRepresentation == "PN") return Text::PersonName;
    const bool isParagraph =
        valueRepresentation == "ST" || valueRepresentation == "LT" || valueRepresentation == "UT";
    return isParagraph ? Text::Paragraph : Text::Values;
}

std::u16string CharacterSets::utf16(std::string_view utf8) {
    std::u16string text;
    text.reserve(utf8.size());
    // The flag is not looked at: broken bytes stay in the text as U+FFFD.
    bool broken = false;
    while (!utf8.empty()) appendUtf16(text, takeUtf8(utf8, broken));
    return text;
}

std::string CharacterSets::utf8(std::u16string_view utf16) {
    std::string text;
    text.reserve(utf16.size());
    while (!utf16.empty()) appendUtf8(text, takeUtf16(utf16));
    return text;
}
