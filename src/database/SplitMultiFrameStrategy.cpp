/*
 * Divides the frames of a multi-frame file into sub-sequences. SplitMultiFrameObject reads time,
 * stack and slice position of each frame from a header and reduces them to a list of start frames.
 * SplitSeries needs no header: it takes the starts recorded with each image and writes out the
 * frame references between them. Frame numbers count from 1 in both, and a file without usable
 * dimensions stays one sequence.
 */
#include "core/Logger.h"
#include "database/SplitSeriesStrategy.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/Tags.h"

namespace {

struct TDimensionIndexRecord {
    int TemporalPositionIndex, StackID, InStackPositionNumber;  // -1 when absent
};

int numberOf(const TdcmHdrObj& item, TTagArray tag) {
    bool ok = false;
    const int number = item.ReadTagValue(tag).toInt(&ok);
    return ok ? number : -1;
}

// The dimension values of each frame. Empty when the file has none, or when some are missing, which is
// logged.
std::vector<TDimensionIndexRecord> readDimensions(const TdcmHdrObj& header) {
    const TdcmHdrObj* frames = header.GetObject({0x5200, 0x9230}).sequence;
    std::vector<TDimensionIndexRecord> dimensions;
    QStringList stacks;
    for (int i = 1; frames && i <= frames->ItemsCount(); ++i) {
        const TdcmHdrObj* content = frames->GetSequenceItem(i)->GetSubSequenceItem({0x0020, 0x9111}, 1);
        if (!content) {
            TLogger::getInstance()->LogError(
                QStringLiteral(
                    "The DICOM file %1.dcm lacks a 'Frame Content Sequence' (0020,9111) in item %2 of the "
                    "'Per Frame Functional Groups Sequence' (5200,9230). Please ensure DICOM compliance by "
                    "including all type 1 required data elements.")
                    .arg(header.ReadTagValue(Tag::SOPInstanceUID))
                    .arg(i));
            // One missing item discards the values read so far, so the file stays undivided
            // instead of being divided by part of its frames.
            return {};
        }
        const QString stack = content->ReadTagValue({0x0020, 0x9056}).toLower();
        if (!stack.isEmpty() && !stacks.contains(stack)) stacks.append(stack);
        // The stack becomes the index of its name in order of first appearance, so the name has to
        // be in the list before this lookup. An empty name gives -1.
        dimensions.push_back({numberOf(*content, {0x0020, 0x9128}), int(stacks.indexOf(stack)),
                              numberOf(*content, {0x0020, 0x9057})});
    }
    return dimensions;
}

// Five frames of one slice at times 1 to 5 first give five starts. As 5 is less than 2 * 5, a
// second pass without time follows and leaves only frame 1. That pass cannot start a third,
// because byTime is then false.
std::vector<int> findStarts(const std::vector<TDimensionIndexRecord>& frames, bool byTime = true) {
    std::vector<int> starts = {1};
    if (frames.size() < 2) return starts;
    // The first two frames tell which way the stack runs. Positions 3, 2, 1, 3, 2, 1 give
    // direction -1 and steps 1, 1, -2, 1, 1, so a new sequence starts at frame 4.
    const int direction = frames[1].InStackPositionNumber < frames[0].InStackPositionNumber ? -1 : 1;
    for (size_t i = 1; i < frames.size(); ++i) {
        const TDimensionIndexRecord &before = frames[i - 1], &frame = frames[i];
        const int step = (frame.InStackPositionNumber - before.InStackPositionNumber) * direction;
        const bool isLater = byTime && frame.TemporalPositionIndex != before.TemporalPositionIndex;
        if (isLater || frame.StackID != before.StackID || step < 0) starts.push_back(int(i) + 1);
    }
    // One slice that is taken again and again is a film, not a phase for each of its frames.
    if (byTime && frames.size() < 2 * starts.size()) return findStarts(frames, false);
    // A sub-sequence for each frame would leave nothing to scroll.
    if (starts.size() == frames.size()) starts = {1};
    return starts;
}

}  // namespace

QList<QStringList> TSplitMultiFrameStrategy::SplitSeries(TSeries& Series,
                                                         const QStringList& SOPInstUIDs) const {
    QList<QStringList> sequences;
    for (const QString& uid : SOPInstUIDs) {
        TImage* image = Series.Images.value(uid);
        if (!image) continue;
        std::vector<int> starts = image->SequenceStarts;
        if (starts.empty()) starts = {1};
        for (size_t i = 0; i < starts.size(); ++i) {
            // The end is exclusive: starts 1 and 4 in a file of 6 frames give frames 1 to 3 and 4
            // to 6.
            const int end = i + 1 < starts.size() ? starts[i + 1] : image->FrameCount() + 1;
            QStringList sequence;
            for (int frame = starts[i]; frame < end; ++frame)
                sequence.append(uid + ".dcm#FRM" + QString::number(frame));
            if (!sequence.isEmpty()) sequences.append(sequence);
        }
    }
    return sequences;
}

std::vector<int> TSplitMultiFrameStrategy::SplitMultiFrameObject(const TdcmHdrObj& header) {
    return findStarts(readDimensions(header));
}
