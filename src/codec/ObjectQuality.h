#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "codec/FileStructure.h"

/// What a header says of how much its pixels have kept of the original, and of which version a report is.
/// Archives and discs hand out lossy copies and former texts under the original's own UIDs.
struct ObjectQuality {
    std::string lossyImageCompression;  ///< the element's value
    std::string transferSyntax;         ///< UID of the syntax in which the object came
    std::int64_t bitsAllocated = 0;
    /// Of a text report made by this suite: verification flag, date and time, which only grow. Others can
    /// correct a report without a later date, or take its verification back.
    std::string reportVersion;

    /// Whether this object has kept less of the original than the stored one of the same UIDs, or is a former
    /// report. The stored one must then not be replaced.
    bool isPoorerThan(const ObjectQuality& stored) const;

private:
    bool isLossy() const;
};

/// Whether an object may replace a stored one of the same UIDs, wherever it comes from. A damaged one is
/// always replaced, a complete one only by another that is complete and not poorer. isPoorer is called last.
bool MayTakePlace(const FileStructure::Result& object, const FileStructure::Result& stored,
                  const std::function<bool()>& isPoorer);
