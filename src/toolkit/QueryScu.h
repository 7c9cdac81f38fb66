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
    void ResetQuery() override { m_query.Clear(); }
    bool Find(const char16_t* callingAE, const char16_t* calledAE, const char16_t* peerHost,
              std::uint16_t port) override;
    void Free() override { delete this; }

private:
    bool exchange(Request& request, const Peer& peer);
    void report(Request& request, std::uint16_t status, std::unique_ptr<DcmDataset> answer);

    std::string m_abstractSyntax;
    Dataset m_query;
    TolvaneCallback m_callback = nullptr;
    PFindResponse m_record = nullptr;
    std::uint32_t m_count = 0;
};

class MoveScu : public IDcmMoveScu {
public:
    virtual ~MoveScu() = default;

    bool SetAbstractSyntax(const char16_t* syntaxUid) override;
    bool SetMoveDestination(const char16_t* aeTitle) override;
    bool SetDataset(IDcmDataset* query) override;
    void SetCallback(TolvaneCallback callback, PMoveResponse moveData, int threadId) override;
    void ResetQuery() override { m_query.Clear(); }
    bool Move(const char16_t* callingAE, const char16_t* calledAE, const char16_t* peerHost,
              std::uint16_t port) override;
    std::uint16_t GetMoveStatus() override { return m_status; }
    void Free() override { delete this; }

private:
    bool exchange(Request& request, const Peer& peer);
    void report(Request& request, const T_DIMSE_C_MoveRSP& answer);

    std::string m_abstractSyntax, m_destination;
    Dataset m_query;
    TolvaneCallback m_callback = nullptr;
    PMoveResponse m_record = nullptr;
    std::uint32_t m_count = 0;
    std::uint16_t m_status = 0;
};
