#pragma once

#include <QString>

class QLocalSocket;

/// Whose the suite's files are, and who may open them. In an installation for one user that is he alone; in
/// one for all users of a machine their group, whose data folder root does not trust either: what stands
/// there, any of them has written.
class Rights {
public:
    /// Makes a folder for patients' images, and those above it that are missing, with access for the user, or
    /// machine-wide for the group. False when it is not there then.
    static bool makeFolder(const QString& folder);
    /// Makes one that is this user's alone in every installation, and those above it that are missing; closes
    /// one that is there. False when it is not there then.
    static bool makePersonalFolder(const QString& folder);
    /// What makeFolder gives, for a file that this program has made there. Files of others stay as they are.
    static void closeFile(const QString& file);

    /// Opens a file that stands for a lock, and makes it when it is missing. -1 with errno when it cannot be.
    static int openLock(const QString& file);

    /// From now on this thread, and those that it starts, open files as the service account when root has
    /// started the program in a machine-wide installation: no link in the data folder leads root out of it.
    /// Programs that it starts are root's again. False when that cannot be done.
    static bool leaveRoot();
    /// Root's files again, as long as it lives: for what belongs to the system, and for nothing else.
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
