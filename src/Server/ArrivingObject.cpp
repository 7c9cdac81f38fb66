#include "Server/ArrivingObject.h"

#include <dcmtk/dcmdata/dcwcache.h>

#include <QtEndian>
#include <algorithm>

#include "codec/Codecs.h"

namespace {

constexpr qsizetype longestHeader = 4 << 20;
constexpr int mostMistaken = 50;           // places that look like the pixels; each costs a check
constexpr uint64_t muchMemory = 16 << 20;  // bytes of memory for the parsed header
// Bytes of an explicit OW element before its value. A complete group length element has as many.
constexpr quint32 elementSize = 12;

const QByteArray pixelTag("\xe0\x7f\x10\x00", 4), pixelGroupTag("\xe0\x7f\x00\x00", 4);

bool isPlain(E_TransferSyntax syntax) {
    return syntax == EXS_LittleEndianExplicit || syntax == EXS_LittleEndianImplicit;
}

QByteArray number(quint32 value) {
    QByteArray bytes(4, Qt::Uninitialized);
    qToLittleEndian(value, bytes.data());
    return bytes;
}

class Bytes : public DcmConsumer {
public:
    OFBool good() const override { return OFTrue; }
    OFCondition status() const override { return EC_Normal; }
    OFBool isFlushed() const override { return OFTrue; }
    offile_off_t avail() const override { return longestHeader; }
    offile_off_t write(const void* bytes, offile_off_t size) override {
        all.append(static_cast<const char*>(bytes), size);
        return size;
    }
    void flush() override {}

    QByteArray all;
};

template <class Write>
QByteArray bytesOf(Write write) {
    Bytes bytes;
    ConsumerStream stream(bytes);
    write(stream);
    return bytes.all;
}

}  // namespace

ArrivingObject::ArrivingObject(const std::string& path, E_TransferSyntax received,
                               const std::optional<StoredForm>& form, FileHeader fileHeader)
    : m_path(QString::fromStdString(path)),
      m_file(path),
      m_stream(*this),
      m_received(received),
      m_target(form && form->syntax != EXS_Unknown ? form->syntax : received),
      m_form(form.value_or(StoredForm())),
      m_fileHeader(std::move(fileHeader)) {
    if (!form || !isPlain(m_received) || !isPlain(m_target)) writeUnchanged();
}

offile_off_t ArrivingObject::write(const void* bytes, offile_off_t size) {
    take(static_cast<const char*>(bytes), size);
    return size;
}

void ArrivingObject::take(const char* bytes, qsizetype size) {
    if (m_phase == Phase::Pixels) {
        const auto pixels = std::min<qsizetype>(size, m_pixelsLeft);
        m_file->write(bytes, pixels);
        m_pixelsLeft -= quint32(pixels);
        bytes += pixels;
        size -= pixels;
        if (size == 0) return;
        takeBack();
    }
    if (m_phase == Phase::Unchanged) return void(m_file->write(bytes, size));
    m_held.append(bytes, size);
    lookForPixels();
}

// Looks for the dataset's own pixels. The same bytes can be within another value, and icons have pixels, too,
// so everything before them must be complete.
void ArrivingObject::lookForPixels() {
    for (qsizetype at; (at = m_held.indexOf(pixelTag, m_searched)) >= 0; m_searched = at + 1) {
        m_searched = at;
        if (at + qsizetype(elementSize) > m_held.size()) return;
        if (FileStructure::check(m_held.constData(), size_t(at)).isSound()) return beginPixels(at);
        if (++m_mistaken > mostMistaken) return writeUnchanged();
    }
    m_searched = std::max<qsizetype>(m_searched, m_held.size() - pixelTag.size() + 1);
    if (m_held.size() > longestHeader) writeUnchanged();
}

void ArrivingObject::beginPixels(qsizetype position) {
    const bool wasExplicit = m_received == EXS_LittleEndianExplicit,
               isExplicit = m_target == EXS_LittleEndianExplicit;
    const char* const element = m_held.constData() + position;
    const QByteArray representation = wasExplicit ? QByteArray(element + 4, 2) : QByteArray("OW");
    const auto size = qFromLittleEndian<quint32>(element + (wasExplicit ? 8 : 4));
    const bool isUsual = (representation == "OW" || representation == "OB") && size % 2 == 0;
    if (!isUsual || !reform(position, size + (isExplicit ? elementSize : 8))) return writeUnchanged();
    put(pixelTag + (isExplicit ? representation + QByteArray(2, '\0') : QByteArray()) + number(size));
    const qsizetype start = position + (wasExplicit ? elementSize : 8);
    const QByteArray rest = m_held.mid(start);
    m_held.truncate(start);
    m_phase = Phase::Pixels;
    m_pixels = m_pixelsLeft = size;
    take(rest.constData(), rest.size());
}

// Writes the first `size` bytes of the header in the wanted form. Returns false and writes nothing when the
// header has this form already or cannot be brought into it.
bool ArrivingObject::reform(qsizetype size, quint32 pixelGroupSize) {
    const FileStructure::Result structure = FileStructure::check(m_held.constData(), size_t(size));
    if (!structure.isSound() || structure.memory > muchMemory ||
        (m_received == m_target && m_form.isMet(structure.form)))
        return false;
    DcmDataset dataset;
    if (Codecs::readDataset(dataset, m_held.constData(), size_t(size), m_received).bad()) return false;
    OFCondition result;
    QByteArray header = bytesOf([&](DcmOutputStream& stream) {
        DcmWriteCache cache;
        dataset.transferInit();
        result =
            dataset.write(stream, m_target, m_form.lengths, &cache, m_form.groupLengths, EPD_withoutPadding);
        dataset.transferEnd();
    });
    if (result.bad()) return false;
    // The toolkit has counted the length of the pixels' group without the pixels.
    if (header.last(std::min<qsizetype>(elementSize, header.size())).startsWith(pixelGroupTag))
        header.replace(header.size() - 4, 4, number(pixelGroupSize));
    writeFileHeader(m_target);
    put(header);
    m_isReformed = true;
    return true;
}

void ArrivingObject::writeFileHeader(E_TransferSyntax syntax) {
    put(bytesOf([&](DcmOutputStream& stream) { m_fileHeader(stream, syntax); }));
}

void ArrivingObject::writeUnchanged() {
    writeFileHeader(m_received);
    put(std::exchange(m_held, {}));
    m_phase = Phase::Unchanged;
}

// Called when anything follows the pixels, which is rare. Begins the file anew in the received form, and
// copies the pixels into it.
void ArrivingObject::takeBack() {
    m_isReformed = false;
    m_phase = Phase::Unchanged;
    m_file->flush();
    if (!m_file->Problem().empty()) return;
    QFile former(m_path);
    if (former.open(QFile::ReadOnly)) former.seek(former.size() - m_pixels);
    QFile::remove(m_path);  // the open file can still be read
    m_file.emplace(m_path.toStdString());
    writeUnchanged();
    m_file->Append(former, m_pixels);
}

const std::string& ArrivingObject::Close() {
    if (m_phase == Phase::Header && !reform(m_held.size(), 0)) writeUnchanged();
    m_file->Close();
    return m_file->Problem();
}
