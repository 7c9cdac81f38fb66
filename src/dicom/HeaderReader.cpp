/*
 * Walks through the bytes of a DICOM file element by element and builds the tree of a header
 * object. Read finds the start, takes the meta information, settles byte order and VR form from
 * the first dataset element, and hands the rest to ReadElements. From there ReadElement,
 * ReadSequence and ReadItems call each other, one depth further for each nested sequence, and
 * Store puts plain values into the target. Positions travel as return values, but m_stopped is
 * shared, so a caller has to check it before it goes on from a returned position.
 */
#include "dicom/HeaderReader.h"

#include <QtEndian>
#include <algorithm>

#include "codec/FileStructure.h"
#include "dicom/Dictionary.h"
#include "dicom/ElementNumbers.h"
#include "dicom/HeaderState.h"

namespace {

constexpr int itemGroup = 0xFFFE, itemElement = 0xE000, itemEnd = 0xE00D, sequenceEnd = 0xE0DD;
constexpr TTagArray pixelData{0x7FE0, 0x0010};
constexpr TTagArray lutData{0x0028, 0x3006};
// The longest value that is taken into memory; documents of some hundred megabytes exist.
constexpr qint64 longestValue = qint64(1) << 30;

quint16 word(const uchar* bytes, bool bigEndian) {
    return bigEndian ? qFromBigEndian<quint16>(bytes) : qFromLittleEndian<quint16>(bytes);
}

quint32 longWord(const uchar* bytes, bool bigEndian) {
    return bigEndian ? qFromBigEndian<quint32>(bytes) : qFromLittleEndian<quint32>(bytes);
}

bool isAnyPixelData(TTagArray tag) {
    return tag.Group == pixelData.Group &&
           (tag.Element == 0x0008 || tag.Element == 0x0009 || tag.Element == 0x0010);
}

}  // namespace

void HeaderReader::ReadUpToPixels(TdcmHdrObj& header, const QString& fileName) {
    // The option has to be there before SetFileName, the call that reads the file.
    header.State().options.endsAtPixels = true;
    header.SetFileName(fileName);
}

HeaderReader::PixelPlace HeaderReader::Read(HeaderSource& source) {
    m_source = &source;
    const qint64 start = FindStart();
    if (start < 0) return m_pixels;
    const qint64 position = ReadMetaInformation(start);
    if (m_stopped) return m_pixels;

    // A UID of odd length is padded with a zero byte, which trimmed leaves in place; with it the
    // comparisons below would fail.
    const QByteArray transferSyntax =
        m_header.ReadTagValueAsANSIString({0x0002, 0x0010}).trimmed().replace('\0', QByteArray());
    // Some files only say that they are deflated: their dataset begins like any other.
    if (transferSyntax == "1.2.840.10008.1.2.1.99" && !HoldsExplicitElements(position, false)) {
        InflatingSource inflated(source, position);
        m_source = &inflated;
        ReadElements(m_header, 0, unknownEnd, DetectSyntax(0, transferSyntax), 0);
        // Positions in the inflated data mean nothing in the file, so the place is cleared. The
        // inflating source is a local object, and m_source must not point to it after the return.
        m_pixels.offset = m_pixels.size = 0;
        m_source = nullptr;
        return m_pixels;
    }
    ReadElements(m_header, position, unknownEnd, DetectSyntax(position, transferSyntax), 0);
    m_source = nullptr;
    return m_pixels;
}

// Returns where the elements begin: behind the preamble and "DICM". A dataset without them is only taken when
// it begins with one of the first groups; otherwise the result is -1.
qint64 HeaderReader::FindStart() {
    const auto isMark = [](const uchar* bytes) { return bytes && std::equal(bytes, bytes + 4, "DICM"); };
    if (isMark(m_source->At(128, 4))) return 132;
    if (isMark(m_source->At(0, 4))) return 4;
    const uchar* bytes = m_source->At(0, 2);
    if (!bytes) return -1;
    const int little = word(bytes, false);
    // A big-endian 0x0008 reads as 0x0800 in little endian, which is above 8, so the bytes are
    // read again the other way round and give 8.
    const int group = little > 8 ? word(bytes, true) : little;
    if (group <= 4 || group == 8) return 0;
    // Datasets cut out of a larger file sometimes begin with the last byte of the data before them.
    const uchar* next = m_source->At(1, 2);
    return next && word(next, false) == 8 && HoldsExplicitElements(1, false) ? 1 : -1;
}

qint64 HeaderReader::ReadMetaInformation(qint64 position) {
    // The meta information is always explicit little endian. It ends where the next group begins, since its
    // length is wrong or missing in some files.
    const Syntax syntax{false, true};
    Element element;
    while (!m_stopped && ReadElementHeader(position, syntax, element) && element.tag.Group == 0x0002)
        position = ReadElement(m_header, element, syntax, 0);
    return position;
}

bool HeaderReader::HoldsExplicitElements(qint64 position, bool bigEndian) {
    // An implicit element has the low half of its length where an explicit one has its VR: a
    // little-endian length of 10 gives the bytes 0A 00, which are no letters.
    const uchar* bytes = m_source->At(position, 8);
    return bytes && Vr(char(bytes[4]), char(bytes[5])).isKnown() && word(bytes, bigEndian) <= 0x7FE0;
}

HeaderReader::Syntax HeaderReader::DetectSyntax(qint64 position, const QByteArray& transferSyntax) {
    Syntax syntax{transferSyntax == "1.2.840.10008.1.2.2", transferSyntax != "1.2.840.10008.1.2"};
    const uchar* bytes = m_source->At(position, 8);
    if (!bytes) return syntax;
    // The transfer syntax is missing in old files and wrong in some, so the first element decides. A dataset
    // begins with one of the low groups, which reads as a high one in the wrong byte order.
    const int group = word(bytes, syntax.bigEndian), swapped = word(bytes, !syntax.bigEndian);
    // Group 0x0008 read in the wrong order gives 0x0800, which is above 0xFF and swaps back to
    // 0x0008, so the order is turned round. Other high groups leave it as it was.
    if (group > 0xFF && (swapped == 0x0004 || swapped == 0x0008 || swapped == 0x0010))
        syntax.bigEndian = !syntax.bigEndian;
    syntax.isExplicit = Vr(char(bytes[4]), char(bytes[5])).isKnown();
    return syntax;
}

bool HeaderReader::ReadElementHeader(qint64 position, Syntax syntax, Element& element) {
    const uchar* bytes = m_source->At(position, 8);
    if (!bytes) return false;
    // A small deflated file can hold so many elements of eight bytes that they would fill the memory.
    if (++m_elements > FileStructure::maxElements) {
        m_header.Notify(QStringLiteral("There are more elements than any image has; the rest is left out."));
        return false;
    }
    element.start = position;
    element.value = position + 8;
    element.tag = {word(bytes, syntax.bigEndian), word(bytes + 2, syntax.bigEndian)};
    element.length = longWord(bytes + 4, syntax.bigEndian);
    element.vr = {};
    // Items and end marks have a tag and a four-byte length but no VR, even among explicit
    // elements, so the length read above holds for them as for implicit elements.
    if (!syntax.isExplicit || element.tag.Group == itemGroup) return true;

    const Vr vr{char(bytes[4]), char(bytes[5])};
    if (vr == "??") {
        element.length = word(bytes + 6, syntax.bigEndian);
    } else if (!vr.isKnown()) {
        // An implicit element among explicit ones. Some devices write 13 for the length of a text of 10
        // characters.
        if (element.length == 13) element.length = 10;
    } else if (!vr.hasLongForm()) {
        element.vr = vr;
        element.length = word(bytes + 6, syntax.bigEndian);
    } else {
        // The long form has the VR, two unused bytes and a length of four bytes, so its header
        // takes 12 bytes instead of 8.
        const uchar* longer = m_source->At(position, 12);
        if (!longer) return false;
        element.vr = vr;
        element.value = position + 12;
        element.length = longWord(longer + 8, syntax.bigEndian);
    }
    return true;
}

qint64 HeaderReader::ReadElements(TdcmHdrObj& target, qint64 position, qint64 end, Syntax syntax, int depth) {
    Element element;
    while (!m_stopped && position < end) {
        // At depth 0 end is unknownEnd, so the loop ends here when the file is used up. Stopping
        // is then the normal end and no sign of damage.
        if (!ReadElementHeader(position, syntax, element)) return Stop();
        if (element.tag.Group == itemGroup) {
            if (element.tag.Element == itemEnd && target.isSequenceItem()) return element.value;
            // The item's own end is missing: its sequence deals with what follows.
            if (target.isSequenceItem()) return position;
            position = ReadStrayItem(element, syntax, depth);
        } else {
            position = ReadElement(target, element, syntax, depth);
        }
    }
    return position;
}

// Passes over an item where none belongs.
qint64 HeaderReader::ReadStrayItem(const Element& element, Syntax syntax, int depth) {
    if (element.tag.Element != itemElement) return element.value;
    m_header.Notify(QStringLiteral("Exception: Sequence item in dataset, but not in a sequence context."));
    if (element.length != undefinedLength) return element.value + element.length;
    if (depth >= maxDepth) return Stop();
    // Without a length the item's end can only be found by reading its elements. They go into an
    // object that is thrown away, and the role Item lets ReadElements stop at the item's end mark.
    TdcmHdrObj passedOver;
    passedOver.m_role = TdcmHdrObj::Role::Item;
    return ReadElements(passedOver, element.value, unknownEnd, syntax, depth + 1);
}

qint64 HeaderReader::ReadElement(TdcmHdrObj& target, const Element& element, Syntax syntax, int depth) {
    // Only pixel data of the dataset itself count as the picture. Those inside items, such as an
    // icon, are read below like other values.
    if (depth == 0 && isAnyPixelData(element.tag)) return ReadPixelData(target, element, syntax);

    const DictionaryEntry* entry = FindDictionaryEntry(element.tag.Group, element.tag.Element);
    Vr vr = VrOf(target, element, entry);
    if (element.length == undefinedLength)
        return element.tag == pixelData ? ReadFragments(target, element, syntax, true)
                                        : ReadSequence(target, element, syntax, depth);
    if (!m_source->Holds(element.value, element.length)) return Stop();
    // A sequence with a length is believed only when it is empty or begins with an item; otherwise
    // its bytes are kept as UN. Where the file itself says UN, the item is looked for in little
    // endian, the order in which ReadSequence reads such content.
    if (vr == "SQ") {
        if (element.length == 0 || BeginsWithItem(element.value, syntax.bigEndian && element.vr == "SQ"))
            return ReadSequence(target, element, syntax, depth);
        vr = "UN";
    } else if (vr == "UN" && element.length >= 8 && BeginsWithItem(element.value, false)) {
        const qint64 end = ReadSequence(target, element, syntax, depth);
        if (!m_stopped) return end;
        // The attempt at a sequence hit something unreadable, so parsing resumes and the bytes are
        // stored as a plain value. DeleteTag has to come before that, since Store drops a value
        // whose place already holds a sequence.
        m_stopped = false;
        target.DeleteTag(element.tag);  // these bytes only begin like a sequence
    }

    if (element.length > longestValue) {
        m_header.Notify(QStringLiteral("A value of %1 bytes is left out.").arg(element.length));
        return element.value + element.length;
    }

    const uchar* bytes = m_source->At(element.value, element.length);
    if (!bytes) return Stop();
    if (element.tag == lutData) vr = "OW";
    if (vr.numberSize()) {
        Store(target, element, vr, entry, NumbersToText(bytes, element.length, vr, syntax.bigEndian), syntax);
    } else {
        QByteArray value(reinterpret_cast<const char*>(bytes), element.length);
        if (syntax.bigEndian && vr.swapSize() > 1) SwapBytes(value, vr.swapSize());
        Store(target, element, vr, entry, std::move(value), syntax);
    }
    return element.value + element.length;
}

void HeaderReader::Store(TdcmHdrObj& target, const Element& element, Vr vr, const DictionaryEntry* entry,
                         QByteArray value, Syntax syntax) {
    // An element that comes twice keeps its last value, since the same place is filled again. A
    // sequence that is already there stays, and the plain value is dropped.
    TdcmHdrObj::Entry& place = target.Insert(TdcmHdrObj::KeyOf(element.tag));
    if (place.sequence) return;
    if (!place.tag) place.tag = std::make_unique<TdcmTag>();
    TdcmTag& tag = *place.tag;
    tag.SetTag(element.tag);
    tag.SetParent(&target);
    tag.SetDictionaryEntry(entry);
    tag.SetVR(vr);
    tag.SetLittleEndian(!syntax.bigEndian);
    tag.SetValue(std::move(value));
}

// The VR in the file, or the dictionary's for "UN" and for the suite's own private elements, whose VR is lost
// when another program stores them with implicit VR.
Vr HeaderReader::VrOf(const TdcmHdrObj& target, const Element& element, const DictionaryEntry* entry) const {
    // Element 0x0010 is left out, since in a private group it names the creator that
    // HasOwnPrivateCreator asks for.
    const bool isOwnPrivate = entry && element.tag.Group % 2 && element.tag.Element != 0x0010 &&
                              target.HasOwnPrivateCreator(element.tag.Group);
    if (!element.vr.isEmpty() && element.vr != "UN" && !isOwnPrivate) return element.vr;
    return target.ResolveVr(element.tag, entry);
}

bool HeaderReader::BeginsWithItem(qint64 position, bool bigEndian) {
    const uchar* bytes = m_source->At(position, 4);
    return bytes && word(bytes, bigEndian) == itemGroup &&
           (word(bytes + 2, bigEndian) == itemElement || word(bytes + 2, bigEndian) == sequenceEnd);
}

qint64 HeaderReader::ReadSequence(TdcmHdrObj& target, const Element& element, Syntax syntax, int depth) {
    const bool isUndefined = element.length == undefinedLength;
    // Content under UN is implicit little endian by the standard, whatever the rest of the file
    // uses. The test that follows skips eight bytes, the tag and length of the first item, to look
    // at its first element.
    if (element.vr == "UN") syntax = {false, false};
    // Some writers keep explicit elements inside a sequence that they call unknown.
    if (element.vr == "UN" && HoldsExplicitElements(element.value + 8, false)) syntax.isExplicit = true;
    // The limit bounds the recursion. With a length the sequence can be skipped; without one its
    // end is unknown, so the parser stops.
    if (depth >= maxDepth) {
        m_header.Notify(
            QStringLiteral("Sequences are nested more than %1 deep; the rest is left out.").arg(maxDepth));
        return isUndefined ? Stop() : element.value + element.length;
    }

    const uchar* first = isUndefined ? m_source->At(element.value, 4) : nullptr;
    const bool isEmpty = element.length == 0 || (first && word(first + 2, syntax.bigEndian) == sequenceEnd);
    const QString description = isEmpty ? QStringLiteral("Empty sequence with explicit length 0")
                                : isUndefined
                                    ? QStringLiteral("Sequence with undefined length")
                                    : QStringLiteral("Sequence with explicit length %1").arg(element.length);
    TdcmHdrObj* sequence = target.AddSequence(element.tag, description);
    if (!sequence) return isUndefined ? Stop() : element.value + element.length;
    const qint64 end = isUndefined ? unknownEnd : element.value + element.length;
    const qint64 position = ReadItems(*sequence, element.value, end, syntax, depth + 1);
    // With a length, the next element begins at end even if the items broke off earlier, so a
    // missing mark inside does not shift what follows. Without one, position is where ReadItems
    // left off.
    return isUndefined || m_stopped ? position : end;
}

qint64 HeaderReader::ReadItems(TdcmHdrObj& sequence, qint64 position, qint64 end, Syntax syntax, int depth) {
    Element element;
    while (!m_stopped && position < end) {
        if (!ReadElementHeader(position, syntax, element)) return Stop();
        if (element.tag == TTagArray{itemGroup, sequenceEnd}) return element.value;
        // An item with a length can still be followed by an end mark; it is skipped so that the
        // next item is found.
        if (element.tag == TTagArray{itemGroup, itemEnd}) {
            position = element.value;
            continue;
        }
        if (element.tag != TTagArray{itemGroup, itemElement})
            return position;  // the sequence's end is missing

        TdcmHdrObj* item = sequence.AddItem();
        item->m_itemPosition = position;
        if (element.length == undefinedLength) {
            position = ReadElements(*item, element.value, end, syntax, depth);
        } else {
            // An item cannot reach beyond its sequence: with end at 500 and the value at 480, a
            // length of 100 is cut to 20 bytes. Reading goes on at itemsEnd wherever ReadElements
            // left off.
            const qint64 itemsEnd = std::min(end, element.value + element.length);
            ReadElements(*item, element.value, itemsEnd, syntax, depth);
            position = itemsEnd;
        }
    }
    return position;
}

qint64 HeaderReader::ReadPixelData(TdcmHdrObj& target, const Element& element, Syntax syntax) {
    const DictionaryEntry* entry = FindDictionaryEntry(element.tag.Group, element.tag.Element);
    const Vr vr = VrOf(target, element, entry);
    if (element.tag == pixelData) m_pixels.offset = element.value;
    if (element.length == undefinedLength)
        return ReadFragments(target, element, syntax, m_options.readPixelData);
    if (element.tag == pixelData) m_pixels.size = element.length;

    // The size of a frame comes from elements already in the target. This works because elements
    // stand in ascending order, with group 0x0028 before the pixels.
    const qint64 kept = std::min<qint64>(element.length, FirstFrameSize(target));
    if (!m_options.readPixelData || kept > longestValue) {
        Store(target, element, vr, entry, TdcmHdrObj::PixelPlaceholder, syntax);
        // Nothing of use follows the pixels. In a deflated file passing over them would inflate them all.
        return m_source->IsInflated() || m_options.endsAtPixels ? Stop() : element.value + element.length;
    }
    const uchar* bytes = m_source->At(element.value, kept);
    if (!bytes) return Stop();
    m_pixels.shortened = kept < element.length;
    QByteArray value(reinterpret_cast<const char*>(bytes), kept);
    if (syntax.bigEndian) SwapBytes(value, PixelSwapSize(target, vr));
    Store(target, element, vr, entry, std::move(value), syntax);
    return element.value + element.length;
}

int HeaderReader::PixelSwapSize(const TdcmHdrObj& header, Vr vr) {
    // OW leaves the unit open: it is two bytes, or four when 32 bits are allocated for a sample.
    if (vr != "OW") return vr.swapSize();
    return header.ReadTagValue(0x0028, 0x0100).toInt() == 32 ? 4 : 2;
}

// How many bytes firstFrameOnly keeps of the pixels: all, unless there are several plain frames.
qint64 HeaderReader::FirstFrameSize(const TdcmHdrObj& target) const {
    const auto number = [&](int element) { return target.ReadTagValue(0x0028, element).toLongLong(); };
    // YBR pictures can share colour samples between neighbouring pixels, so the product below
    // could be larger than their frame.
    const bool isPlain = number(0x0008) > 1 && !target.ReadTagValue(0x0028, 0x0004).contains("YBR");
    if (!m_options.firstFrameOnly || !isPlain) return unknownEnd;
    // The limits keep damaged numbers from overflowing the product, and missing ones give 0. 512
    // rows and columns with 16 bits and one sample make 512 * 512 * ((16 + 7) / 8) * 1 = 524288
    // bytes.
    const qint64 rows = std::clamp<qint64>(number(0x0010), 0, 0xFFFF),
                 columns = std::clamp<qint64>(number(0x0011), 0, 0xFFFF);
    return rows * columns * ((std::clamp<qint64>(number(0x0100), 0, 64) + 7) / 8) *
           std::clamp<qint64>(number(0x0002), 0, 4);
}

// Compressed pixel data: a sequence whose items hold bytes instead of elements.
qint64 HeaderReader::ReadFragments(TdcmHdrObj& target, const Element& pixels, Syntax syntax, bool keep) {
    TdcmHdrObj* sequence = target.AddSequence(pixels.tag, QStringLiteral("Sequence with undefined length"),
                                              QStringLiteral("PixelSequence"));
    if (!sequence || m_source->IsInflated() || (m_options.endsAtPixels && !keep)) return Stop();
    // Nothing returns between here and the call that switches reading ahead on again, so the
    // source does not stay in this state.
    m_source->SetReadsAhead(false);
    qint64 position = pixels.value;
    Element element;
    while (ReadElementHeader(position, syntax, element) && element.tag == TTagArray{itemGroup, itemElement} &&
           m_source->Holds(element.value, element.length)) {
        TdcmHdrObj* item = sequence->AddItem();
        item->m_itemPosition = position;
        const uchar* bytes = keep ? m_source->At(element.value, element.length) : nullptr;
        if (bytes)
            item->m_fragment = QByteArray(reinterpret_cast<const char*>(bytes), element.length);
        else
            item->m_description = QStringLiteral("Pixel data not displayed");
        position = element.value + element.length;
    }
    m_source->SetReadsAhead(true);
    // When no further header can be read, element still holds what the last round left in it, so
    // this test also catches a file that breaks off before the end mark.
    if (element.tag != TTagArray{itemGroup, sequenceEnd}) return Stop();
    // Fragments inside items do not count; only a complete sequence in the dataset itself sets the
    // flag.
    m_pixels.isWholeSequence |= &target == &m_header;
    return element.value;
}
