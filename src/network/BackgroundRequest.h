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

    /// The work touches nothing but the client and what it has been given; `done` runs on the UI thread.
    void Start(const Client& client, const Step& work, const Step& done);
    /// The answer is dropped, the request ends within seconds.
    void Cancel();
    bool IsRunning() const { return m_client != nullptr; }

    /// For the end of the program, after the windows are gone: false when a request still runs after that
    /// time.
    static bool WaitForAll(std::chrono::milliseconds limit);

private:
    Client m_client;
    int m_number = 0;
    /// Outlives this object: what a late answer looks at.
    std::shared_ptr<BackgroundRequest*> m_self = std::make_shared<BackgroundRequest*>(this);
};
