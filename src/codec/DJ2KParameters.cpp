/*
 * Sets up the codec settings, where each constructor fills what its direction needs and leaves the
 * rest at the header's defaults, and compares two requested ratios.
 */
#include "codec/DJ2KParameters.h"

#include <cstring>

DJ2KCodecParameter::DJ2KCodecParameter(E_UIDCreation uidCreation, Uint32 planarConfiguration,
                                       bool ignoreOffsetTable)
    : uidCreation(uidCreation),
      planarConfiguration(planarConfiguration),
      ignoreOffsetTable(ignoreOffsetTable) {}

DJ2KCodecParameter::DJ2KCodecParameter(bool preferCookedEncoding, Uint32 fragmentSize, bool createOffsetTable,
                                       E_UIDCreation uidCreation, bool convertToSC)
    : fragmentSize(fragmentSize),
      createOffsetTable(createOffsetTable),
      preferCookedEncoding(preferCookedEncoding),
      uidCreation(uidCreation),
      convertToSC(convertToSC) {}

// The class names are compared first, because the cast is valid only if the other object is of
// this class too.
OFBool DJ2KRepresentationParameter::operator==(const DcmRepresentationParameter& other) const {
    return std::strcmp(other.className(), className()) == 0 &&
           static_cast<const DJ2KRepresentationParameter&>(other).m_ratio == m_ratio;
}
