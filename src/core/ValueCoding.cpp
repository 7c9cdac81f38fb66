/*
 * Scrambles texts, byte arrays and files with a running key, and turns them back. Each operation
 * builds a Scrambler, which reads the installation's numbers and starts from the caller's key;
 * texts pass through bytesOfText and textOfBytes, files through codeFile block by block. Both
 * directions need the same start key and numbers and must begin at the first byte, because the
 * running key grows out of the scrambled bytes before it.
 */
#include "core/ValueCoding.h"

#include <QFile>
#include <QStringDecoder>
#include <algorithm>

#include "core/Error.h"
#include "core/Files.h"
#include "core/IniFile.h"
#include "core/Texts.h"
#include "platform/Folders.h"

namespace {

const QString HexMark = "<HEX>";
const QString RawMark = "<ENC>";

// The running key depends on the scrambled bytes, so it is carried from block to block.
class Scrambler {
public:
    explicit Scrambler(quint16 startKey) : m_keys(CodingKeys::Installed()), m_running(startKey) {}

    void Encrypt(QByteArray& bytes) {
        for (char& byte : bytes) {
            byte = Exchange(byte);
            Feed(byte);
        }
    }

    void Decrypt(QByteArray& bytes) {
        for (char& byte : bytes) {
            // Both directions feed the scrambled byte, so it is kept before the exchange
            // overwrites it.
            const char scrambled = byte;
            byte = Exchange(byte);
            Feed(scrambled);
        }
    }

private:
    // XOR with the key's high byte undoes itself: with a running key of 0x1234, 0x41 becomes 0x53,
    // and 0x53 becomes 0x41 again.
    char Exchange(char byte) const { return char(quint8(byte) ^ (m_running >> 8)); }
    void Feed(char scrambled) {
        // The unsigned 32-bit key keeps the product from overflowing a signed int, and the cut to
        // 16 bits keeps the shift in Exchange within one byte.
        m_running = quint16((quint8(scrambled) + m_running) * m_keys.Multiplier + m_keys.Addend);
    }

    CodingKeys m_keys;
    quint32 m_running;
};

bool fitsLatin1(const QString& text) {
    return std::all_of(text.begin(), text.end(), [](QChar c) { return c.unicode() <= 0xFF; });
}

// Bytes count as UTF-8 only if they are valid and yield a character above 0xFF, since bytesOfText
// stores lower texts as Latin-1. The single byte E9 is invalid UTF-8 and becomes U+00E9.
QString textOfBytes(const QByteArray& bytes) {
    QStringDecoder decoder(QStringDecoder::Utf8,
                           QStringDecoder::Flag::Stateless | QStringDecoder::Flag::ConvertInitialBom);
    const QString text = decoder(bytes);
    if (decoder.hasError() || fitsLatin1(text)) return QString::fromLatin1(bytes);
    return text.startsWith(QChar(0xFEFF)) ? text.mid(1) : text;
}

// The characters U+00E2 U+0082 U+00AC would give the bytes E2 82 AC, which read back as the euro
// sign, so this text gets the mark.
QByteArray bytesOfText(const QString& text) {
    const QByteArray bytes = fitsLatin1(text) ? text.toLatin1() : text.toUtf8();
    // A few texts would be read back as others. They are stored in UTF-8 with a byte-order mark, which tells
    // how to read them.
    return textOfBytes(bytes) == text ? bytes : (QChar(0xFEFF) + text).toUtf8();
}

using Step = void (Scrambler::*)(QByteArray&);

void codeFile(const QString& sourcePath, quint16 startKey, Step step,
              const std::function<void(const QByteArray&)>& take) {
    Scrambler scrambler(startKey);
    QFile source(sourcePath);
    if (!source.open(QIODevice::ReadOnly)) throw Error(sourcePath + ": " + source.errorString());
    for (QByteArray block = source.read(1 << 20); !block.isEmpty(); block = source.read(1 << 20)) {
        (scrambler.*step)(block);
        take(block);
    }
    // An empty block means the end or a read error; only this check tells them apart.
    if (source.error() != QFileDevice::NoError) throw Error(sourcePath + ": " + source.errorString());
}

void codeFile(const QString& sourcePath, const QString& destPath, quint16 startKey, Step step) {
    WriteFile(destPath, [&](QIODevice& target) {
        codeFile(sourcePath, startKey, step, [&](const QByteArray& block) { WriteAll(target, block); });
    });
}

}  // namespace

CodingKeys CodingKeys::Installed() {
    for (const QString& folder : {Folders::data(), Folders::defaults()}) {
        const IniFile file(folder + "installation.ini");
        const auto number = [&](const QString& key) { return quint16(file.ReadInteger("Coding", key)); };
        const CodingKeys keys{number("Multiplier"), number("Addend"), number("AccountKey"),
                              number("ArchiveKey"), number("FileKey")};
        // A set comes whole from one folder, never mixed. Addend may be 0, but a Multiplier of 0
        // would freeze the running key at Addend. Numbers are cut to 16 bits first, so 65536
        // counts as missing.
        if (keys.Multiplier != 0 && keys.AccountKey != 0 && keys.ArchiveKey != 0 && keys.FileKey != 0)
            return keys;
    }
    throw Error("The numbers for stored passwords are missing in " + Folders::data() + "installation.ini");
}

QString EncryptString(const QString& text, quint16 startKey) {
    QByteArray bytes = bytesOfText(text);
    Scrambler(startKey).Encrypt(bytes);
    return QString::fromLatin1(bytes);
}

QString DecryptString(const QString& text, quint16 startKey) {
    QByteArray bytes;
    // Takes one byte from each character, the reverse of fromLatin1 in EncryptString.
    for (const QChar character : text) bytes.append(char(character.unicode() & 0xFF));
    Scrambler(startKey).Decrypt(bytes);
    return textOfBytes(bytes);
}

void EncryptFile(const QString& sourcePath, const QString& destPath, quint16 startKey) {
    codeFile(sourcePath, destPath, startKey, &Scrambler::Encrypt);
}

void DecryptFile(const QString& sourcePath, const QString& destPath, quint16 startKey) {
    codeFile(sourcePath, destPath, startKey, &Scrambler::Decrypt);
}

// Gives the same bytes as codeFile, because the key does not depend on where blocks end.
QByteArray EncryptContent(QByteArray content, quint16 startKey) {
    Scrambler(startKey).Encrypt(content);
    return content;
}

QByteArray DecryptFileContent(const QString& sourcePath, quint16 startKey) {
    QByteArray content;
    codeFile(sourcePath, startKey, &Scrambler::Decrypt, [&](const QByteArray& block) { content += block; });
    return content;
}

QString EncodeStoredValue(const QString& value, quint16 startKey) {
    return HexMark + TextToHex(EncryptString(value, startKey));
}

QString DecodeStoredValue(const QString& value, quint16 startKey) {
    // The mark is cut off before decoding; a value with neither mark is unscrambled as it stands.
    if (value.startsWith(HexMark)) return DecryptString(HexToText(value.mid(HexMark.size())), startKey);
    return DecryptString(value.startsWith(RawMark) ? value.mid(RawMark.size()) : value, startKey);
}
