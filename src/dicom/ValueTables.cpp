/*
 * Reads lookup tables from a header: a table of values from a sequence item, and a colour palette
 * from three channels. Both begin with a descriptor, which tells how many entries to expect, which
 * pixel value the first one belongs to and how wide they are. Palette channels can also be stored
 * in segments, which SegmentReader unfolds. Without entries the result is null, so a table that is
 * returned has at least one.
 */
#include "dicom/ValueTables.h"

#include <QtEndian>
#include <algorithm>
#include <bit>

namespace {

struct Descriptor {
    int count = 0;
    int first = 0;
    int bits = 0;
};

// Number of entries (0 stands for 65536), first value mapped, bits of an entry. The first two can have been
// read with a wrong sign, since one VR serves both, so only their bits count.
Descriptor readDescriptor(const TdcmHdrObj& object, TTagArray tag, bool canBeNegative) {
    const auto number = [&](int segment) { return object.ReadTagValue(tag, segment).toInt(); };
    const quint16 count = quint16(number(1)), first = quint16(number(2));
    // A first value of -1000 that was read as 64536 becomes -1000 again through qint16.
    return {count ? count : 65536, canBeNegative ? qint16(first) : first, number(3)};
}

std::vector<quint16> words(const QByteArray& bytes) {
    // An odd byte at the end is ignored.
    std::vector<quint16> result(size_t(bytes.size() / 2));
    for (size_t i = 0; i < result.size(); ++i)
        result[i] = qFromLittleEndian<quint16>(bytes.constData() + 2 * i);
    return result;
}

// Tables of 8-bit entries are stored as words or packed into half the space.
std::vector<quint16> readEntries(const QByteArray& bytes, const Descriptor& descriptor) {
    std::vector<quint16> entries;
    // For 256 entries of 8 bits, 512 bytes are read as words and 256 as single bytes. Wider
    // entries are words even when the table is too short.
    if (bytes.size() >= 2 * descriptor.count || descriptor.bits > 8)
        entries = words(bytes);
    else
        std::transform(bytes.begin(), bytes.end(), std::back_inserter(entries),
                       [](char c) { return quint8(c); });
    // Drops surplus entries, such as a padding byte.
    if (entries.size() > size_t(descriptor.count)) entries.resize(size_t(descriptor.count));
    return entries;
}

// Reads a table stored in segments. Each begins with its type: 0, n and n values; 1, n and the end of a line
// of n values from the value before; 2, n and the place (low word, high word) of n segments to repeat.
class SegmentReader {
public:
    // Keeps only a reference, so the data must outlive the reader.
    SegmentReader(const std::vector<quint16>& data, size_t limit) : m_data(data), m_limit(limit) {}

    std::vector<quint16> Read() {
        // A segment that is cut off or of unknown type gives the end as the next place, which
        // stops the loop; what was read before stays.
        for (size_t at = 0; at < m_data.size() && m_result.size() < m_limit;) at = ReadSegment(at, true);
        return std::move(m_result);
    }

private:
    // Appends one segment to the result and returns the index of the next.
    size_t ReadSegment(size_t at, bool mayRefer) {
        const size_t end = m_data.size();
        if (at + 2 > end) return end;
        const size_t count = m_data[at + 1];
        switch (m_data[at]) {
            case 0:
                if (at + 2 + count > end) return end;
                m_result.insert(m_result.end(), m_data.begin() + at + 2, m_data.begin() + at + 2 + count);
                return at + 2 + count;
            case 1:
                if (at + 3 > end) return end;
                AppendLine(count, m_data[at + 2]);
                return at + 3;
            case 2: {
                // A repeated segment may not refer to others in turn, so the recursion is never
                // deeper than one level.
                if (at + 4 > end || !mayRefer) return end;
                // The place counts bytes, the index words: low word 16 and high word 0 lead to
                // word 8.
                size_t source = (size_t(m_data[at + 3]) << 16 | m_data[at + 2]) / 2;
                for (size_t i = 0; i < count && source < end && m_result.size() < m_limit; ++i)
                    source = ReadSegment(source, false);
                // Goes on behind the reference itself, not behind the segments it repeated.
                return at + 4;
            }
            default:
                return end;
        }
    }

    // After a 10, four values to 30 give 15, 20, 25 and 30. Without a value before, the line is
    // flat. The product needs 64 bits, and a count of 0 never reaches the division.
    void AppendLine(size_t count, int to) {
        const int from = m_result.empty() ? to : m_result.back();
        for (size_t i = 1; i <= count; ++i)
            m_result.push_back(quint16(from + (to - from) * qint64(i) / qint64(count)));
    }

    const std::vector<quint16>& m_data;
    const size_t m_limit;
    std::vector<quint16> m_result;
};

std::vector<quint16> readChannel(const TdcmHdrObj& object, int channel, Descriptor& descriptor) {
    descriptor =
        readDescriptor(object, {0x0028, 0x1101 + channel}, object.ReadTagValue(0x0028, 0x0103) == "1");
    const QByteArray plain = object.ReadTagValueAsANSIString({0x0028, 0x1201 + channel});
    // A plain table takes precedence; segments are read only when it is missing or empty.
    if (!plain.isEmpty()) return readEntries(plain, descriptor);
    const std::vector<quint16> segments = words(object.ReadTagValueAsANSIString({0x0028, 0x1221 + channel}));
    return SegmentReader(segments, size_t(descriptor.count)).Read();
}

}  // namespace

std::shared_ptr<const ValueTable> ReadValueTable(const TdcmHdrObj& object, TTagArray sequence,
                                                 bool canBeNegative) {
    const TdcmHdrObj* item = object.GetSubSequenceItem(sequence, 1);
    if (!item) return nullptr;
    const Descriptor descriptor = readDescriptor(*item, {0x0028, 0x3002}, canBeNegative);
    auto table = std::make_shared<ValueTable>();
    table->first = descriptor.first;
    table->entries = readEntries(item->ReadTagValueAsANSIString({0x0028, 0x3006}), descriptor);
    if (table->entries.empty()) return nullptr;
    const quint16 highest = *std::max_element(table->entries.begin(), table->entries.end());
    // The width comes from the highest entry, not from the descriptor: 4095 gives 12 bits, 200
    // gives the minimum of 8.
    table->bits = std::max(8, int(std::bit_width(highest)));
    return table;
}

std::shared_ptr<const ColorPalette> ColorPalette::Read(const TdcmHdrObj& object) {
    Descriptor descriptor;
    std::vector<quint16> channels[3];
    // Each channel overwrites the descriptor, so the first value used below is that of the last
    // channel.
    for (int i = 0; i < 3; ++i) channels[i] = readChannel(object, i, descriptor);
    // The shortest channel sets the length, so that one index fits all three.
    const size_t count = std::min({channels[0].size(), channels[1].size(), channels[2].size()});
    if (count == 0) return nullptr;

    // Some objects announce 16 bits and hold values of 8.
    const bool isWide = std::any_of(std::begin(channels), std::end(channels), [](const auto& channel) {
        // max_element has a value to return here, since a count above 0 means that no channel is
        // empty.
        return *std::max_element(channel.begin(), channel.end()) > 255;
    });
    auto palette = std::make_shared<ColorPalette>();
    palette->first = descriptor.first;
    std::vector<quint8>* results[] = {&palette->red, &palette->green, &palette->blue};
    // One wide channel is enough to shift all three by 8 bits, which keeps their proportions.
    for (int i = 0; i < 3; ++i)
        for (size_t k = 0; k < count; ++k)
            results[i]->push_back(quint8(isWide ? channels[i][k] >> 8 : channels[i][k]));
    return palette;
}

size_t ColorPalette::Place(int value) const {
    // Values outside the table get its nearest end: with first 10 and 256 entries, 5 gives 0 and
    // 300 gives 255. The palette must not be empty, or the upper bound would be -1.
    return size_t(std::clamp<qint64>(qint64(value) - first, 0, qint64(red.size()) - 1));
}
