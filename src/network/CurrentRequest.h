#pragma once

#include <exception>

#include "network/DCMNetClass.h"

/// While this object lives, the toolkit's callbacks on this thread find the client whose request runs, and
/// its Cancel finds the toolkit object to stop.
class TDCMNetClass::CurrentRequest {
public:
    CurrentRequest(TDCMNetClass& client, void* request) : m_client(client) {
        Client() = &client;
        Register(request);
    }
    ~CurrentRequest() {
        Register(nullptr);
        Client() = nullptr;
    }
    CurrentRequest(const CurrentRequest&) = delete;
    CurrentRequest& operator=(const CurrentRequest&) = delete;

    static TDCMNetClass*& Client() {
        thread_local TDCMNetClass* client = nullptr;
        return client;
    }

private:
    void Register(void* request) {
        const std::lock_guard guard(m_client.m_requestLock);
        m_client.m_request = request;
    }

    TDCMNetClass& m_client;
};

/// The function that the toolkit calls for each response.
template <void (TDCMNetClass::*Handler)()>
void TDCMNetClass::Callback() {
    TDCMNetClass* client = CurrentRequest::Client();
    if (!client) return;
    try {
        (client->*Handler)();
    } catch (const std::exception& error) {
        client->GetLogger()->LogException("TDCMNetClass.Callback", error);
        client->Cancel();
    }
    /// A cancellation that came before the request had begun takes effect here.
    if (client->m_isCancelled) client->FFindResponse.cancel = client->FMoveResponse.cancel = true;
}
