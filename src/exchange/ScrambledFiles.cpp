/*
 * Scrambles files for the mail and reads them back, all with the installed file key. A sender
 * calls Scramble for the files and WriteKey for their folder; a receiver finds the key file with
 * KeysIn, then reads its password and the files. The password is one line among noise, and its
 * position is shared by WriteKey and PasswordOf.
 */
#include "exchange/ScrambledFiles.h"

#include <QDir>
#include <QFileInfo>
#include <QRandomGenerator>
#include <QStringEncoder>
#include <algorithm>

#include "core/Error.h"
#include "core/Files.h"
#include "core/Texts.h"
#include "core/ValueCoding.h"

namespace {
constexpr int passwordLine = 26, lines = 65;  // in a key file, whose other lines are noise

// A line of up to 29 random characters.
QString noise() {
    // No character occurs twice in a line, since the set is shuffled and cut. The length is 0 to
    // 29, so a line can be empty.
    QString signs = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz+/";
    std::shuffle(signs.begin(), signs.end(), *QRandomGenerator::system());
    return signs.left(QRandomGenerator::system()->bounded(30));
}

bool isKey(const QString& file) {
    return QFileInfo(file).fileName().compare("key.enc", Qt::CaseInsensitive) == 0;
}
}  // namespace

QStringList ScrambledFiles::KeysIn(const QStringList& files) {
    QStringList keys;
    for (const QString& file : files)
        if (isKey(file)) keys << file;
    return keys;
}

QString ScrambledFiles::PasswordOf(const QString& keyFile) {
    const QString text = DecodeFileText(DecryptFileContent(keyFile, CodingKeys::Installed().FileKey));
    const QStringList lines = text.split('\n');
    // Line numbers count from 0, so at least 27 lines are needed.
    if (lines.size() <= passwordLine) throw Error("This is no key file: " + keyFile);
    return QString(lines[passwordLine]).remove('\r');
}

QStringList ScrambledFiles::Unscramble(const QStringList& files, const QString& keyFile,
                                       const QString& folder) {
    const quint16 key = CodingKeys::Installed().FileKey;
    const QString beside = QFileInfo(keyFile).path() + '/';
    QDir().mkpath(folder);
    QStringList plain;
    for (const QString& file : files) {
        // The slash at the end of `beside` keeps out a folder such as "mail2" when the key is in
        // "mail".
        const bool scrambled = file.startsWith(beside) && file.endsWith(".enc", Qt::CaseInsensitive);
        // The key file itself fits neither branch and so drops out of the list.
        if (!scrambled) {
            plain << file;
        } else if (!isKey(file)) {
            // The number keeps copies of equally named files apart: "a.enc" after two list entries
            // becomes "2-a.dcm". `folder` must end with a slash.
            const QString copy =
                folder + QString("%1-").arg(plain.size()) + QFileInfo(file).completeBaseName() + ".dcm";
            DecryptFile(file, copy, key);
            plain << copy;
        }
    }
    return plain;
}

void ScrambledFiles::Scramble(const QString& file) {
    const QString scrambled = QFileInfo(file).path() + '/' + QFileInfo(file).completeBaseName() + ".enc";
    EncryptFile(file, scrambled, CodingKeys::Installed().FileKey);
    if (!QFile::remove(file)) throw Error(file + ": the plain copy could not be deleted");
}

void ScrambledFiles::WriteKey(const QString& folder, const QString& password) {
    QString text;
    for (int i = 0; i < lines; ++i) text += (i == passwordLine ? password : noise()) + "\r\n";
    QStringEncoder encode(QStringConverter::Utf16LE, QStringConverter::Flag::WriteBom);
    const QByteArray content = encode(text);
    WriteFile(folder + "key.enc", EncryptContent(content, CodingKeys::Installed().FileKey));
}
