#pragma once

#include <atomic>
#include <cstdint>
#include <exception>
#include <string>

/// One network request while it runs. Other threads can cancel it by the address of its interface. The thread
/// that made it can ask afterwards why it failed.
class Request {
public:
    explicit Request(void* interface);
    ~Request();
    Request(const Request&) = delete;
    Request& operator=(const Request&) = delete;

    /// Cancels the request that runs under this address, if any. Any thread.
    static void cancel(void* interface);

    void cancel() { m_cancelled = true; }
    bool isCancelled() const { return m_cancelled; }

    /// Runs the request itself. An exception counts as a failure.
    template <typename Work>
    bool run(Work work) {
        try {
            return work();
        } catch (const std::exception& error) {
            return fail(error.what());
        }
    }

    /// fail() and succeed() record the result and return it. `status` is the peer's, when it gave one.
    bool fail(const std::string& reason, std::uint16_t status = 0);
    bool succeed();

    /// Why the calling thread's last request failed; empty after success.
    static const char16_t* lastError(std::uint32_t* status);

private:
    void* m_interface;
    std::atomic<bool> m_cancelled = false;
};
