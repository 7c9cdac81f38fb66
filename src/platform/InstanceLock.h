#pragma once

#include <QString>

/// A named lock between the programs of one installation. It ends with its process, however that ends.
/// The lock of the viewer ("Tessaro") is one for each user, every other name one for the installation.
class InstanceLock {
public:
    explicit InstanceLock(const QString& name);
    ~InstanceLock();
    InstanceLock(const InstanceLock&) = delete;
    InstanceLock& operator=(const InstanceLock&) = delete;

    /// Waits up to `timeoutMs` for the holder; -1 waits without limit. False when somebody else still holds
    /// the lock, or when its file cannot be made: errorString() then says why.
    bool lock(int timeoutMs = 0);
    void unlock();
    bool isLocked() const { return m_file >= 0; }
    QString errorString() const { return m_error; }

    /// Whether anybody holds the lock. Never takes it, not even for a moment.
    static bool isTaken(const QString& name);

private:
    QString m_path;
    QString m_error;
    int m_file = -1;
};
