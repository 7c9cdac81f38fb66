/*
 * Translates the image sort order between TSortDCMImage and the name that the custom settings hold
 * as text.
 */
#include "viewer/SortTypes.h"

#include "core/Config.h"

namespace {

// Indexed by the enum value, so the order must match TSortDCMImage.
constexpr const char* names[] = {"stNone",     "stInstanceNo",    "stAquisitionNo",    "stInstanceTime",
                                 "stSlicePos", "stRevInstanceNo", "stRevInstanceTime", "stRevSlicePos"};

QString& setting() {
    return TConfig::GetInstance()->GetInfo()->GetCustomSettings()->ImageSortOrder;
}

}  // namespace

// The name stAquisitionNo, like an unknown one, reads as stNone.
TSortDCMImage SortTypeOfSettings() {
    for (int type = stNone; type <= stRevSlicePos; ++type)
        if (type != stAquisitionNo && setting() == QLatin1String(names[type])) return TSortDCMImage(type);
    return stNone;
}

void KeepSortType(TSortDCMImage type) {
    setting() = QString::fromLatin1(names[type]);
}
