#pragma once

#include <QString>

class QLocalSocket;

/// Decides who owns the suite's files and who may open them. In an installation for one user this is the user
/// alone, in a machine-wide one the group of all users. Root does not trust the group's data folder, since
/// any member can have written what is in it.
class Rights {
public:
    /// Makes a folder for patients' images, and missing ones above it, with access for the user, or
    /// machine-wide for the group. False when the folder does not exist afterwards.
    static bool makeFolder(const QString& folder);
    /// Makes a folder for this user alone in every installation, and missing ones above it. Closes an
    /// existing one to others. False when the folder does not exist afterwards.
    static bool makePersonalFolder(const QString& folder);
    /// Gives a file that this program has made the same access as makeFolder gives a folder. Files of others
    /// stay as they are.
    static void closeFile(const QString& file);

    /// Opens a lock's file, and makes it when it is missing. Returns -1, with errno set, when that fails.
    static int openLock(const QString& file);

    /// When root has started the program in a machine-wide installation, this thread and those that it starts
    /// open files as the service account from now on. So no link in the data folder leads root out of it.
    /// Programs that the thread starts are root's again. False when that cannot be done.
    static bool leaveRoot();
    /// Opens files as root again while the object lives. Only for files that belong to the system.
    class AsRoot {
    public:
        AsRoot();
        ~AsRoot();
        AsRoot(const AsRoot&) = delete;
        AsRoot& operator=(const AsRoot&) = delete;

    private:
        unsigned m_user, m_group;
    };

    /// Whether the program at the other end belongs to the same user, to root or to the service account.
    static bool isTrusted(const QLocalSocket& peer);
};
