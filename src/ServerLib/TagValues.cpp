/*
 * Turns the raw text of an element into UTF-16 by the character set of its item. GetTagValueW also
 * trims it and takes the kind of text from the element's VR.
 */
#include "ServerLib/TagValues.h"

#include <dcmtk/dcmdata/dctk.h>

#include "codec/CharacterSets.h"

namespace {

std::string trimmed(const OFString& text) {
    const size_t first = text.find_first_not_of(' ');
    if (first == OFString_npos) return {};
    // For "  AB " the first letter is at 2 and the last at 3, so the length is 3 - 2 + 1 = 2.
    return std::string(text.c_str() + first, text.find_last_not_of(' ') - first + 1);
}

std::u16string converted(DcmItem* item, const std::string& value, CharacterSets::Text kind) {
    if (value.empty()) return {};
    if (!item) return CharacterSets::utf16(value);
    OFString characterSet;
    // When the item names no character set, the string stays empty and is passed on so.
    item->findAndGetOFStringArray(DCM_SpecificCharacterSet, characterSet);
    return CharacterSets(characterSet.c_str()).toLikelyUtf16(value, kind);
}

}  // namespace

std::u16string GetTagValueW(DcmItem* item, const DcmTagKey& tag, const std::u16string& defaultValue,
                            bool searchIntoSub) {
    if (!item || tag == DCM_UndefinedTagKey) return defaultValue;
    OFString value;
    if (item->findAndGetOFStringArray(tag, value, searchIntoSub).bad()) return defaultValue;
    return converted(item, trimmed(value), CharacterSets::kindOf(DcmTag(tag).getVRName()));
}

std::u16string ConvertToUnicode(DcmItem* item, const std::string& value) {
    return converted(item, value, CharacterSets::Text::Values);
}
