#pragma once

#include <chrono>
#include <functional>
#include <memory>

#include "network/DCMNetClass.h"

/// Runs a network request of a window on another thread. The answer comes back to the UI thread as a queued
/// call, unless the window no longer waits for it. A window holds an object as a member. A new request,
/// Cancel and the end of the window stop the request under way.
///
///     m_search.Start(client, [filter, rows](TDCMNetClass& net) { net.FindSCUStudy(filter, *rows); },
///                    [this, rows](TDCMNetClass& net) { Show(*rows, net.Success()); });
///
/// UI thread.
class BackgroundRequest {
public:
    using Client = std::shared_ptr<TDCMNetClass>;
    using Step = std::function<void(TDCMNetClass&)>;

    BackgroundRequest() = default;
    ~BackgroundRequest();
    BackgroundRequest(const BackgroundRequest&) = delete;
    BackgroundRequest& operator=(const BackgroundRequest&) = delete;

    /// Runs `work` on another thread, then `done` on the UI thread. `work` may use only the client and what
    /// it has been given.
    void Start(const Client& client, const Step& work, const Step& done);
    /// Drops the answer. The request itself ends within seconds.
    void Cancel();
    bool IsRunning() const { return m_client != nullptr; }

    /// Waits until all requests have ended. Call at the end of the program, after the windows are gone. False
    /// when one still runs after `limit`.
    static bool WaitForAll(std::chrono::milliseconds limit);

private:
    Client m_client;
    int m_number = 0;
    /// Shared with the answers. It holds null once this object is deleted, so that a late answer does
    /// nothing.
    std::shared_ptr<BackgroundRequest*> m_self = std::make_shared<BackgroundRequest*>(this);
};
