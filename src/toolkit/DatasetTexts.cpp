// Texts, converted by the suite's own character sets. DCMTK's conversion lacks Japanese on Debian, and fails
// at umlauts in files that name no set.
#include <vector>

#include "toolkit/Dataset.h"
#include "toolkit/Texts.h"

namespace {

// Gives all values with their backslashes, since a set with code extensions needs every term. A
// missing attribute gives an empty string, which callers take as no set named.
std::string characterSetOf(DcmItem& item) {
    OFString value;
    item.findAndGetOFStringArray(DCM_SpecificCharacterSet, value);
    return value.c_str();
}

// The findings in this suite's presentation states are UTF-8 in any character set.
const DcmTagKey findings(0x0071, 0x0120);

bool isAffected(DcmElement& element) {
    return DcmVR(element.getVR()).isAffectedBySpecificCharacterSet() && element.getTag() != findings;
}

CharacterSets::Text kindOf(DcmElement& element) {
    return CharacterSets::kindOf(DcmVR(element.getVR()).getVRName());
}

// The escape byte counts as not plain because ISO 2022 text, Japanese for example, can consist of
// 7-bit bytes only and still mean other characters after an escape sequence.
bool isPlain(const std::string& bytes) {
    for (const char byte : bytes)
        if (byte & 0x80 || byte == 0x1B) return false;
    return true;
}

// The character set of an element: that of its own item, else of the nearest object around it. The stack of a
// search leaves out the object that was searched.
std::string nearestCharacterSet(const DcmStack& found, DcmItem& searched) {
    // Element 0 of the stack is the found element itself, so the walk starts at 1 and goes
    // outwards. For a text in an item of a sequence, 1 is the item and 2 the sequence, which the
    // cast passes over. An item whose set is present but empty ends the walk too.
    for (unsigned long i = 1; i < found.card(); ++i) {
        auto* holder = dynamic_cast<DcmItem*>(found.elem(i));
        if (holder && holder->tagExists(DCM_SpecificCharacterSet)) return characterSetOf(*holder);
    }
    return characterSetOf(searched);
}

// Collects the changes of a conversion first, so that the object stays as it was when one text does not fit.
class Conversion {
public:
    Conversion(std::string target, bool transliterate, bool updateCharset)
        : m_target(std::move(target)),
          m_to(this->m_target),
          m_transliterate(transliterate),
          m_updateCharset(updateCharset) {}

    // Walks the elements in depth and only notes what would change. Returns false at the first
    // text that does not fit; elements without affected text count as fitting.
    bool collect(DcmItem& item, const CharacterSets& from) {
        for (unsigned long i = 0; i < item.card(); ++i) {
            DcmElement& element = *item.getElement(i);
            const bool isFitting = element.ident() == EVR_SQ
                                       ? collectItems(static_cast<DcmSequenceOfItems&>(element), from)
                                       : !isAffected(element) || collectText(element, from);
            if (!isFitting) return false;
        }
        return true;
    }

    // To be called only after collect has returned true, and before the object changes otherwise,
    // since the changes hold bare pointers to its elements.
    OFCondition apply(DcmItem& top) {
        for (const Change& change : m_changes) {
            const OFCondition result =
                change.element->putString(change.bytes.c_str(), Uint32(change.bytes.size()));
            if (result.bad()) return result;
        }
        if (!m_updateCharset) return EC_Normal;
        // Items that named a set of their own must name the new one, or their converted bytes
        // would be read by the old. Items without one follow the object around them.
        for (DcmItem* item : m_itemsWithSet) name(*item);
        return name(top);
    }

private:
    struct Change {
        DcmElement* element;
        std::string bytes;
    };

    // An empty target leaves the attribute in place without a value.
    OFCondition name(DcmItem& item) const {
        if (m_target.empty()) return item.insertEmptyElement(DCM_SpecificCharacterSet);
        return item.putAndInsertString(DCM_SpecificCharacterSet, m_target.c_str());
    }

    bool collectItems(DcmSequenceOfItems& sequence, const CharacterSets& from) {
        for (unsigned long i = 0; i < sequence.card(); ++i) {
            DcmItem& item = *sequence.getItem(i);
            const bool hasOwn = item.tagExists(DCM_SpecificCharacterSet);
            if (hasOwn) m_itemsWithSet.push_back(&item);
            // An item's own set replaces the inherited one for everything inside it, until a
            // deeper item names another. The temporary lives until collect returns.
            if (!collect(item, hasOwn ? CharacterSets(characterSetOf(item)) : from)) return false;
        }
        return true;
    }

    bool collectText(DcmElement& element, const CharacterSets& from) {
        char* raw = nullptr;
        Uint32 length = 0;
        // An element without a string value has nothing to convert, so it must not make the whole
        // conversion fail.
        if (element.getString(raw, length).bad() || !raw) return true;
        const std::string bytes(raw, length);
        if (isPlain(bytes)) return true;
        // The text takes the way from its old bytes over UTF-16 and UTF-8 to the target set. The
        // kind of the element goes along in both directions.
        const std::string text = CharacterSets::utf8(from.toLikelyUtf16(bytes, kindOf(element)));
        auto converted = m_to.fromUtf8(text, kindOf(element));
        // The looser conversion is tried only after the exact one has failed, so texts that fit
        // are never altered by it.
        if (!converted && m_transliterate) converted = m_to.fromUtf8Similar(text, kindOf(element));
        if (!converted) return false;
        m_changes.push_back({&element, std::move(*converted)});
        return true;
    }

    // Must stay declared before m_to, which is built from it: members are initialised in the order
    // of their declaration.
    std::string m_target;
    CharacterSets m_to;
    bool m_transliterate, m_updateCharset;
    std::vector<Change> m_changes;
    std::vector<DcmItem*> m_itemsWithSet;
};

OFCondition convertTexts(DcmItem& item, const std::string& from, const std::string& to, bool transliterate,
                         bool updateCharset) {
    Conversion conversion(to, transliterate, updateCharset);
    if (!conversion.collect(item, CharacterSets(from)))
        return OFCondition(OFM_dcmdata, 1003, OF_error, "A text does not fit the character set");
    return conversion.apply(item);
}

}  // namespace

// Returns the bytes as stored, without conversion. They are kept in m_bytes because found ends
// with the lambda; the next call overwrites them.
bool Dataset::FindAndGetAnsiString(std::uint16_t G, std::uint16_t E, const char*& value, bool searchIntoSub) {
    return run([&]() -> OFCondition {
        OFString found;
        const OFCondition result = holderOf(G).findAndGetOFStringArray(DcmTagKey(G, E), found, searchIntoSub);
        if (result.bad()) return result;
        m_bytes = found.c_str();
        value = m_bytes.c_str();
        return result;
    });
}

bool Dataset::FindAndGetString(std::uint16_t G, std::uint16_t E, const char16_t*& value, bool searchIntoSub) {
    return run([&]() -> OFCondition {
        DcmStack stack;
        // Searches with a stack, rather than by findAndGetOFStringArray, because
        // nearestCharacterSet needs the items around the hit to choose the set.
        OFCondition result = holderOf(G).search(DcmTagKey(G, E), stack, ESM_fromHere, searchIntoSub);
        if (result.bad()) return result;
        auto& element = static_cast<DcmElement&>(*stack.top());
        OFString found;
        result = element.getOFStringArray(found);
        if (result.bad()) return result;
        const CharacterSets sets(isPlain(found.c_str()) ? std::string()
                                                        : nearestCharacterSet(stack, *m_root));
        m_text = sets.toLikelyUtf16(std::string_view(found.data(), found.size()), kindOf(element));
        value = m_text.c_str();
        return result;
    });
}

OFCondition Dataset::put(const DcmTag& tag, const std::string& value, bool replaceOld) {
    DcmItem& holder = holderOf(tag.getGroup());
    DcmElement* existing = nullptr;
    DcmTag known = tag;
    // Private elements keep the value representation that they came with.
    if (tag.getEVR() == EVR_UN && holder.findAndGetElement(tag, existing).good())
        known.setVR(existing->getTag().getVR());
    return holder.putAndInsertString(known, value.c_str(), Uint32(value.size()), replaceOld);
}

// A null value is written as an empty text. The bytes go in as given, so they must already be in
// the object's character set.
bool Dataset::PutAndInsertAnsiString(std::uint16_t G, std::uint16_t E, const char* value, bool replaceOld) {
    return run([&] { return put(DcmTag(G, E), value ? value : "", replaceOld); });
}

bool Dataset::PutAndInsertString(std::uint16_t G, std::uint16_t E, const char16_t* value,
                                 const char16_t* charset, bool replaceOld) {
    return run([&]() -> OFCondition {
        const std::string wanted = fromCaller(value);
        const DcmTag tag(G, E);
        if (isPlain(wanted)) return put(tag, wanted, replaceOld);
        std::string terms = characterSetOf(*m_root);
        const bool isUnnamed = terms.empty();
        // The caller's charset counts only when the object names none: with ISO_IR 100 in the
        // object and ISO_IR 192 passed, the text is encoded in ISO_IR 100. Otherwise the new text
        // would not match the set that the object names.
        if (isUnnamed) terms = fromCaller(charset);
        const auto encoded =
            CharacterSets(terms).fromUtf8(wanted, CharacterSets::kindOf(DcmVR(tag.getEVR()).getVRName()));
        // Returns before anything is written, so the old value stays.
        if (!encoded)
            return OFCondition(OFM_dcmdata, 1003, OF_error, "A text does not fit the character set");
        const OFCondition result = put(tag, *encoded, replaceOld);
        // Nobody could read the text again if the object did not name its set.
        if (result.good() && isUnnamed)
            return m_root->putAndInsertString(DCM_SpecificCharacterSet, terms.c_str());
        return result;
    });
}

bool Dataset::IsAffectedBySpecificCharacterSet() {
    return m_root->isAffectedBySpecificCharacterSet();
}

// The given source set holds for the object and for items that name none; items with their own set
// are still read by that. Without updateCharset the bytes change but the named sets stay.
bool Dataset::ConvertCharacterSetFromTo(const char16_t* fromCharset, const char16_t* toCharset,
                                        bool transliterate, bool updateCharset) {
    return run([&] {
        return convertTexts(*m_root, fromCaller(fromCharset), fromCaller(toCharset), transliterate,
                            updateCharset);
    });
}

// With ignoreCharset the object's own set is treated as unnamed, though items that name one keep
// using it. The new set is entered in the object in either case.
bool Dataset::ConvertCharacterSetTo(const char16_t* toCharset, bool transliterate, bool ignoreCharset) {
    return run([&] {
        const std::string from = ignoreCharset ? std::string() : characterSetOf(*m_root);
        return convertTexts(*m_root, from, fromCaller(toCharset), transliterate, true);
    });
}

// ISO_IR 192 is DICOM's term for UTF-8. Transliteration stays off, so a text that fails the exact
// conversion stops the whole change.
bool Dataset::ConvertToUtf8() {
    return ConvertCharacterSetTo(u"ISO_IR 192", false, false);
}
