// Walking through the elements of a header object with a position that it remembers.
#include <algorithm>

#include "dicom/DcmHdrObj.h"

// The first entry of this group or a later one.
size_t TdcmHdrObj::GroupBegin(int group) const {
    // The binary search needs the entries sorted by key, with the group in the upper 16 bits. With
    // the groups 0008, 0010 and 0028, asking for 0011 finds the start of 0028, and asking for 0029
    // gives the number of entries.
    const auto place = std::lower_bound(m_entries.begin(), m_entries.end(), KeyOf({group, 0}),
                                        [](const Entry& entry, quint32 key) { return entry.key < key; });
    return size_t(place - m_entries.begin());
}

int TdcmHdrObj::GroupCount() const {
    // Equal groups are neighbours in the sorted entries, so counting the changes of group is
    // enough.
    int count = 0;
    for (size_t i = 0; i < m_entries.size(); ++i)
        count += i == 0 || m_entries[i].key >> 16 != m_entries[i - 1].key >> 16;
    return count;
}

QString TdcmHdrObj::GotoFirstGroup() {
    if (m_entries.empty()) return {};
    m_currentGroup = m_entries.front().Tag().Group;
    return FormatTagKey(m_currentGroup);
}

QString TdcmHdrObj::GotoNextGroup() {
    // The position in the new group is its first element, which GotoNextTag relies on.
    m_currentElement = 0;
    const size_t next = GroupBegin(m_currentGroup + 1);
    // FFFF is the highest group number, so the search for the one after it must not count.
    if (m_currentGroup == 0xFFFF || next >= m_entries.size()) return {};
    m_currentGroup = m_entries[next].Tag().Group;
    return FormatTagKey(m_currentGroup);
}

QString TdcmHdrObj::GotoFirstElement() {
    if (m_currentGroup < 0) GotoFirstGroup();
    const size_t first = GroupBegin(m_currentGroup);
    if (m_currentGroup < 0 || first >= m_entries.size() || m_entries[first].Tag().Group != m_currentGroup)
        return {};
    m_currentElement = 0;
    return FormatTagKey(m_entries[first].Tag().Element);
}

// m_currentElement is an index within the group, not an element number. In a group of three
// entries, index 2 leads to an entry of another group or to the end; the result is then empty and
// the position stays.
QString TdcmHdrObj::GotoNextElement() {
    if (m_currentGroup < 0 || m_currentElement < 0) return {};
    const size_t next = GroupBegin(m_currentGroup) + size_t(m_currentElement) + 1;
    if (next >= m_entries.size() || m_entries[next].Tag().Group != m_currentGroup) return {};
    ++m_currentElement;
    return FormatTagKey(m_entries[next].Tag().Element);
}

// The group has to be set first, as GotoFirstElement looks only inside the current group.
bool TdcmHdrObj::GotoFirstTag() {
    return !GotoFirstGroup().isEmpty() && !GotoFirstElement().isEmpty();
}

// The next group is tried only when the current one has no further element.
bool TdcmHdrObj::GotoNextTag() {
    return !GotoNextElement().isEmpty() || !GotoNextGroup().isEmpty();
}

bool TdcmHdrObj::GotoFirstTag(int& group, int& element) {
    return GotoFirstTag() && CurrentTag(group, element);
}

bool TdcmHdrObj::GotoNextTag(int& group, int& element) {
    return GotoNextTag() && CurrentTag(group, element);
}

bool TdcmHdrObj::GotoTag(TTagArray tag) {
    const size_t first = GroupBegin(tag.Group);
    if (first >= m_entries.size() || m_entries[first].Tag().Group != tag.Group) return false;
    m_currentGroup = tag.Group;
    const Entry* found = Find(tag);
    // Turns the place among all entries into the index within the group.
    if (found) m_currentElement = int(found - &m_entries[first]);
    return found;
}

// The place is worked out anew from group and index at each call, since a stored pointer would not
// survive a change of the entries. Null when the index lies beyond the group.
const TdcmHdrObj::Entry* TdcmHdrObj::CurrentEntry() const {
    if (m_currentGroup < 0 || m_currentElement < 0) return nullptr;
    const size_t place = GroupBegin(m_currentGroup) + size_t(m_currentElement);
    return place < m_entries.size() && m_entries[place].Tag().Group == m_currentGroup ? &m_entries[place]
                                                                                      : nullptr;
}

bool TdcmHdrObj::CurrentTag(int& group, int& element) const {
    const Entry* entry = CurrentEntry();
    if (!entry) return false;
    group = entry->Tag().Group;
    element = entry->Tag().Element;
    return true;
}

ElementRef TdcmHdrObj::GetCurrentObject() const {
    const Entry* entry = CurrentEntry();
    return entry ? ElementRef{entry->tag.get(), entry->sequence.get()} : ElementRef{};
}

int TdcmHdrObj::GetCurrentGroup() const {
    return m_entries.empty() ? -1 : m_currentGroup;
}

bool TdcmHdrObj::DeleteCurrentTag() {
    const Entry* entry = CurrentEntry();
    if (!entry) return false;
    // The entry pointer must not be used after this call. The index stays, so it now means the
    // element that followed the deleted one.
    DeleteTag(entry->Tag());
    const size_t begin = GroupBegin(m_currentGroup);
    if (begin < m_entries.size() && m_entries[begin].Tag().Group == m_currentGroup) return true;
    // The deleted element was the last one in its group. The position moves to the next group, or else to the
    // last one.
    m_currentElement = 0;
    // If group 0010 is emptied between 0008 and 0028, begin is the start of 0028. If 0028 is
    // emptied, begin equals the size, and the minimum picks the last entry, of group 0010.
    m_currentGroup = m_entries.empty() ? -1 : m_entries[std::min(begin, m_entries.size() - 1)].Tag().Group;
    return true;
}
