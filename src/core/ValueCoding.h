#pragma once

#include <QByteArray>
#include <QString>

/// The scrambler of stored credentials and mail attachments. It hides, it does not protect: whoever has the
/// installation's numbers reads everything. These numbers are in installation.ini and must be equal wherever
/// files are exchanged.

struct CodingKeys {
    quint16 Multiplier = 0;
    quint16 Addend = 0;
    quint16 AccountKey = 0;  ///< scrambles mail accounts and the administrator's password
    quint16 ArchiveKey = 0;  ///< scrambles the passwords of archives
    quint16 FileKey = 0;     ///< scrambles mail attachments

    /// The numbers of this installation. Throws Error when it has none, so that nothing is stored.
    static CodingKeys Installed();
};

/// Scrambles a text into characters with codes of 0 to 255: one for each character, or for each byte of the
/// UTF-8 form when the text has higher codes. All operations here throw Error without the installation's
/// numbers.
QString EncryptString(const QString& text, quint16 startKey);
QString DecryptString(const QString& text, quint16 startKey);
/// Scramble and unscramble a file of any size. The destination may be the source; it is never half written.
/// Throws Error.
void EncryptFile(const QString& sourcePath, const QString& destPath, quint16 startKey);
void DecryptFile(const QString& sourcePath, const QString& destPath, quint16 startKey);
/// The bytes that EncryptFile would write for a file with this content.
QByteArray EncryptContent(QByteArray content, quint16 startKey);
/// The content of a scrambled file, without writing it anywhere. Throws Error.
QByteArray DecryptFileContent(const QString& sourcePath, quint16 startKey);

/// Convert a credential to its form in settings files, "<HEX>" and digits, and back. Older forms ("<ENC>", no
/// mark) are still read.
QString EncodeStoredValue(const QString& value, quint16 startKey);
QString DecodeStoredValue(const QString& value, quint16 startKey);
