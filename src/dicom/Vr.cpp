/*
 * Answers questions about a value representation from one table with a row for each known pair of
 * letters. An index built at compile time leads from the letters to the row, and the operations of
 * Vr differ only in the column they read. Nothing changes at run time. Letters without a row still
 * get an answer from each operation, so callers need not ask isKnown() first.
 */
#include "dicom/Vr.h"

#include <array>

namespace {

// Row of a VR: its letters, then what the operations of Vr answer.
struct VrRow {
    const char* letters;
    bool longForm;
    bool encodedText;
    int numberSize;
    // Can differ from numberSize: an AT value has 4 bytes but is swapped in units of 2, and OW
    // swaps by 2 although its numberSize is 0.
    int swapSize;
    bool binary;
};

constexpr VrRow rows[] = {
    {"AE", false, false, 0, 1, false}, {"AS", false, false, 0, 1, false}, {"AT", false, false, 4, 2, false},
    {"CS", false, false, 0, 1, false}, {"DA", false, false, 0, 1, false}, {"DS", false, false, 0, 1, false},
    {"DT", false, false, 0, 1, false}, {"FD", false, false, 8, 8, false}, {"FL", false, false, 4, 4, false},
    {"IS", false, false, 0, 1, false}, {"LO", false, true, 0, 1, false},  {"LT", false, true, 0, 1, false},
    {"OB", true, false, 0, 1, true},   {"OD", true, false, 0, 8, true},   {"OF", true, false, 0, 4, true},
    {"OL", true, false, 0, 4, true},   {"OV", true, false, 0, 8, true},   {"OW", true, false, 0, 2, true},
    {"PN", false, true, 0, 1, false},  {"SH", false, true, 0, 1, false},  {"SL", false, false, 4, 4, false},
    {"SQ", true, false, 0, 1, false},  {"SS", false, false, 2, 2, false}, {"ST", false, true, 0, 1, false},
    {"SV", true, false, 8, 8, false},  {"TM", false, false, 0, 1, false}, {"UC", true, true, 0, 1, false},
    {"UI", false, false, 0, 1, false}, {"UL", false, false, 4, 4, false}, {"UN", true, false, 0, 1, true},
    {"UR", true, false, 0, 1, false},  {"US", false, false, 2, 2, false}, {"UT", true, true, 0, 1, false},
    {"UV", true, false, 8, 8, false},
};

// Gives each pair of capitals its own number from 0 to 675: "AE" gives 0 * 26 + 4 = 4, "US" gives
// 20 * 26 + 18 = 538.
constexpr int place(char first, char second) {
    return (first - 'A') * 26 + (second - 'A');
}
// The row of each pair of letters, counted from 1, so that a look-up costs no search. 0 when there is none.
constexpr auto rowOfLetters = [] {
    std::array<quint8, 26 * 26> result{};
    for (quint8 i = 0; i < std::size(rows); ++i)
        result[place(rows[i].letters[0], rows[i].letters[1])] = i + 1;
    return result;
}();

const VrRow* find(const char* letters) {
    const char first = letters[0], second = letters[1];
    // Must come before place(), whose result is a valid index only for capitals. An empty Vr, with
    // zeros for letters, also ends here.
    if (first < 'A' || first > 'Z' || second < 'A' || second > 'Z') return nullptr;
    const quint8 row = rowOfLetters[place(first, second)];
    return row ? &rows[row - 1] : nullptr;
}

}  // namespace

bool Vr::isKnown() const {
    return find(m_text) != nullptr;
}

// Unknown or empty letters count as long form, unlike in the other operations, where a missing row
// gives false, 0 or 1.
bool Vr::hasLongForm() const {
    const VrRow* row = find(m_text);
    return !row || row->longForm;
}

bool Vr::isEncodedText() const {
    const VrRow* row = find(m_text);
    return row && row->encodedText;
}

int Vr::numberSize() const {
    const VrRow* row = find(m_text);
    return row ? row->numberSize : 0;
}

int Vr::swapSize() const {
    const VrRow* row = find(m_text);
    return row ? row->swapSize : 1;
}

bool Vr::isBinary() const {
    const VrRow* row = find(m_text);
    return row && row->binary;
}
