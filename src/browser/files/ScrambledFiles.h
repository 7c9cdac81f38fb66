#pragma once

#include <QStringList>

/// Exports that were scrambled for their way by mail: ".enc" files with one "key.enc" beside them. The
/// password and the files' content never touch the disc where they lie: plain copies go to the user's
/// temporary folder.
class ScrambledFiles {
public:
    /// The key files among these names, in any case.
    static QStringList KeysIn(const QStringList& files);
    /// The password that a key file holds. Throws Error for one that is none.
    static QString PasswordOf(const QString& keyFile);
    /// Puts plain copies of the ".enc" files beside the key in place of them; other files stay in the list.
    /// For a worker. Throws Error.
    static QStringList Unscramble(const QStringList& files, const QString& keyFile, const QString& folder);
};
