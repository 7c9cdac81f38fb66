/*
 * Supplies the readable side of a data element: its name, value count, nesting depth and value as
 * text, worked out from the stored bytes and the chain of parents.
 */
#include "dicom/DcmTag.h"

#include "dicom/DcmHdrObj.h"
#include "dicom/Dictionary.h"
#include "dicom/EncodedTexts.h"

QString FormatTagKey(int number) {
    return QLatin1Char('$') + QString::number(number, 16).toUpper().rightJustified(4, QLatin1Char('0'));
}

void TdcmTag::SetTag(TTagArray tag) {
    m_group = quint16(tag.Group);
    m_element = quint16(tag.Element);
}

QString TdcmTag::Name() const {
    if (!m_name.isEmpty()) return m_name;
    if (m_entry) return QString::fromLatin1(m_entry->keyword);
    return m_group & 1 ? QStringLiteral("PrivateAttribute") : QString();
}

QString TdcmTag::VM() const {
    return QString::number(m_value.count('\\') + 1);
}

QString TdcmTag::GroupName() const {
    return m_group & 1 ? QStringLiteral("Private Group") : QString();
}

int TdcmTag::Level() const {
    int level = 0;
    // Items are parents too, but only sequences count: an element in an item of a top-level
    // sequence has level 1.
    for (const TdcmHdrObj* object = m_parent; object; object = object->Parent())
        level += object->isSequence();
    return level;
}

QString TdcmTag::GetConvertedValue(const QString& characterSet) const {
    if (m_vr.isEncodedText()) return DecodeWithCharacterSet(m_value, characterSet, m_vr);
    // UN and the pixel placeholder are left out, so their bytes show as Latin-1 text.
    if (m_vr.isBinary() && m_vr != "UN" && m_value != TdcmHdrObj::PixelPlaceholder)
        return QStringLiteral("BYTE/Integer buffer with length %1").arg(m_value.size());
    return QString::fromLatin1(m_value);
}
