#include "codec/ObjectQuality.h"

#include <string_view>

bool ObjectQuality::isLossy() const {
    // Not every converter marks what it has made. These syntaxes have no lossless form.
    constexpr std::string_view baseline = "1.2.840.10008.1.2.4.50", extended = "1.2.840.10008.1.2.4.51";
    return lossyImageCompression.starts_with("01") || transferSyntax == baseline ||
           transferSyntax == extended;
}

bool ObjectQuality::isPoorerThan(const ObjectQuality& stored) const {
    return (isLossy() && !stored.isLossy()) || (bitsAllocated == 8 && stored.bitsAllocated == 16) ||
           reportVersion < stored.reportVersion;
}

bool MayTakePlace(const FileStructure::Result& object, const FileStructure::Result& stored,
                  const std::function<bool()>& isPoorer) {
    return !stored.isWhole() || (object.isWhole() && !isPoorer());
}
