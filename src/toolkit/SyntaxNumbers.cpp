#include "toolkit/SyntaxNumbers.h"

namespace {

// The numbers from `first` to `last` name the syntaxes from `syntax` on, which follow one another in every
// version of DCMTK.
struct Row {
    int first, last;
    E_TransferSyntax syntax;
};

constexpr Row rows[] = {
    {0, 3, EXS_LittleEndianImplicit}, {4, 23, EXS_JPEGProcess1}, {24, 29, EXS_JPEGLSLossless}};

// For a syntax outside the table this is added to DCMTK's number. Callers only hand such a number back.
constexpr int others = 1000;

}  // namespace

E_TransferSyntax SyntaxOfNumber(int number) {
    for (const Row& row : rows)
        if (number >= row.first && number <= row.last)
            return E_TransferSyntax(row.syntax + number - row.first);
    return number < others ? EXS_Unknown : E_TransferSyntax(number - others);
}

int NumberOfSyntax(E_TransferSyntax syntax) {
    if (syntax == EXS_Unknown) return -1;
    for (const Row& row : rows)
        if (syntax >= row.syntax && syntax - row.syntax <= row.last - row.first)
            return row.first + syntax - row.syntax;
    return others + syntax;
}
