#pragma once

#include <dcmtk/config/osconfig.h>
#include <dcmtk/oflog/oflog.h>
#include <dcmtk/ofstd/ofcond.h>

#include <string>
#include <vector>

class DcmTLSTransportLayer;

/// How a listener or a requester identifies itself and its peers over TLS. All files are in PEM format.
struct TlsSettings {
    std::string privateKeyFile;
    std::string certificateFile;
    std::string privateKeyPassword;
    std::vector<std::string> trustedCertificateDirectories;
    std::vector<std::string> trustedCertificateFiles;
    std::vector<std::string> cipherSuites = {"AES128-SHA", "DES-CBC3-SHA"};  ///< by OpenSSL's names
    std::string randomSeedInputFile;
    std::string randomSeedOutputFile;
    int certificateVerification = 0;  ///< the toolkit's numbers; 0 demands a certificate of the peer
    std::string dhParameterFile;
};

/// Applies the settings to a new layer. Trusted certificates and DH parameters that cannot be read are only
/// logged; a bad result means that key, certificate or ciphers are unusable. `prefix` begins every log line.
OFCondition ConfigureTlsLayer(DcmTLSTransportLayer& layer, const TlsSettings& settings,
                              const OFLogger& logger, const std::string& prefix = {});
