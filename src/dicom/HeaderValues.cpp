// The values of a header object as people and other rooms read them, and its dump.
#include "dicom/DcmHdrObj.h"
#include "dicom/EncodedTexts.h"

// A sequence has no VR or VM of its own here, so it reports SQ and 1. When nothing is found, the
// three strings keep what the caller had in them.
bool TdcmHdrObj::ReadTag(TTagArray tag, QString& name, QString& vr, QString& vm) const {
    const ElementRef found = GetObject(tag);
    if (found.tag) {
        name = found.tag->Name();
        vr = found.tag->VR();
        vm = found.tag->VM();
    } else if (found.sequence) {
        name = found.sequence->SequenceName();
        vr = QStringLiteral("SQ");
        vm = QStringLiteral("1");
    }
    return bool(found);
}

// Segments count from 1; 0 or less asks for the whole value. A sequence counts as a single
// segment, so a higher number gives an empty string.
QString TdcmHdrObj::ReadTagValue(TTagArray tag, int segment) const {
    const ElementRef found = GetObject(tag);
    if (!found) return {};
    if (found.sequence) return segment > 1 ? QString() : QStringLiteral("SEQUENCE");
    const TdcmTag& element = *found.tag;
    // Decoding must come before the split into segments: in some multi-byte character sets the
    // byte of a backslash is also the second half of a character.
    const QString value = element.VrCode().isEncodedText()
                              ? DecodeWithCharacterSet(element.Value(), GetRootCharset(), element.VrCode())
                              : QString::fromLatin1(element.Value());
    return segment > 0 ? GetSegmentOfString(TrimmedValue(value), segment) : TrimmedValue(value);
}

QByteArray TdcmHdrObj::ReadTagValueAsANSIString(TTagArray tag) const {
    const Entry* entry = Find(tag);
    return entry && entry->tag ? entry->tag->Value() : QByteArray();
}

// For "A\B", segment 2 gives "B" and segment 3 an empty string.
QString TdcmHdrObj::GetSegmentOfString(const QString& text, int segment) {
    return segment < 1 || text.isEmpty() ? QString() : text.section('\\', segment - 1, segment - 1);
}

QString TdcmHdrObj::GetRootCharset() const {
    return TrimmedValue(QString::fromLatin1(NearestValue({0x0008, 0x0005})));
}

// A character set that the object names wins. Otherwise the encoded texts of its own entries are
// joined and judged together; texts inside sequences are not looked at.
QByteArray CharacterSetOfCopies(const TdcmHdrObj& object) {
    const QString own = object.GetRootCharset();
    if (!own.isEmpty()) return own.toLatin1();
    QByteArray texts;
    for (const TdcmHdrObj::Entry& entry : object.Entries())
        if (entry.tag && entry.tag->VrCode().isEncodedText()) texts += entry.tag->Value() + '\\';
    return CharacterSetOfUnnamed(texts);
}

// Only collects the new bytes and changes no element. The items of sequences add to the same list,
// so one failure anywhere stops the whole conversion.
bool TdcmHdrObj::EncodeTexts(const QString& characterSet,
                             std::vector<std::pair<TdcmTag*, QByteArray>>& encoded) const {
    const QString present = GetRootCharset();
    for (const Entry& entry : m_entries) {
        if (entry.sequence) {
            for (const auto& item : entry.sequence->m_items)
                if (!item->EncodeTexts(characterSet, encoded)) return false;
        } else if (entry.Tag() == TTagArray{0x0008, 0x0005}) {
            encoded.emplace_back(entry.tag.get(), characterSet.toLatin1());
        } else if (entry.tag->VrCode().isEncodedText() && (entry.Tag().Group % 2 == 0 || m_parent)) {
            const Vr vr = entry.tag->VrCode();
            const QString text = DecodeWithCharacterSet(entry.tag->Value(), present, vr);
            encoded.emplace_back(entry.tag.get(), EncodeWithCharacterSet(text, characterSet, vr));
            // Nothing left of a text that was not empty means that the new character set cannot
            // express it.
            if (encoded.back().second.isEmpty() && !text.isEmpty()) return false;
        }
    }
    return true;
}

bool TdcmHdrObj::ConvertCharacterSet(const QString& characterSet) {
    // Two passes, so that a text that cannot be encoded leaves the object as it was. The collected
    // pointers are used up before AddTag works on the entries.
    std::vector<std::pair<TdcmTag*, QByteArray>> encoded;
    if (!EncodeTexts(characterSet, encoded)) return false;
    for (auto& [tag, bytes] : encoded) tag->SetValue(std::move(bytes));
    return AddTag({0x0008, 0x0005}, characterSet.toLatin1());
}

int TdcmHdrObj::GetUSRegionCount() const {
    const ElementRef regions = GetObject({0x0018, 0x6011});
    return regions.sequence ? regions.sequence->ItemsCount() : 0;
}

// Items are listed first, then the entries, each sequence followed at once by its own content.
// Items at every depth get the same ">>", so the prefix does not grow with the nesting.
void TdcmHdrObj::FillStringList(QStringList& list, const QString& prefix) const {
    const QString nested = QStringLiteral(">>");
    for (int number = 1; number <= ItemsCount(); ++number) {
        list << QStringLiteral(">>[ITEM %1] =").arg(number);
        GetSequenceItem(number)->FillStringList(list, nested);
    }
    const QString characterSet = GetRootCharset();
    for (const Entry& entry : m_entries) {
        const TTagArray tag = entry.Tag();
        const QString place =
            prefix + FormatTagKey(tag.Group).mid(1) + ',' + FormatTagKey(tag.Element).mid(1);
        if (entry.tag) {
            list << place + " [" + entry.tag->Name() +
                        "] = " + TrimmedValue(entry.tag->GetConvertedValue(characterSet));
        } else {
            list << place + " [" + entry.sequence->SequenceName() + "] =" + entry.sequence->SequenceValue();
            entry.sequence->FillStringList(list);
        }
    }
}
