#pragma once

#include <vector>

#include "dicom/Frames.h"

/// How often each stored value occurs in parts of a frame of one sample. Counting is quick; what follows from
/// the values is then worked out once for each value, not for each pixel.
class ValueCounts {
public:
    explicit ValueCounts(const PixelFrame& frame)
        : m_frame(frame),
          m_lowest(frame.isSigned ? -32768 : 0),
          m_counts(frame.bitsAllocated == 8 ? 256 : 65536) {}

    /// Counts the pixels of a row from column `from` to before `to`.
    void Add(int row, int from, int to) {
        const qsizetype begin = qsizetype(row) * m_frame.columns;
        if (m_frame.bitsAllocated == 8)
            add<quint8>(begin + from, begin + to);
        else if (m_frame.isSigned)
            add<qint16>(begin + from, begin + to);
        else
            add<quint16>(begin + from, begin + to);
    }

    /// Calls use(value, count) for each stored value that occurs, from the lowest to the highest.
    template <class Use>
    void ForEach(const Use& use) const {
        for (size_t i = 0; i < m_counts.size(); ++i)
            if (m_counts[i] > 0) use(int(i) + m_lowest, qint64(m_counts[i]));
    }

private:
    template <class Sample>
    void add(qsizetype from, qsizetype to) {
        const auto* samples = reinterpret_cast<const Sample*>(m_frame.bytes.constData());
        for (qsizetype i = from; i < to; ++i) ++m_counts[size_t(samples[i] - m_lowest)];
    }

    const PixelFrame& m_frame;
    const int m_lowest;
    std::vector<quint32> m_counts;
};
