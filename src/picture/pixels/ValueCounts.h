#pragma once

#include <vector>

#include "dicom/Frames.h"

/// How often each stored value occurs in parts of a frame of one sample. Counting is quick; what follows from
/// the values is then worked out once for each value, not for each pixel.
class ValueCounts {
public:
    explicit ValueCounts(const PixelFrame& frame)
        : frame(frame), lowest(frame.isSigned ? -32768 : 0), counts(frame.bitsAllocated == 8 ? 256 : 65536) {}

    /// The pixels of a row from one column to before another.
    void Add(int row, int from, int to) {
        const qsizetype begin = qsizetype(row) * frame.columns;
        if (frame.bitsAllocated == 8)
            add<quint8>(begin + from, begin + to);
        else if (frame.isSigned)
            add<qint16>(begin + from, begin + to);
        else
            add<quint16>(begin + from, begin + to);
    }

    /// Calls use(value, count) for each stored value that occurs, from the lowest to the highest.
    template <class Use>
    void ForEach(const Use& use) const {
        for (size_t i = 0; i < counts.size(); ++i)
            if (counts[i] > 0) use(int(i) + lowest, qint64(counts[i]));
    }

private:
    template <class Sample>
    void add(qsizetype from, qsizetype to) {
        const auto* samples = reinterpret_cast<const Sample*>(frame.bytes.constData());
        for (qsizetype i = from; i < to; ++i) ++counts[size_t(samples[i] - lowest)];
    }

    const PixelFrame& frame;
    const int lowest;
    std::vector<quint32> counts;
};
