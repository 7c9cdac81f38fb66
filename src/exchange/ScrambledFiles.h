#pragma once

#include <QStringList>

/// Files that are scrambled for their way by mail: ".enc" files with one "key.enc" beside them. When they are
/// read, plain copies go into another folder, and the password stays in memory.
class ScrambledFiles {
public:
    /// The key files among these names, in capital or small letters.
    static QStringList KeysIn(const QStringList& files);
    /// The password that a key file holds. Throws Error when the file is no key file.
    static QString PasswordOf(const QString& keyFile);
    /// Writes a plain copy of each ".enc" file that is in the key file's folder. The copies go into `folder`,
    /// and replace the ".enc" files in the returned list. Other files stay in the list. For a worker. Throws
    /// Error.
    static QStringList Unscramble(const QStringList& files, const QString& keyFile, const QString& folder);

    /// Replaces a file by its scrambled form "name.enc". Throws Error.
    static void Scramble(const QString& file);
    /// Writes the key file for a folder of scrambled files, with the password scrambled, too. Throws Error.
    static void WriteKey(const QString& folder, const QString& password);
};
