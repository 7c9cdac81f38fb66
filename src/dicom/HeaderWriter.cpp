/*
 * Turns a header object into bytes in one pass: preamble, meta information, then the entries in
 * their order, with sequences handled by recursion through their items. All output goes through
 * Put, which counts the bytes and appends them only if there is a buffer. The operations of the
 * header object at the end choose the options and pass the result on to a file or to the caller.
 */
#include "dicom/HeaderWriter.h"

#include <map>

#include "core/Error.h"
#include "core/Files.h"
#include "core/Logger.h"
#include "dicom/ElementNumbers.h"
#include "dicom/EncodedTexts.h"
#include "dicom/HeaderState.h"
#include "dicom/MetaInformation.h"

namespace {

// As a length, this value says that a delimiter marks the end, so no value may have it as its real
// size.
constexpr quint32 undefinedLength = 0xFFFFFFFF;
constexpr int pixelGroup = 0x7FE0;

// The bytes of a value with their padding.
QByteArray encodedValue(const QByteArray& value, Vr vr) {
    // Numbers are held as text and become binary only here. Other values are padded to an even
    // length: the UID "1.2" gets a zero byte, a text "ABC" a space.
    if (vr.numberSize()) return TextToNumbers(value, vr);
    if (value.size() % 2 == 0) return value;
    return value + (vr.isBinary() || vr == "UI" ? '\0' : ' ');
}

}  // namespace

QByteArray HeaderWriter::Write(const TdcmHdrObj& header, Options options) {
    QByteArray bytes;
    HeaderWriter(options, &bytes).WriteFile(header);
    return bytes;
}

// Runs the same code as Write without a buffer, so the two cannot disagree, and the same errors
// are thrown.
qint64 HeaderWriter::Length(const TdcmHdrObj& header, Options options) {
    HeaderWriter writer(options, nullptr);
    writer.WriteFile(header);
    return writer.m_length;
}

void HeaderWriter::WriteFile(const TdcmHdrObj& header) {
    if (m_options.withPreamble) Put(QByteArray(128, '\0') + "DICM");
    if (m_options.withPreamble || header.HasMetaHeader()) WriteMetaInformation(header);
    WriteElements(header, true);
}

void HeaderWriter::WriteMetaInformation(const TdcmHdrObj& header) {
    // The map puts the elements into ascending order, whatever the order in which they are set
    // below, and a later assignment replaces a copied value.
    std::map<int, std::pair<Vr, QByteArray>> elements;
    for (const TdcmHdrObj::Entry& entry : header.Entries())
        if (entry.Tag().Group == 0x0002 && entry.Tag().Element != 0 && entry.tag)
            elements[entry.Tag().Element] = {entry.tag->VrCode(), entry.tag->Value()};

    elements[0x0001] = {"OB", QByteArray("\0\1", 2)};
    // The transfer syntax of this writer, whatever file the elements came from.
    if (!m_options.isCompressed) elements[0x0010] = {"UI", "1.2.840.10008.1.2.1"};
    // The UIDs of the dataset take precedence over copied ones; an empty one leaves the copy in
    // place.
    const auto followDataset = [&](int element, TTagArray source) {
        const QByteArray uid = header.ReadTagValueAsANSIString(source);
        if (!uid.isEmpty()) elements[element] = {"UI", uid};
    };
    followDataset(0x0002, {0x0008, 0x0016});
    followDataset(0x0003, {0x0008, 0x0018});
    if (m_options.withPreamble && !elements.count(0x0012)) {
        elements[0x0012] = {"UI", ImplementationClassUid().toLatin1()};
        elements[0x0013] = {"SH", ImplementationVersionName};
    }

    // Counts what follows the group length element, with padding. The version takes 12 + 2 bytes
    // and the transfer syntax, 19 characters padded to 20, takes 8 + 20, together 42.
    qint64 length = 0;
    for (const auto& [element, content] : elements)
        length += (content.first.hasLongForm() ? 12 : 8) + encodedValue(content.second, content.first).size();
    WriteElement({0x0002, 0x0000}, "UL", QByteArray::number(length));
    for (const auto& [element, content] : elements)
        WriteElement({0x0002, element}, content.first, content.second);
}

void HeaderWriter::WriteElements(const TdcmHdrObj& object, bool isTopLevel) {
    for (const TdcmHdrObj::Entry& entry : object.Entries()) {
        const TTagArray tag = entry.Tag();
        // Stored group lengths would no longer fit what is written, and the meta information has
        // its own method.
        if (tag.Element == 0 || (isTopLevel && tag.Group == 0x0002)) continue;
        const bool isPixelData = tag.Group == pixelGroup;
        if (isPixelData && isTopLevel && !m_options.withPixelData) continue;
        if (entry.sequence && isPixelData && isTopLevel && m_options.isCompressed) {
            WriteFragments(*entry.sequence, tag);
            continue;
        }
        if (entry.sequence && isPixelData) {
            if (isTopLevel)
                throw Error(QStringLiteral("Compressed pixel data cannot be written in this form"));
            continue;  // an icon; its picture would need the syntax of the file that it came from
        }
        if (entry.sequence) {
            WriteSequence(*entry.sequence, tag);
            continue;
        }
        // The placeholder stands where pixel data were skipped in reading; writing it would pass
        // it off as a picture.
        if (isPixelData && isTopLevel && entry.tag->Value() == TdcmHdrObj::PixelPlaceholder)
            throw Error(QStringLiteral("The pixel data were not read"));
        WriteElement(tag, entry.tag->VrCode(), entry.tag->Value());
    }
}

// Unlike the items of a sequence, each fragment carries its real length, as its bytes are not
// elements that a reader could walk through to a delimiter.
void HeaderWriter::WriteFragments(const TdcmHdrObj& sequence, TTagArray tag) {
    PutWord(quint16(tag.Group));
    PutWord(quint16(tag.Element));
    Put(QByteArray("OB\0\0", 4));
    PutLong(undefinedLength);
    for (int number = 1; number <= sequence.ItemsCount(); ++number) {
        const QByteArray fragment = sequence.GetSequenceItem(number)->PixelFragment();
        WriteDelimiter(0xE000, quint32(fragment.size()));
        Put(fragment);
    }
    WriteDelimiter(0xE0DD, 0);
}

void HeaderWriter::WriteSequence(const TdcmHdrObj& sequence, TTagArray tag) {
    PutWord(quint16(tag.Group));
    PutWord(quint16(tag.Element));
    Put(QByteArray("SQ\0\0", 4));
    PutLong(undefinedLength);
    for (int number = 1; number <= sequence.ItemsCount(); ++number) {
        const TdcmHdrObj& item = *sequence.GetSequenceItem(number);
        if (item.TagCount() == 0) continue;
        WriteDelimiter(0xE000, undefinedLength);
        WriteElements(item, false);
        WriteDelimiter(0xE00D, 0);
    }
    WriteDelimiter(0xE0DD, 0);
}

void HeaderWriter::WriteElement(TTagArray tag, Vr vr, const QByteArray& text) {
    const QByteArray value = encodedValue(text, vr);
    // Checked before the first byte of the element is put out.
    if (value.size() >= qint64(undefinedLength))
        throw Error(QStringLiteral("A value is too long for a DICOM file"));
    PutWord(quint16(tag.Group));
    PutWord(quint16(tag.Element));
    // The short form has no room for the length of a long value. The standard has it written as "UN".
    const bool isLong = vr.hasLongForm() || value.size() > 0xFFFE;
    Put(QByteArray(vr.hasLongForm() || !isLong ? vr.text() : "UN", 2));
    if (isLong) {
        // The long form has two reserved bytes before its four-byte length. A text of 70000 bytes
        // in a VR without long form thus becomes "UN", 0, 70000.
        PutWord(0);
        PutLong(quint32(value.size()));
    } else {
        PutWord(quint16(value.size()));
    }
    Put(value);
}

void HeaderWriter::WriteDelimiter(int element, quint32 length) {
    PutWord(0xFFFE);
    PutWord(quint16(element));
    PutLong(length);
}

// Low byte first: 7FE0 becomes E0 7F. The wrapped array does not own its bytes, which is enough
// because Put copies them before this method returns.
void HeaderWriter::PutWord(quint16 value) {
    const char bytes[] = {char(value & 0xFF), char(value >> 8)};
    Put(QByteArray::fromRawData(bytes, sizeof bytes));
}

void HeaderWriter::PutLong(quint32 value) {
    PutWord(quint16(value & 0xFFFF));
    PutWord(quint16(value >> 16));
}

// --- the operations of the header object ---

bool TdcmHdrObj::SaveAsDicom(const QString& fileName) const {
    return WriteDCMHeader(fileName, false);
}

bool TdcmHdrObj::WriteDCMHeader(const QString& fileName, bool writePixelData) const {
    // The header is encoded completely before the file is touched, so an encoding error leaves an
    // existing file alone.
    try {
        ::WriteFile(fileName, HeaderWriter::Write(*this, {m_file && m_file->withPreamble, writePixelData}));
        return true;
    } catch (const Error& e) {
        TLogger::getInstance()->LogError("Could not save " + fileName + ": " + e.Message(), "WriteDCMHeader");
        return false;
    }
}

// An Error from the writer reaches the caller here, unlike in WriteDCMHeader.
QByteArray TdcmHdrObj::SaveToBuffer() const {
    return HeaderWriter::Write(*this, {m_file && m_file->withPreamble, false});
}

qint64 TdcmHdrObj::GetDatasetLength() const {
    return HeaderWriter::Length(*this, {m_file && m_file->withPreamble, false});
}
