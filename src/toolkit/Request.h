#pragma once

#include <atomic>
#include <cstdint>
#include <exception>
#include <string>

/// One network request while it runs: others can cancel it by the address of its interface, and it leaves
/// behind why it failed, for the thread that made it.
class Request {
public:
    explicit Request(void* interface);
    ~Request();
    Request(const Request&) = delete;
    Request& operator=(const Request&) = delete;

    /// From any thread; does nothing when no request runs under this address.
    static void cancel(void* interface);

    void cancel() { m_cancelled = true; }
    bool isCancelled() const { return m_cancelled; }

    /// Runs the request itself; an exception is a failure like others.
    template <typename Work>
    bool run(Work work) {
        try {
            return work();
        } catch (const std::exception& error) {
            return fail(error.what());
        }
    }

    /// Both return what the operation shall return. status: the peer's, when it gave one.
    bool fail(const std::string& reason, std::uint16_t status = 0);
    bool succeed();

    /// Why the calling thread's last request failed; empty after success.
    static const char16_t* lastError(std::uint32_t* status);

private:
    void* m_interface;
    std::atomic<bool> m_cancelled = false;
};
