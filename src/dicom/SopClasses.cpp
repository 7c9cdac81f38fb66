/*
 * Looks up well-known UIDs in a table built in at compile time and sorts SOP classes into kinds by
 * their UID. The two class tests compare only what follows the common storage root; the name
 * lookup compares whole UIDs.
 */
#include "dicom/SopClasses.h"

#include <algorithm>

#include "dicom/SopClassNames.h"

namespace {

struct NamedUid {
    const char* name;
    const char* uid;
};

constexpr NamedUid uids[] = {
#include "sopclasses.inc"
};

// The UIDs without `storageRoot`, with which each of them begins.
constexpr const char* multiFrameClasses[] = {
    "2.1",      "2.2",    "3",      "3.1",      "4.1",      "4.3",      "4.4",      "5",
    "6.2",      "7.1",    "7.2",    "7.3",      "7.4",      "12.1",     "12.1.1",   "12.2",
    "12.2.1",   "13.1.1", "13.1.2", "13.1.3",   "13.1.4",   "13.1.5",   "14.1",     "14.2",
    "20",       "30",     "66.4",   "77.1.1.1", "77.1.2.1", "77.1.4.1", "77.1.5.1", "77.1.5.2",
    "77.1.5.4", "77.1.6", "128.1",  "130",      "481.1",
};
constexpr QLatin1StringView storageRoot("1.2.840.10008.5.1.4.1.1.");

}  // namespace

QString SOPClassUIDToName(const QString& uid) {
    // A linear search: the first row with the UID wins.
    for (const NamedUid& row : uids)
        if (uid == QLatin1StringView(row.uid)) return QString::fromLatin1(row.name);
    return uid;
}

bool IsMultiFrameSOPClass(const QString& sopClassUid) {
    // This check must come before the root is cut off, since mid() would shorten a foreign UID
    // just the same.
    if (!sopClassUid.startsWith(storageRoot)) return false;
    const QStringView rest = QStringView(sopClassUid).mid(storageRoot.size());
    return std::any_of(std::begin(multiFrameClasses), std::end(multiFrameClasses),
                       [&](const char* entry) { return rest == QLatin1StringView(entry); });
}

bool IsSRSOPClass(const QString& sopClassUid) {
    // The final dot keeps out a number that merely begins with 88.
    return sopClassUid.startsWith(storageRoot + QLatin1StringView("88."));
}
