#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

/// Walks the lengths of a DICOM file before anything parses it. DCMTK reads nested items by recursion and
/// without a limit, so a small hostile file can end the whole program; this walk needs no recursion and
/// hardly any memory.
///
/// Files with and without preamble and meta information, in every transfer syntax (deflated ones too) are
/// understood.
class FileStructure {
public:
    enum class Finding {
        Sound,
        Damaged,    ///< a length leads outside its sequence, or the end is missing
        CutOff,     ///< a length leads outside the file: never hand this file to a parser that believes it
        Excessive,  ///< deeper than maxDepth or more than maxElements: never hand this file to a parser
        NoDicom,    ///< does not begin like any DICOM object
        Unreadable  ///< missing, no right to read, or a read error
    };

    static constexpr int maxDepth = 64;  ///< sequences inside each other
    /// Elements, items and fragments together. Parsed, each takes some hundred bytes of memory, however short
    /// it is.
    static constexpr int maxElements = 4'000'000;

    /// How the dataset is encoded where the standard leaves writers a choice.
    struct Form {
        bool hasUndefinedLengths = false, hasDefinedLengths = false;  ///< lengths of sequences and items
        bool hasGroupLengths = false, hasPadding = false;
        /// Elements out of their order, of odd length or without a value representation that says what they
        /// are.
        bool isIrregular = false;
    };

    struct Result {
        Finding finding = Finding::Sound;
        std::string problem;       ///< a few English words; empty when sound and complete
        std::uint64_t offset = 0;  ///< where the problem is; in a deflated file counted in inflated bytes
        std::uint64_t memory = 0;  ///< least size of the parsed object, without values left in the file
        Form form;                 ///< how a sound dataset is encoded
        /// Something is missing that belongs to the object: a length leads outside the file, the file ends
        /// inside a sequence or element, or there are fewer pixels than the header says. False for odd but
        /// complete files.
        bool isCutOff = false;

        bool isSound() const { return finding == Finding::Sound; }
        bool isWhole() const { return isSound() && !isCutOff; }
    };

    /// Says how the process's parser is set: whether values of undefined length that are marked as "UN" are
    /// sequences in the file's own syntax, and not in implicit little endian. Call before the first check.
    static void setUnknownAsInFile(bool asInFile);

    /// `path` is in UTF-8.
    static Result check(const std::string& path);
    static Result check(const void* bytes, std::size_t size);

    /// Why a file is unreadable, cut off or no DICOM file, in a few English words. Empty when it is complete,
    /// however odd. For all code that hands files on or takes them in.
    static std::string missingPart(const std::string& path);
};
