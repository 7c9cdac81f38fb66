#pragma once

#include <QStringList>

/// Files that are scrambled for their way by mail: ".enc" files with one "key.enc" beside them. When they are
/// read, password and content never touch the disc where they lie: plain copies go to the user's temporary
/// folder.
class ScrambledFiles {
public:
    /// The key files among these names, in any case.
    static QStringList KeysIn(const QStringList& files);
    /// The password that a key file holds. Throws Error for one that is none.
    static QString PasswordOf(const QString& keyFile);
    /// Puts plain copies of the ".enc" files beside the key in place of them; other files stay in the list.
    /// For a worker. Throws Error.
    static QStringList Unscramble(const QStringList& files, const QString& keyFile, const QString& folder);

    /// Puts "name.enc" in place of a file. Throws Error.
    static void Scramble(const QString& file);
    /// Writes the key file that goes with them; the password is never on the disc in clear. Throws Error.
    static void WriteKey(const QString& folder, const QString& password);
};
