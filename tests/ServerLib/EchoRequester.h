/*
 * Offers verification as its single presentation context, numbered 1, in whatever transfer syntax
 * the caller has set, so a test can open an association and send an echo with or without TLS.
 */
#pragma once

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmnet/diutil.h>

#include <optional>

#include "ServerLib/DcmBaseSCU.h"

/// A requester whose only command is C-ECHO.
class EchoRequester : public DcmBaseSCU {
public:
    EchoRequester() : DcmBaseSCU("test") {}

    /// Sends a C-ECHO over the open association.
    OFCondition echo() {
        DIC_US status = 0;
        return DIMSE_echoUser(Association(), Association()->nextMsgID++, DIMSE_BLOCKING, 0, &status, nullptr);
    }

    // Read anew for each request, so a change counts from the next association on.
    const char* transferSyntax = UID_LittleEndianImplicitTransferSyntax;
    std::optional<TlsSettings> tls;

protected:
    OFCondition AddPresentationContexts(T_ASC_Parameters* parameters) override {
        const char* syntaxes[] = {transferSyntax};
        return ASC_addPresentationContext(parameters, 1, UID_VerificationSOPClass, syntaxes, 1);
    }
    bool IsTLSEnabled() const override { return tls.has_value(); }
    // Valid only while tls holds a value, which IsTLSEnabled reports.
    TlsSettings GetTLSSettings() const override { return *tls; }
};
