#include "dicom/PixelAccess.h"

#include <sys/mman.h>

#include <QFile>
#include <QtEndian>

#include "core/Error.h"
#include "core/Logger.h"
#include "dicom/HeaderWriter.h"

namespace {

// The compressed bytes of one frame, found without reading the frames before it. Empty when the file does not
// tell where they lie.
QByteArray fragmentOf(const TdcmHdrObj& header, int frame) {
    const QString syntax = header.ReadTagValue(0x0002, 0x0010);
    const bool isRle = syntax == "1.2.840.10008.1.2.5";
    const bool isVideo = syntax.size() == 23 && syntax.startsWith("1.2.840.10008.1.2.4.10");
    QFile file(header.FileName());
    if (syntax.isEmpty() || isVideo || !file.open(QIODevice::ReadOnly | QIODevice::Unbuffered) ||
        !file.seek(header.ImageOffset()))
        return {};
    const auto readItem = [&file] {
        const QByteArray head = file.read(8);
        if (!head.startsWith(QByteArray("\xFE\xFF\0\xE0", 4)) || head.size() < 8) return QByteArray();
        const qint64 length = qFromLittleEndian<quint32>(head.constData() + 4);
        return length <= file.size() - file.pos() ? file.read(length) : QByteArray();
    };
    const QByteArray table = readItem();
    const auto offset = [&table](int number) {
        return qFromLittleEndian<quint32>(table.constData() + 4 * (number - 1));
    };
    const bool isTrue = table.size() == 4 * header.FrameCount() && offset(1) == 0;  // some tables are wrong
    if (frame > 1 &&
        (!isTrue || offset(frame) <= offset(frame - 1) || !file.seek(file.pos() + offset(frame))))
        return {};
    const QByteArray bytes = readItem();
    // A frame can have several fragments. This fragment is a complete frame when JPEG's end mark is at its
    // end.
    return isRle || bytes.last(std::min<qsizetype>(4, bytes.size())).contains("\xFF\xD9") ? bytes
                                                                                          : QByteArray();
}

}  // namespace

bool PixelAccess::LoadAlone(const TdcmHdrObj& header, int frame) {
    const FrameKey key{header.FileName(), frame};
    if (key == m_alone) return true;
    // A film that is cut off cannot be opened, but its first frames can be read one by one.
    const bool isOpen = key.file == m_file && m_dataset && m_dataset->TagExists(0x7FE0, 0x0010, false);
    if (header.FrameCount() < 2 || isOpen) return false;
    const QByteArray fragment = fragmentOf(header, frame);
    if (fragment.isEmpty()) return false;

    TdcmHdrObj picture;  // only the elements that decoders need
    for (const TdcmHdrObj::Entry& entry : header.Entries())
        if (const TTagArray tag = entry.Tag();
            entry.tag && (tag.Group == 0x0002 || tag.Group == 0x0028 || tag == TTagArray{0x0008, 0x0016}))
            picture.AddTag(tag, entry.tag->Value(), entry.tag->VrCode());
    picture.AddTag({0x0028, 0x0008}, "1");
    // An offset table without entries, then the frame.
    QByteArray pixels = QByteArray::fromHex("e07f10004f420000fffffffffeff00e000000000feff00e0");
    const auto length = qToLittleEndian(quint32(fragment.size()));
    pixels.append(reinterpret_cast<const char*>(&length), sizeof length);
    pixels += fragment + QByteArray::fromHex("feffdde000000000");

    if (!m_dataset) m_dataset = NewDataset();
    m_file.clear();
    m_alone = m_dataset && LoadCopy(picture, pixels) ? key : FrameKey();
    return m_alone == key;
}

IDcmDataset* PixelAccess::Dataset(const TdcmHdrObj& header) {
    if (!m_dataset) m_dataset = NewDataset();
    const QString file = header.FileName();
    if (!m_dataset || file == m_file) return m_dataset.get();
    m_file = file;
    m_alone = {};
    const bool isLoaded = m_dataset->LoadFile(file.toStdU16String().c_str());
    const QString reason = isLoaded ? QString() : QString::fromUtf16(m_dataset->GetLastError());
    const bool lacksPixels =
        header.GetObject(0x7FE0, 0x0010).sequence && !m_dataset->TagExists(0x7FE0, 0x0010, false);
    if (lacksPixels && LoadRepaired(header)) return m_dataset.get();
    if (!isLoaded) TLogger::getInstance()->LogError("ReadDCMHeader: " + reason);
    return m_dataset.get();
}

// Some programs write compressed pixels behind implicit elements, against their transfer syntax. The toolkit
// cannot read such a file. It can read a copy in which the elements are written anew.
bool PixelAccess::LoadRepaired(const TdcmHdrObj& header) {
    TdcmHdrObj whole;
    whole.SetReadPixelData(true);
    whole.SetFileName(header.FileName());
    return whole.HasWholePixelSequence() && LoadCopy(whole);
}

// Loads a copy of the header and its pixels. The copy is in memory, since a running film needs one for each
// frame.
bool PixelAccess::LoadCopy(const TdcmHdrObj& header, const QByteArray& pixels) {
    QFile copy;
    try {
        if (!copy.open(memfd_create("frame", MFD_CLOEXEC), QIODevice::ReadWrite,
                       QFileDevice::AutoCloseHandle) ||
            copy.write(HeaderWriter::Write(header, {true, true, true}) + pixels) < 0 || !copy.flush())
            return false;
    } catch (const Error&) {
        return false;
    }
    const QString name = "/proc/self/fd/" + QString::number(copy.handle());
    return m_dataset->LoadFile(name.toStdU16String().c_str()) && m_dataset->LoadAllDataIntoMemory();
}

void PixelAccess::Close() {
    m_dataset.reset();
    m_file.clear();
    m_alone = {};
    m_colorModel.clear();
}
