#pragma once

#include <limits>

#include "dicom/DcmHdrObj.h"
#include "dicom/HeaderSource.h"

/// Parses the elements of one DICOM file into a header object: with or without preamble and meta information,
/// in every transfer syntax. Damage ends the parsing; what was read before stays.
class HeaderReader {
public:
    struct Options {
        bool readPixelData = false;   ///< keep pixel data in the tree, not only their place
        bool firstFrameOnly = false;  ///< keep only the first of several uncompressed frames
        bool endsAtPixels = false;    ///< stop at pixel data that are not kept
    };
    struct PixelPlace {
        /// Where the pixel data begin in the file; 0 without pixel data and in deflated files.
        qint64 offset = 0;
        qint64 size = 0;
        bool shortened = false;
        bool isWholeSequence = false;  ///< whether compressed pixel data are complete
    };

    HeaderReader(TdcmHdrObj& header, Options options) : m_header(header), m_options(options) {}
    PixelPlace Read(HeaderSource& source);

    /// Reads a file into the header without looking where each compressed frame begins: for that a film would
    /// have to be read as a whole, which takes long on a slow disc. FrameCount then believes as many of the
    /// claimed frames as the file has room for.
    static void ReadUpToPixels(TdcmHdrObj& header, const QString& fileName);

    /// The size of the units whose bytes have to be reversed in big-endian pixel data.
    static int PixelSwapSize(const TdcmHdrObj& header, Vr vr);

private:
    static constexpr qint64 unknownEnd = std::numeric_limits<qint64>::max();
    static constexpr quint32 undefinedLength = 0xFFFFFFFF;
    static constexpr int maxDepth = 64;

    struct Syntax {
        bool bigEndian = false;
        bool isExplicit = true;
    };
    struct Element {
        TTagArray tag;
        Vr vr;  ///< as the file says; empty in implicit files and for items
        quint32 length = 0;
        qint64 start = 0;  ///< where the tag begins
        qint64 value = 0;
    };

    qint64 FindStart();
    qint64 ReadMetaInformation(qint64 position);
    Syntax DetectSyntax(qint64 position, const QByteArray& transferSyntax);
    bool HoldsExplicitElements(qint64 position, bool bigEndian);

    /// Each function returns the position behind what it has read, or stops the parser.
    qint64 ReadElements(TdcmHdrObj& target, qint64 position, qint64 end, Syntax syntax, int depth);
    qint64 ReadElement(TdcmHdrObj& target, const Element& element, Syntax syntax, int depth);
    qint64 ReadSequence(TdcmHdrObj& target, const Element& element, Syntax syntax, int depth);
    qint64 ReadItems(TdcmHdrObj& sequence, qint64 position, qint64 end, Syntax syntax, int depth);
    qint64 ReadStrayItem(const Element& element, Syntax syntax, int depth);
    qint64 ReadPixelData(TdcmHdrObj& target, const Element& element, Syntax syntax);
    qint64 ReadFragments(TdcmHdrObj& target, const Element& pixels, Syntax syntax, bool keep);
    qint64 FirstFrameSize(const TdcmHdrObj& target) const;

    bool ReadElementHeader(qint64 position, Syntax syntax, Element& element);
    bool BeginsWithItem(qint64 position, bool bigEndian);
    Vr VrOf(const TdcmHdrObj& target, const Element& element, const DictionaryEntry* entry) const;
    void Store(TdcmHdrObj& target, const Element& element, Vr vr, const DictionaryEntry* entry,
               QByteArray value, Syntax syntax);
    qint64 Stop() {
        m_stopped = true;
        return unknownEnd;
    }

    TdcmHdrObj& m_header;
    Options m_options;
    HeaderSource* m_source = nullptr;
    PixelPlace m_pixels;
    int m_elements = 0;  ///< elements and items read so far
    bool m_stopped = false;
};
