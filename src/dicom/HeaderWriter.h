#pragma once

#include <QByteArray>

#include "dicom/DcmHdrObj.h"

/// Encodes a header object in explicit VR little endian: meta information with its length, no other group
/// lengths, sequences and items of undefined length, no items without elements.
class HeaderWriter {
public:
    struct Options {
        /// Also completes the meta information, so that the result is a valid file.
        bool withPreamble = false;
        bool withPixelData = false;  ///< group 7FE0 of the dataset
        /// Whether the pixel data are compressed. They keep their form and the header's transfer syntax.
        bool isCompressed = false;
    };

    /// Throws Error for compressed pixel data and for values that do not fit their VR.
    static QByteArray Write(const TdcmHdrObj& header, Options options);
    /// The length of what Write returns.
    static qint64 Length(const TdcmHdrObj& header, Options options);

private:
    HeaderWriter(Options options, QByteArray* output) : m_options(options), m_output(output) {}

    void WriteFile(const TdcmHdrObj& header);
    void WriteMetaInformation(const TdcmHdrObj& header);
    void WriteElements(const TdcmHdrObj& object, bool isTopLevel);
    void WriteFragments(const TdcmHdrObj& sequence, TTagArray tag);
    void WriteSequence(const TdcmHdrObj& sequence, TTagArray tag);
    void WriteElement(TTagArray tag, Vr vr, const QByteArray& value);
    void WriteDelimiter(int element, quint32 length);

    void Put(const QByteArray& bytes) {
        m_length += bytes.size();
        if (m_output) m_output->append(bytes);
    }
    void PutWord(quint16 value);
    void PutLong(quint32 value);

    Options m_options;
    QByteArray* m_output;  ///< null when only the length is counted
    qint64 m_length = 0;
};
