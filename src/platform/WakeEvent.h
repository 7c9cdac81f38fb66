#pragma once

/// A flag that stays set until it is reset, with a descriptor that `poll` reports readable while it is set: a
/// thread can wait for it together with sockets. Every operation may be called from any thread.
class WakeEvent {
public:
    WakeEvent();
    ~WakeEvent();
    WakeEvent(const WakeEvent&) = delete;
    WakeEvent& operator=(const WakeEvent&) = delete;

    void Set();
    void Reset();
    bool IsSet() const;
    /// Waits until the event is set, without limit when `milliseconds` is negative. True when it is set.
    bool Wait(int milliseconds) const;
    int Descriptor() const { return m_descriptor; }

private:
    int m_descriptor;
};
