// Typed access to values, by DCMTK's operations of the same names.
#include "toolkit/Dataset.h"

namespace {

// Private elements have no value representation in the dictionary, so an existing element keeps its own.
DcmTag tagFor(DcmItem& holder, std::uint16_t group, std::uint16_t element) {
    // Returns the tag to write with. The dictionary's representation wins where there is one;
    // otherwise that of the element in holder is taken over. A private element that came as US is
    // thus written as US again, while one that does not exist yet stays UN. Only holder itself is
    // searched, not its sequences.
    DcmTag tag(group, element);
    DcmElement* existing = nullptr;
    if (tag.getEVR() == EVR_UN && holder.findAndGetElement(tag, existing).good())
        tag.setVR(existing->getTag().getVR());
    return tag;
}

// The common signature of DCMTK's array getters, so that one readArray serves all value types. The
// getter's element type must be exactly Value.
template <typename Value>
using ReadArray = OFCondition (DcmItem::*)(const DcmTagKey&, const Value*&, unsigned long*, OFBool);

template <typename Value>
OFCondition readArray(DcmItem& holder, ReadArray<Value> read, const DcmTagKey& tag, const Value*& array,
                      std::uint32_t& length, bool searchIntoSub) {
    // DCMTK writes an unsigned long, which has 64 bits on Linux, so the caller's 32-bit length
    // cannot be passed directly. It is set on success only and otherwise keeps what the caller had
    // in it.
    unsigned long count = 0;
    const OFCondition result = (holder.*read)(tag, array, &count, searchIntoSub);
    if (result.good()) length = std::uint32_t(count);
    return result;
}

// Creates the element where needed, so it takes a tag and the flag for replacing.
template <typename Value>
using PutInserted = OFCondition (DcmItem::*)(const DcmTag&, Value, unsigned long, OFBool);
// Works on an element that is already there, so it needs the value and its position only.
template <typename Value>
using PutValue = OFCondition (DcmElement::*)(Value, unsigned long);

// Writes one value. DCMTK's insertion makes a new element, and would lose the other values of the existing
// one.
template <typename Value>
OFCondition putValue(DcmItem& holder, PutInserted<Value> insert, PutValue<Value> put, const DcmTag& tag,
                     Value value, std::uint32_t position, bool replaceOld) {
    // With the values 10, 20, 30 in the element, writing 25 at position 1 gives 10, 25, 30,
    // because the element is changed in place. Position 0 always goes through the insertion: with
    // replaceOld the element then holds the new value alone, and the 20 and 30 are gone. Writing a
    // list therefore starts at 0 and goes upwards.
    DcmElement* existing = nullptr;
    if (position > 0 && replaceOld && holder.findAndGetElement(tag, existing).good())
        return (existing->*put)(value, position);
    // Also reached when the element is missing or must not be replaced; DCMTK then decides whether
    // the position and the existing element allow the insertion.
    return (holder.*insert)(tag, value, position, replaceOld);
}

}  // namespace

// The position counts from 0, here and in the other getters of single values. holderOf chooses the
// object by the group, and run turns DCMTK's condition into the returned bool.
bool Dataset::FindAndGetUint8(std::uint16_t G, std::uint16_t E, std::uint8_t& value, std::uint32_t pos,
                              bool searchIntoSub) {
    return run([&] { return holderOf(G).findAndGetUint8(DcmTagKey(G, E), value, pos, searchIntoSub); });
}

bool Dataset::FindAndGetUint16(std::uint16_t G, std::uint16_t E, std::uint16_t& value, std::uint32_t pos,
                               bool searchIntoSub) {
    return run([&] { return holderOf(G).findAndGetUint16(DcmTagKey(G, E), value, pos, searchIntoSub); });
}

// The type asked for has to suit the element: DCMTK reports an error for a representation that
// cannot deliver it, and the call returns false.
bool Dataset::FindAndGetUint32(std::uint16_t G, std::uint16_t E, std::uint32_t& value, std::uint32_t pos,
                               bool searchIntoSub) {
    return run([&] { return holderOf(G).findAndGetUint32(DcmTagKey(G, E), value, pos, searchIntoSub); });
}

bool Dataset::FindAndGetSint16(std::uint16_t G, std::uint16_t E, std::int16_t& value, std::uint32_t pos,
                               bool searchIntoSub) {
    return run([&] { return holderOf(G).findAndGetSint16(DcmTagKey(G, E), value, pos, searchIntoSub); });
}

// DCMTK also parses integer strings (IS) for this getter, so it serves numbers stored as text.
bool Dataset::FindAndGetSint32(std::uint16_t G, std::uint16_t E, std::int32_t& value, std::uint32_t pos,
                               bool searchIntoSub) {
    return run([&] { return holderOf(G).findAndGetSint32(DcmTagKey(G, E), value, pos, searchIntoSub); });
}

bool Dataset::FindAndGetFloat32(std::uint16_t G, std::uint16_t E, float& value, std::uint32_t pos,
                                bool searchIntoSub) {
    return run([&] { return holderOf(G).findAndGetFloat32(DcmTagKey(G, E), value, pos, searchIntoSub); });
}

// Decimal strings (DS) can be read this way too; DCMTK parses the value at the given position.
bool Dataset::FindAndGetFloat64(std::uint16_t G, std::uint16_t E, double& value, std::uint32_t pos,
                                bool searchIntoSub) {
    return run([&] { return holderOf(G).findAndGetFloat64(DcmTagKey(G, E), value, pos, searchIntoSub); });
}

// The array is not copied: arr points into the element's own storage. It must not be freed by the
// caller, and must not be used after the element has been changed or removed.
bool Dataset::FindAndGetUint8Array(std::uint16_t G, std::uint16_t E, const std::uint8_t*& arr,
                                   std::uint32_t& arrLen, bool searchIntoSub) {
    return run([&] {
        return readArray(holderOf(G), &DcmItem::findAndGetUint8Array, DcmTagKey(G, E), arr, arrLen,
                         searchIntoSub);
    });
}

// The length counts values, not bytes: 6 bytes of 16-bit values give 3.
bool Dataset::FindAndGetUint16Array(std::uint16_t G, std::uint16_t E, const std::uint16_t*& arr,
                                    std::uint32_t& arrLen, bool searchIntoSub) {
    return run([&] {
        return readArray(holderOf(G), &DcmItem::findAndGetUint16Array, DcmTagKey(G, E), arr, arrLen,
                         searchIntoSub);
    });
}

bool Dataset::FindAndGetUint32Array(std::uint16_t G, std::uint16_t E, const std::uint32_t*& arr,
                                    std::uint32_t& arrLen, bool searchIntoSub) {
    return run([&] {
        return readArray(holderOf(G), &DcmItem::findAndGetUint32Array, DcmTagKey(G, E), arr, arrLen,
                         searchIntoSub);
    });
}

bool Dataset::FindAndGetSint16Array(std::uint16_t G, std::uint16_t E, const std::int16_t*& arr,
                                    std::uint32_t& arrLen, bool searchIntoSub) {
    return run([&] {
        return readArray(holderOf(G), &DcmItem::findAndGetSint16Array, DcmTagKey(G, E), arr, arrLen,
                         searchIntoSub);
    });
}

bool Dataset::FindAndGetSint32Array(std::uint16_t G, std::uint16_t E, const std::int32_t*& arr,
                                    std::uint32_t& arrLen, bool searchIntoSub) {
    return run([&] {
        return readArray(holderOf(G), &DcmItem::findAndGetSint32Array, DcmTagKey(G, E), arr, arrLen,
                         searchIntoSub);
    });
}

// As with the other arrays, arrLen means something only when the call returns true.
bool Dataset::FindAndGetFloat32Array(std::uint16_t G, std::uint16_t E, const float*& arr,
                                     std::uint32_t& arrLen, bool searchIntoSub) {
    return run([&] {
        return readArray(holderOf(G), &DcmItem::findAndGetFloat32Array, DcmTagKey(G, E), arr, arrLen,
                         searchIntoSub);
    });
}

// Points at doubles as they are stored, so unlike FindAndGetFloat64 it does not parse decimal
// strings.
bool Dataset::FindAndGetFloat64Array(std::uint16_t G, std::uint16_t E, const double*& arr,
                                     std::uint32_t& arrLen, bool searchIntoSub) {
    return run([&] {
        return readArray(holderOf(G), &DcmItem::findAndGetFloat64Array, DcmTagKey(G, E), arr, arrLen,
                         searchIntoSub);
    });
}

// The tag passes through tagFor first, so that putValue sees the representation of an existing
// private element. Both uses of holderOf get the same group, so the element is looked up in the
// object that is then written.
bool Dataset::PutAndInsertUint16(std::uint16_t G, std::uint16_t E, std::uint16_t value, std::uint32_t pos,
                                 bool replaceOld) {
    return run([&] {
        return putValue<std::uint16_t>(holderOf(G), &DcmItem::putAndInsertUint16, &DcmElement::putUint16,
                                       tagFor(holderOf(G), G, E), value, pos, replaceOld);
    });
}

bool Dataset::PutAndInsertUint32(std::uint16_t G, std::uint16_t E, std::uint32_t value, std::uint32_t pos,
                                 bool replaceOld) {
    return run([&] {
        return putValue<std::uint32_t>(holderOf(G), &DcmItem::putAndInsertUint32, &DcmElement::putUint32,
                                       tagFor(holderOf(G), G, E), value, pos, replaceOld);
    });
}

// The explicit template argument fixes the value type that both member pointers must have, which
// catches a mismatched pair when compiling.
bool Dataset::PutAndInsertSint16(std::uint16_t G, std::uint16_t E, std::int16_t value, std::uint32_t pos,
                                 bool replaceOld) {
    return run([&] {
        return putValue<std::int16_t>(holderOf(G), &DcmItem::putAndInsertSint16, &DcmElement::putSint16,
                                      tagFor(holderOf(G), G, E), value, pos, replaceOld);
    });
}

bool Dataset::PutAndInsertSint32(std::uint16_t G, std::uint16_t E, std::int32_t value, std::uint32_t pos,
                                 bool replaceOld) {
    return run([&] {
        return putValue<std::int32_t>(holderOf(G), &DcmItem::putAndInsertSint32, &DcmElement::putSint32,
                                      tagFor(holderOf(G), G, E), value, pos, replaceOld);
    });
}

bool Dataset::PutAndInsertFloat32(std::uint16_t G, std::uint16_t E, float value, std::uint32_t pos,
                                  bool replaceOld) {
    return run([&] {
        return putValue<float>(holderOf(G), &DcmItem::putAndInsertFloat32, &DcmElement::putFloat32,
                               tagFor(holderOf(G), G, E), value, pos, replaceOld);
    });
}

// A position above 0 keeps the other doubles of the element only together with replaceOld, since
// putValue changes it in place on that condition alone.
bool Dataset::PutAndInsertFloat64(std::uint16_t G, std::uint16_t E, double value, std::uint32_t pos,
                                  bool replaceOld) {
    return run([&] {
        return putValue<double>(holderOf(G), &DcmItem::putAndInsertFloat64, &DcmElement::putFloat64,
                                tagFor(holderOf(G), G, E), value, pos, replaceOld);
    });
}

// An array brings all values at once, so there is no position and no need for putValue: with
// replaceOld the old content is replaced as a whole. DCMTK copies the values, and the caller keeps
// its array.
bool Dataset::PutAndInsertUint8Array(std::uint16_t G, std::uint16_t E, const std::uint8_t* arr,
                                     std::uint32_t arrLen, bool replaceOld) {
    return run([&] {
        return holderOf(G).putAndInsertUint8Array(tagFor(holderOf(G), G, E), arr, arrLen, replaceOld);
    });
}

// The length counts 16-bit values, so 3 stands for 6 bytes.
bool Dataset::PutAndInsertUint16Array(std::uint16_t G, std::uint16_t E, const std::uint16_t* arr,
                                      std::uint32_t arrLen, bool replaceOld) {
    return run([&] {
        return holderOf(G).putAndInsertUint16Array(tagFor(holderOf(G), G, E), arr, arrLen, replaceOld);
    });
}

bool Dataset::PutAndInsertSint16Array(std::uint16_t G, std::uint16_t E, const std::int16_t* arr,
                                      std::uint32_t arrLen, bool replaceOld) {
    return run([&] {
        return holderOf(G).putAndInsertSint16Array(tagFor(holderOf(G), G, E), arr, arrLen, replaceOld);
    });
}

// tagFor matters here as well: without it an existing private element would be replaced by one of
// unknown representation, or the call would be refused.
bool Dataset::PutAndInsertFloat32Array(std::uint16_t G, std::uint16_t E, const float* arr,
                                       std::uint32_t arrLen, bool replaceOld) {
    return run([&] {
        return holderOf(G).putAndInsertFloat32Array(tagFor(holderOf(G), G, E), arr, arrLen, replaceOld);
    });
}

// The length counts doubles, so 3 stands for 24 bytes.
bool Dataset::PutAndInsertFloat64Array(std::uint16_t G, std::uint16_t E, const double* arr,
                                       std::uint32_t arrLen, bool replaceOld) {
    return run([&] {
        return holderOf(G).putAndInsertFloat64Array(tagFor(holderOf(G), G, E), arr, arrLen, replaceOld);
    });
}
