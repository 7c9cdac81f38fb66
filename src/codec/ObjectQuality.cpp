/*
 * Decides whether a received object may replace a stored one. The constructor takes from a header
 * what speaks for lossy pixels, the bits allocated and a version for reports; isPoorerThan
 * compares two such records, and MayTakePlace adds whether the files are whole.
 */
#include "codec/ObjectQuality.h"

#include <string_view>

ObjectQuality::ObjectQuality(const std::string& transferSyntax, const Value& value) {
    // Not every converter marks what it has made. These syntaxes have no lossless form.
    constexpr std::string_view baseline = "1.2.840.10008.1.2.4.50", extended = "1.2.840.10008.1.2.4.51";
    const std::string lossyImageCompression = value(0x0028, 0x2110);
    m_isLossy =
        lossyImageCompression.starts_with("01") || transferSyntax == baseline || transferSyntax == extended;
    m_bitsAllocated = value(0x0028, 0x0100);

    constexpr std::string_view textReport = "1.2.840.10008.5.1.4.1.1.88.11";
    const std::string sopClass = value(0x0008, 0x0016), privateCreator = value(0x0071, 0x0010);
    m_isOwnReport = sopClass == textReport && privateCreator == "ORV_TESSARO";
    const std::string verificationFlag = value(0x0040, 0xA493), date = value(0x0008, 0x0023),
                      time = value(0x0008, 0x0033);
    // Compared as text, the flag counts first: UNVERIFIED sorts before VERIFIED, so a verified
    // report outranks an unverified one of a later date. Date and time decide between equal flags.
    m_reportVersion = verificationFlag + date + time;
}

// One reason is enough. Equal versions are not poorer, and a missing bit depth never counts
// against an object.
bool ObjectQuality::isPoorerThan(const ObjectQuality& stored) const {
    return (m_isLossy && !stored.m_isLossy) || (m_bitsAllocated == "8" && stored.m_bitsAllocated == "16") ||
           ((m_isOwnReport || stored.m_isOwnReport) && m_reportVersion < stored.m_reportVersion);
}

bool MayTakePlace(const FileStructure::Result& object, const FileStructure::Result& stored,
                  const std::function<bool()>& isPoorer) {
    return !stored.isWhole() || (object.isWhole() && !isPoorer());
}
