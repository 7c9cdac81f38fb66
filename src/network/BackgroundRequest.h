#pragma once

#include <chrono>
#include <functional>
#include <memory>

#include "network/DCMNetClass.h"

/// A network request of a window: the work runs beside the UI thread, the answer comes back to it as a queued
/// call, and only while the window still waits for it. A window holds one as a member; a new request, Cancel
/// and the end of the window stop the one before.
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
    /// Null once this object is gone. A late answer holds this pointer and looks there.
    std::shared_ptr<BackgroundRequest*> m_self = std::make_shared<BackgroundRequest*>(this);
};
