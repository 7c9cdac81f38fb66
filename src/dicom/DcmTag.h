#pragma once

#include <QByteArray>
#include <QString>

#include "core/Tags.h"
#include "dicom/Vr.h"

struct DictionaryEntry;
class TdcmHdrObj;

/// "$" and the number as four upper-case hexadecimal digits: group 8 gives "$0008".
QString FormatTagKey(int number);

/// One plain data element of a header object. Numbers (US SS UL SL SV UV FL FD) are kept as decimal texts and
/// AT as "gggg,eeee", several values joined by "\"; every other value is kept byte for byte as it lies in the
/// file, texts in the character set of their dataset.
class TdcmTag {
public:
    int Group() const { return m_group; }
    int Element() const { return m_element; }
    void SetTag(TTagArray tag);
    QString GroupAsString() const { return FormatTagKey(m_group); }
    QString ElementAsString() const { return FormatTagKey(m_element); }

    QString Name() const;  ///< keyword
    void SetName(const QString& name) { m_name = name; }
    void SetDictionaryEntry(const DictionaryEntry* entry) { m_entry = entry; }

    QString VR() const { return QString::fromLatin1(m_vr.text(), 2); }
    Vr VrCode() const { return m_vr; }
    void SetVR(Vr vr) { m_vr = vr; }

    QString VM() const;  ///< the number of values that Value holds, whatever the dictionary allows

    const QByteArray& Value() const { return m_value; }
    void SetValue(QByteArray value) { m_value = std::move(value); }
    qsizetype ValueLength() const { return m_value.size(); }

    bool LittleEndian() const { return m_littleEndian; }  ///< byte order in which the file stored the value
    void SetLittleEndian(bool little) { m_littleEndian = little; }

    TdcmHdrObj* Parent() const { return m_parent; }  ///< the header or item that holds the element
    void SetParent(TdcmHdrObj* parent) { m_parent = parent; }
    QString GroupName() const;  // "Private Group" for odd groups, otherwise empty
    int Level() const;          ///< 0 in a header, one more in each sequence below

    /// The value for people: texts decoded with the given Specific Character Set, binary values described.
    QString GetConvertedValue(const QString& characterSet) const;

private:
    QByteArray m_value;
    QString m_name;                            ///< only where it differs from the dictionary's keyword
    const DictionaryEntry* m_entry = nullptr;  ///< static data
    TdcmHdrObj* m_parent = nullptr;
    quint16 m_group = 0;
    quint16 m_element = 0;
    Vr m_vr;
    bool m_littleEndian = true;
};
