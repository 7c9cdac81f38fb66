#pragma once

#include <QString>
#include <span>

/// The data dictionary: the keyword, VR and VM of 2,152 elements. The table is generated from dictionary.txt.
/// Besides the standard's VRs it has "xs" (US or SS), "ox" (OB or OW) and "na" (none).
struct DictionaryEntry {
    quint16 group;
    quint16 element;
    const char* keyword;
    const char* vr;
    const char* vm;
};

/// All entries, ascending by group and element.
std::span<const DictionaryEntry> DictionaryEntries();

/// Null when the table has no entry for exactly this tag. Allocates nothing.
const DictionaryEntry* FindDictionaryEntry(int group, int element);

/// An unknown tag gives VR "UN" and VM "1"; its name becomes "PrivateAttribute" in an odd group and else
/// stays.
void LookupDictionaryEntry(int group, int element, QString& name, QString& vr, QString& vm);
