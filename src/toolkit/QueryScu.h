#pragma once

#include <memory>
#include <string>

#include "toolkit/Association.h"
#include "toolkit/Dataset.h"
#include "toolkit/tolvane_api.h"

class EchoScu : public IDcmEchoScu {
public:
    virtual ~EchoScu() = default;

    bool Echo(const char16_t* callingAE, const char16_t* calledAE, const char16_t* peerHost,
              std::uint16_t port) override;
    void Free() override { delete this; }

private:
    bool exchange(Request& request, const Peer& peer);
};

class FindScu : public IDcmFindScu {
public:
    virtual ~FindScu() = default;

    bool SetAbstractSyntax(const char16_t* syntaxUid) override;
    bool SetDataset(IDcmDataset* query) override;
    void SetCallback(TolvaneCallback callback, PFindResponse findData, int threadId) override;
    void ResetQuery() override { query.Clear(); }
    bool Find(const char16_t* callingAE, const char16_t* calledAE, const char16_t* peerHost,
              std::uint16_t port) override;
    void Free() override { delete this; }

private:
    bool exchange(Request& request, const Peer& peer);
    void report(Request& request, std::uint16_t status, std::unique_ptr<DcmDataset> answer);

    std::string abstractSyntax;
    Dataset query;
    TolvaneCallback callback = nullptr;
    PFindResponse record = nullptr;
    std::uint32_t count = 0;
};

class MoveScu : public IDcmMoveScu {
public:
    virtual ~MoveScu() = default;

    bool SetAbstractSyntax(const char16_t* syntaxUid) override;
    bool SetMoveDestination(const char16_t* aeTitle) override;
    bool SetDataset(IDcmDataset* query) override;
    void SetCallback(TolvaneCallback callback, PMoveResponse moveData, int threadId) override;
    void ResetQuery() override { query.Clear(); }
    bool Move(const char16_t* callingAE, const char16_t* calledAE, const char16_t* peerHost,
              std::uint16_t port) override;
    std::uint16_t GetMoveStatus() override { return status; }
    void Free() override { delete this; }

private:
    bool exchange(Request& request, const Peer& peer);
    void report(Request& request, const T_DIMSE_C_MoveRSP& answer);

    std::string abstractSyntax, destination;
    Dataset query;
    TolvaneCallback callback = nullptr;
    PMoveResponse record = nullptr;
    std::uint32_t count = 0;
    std::uint16_t status = 0;
};
