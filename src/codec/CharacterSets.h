#pragma once

#include <atomic>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// Turns the bytes of DICOM texts into Unicode and back, by the terms of Specific Character Set (0008,0005).
///
/// Knows all single-byte sets, Japanese, Korean and Chinese ones, with and without code extensions. An object
/// is cheap to make, holds no buffers, and may be used by several threads at once.
class CharacterSets {
public:
    /// What divides a text into parts. The first character set becomes active again in each part.
    enum class Text {
        Values,      // LO, SH, UC: "\" divides values
        PersonName,  // PN: "^" and "=" as well
        Paragraph    // ST, LT, UT: "\" is an ordinary character
    };

    /// specificCharacterSet: the element's value as it stands, terms joined by "\"; empty when there is none.
    explicit CharacterSets(std::string_view specificCharacterSet = {});

    /// False when a term is none that the standard defines. Plain ASCII is converted all the same.
    bool isKnown() const { return m_known; }
    /// True for UTF-8 ("ISO_IR 192").
    bool isUtf8() const;

    /// Nothing when the bytes do not belong to the character set. When an object names no set, its texts are
    /// read in the one that readUnnamedIn has chosen or, when the bytes do not fit that one, in Windows-1252.
    std::optional<std::string> toUtf8(std::string_view bytes, Text kind = Text::Values) const;
    std::optional<std::u16string> toUtf16(std::string_view bytes, Text kind = Text::Values) const;
    /// For objects that name a wrong set, as many do. A text that does not fit it is read in ISO_IR 100 or,
    /// when it does not fit that either, as if the object named none. Never fails.
    std::u16string toLikelyUtf16(std::string_view bytes, Text kind = Text::Values) const;

    /// Nothing when a character cannot be written in this character set.
    std::optional<std::string> fromUtf8(std::string_view text, Text kind = Text::Values) const;
    std::optional<std::string> fromUtf16(std::u16string_view text, Text kind = Text::Values) const;
    /// Like fromUtf8, but what does not fit is spelled with similar letters, at worst "?". Never fails.
    std::string fromUtf8Similar(std::string_view text, Text kind = Text::Values) const;

    /// Chooses the set for objects that name none, for all threads of this module. An unknown term means
    /// Windows-1252.
    static void readUnnamedIn(std::string_view term);
    /// The term for a text that names no set: the chosen set's, or "ISO_IR 100" when the bytes do not fit it.
    static std::string termOfUnnamed(std::string_view bytes);

    /// The kind of text that an element of this value representation holds.
    static Text kindOf(std::string_view valueRepresentation);

    /// Convert UTF-8 to UTF-16 and back. Broken input gives U+FFFD in the place of each broken part.
    static std::u16string utf16(std::string_view utf8);
    static std::string utf8(std::u16string_view utf16);

private:
    struct Set;  ///< one row of the table of defined terms
    class Decoder;
    class Encoder;

    static std::atomic<const Set*> s_unnamed;  ///< null: Windows-1252
    std::vector<const Set*> m_sets;            ///< in the order of the terms; empty without (0008,0005)
    bool m_known = true;
};
