/*
 * Runs a small DICOM server inside the test process, on free ports and in a thread of its own. The
 * constructor hands the settings to the base class, starts the thread and returns once the port is
 * in use, so a test can connect at once. The overrides decide who may associate and answer echo
 * requests until an association ends or a stop is requested. stop() asks the server loop to end
 * and then joins the thread.
 */
#pragma once

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmnet/diutil.h>

#include <optional>
#include <thread>

#include "ServerLib/DcmBaseSCP.h"
#include "support/FreePort.h"

/// A listener that answers only C-ECHO. It runs in a thread while the object lives.
class TestListener : public DcmBaseSCP {
public:
    struct Settings {
        bool multiThreaded = true;
        unsigned maxAssociations = 20;
        unsigned maxAssociationsPerEntity = 20;
        unsigned acseTimeout = 5;
        bool implementationClassUIDRequired = false;
        std::optional<TlsSettings> tls = {};  ///< when set, the listener has a second port for TLS
    };

    TestListener() : TestListener(Settings()) {}
    explicit TestListener(const Settings& settings) : m_tls(settings.tls) {
        SetGeneralNetworkParameter("LISTENER", true, uint16_t(m_port), m_tls.has_value(),
                                   m_tls ? uint16_t(m_securePort) : 2762);
        SetDULNetworkParameter(settings.acseTimeout, 16384, settings.implementationClassUIDRequired,
                               settings.multiThreaded, settings.maxAssociations,
                               settings.maxAssociationsPerEntity);
        m_thread = std::thread([this] { Start(); });
        // Waits for the TLS port when there is one, else for the plain port. Without this wait a
        // test could connect before the thread listens.
        while (!IsPortInUse(uint16_t(m_tls ? m_securePort : m_port)))
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    // Joins before the members and the base class are destroyed. The thread still uses them, and
    // destroying a std::thread that is joinable terminates the program.
    ~TestListener() override { stop(); }

    // May be called repeatedly: after the first call the thread is no longer joinable, so the
    // destructor can follow an explicit stop().
    void stop() {
        RequestStop(0);
        if (m_thread.joinable()) m_thread.join();
    }
    int port() const { return m_port; }
    int securePort() const { return m_securePort; }

protected:
    OFCondition Init() override { return EC_Normal; }
    OFCondition Clean() override { return EC_Normal; }
    std::string GetRespondingAETitle(uint32_t, T_ASC_Association*) override { return "LISTENER"; }
    bool VerifyCallingAETitle(const std::string& title) override { return title != "STRANGER"; }
    bool VerifyCalledAETitle(const std::string&) override { return true; }
    bool VerifyServiceAvailability(T_ASC_Parameters*) override { return true; }
    // Dereferences the optional, so it may be called only on a listener that was made with TLS
    // settings.
    TlsSettings GetTLSSettings() const override { return *m_tls; }

    OFCondition NegotiateAssociation(uint32_t, T_ASC_Association* association) override {
        const char* abstractSyntaxes[] = {UID_VerificationSOPClass};
        const char* transferSyntaxes[] = {UID_LittleEndianImplicitTransferSyntax};
        // Accepting just the verification class is what allows ReceiveAndHandleCommands() to read
        // each message as an echo request.
        return ASC_acceptContextsWithPreferredTransferSyntaxes(association->params, abstractSyntaxes, 1,
                                                               transferSyntaxes, 1);
    }

    OFCondition ReceiveAndHandleCommands(uint32_t id, T_ASC_Association* association) override {
        OFCondition result = EC_Normal;
        while (result.good() && !IsStopRequested()) {
            T_DIMSE_Message message{};
            T_ASC_PresentationContextID context = 0;
            // Blocks until a command comes. The peer's request to release the association also
            // arrives here as a bad condition, which ends the loop and is returned.
            result = DIMSE_receiveCommand(association, DIMSE_BLOCKING, 0, &context, &message, nullptr);
            if (result.bad()) break;
            const Command command(*this, id);
            result =
                DIMSE_sendEchoResponse(association, context, &message.msg.CEchoRQ, STATUS_Success, nullptr);
        }
        return result;
    }

private:
    const std::optional<TlsSettings> m_tls;
    FreePort m_port, m_securePort;
    std::thread m_thread;
};
