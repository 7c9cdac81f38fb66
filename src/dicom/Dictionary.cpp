/*
 * Looks up data elements by tag in a table compiled into the program. Each tag becomes one 32-bit
 * number for a binary search, so the included table must stay ascending by group and then element,
 * or entries will be missed.
 */
#include "dicom/Dictionary.h"

#include <algorithm>

namespace {

constexpr DictionaryEntry entries[] = {
#include "dictionary.inc"
};

quint32 keyOf(const DictionaryEntry& entry) {
    return quint32(entry.group) << 16 | entry.element;
}

}  // namespace

std::span<const DictionaryEntry> DictionaryEntries() {
    return entries;
}

const DictionaryEntry* FindDictionaryEntry(int group, int element) {
    if (group < 0 || group > 0xFFFF || element < 0 || element > 0xFFFF) return nullptr;
    // Tag 6002,0010 is thus searched as 6000,0010, and the entry returned carries group 0x6000,
    // not the one asked for.
    if (group > 0x6000 && group <= 0x601E && group % 2 == 0) group = 0x6000;  // all overlay planes are alike
    const quint32 key = quint32(group) << 16 | quint32(element);
    const auto* found =
        std::lower_bound(std::begin(entries), std::end(entries), key,
                         [](const DictionaryEntry& entry, quint32 k) { return keyOf(entry) < k; });
    return found != std::end(entries) && keyOf(*found) == key ? found : nullptr;
}

void LookupDictionaryEntry(int group, int element, QString& name, QString& vr, QString& vm) {
    if (const DictionaryEntry* entry = FindDictionaryEntry(group, element)) {
        name = QString::fromLatin1(entry->keyword);
        vr = QString::fromLatin1(entry->vr);
        vm = QString::fromLatin1(entry->vm);
        return;
    }
    // In an even group the caller's text in name survives.
    if (group & 1) name = QStringLiteral("PrivateAttribute");
    vr = QStringLiteral("UN");
    vm = QStringLiteral("1");
}
