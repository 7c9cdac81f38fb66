#pragma once

#include <QList>
#include <QStringList>

#include "database/StudyRecords.h"

class TdcmHdrObj;

/// Divides a series that holds several acquisitions into sub-sequences, each scrolled on its own.
class ISplitSeriesStrategy {
public:
    virtual ~ISplitSeriesStrategy() = default;
    /// SOPInstUIDs: the images of the series in display order; those that the cache lacks are passed over.
    /// Which image belongs to which sub-sequence, and the order of the sub-sequences, do not depend on that
    /// order.
    virtual QList<QStringList> SplitSeries(TSeries& Series, const QStringList& SOPInstUIDs) const = 0;
};

/// Divides a series by echo, repetition time, diffusion, temporal position and trigger time. While the parts
/// would hold fewer than two images on average, the value that differs most often is left out: time series of
/// one slice stay together. The sub-sequence with the lowest instance number comes first. Entries are SOP
/// instance UIDs.
class TSplitSingleFrameStrategy : public ISplitSeriesStrategy {
public:
    QList<QStringList> SplitSeries(TSeries& Series, const QStringList& SOPInstUIDs) const override;
};

/// Divides each file by itself, at its SequenceStarts. Entries are frame references, "SOP UID.dcm#FRMn".
class TSplitMultiFrameStrategy : public ISplitSeriesStrategy {
public:
    QList<QStringList> SplitSeries(TSeries& Series, const QStringList& SOPInstUIDs) const override;

    /// The frames at which the sub-sequences of a file begin: where temporal position or stack change, or the
    /// position in the stack runs backwards. At least one.
    static std::vector<int> SplitMultiFrameObject(const TdcmHdrObj& header);
};
