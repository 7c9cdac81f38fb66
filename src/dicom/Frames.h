#pragma once

/// A picture and what the header says about it, always in the same layout, however a file stores colours,
/// overlays and the values of single frames. TdcmHdrObj (dicom/DcmHdrObj.h) delivers these types.

#include <QByteArray>
#include <QString>
#include <limits>
#include <memory>
#include <vector>

/// Names one picture: a file and one of its frames, counted from 1. Its text form is "FILE" or "FILE#FRMn".
struct FrameKey {
    QString file;
    int frame = 1;

    /// Reads the text form. Without "#FRM" and one to nine digits at its end it names the first frame.
    static FrameKey parse(const QString& text);
    QString text(int frameCount) const;  ///< the plain file name when frameCount < 2
    bool operator==(const FrameKey&) const = default;
};

/// The number of frames to believe when an object claims so many: damaged and made-up headers claim any
/// number. At least 1, and no more than the file has room for. `room` and `smallestFrame` have the same unit,
/// usually bytes.
int BelievableFrames(qint64 claimed, qint64 room = std::numeric_limits<qint64>::max(),
                     qint64 smallestFrame = 10);

/// A decoded frame. Never changed once made, so that threads can share it.
struct PixelFrame {
    int columns = 0, rows = 0;
    int samples = 1;        ///< 1, or 3 for red, green and blue
    int bitsAllocated = 8;  ///< 8 or 16; 16 only with one sample
    int bitsStored = 8;
    bool isSigned = false;
    int shift = 0;                ///< the file's values are 2^shift times as large
    int lowest = 0, highest = 0;  ///< the range of the stored values, without padding
    QByteArray bytes;             ///< row by row; numbers of two bytes as the processor has them
    QByteArray overlay;           ///< 255 where an overlay has a mark, else 0; empty without overlays

    /// The stored value of one sample; the caller keeps x, y and sample within the frame.
    int value(int x, int y, int sample = 0) const {
        const qsizetype i = (qsizetype(y) * columns + x) * samples + sample;
        if (bitsAllocated == 8) return quint8(bytes[i]);
        const quint16 word = reinterpret_cast<const quint16*>(bytes.constData())[i];
        return isSigned ? qint16(word) : word;
    }
};
using PixelFramePtr = std::shared_ptr<const PixelFrame>;

/// A table that maps values: the first modality or VOI LUT of an object.
struct ValueTable {
    /// The value to which the first entry belongs; can be below 0.
    int first = 0;
    int bits = 8;  ///< bits that the highest entry needs, at least 8
    std::vector<quint16> entries;

    int at(double value) const;  ///< beyond an end: the entry at that end
};

/// What the header says of one frame. Texts are as in the file, values joined by "\"; empty when absent.
struct FrameInfo {
    QString orientation, position;
    QString pixelSpacing, sliceThickness, sliceLocation;
    double windowCenter = 0, windowWidth = 0;  ///< width 0 or below: no window
    QString voiFunction;
    double slope = 1, intercept = 0;
    QString rescaleType;  ///< the unit of the values, as the file names it: "HU"
    std::shared_ptr<const ValueTable> modalityTable, voiTable;
    QString stackId, acquisitionTime;
    int inStackPosition = -1, temporalPosition = -1;
};
using FrameTable = std::shared_ptr<const std::vector<FrameInfo>>;

/// The one way from a stored value to Hounsfield or any other unit, for picture, read-outs and tables alike.
double ModalityValue(const PixelFrame& frame, const FrameInfo& info, int stored);
