#pragma once

#include <QtGlobal>

/// A value representation: its two letters, cheap to copy and to compare.
class Vr {
public:
    constexpr Vr() = default;
    constexpr Vr(char first, char second) : m_text{first, second, 0} {}
    constexpr Vr(const char* text) : m_text{text[0], text[0] ? text[1] : '\0', 0} {}

    constexpr const char* text() const { return m_text; }
    constexpr bool isEmpty() const { return m_text[0] == 0; }
    constexpr bool operator==(const Vr&) const = default;

    /// Whether the standard knows these letters.
    bool isKnown() const;
    /// Whether an explicit element has a 32-bit length behind two reserved bytes, instead of a 16-bit length.
    bool hasLongForm() const;
    /// Whether the values are texts that the Specific Character Set applies to.
    bool isEncodedText() const;
    /// Bytes of one number for the VRs whose values are kept as texts (US SS UL SL SV UV FL FD AT); else 0.
    int numberSize() const;
    /// Size of the units that change their byte order in big-endian files; 1 for texts and plain bytes.
    int swapSize() const;
    /// Whether the values are bytes and not texts.
    bool isBinary() const;

private:
    char m_text[3] = {};
};
