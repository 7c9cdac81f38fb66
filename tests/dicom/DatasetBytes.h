#pragma once

#include <QByteArray>
#include <QtEndian>

#include "support/FileContent.h"

/// Builds the bytes of a DICOM dataset by hand, for files that no sound program writes.
class DatasetBytes {
public:
    enum Form { Explicit, Implicit, BigEndian };
    static constexpr quint32 Undefined = 0xFFFFFFFF;

    explicit DatasetBytes(Form form = Explicit) : m_form(form) {}

    /// Adds an element. With a `length` the element claims this length instead of its value's true one.
    DatasetBytes& add(quint32 tag, const char* vr, const QByteArray& value, qint64 length = -1) {
        const quint32 size = length < 0 ? quint32(value.size()) : quint32(length);
        word(quint16(tag >> 16)).word(quint16(tag));
        const bool isLong = QByteArray("OB OW OF SQ UN UT").contains(vr);
        if (m_form == Implicit || tag >> 16 == 0xFFFE) {
            number(size);
        } else {
            m_bytes += vr;
            if (isLong)
                word(0).number(size);
            else
                word(quint16(size));
        }
        m_bytes += value;
        return *this;
    }
    DatasetBytes& item(quint32 length = Undefined) { return add(0xFFFEE000, "", {}, length); }
    DatasetBytes& endItem() { return add(0xFFFEE00D, "", {}); }
    DatasetBytes& endSequence() { return add(0xFFFEE0DD, "", {}); }

    const QByteArray& bytes() const { return m_bytes; }
    /// The bytes of a file: preamble, "DICM", the transfer syntax and the dataset.
    QByteArray file(const QByteArray& transferSyntax) const {
        return QByteArray(128, '\0') + "DICM" + DatasetBytes().add(0x00020010, "UI", transferSyntax).bytes() +
               m_bytes;
    }

private:
    DatasetBytes& word(quint16 value) {
        if (m_form == BigEndian) value = qbswap(value);
        m_bytes.append(reinterpret_cast<const char*>(&value), 2);
        return *this;
    }
    DatasetBytes& number(quint32 value) {
        if (m_form == BigEndian) value = qbswap(value);
        m_bytes.append(reinterpret_cast<const char*>(&value), 4);
        return *this;
    }

    Form m_form;
    QByteArray m_bytes;
};
