#pragma once

#include <mutex>

/// A lock that its thread may take several times; each Leave undoes one successful Enter.
class DcmCriticalSection {
public:
    /// Waits for the lock, or only tries it. True when this call has got it.
    bool Enter(bool wait) {
        if (!wait) return m_mutex.try_lock();
        m_mutex.lock();
        return true;
    }
    void Leave() { m_mutex.unlock(); }

private:
    std::recursive_mutex m_mutex;
};
