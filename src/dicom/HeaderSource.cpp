/*
 * Serves header bytes from a file, a memory image or a deflate stream through the one window that
 * the base class keeps. A request inside the window is answered at once; otherwise Load refills or
 * extends the window, or returns null when the bytes cannot be had. The inflating source draws its
 * input from another source and keeps all that it has inflated, so its window starts at 0 and only
 * grows.
 */
#include "dicom/HeaderSource.h"

#include <zlib.h>

#include <algorithm>

namespace {

// Most headers fit into the first window, so that one read is enough.
constexpr qint64 firstWindow = 16 * 1024;
constexpr qint64 nextWindow = 64 * 1024;
constexpr qint64 packedStep = 32 * 1024;
// A header that inflates to more than this is no header.
constexpr qint64 inflatedLimit = 512 * 1024 * 1024;

}  // namespace

FileSource::FileSource(const QString& fileName) : m_file(fileName) {
    if (m_file.open(QIODevice::ReadOnly | QIODevice::Unbuffered)) m_size = m_file.size();
}

const uchar* FileSource::Load(qint64 position, qint64 length) {
    // Subtracting from the size avoids an overflow in position + length. A file that did not open
    // has size 0.
    if (position < 0 || length > m_size - position) return nullptr;
    const qint64 ahead = position == 0 ? firstWindow : ReadsAhead() ? nextWindow : length;
    const qint64 window = std::min(std::max(length, ahead), m_size - position);
    if (m_window.size() < window) m_window = QByteArray(window, Qt::Uninitialized);
    // The old window goes first, as the buffer may have moved and is about to be overwritten;
    // after a failed seek no stale bytes can be served.
    SetWindow(nullptr, 0, 0);
    if (m_file.pos() != position && !m_file.seek(position)) return nullptr;
    qint64 filled = 0;
    while (filled < window) {
        const qint64 n = m_file.read(m_window.data() + filled, window - filled);
        if (n <= 0) break;
        filled += n;
    }
    const auto* bytes = reinterpret_cast<const uchar*>(m_window.constData());
    SetWindow(bytes, position, filled);
    return filled >= length ? bytes : nullptr;
}

MemorySource::MemorySource(const QByteArray& image) : m_image(image) {
    SetWindow(reinterpret_cast<const uchar*>(m_image.constData()), 0, m_image.size());
}

struct InflatingSource::Stream {
    z_stream z{};
    bool isOpen = false;
};

InflatingSource::InflatingSource(HeaderSource& packed, qint64 position)
    : m_stream(std::make_unique<Stream>()), m_packed(packed), m_position(position) {
    // DICOM packs without the header of zlib.
    m_stream->isOpen = inflateInit2(&m_stream->z, -MAX_WBITS) == Z_OK;
}

InflatingSource::~InflatingSource() {
    inflateEnd(&m_stream->z);
}

const uchar* InflatingSource::Load(qint64 position, qint64 length) {
    if (position < 0 || length > inflatedLimit - position) return nullptr;
    while (m_bytes.size() < position + length)
        if (!InflateMore()) return nullptr;
    return reinterpret_cast<const uchar*>(m_bytes.constData()) + position;
}

bool InflatingSource::InflateMore() {
    if (!m_stream->isOpen) return false;
    // The input is halved until the packed source holds it: with 100 bytes left, and if zlib takes
    // them all, the calls pass 64, 32 and 4.
    qint64 available = packedStep;
    while (available > 0 && !m_packed.Holds(m_position, available)) available /= 2;
    const uchar* input = available > 0 ? m_packed.At(m_position, available) : nullptr;

    // When the input has ended, zlib can still hold the last bytes.
    uchar output[4 * packedStep];
    z_stream& z = m_stream->z;
    z.next_in = const_cast<uchar*>(input);
    z.avail_in = input ? uInt(available) : 0;
    z.next_out = output;
    z.avail_out = sizeof output;
    const int result = inflate(&z, Z_NO_FLUSH);
    // Input that zlib did not consume is offered again by the next call.
    if (input) m_position += available - z.avail_in;
    m_bytes.append(reinterpret_cast<const char*>(output), qsizetype(sizeof output - z.avail_out));
    // Appending can move the buffer, so the window must be set anew.
    SetWindow(reinterpret_cast<const uchar*>(m_bytes.constData()), 0, m_bytes.size());
    m_stream->isOpen = result == Z_OK;
    return result == Z_OK || result == Z_STREAM_END;
}
