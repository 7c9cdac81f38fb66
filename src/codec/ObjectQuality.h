#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "codec/FileStructure.h"

/// What a header says of how much its pixels have kept of the original, and of which version a report is.
/// Archives and discs hand out lossy copies and former texts under the original's own UIDs.
class ObjectQuality {
public:
    /// Returns an element of the header as text, without blanks at its ends. Empty when it is absent.
    using Value = std::function<std::string(std::uint16_t group, std::uint16_t element)>;
    /// `transferSyntax`: the UID of the syntax in which the object came.
    ObjectQuality(const std::string& transferSyntax, const Value& value);

    /// Whether this object has kept less of the original than the stored one of the same UIDs, or is a former
    /// report. The stored one must then not be replaced.
    bool isPoorerThan(const ObjectQuality& stored) const;

private:
    bool m_isLossy;
    std::string m_bitsAllocated;
    bool m_isOwnReport;  ///< whether this suite has made it
    /// Verification flag, date and time. They only grow in reports of this suite, so they decide when one of
    /// two versions is such a report. Others can correct their own without a later date, or take its
    /// verification back.
    std::string m_reportVersion;
};

/// Whether an object may replace a stored one of the same UIDs, wherever it comes from. A damaged one is
/// always replaced, a complete one only by another that is complete and not poorer. isPoorer is called last.
bool MayTakePlace(const FileStructure::Result& object, const FileStructure::Result& stored,
                  const std::function<bool()>& isPoorer);
