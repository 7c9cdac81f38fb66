/*
 * Finds pictures that were cut off, which a normal read would show without an error. For a JPEG,
 * libjpeg decodes the rows at reduced size while its warnings are collected in JpegState, and a
 * fatal error jumps out of the decoder. For a TIFF no pixels are decoded: the chain of page
 * directories is followed through the file by its offsets.
 */
#include "import/PictureCheck.h"

#include <csetjmp>
#include <cstdio>
// The headers of libjpeg need types of the headers above.
#include <jerror.h>
#include <jpeglib.h>

#include <QFile>
#include <QSet>
#include <QtEndian>
#include <vector>

namespace {

struct JpegState : jpeg_error_mgr {
    std::jmp_buf failure;
    bool lacksRows = false, lacksEnd = false;
};

JpegState& stateOf(j_common_ptr jpeg) {
    return *static_cast<JpegState*>(jpeg->err);
}

// libjpeg requires that error_exit does not return, and its default one ends the process.
void fail(j_common_ptr jpeg) {
    std::longjmp(stateOf(jpeg).failure, 1);
}

void hear(j_common_ptr jpeg, int level) {
    // Warnings have level -1; from 0 upwards they are trace messages.
    if (level >= 0) return;
    JpegState& state = stateOf(jpeg);
    // The flags add up because msg_code holds just the latest message, and a cut file can cause
    // both warnings.
    state.lacksRows |= state.msg_code == JWRN_HIT_MARKER;
    state.lacksEnd |= state.msg_code == JWRN_JPEG_EOF;
}

// Whether a JPEG has all details of its picture. In a progressive file the details come last.
bool hasAllDetails(const jpeg_decompress_struct& jpeg) {
    // coef_bits is there for progressive files. An entry is -1 while nothing of a coefficient has
    // come, 1 while its lowest bit is missing, and 0 when it is exact.
    if (!jpeg.progressive_mode || !jpeg.coef_bits) return true;
    for (int component = 0; component < jpeg.num_components; ++component)
        for (const int missingBits : jpeg.coef_bits[component])
            if (missingBits != 0) return false;
    return true;
}

// On a failure libjpeg jumps back to setjmp, so nothing in here may need a destructor.
bool hasAllRows(jpeg_decompress_struct& jpeg, JpegState& state, const uchar* bytes, size_t size,
                std::vector<JSAMPLE>& line) {
    // Also reached a second time, through fail(), with a value other than 0.
    if (setjmp(state.failure)) return false;
    jpeg_mem_src(&jpeg, bytes, size);
    jpeg_read_header(&jpeg, TRUE);
    // Keeping the colours as stored spares a conversion that the check does not need.
    jpeg.out_color_space = jpeg.jpeg_color_space;
    jpeg.scale_denom = 8;  // a small picture is enough for the check
    jpeg_start_decompress(&jpeg);
    // The vector belongs to the caller, because longjmp would skip its destructor here.
    line.resize(size_t(jpeg.output_width) * size_t(jpeg.output_components));
    JSAMPROW row = line.data();
    while (jpeg.output_scanline < jpeg.output_height) jpeg_read_scanlines(&jpeg, &row, 1);
    // Data that stops within a scan gives the first warning, so rows are missing. If just the end
    // of the file is missing, a baseline picture is complete, but a progressive one may have lost
    // whole scans, which the coefficients tell.
    return !state.lacksRows && (!state.lacksEnd || hasAllDetails(jpeg));
}

}  // namespace

bool IsWholeJpeg(const QString& fileName) {
    QFile file(fileName);
    if (!file.open(QFile::ReadOnly)) return false;
    const QByteArray bytes = file.readAll();
    jpeg_decompress_struct jpeg{};
    JpegState state{};
    jpeg.err = jpeg_std_error(&state);
    state.error_exit = fail;
    state.emit_message = hear;
    std::vector<JSAMPLE> line;
    jpeg_create_decompress(&jpeg);
    const bool isWhole = hasAllRows(jpeg, state, reinterpret_cast<const uchar*>(bytes.constData()),
                                    size_t(bytes.size()), line);
    jpeg_destroy_decompress(&jpeg);
    return isWhole;
}

bool IsWholeTiff(const QString& fileName) {
    QFile file(fileName);
    if (!file.open(QFile::ReadOnly)) return false;
    // Both kinds of header fit: 8 bytes for a classic TIFF, 16 for a BigTIFF.
    const QByteArray head = file.read(16);
    const bool isBig = head.startsWith("MM");
    // Puts the most significant byte first: 2A 00 in a little-endian file and 00 2A in an "MM"
    // file both give 42.
    const auto number = [isBig](const QByteArray& bytes) {
        quint64 value = 0;
        for (qsizetype i = 0; i < bytes.size(); ++i)
            value = value << 8 | quint8(bytes[isBig ? i : bytes.size() - 1 - i]);
        return value;
    };
    // 42 marks a classic TIFF, 43 a BigTIFF with wider counts and offsets.
    const bool hasLongOffsets = number(head.mid(2, 2)) == 43;
    const int offsetSize = hasLongOffsets ? 8 : 4, countSize = hasLongOffsets ? 8 : 2,
              entrySize = hasLongOffsets ? 20 : 12;
    const quint64 size = quint64(file.size());
    QSet<quint64> seen;
    quint64 page = number(head.mid(hasLongOffsets ? 8 : 4, offsetSize));
    // Offset 0 ends the chain. Remembering the offsets keeps a chain that leads back to an earlier
    // page from running forever.
    while (page != 0 && !seen.contains(page)) {
        seen << page;
        if (page + quint64(countSize) > size || !file.seek(qint64(page))) return false;
        const quint64 entries = number(file.read(countSize)) * quint64(entrySize);
        // The offset of the next page follows the entries: a classic page at 8 with 10 entries has
        // it at 8 + 2 + 120 = 130.
        const quint64 next = page + quint64(countSize) + entries;
        if (entries > size || next + quint64(offsetSize) > size || !file.seek(qint64(next))) return false;
        page = number(file.read(offsetSize));
    }
    // A file whose header names no page at all is not whole.
    return !seen.isEmpty();
}
