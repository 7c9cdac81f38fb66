/*
 * Applies TLS settings to a transport layer in a fixed order: trusted certificates, DH parameters,
 * key and certificate, cipher suites, verification. The steps are methods of a short-lived helper
 * that shares the layer, settings, logger and prefix among them. Steps that may fail without harm
 * to the result only log; identity and ciphers return a condition that reaches the caller.
 */
#include "ServerLib/TlsSettings.h"

#include <dcmtk/dcmtls/tlslayer.h>

namespace {

// Loads the certificate. DCMTK 3.6.9 also wants a security profile; here the cipher suites are chosen one by
// one.
template <class Layer>
OFCondition loadCertificate(Layer& layer, const std::string& file) {
    // Decided at compile time: the first branch is used if the layer's function accepts a profile
    // as third argument. This works only in a template, where the branch not taken is discarded
    // without being instantiated for the layer.
    if constexpr (requires { layer.setCertificateFile("", DCF_Filetype_PEM, TSP_Profile_None); })
        return layer.setCertificateFile(file.c_str(), DCF_Filetype_PEM, TSP_Profile_None);
    else
        return layer.setCertificateFile(file.c_str(), DCF_Filetype_PEM);
}

// Holds references only, so all four arguments must outlive it. ConfigureTlsLayer keeps it as a
// local object.
class LayerSetup {
public:
    LayerSetup(DcmTLSTransportLayer& layer, const TlsSettings& settings, const OFLogger& logger,
               const std::string& prefix)
        : m_layer(layer), m_settings(settings), m_logger(logger), m_prefix(prefix) {}

    void addTrustedCertificates() {
        bool fileAdded = false;
        // The operator |= does not short-circuit, so each file is loaded even after an earlier one
        // succeeded.
        for (const std::string& file : m_settings.trustedCertificateFiles)
            fileAdded |= report(m_layer.addTrustedCertificateFile(file.c_str(), DCF_Filetype_PEM),
                                "Trusted certificate file '" + file + "' loaded",
                                "Unable to load trusted certificate file '" + file + "', ignoring");
        bool directorySet = false;
        for (const std::string& directory : m_settings.trustedCertificateDirectories) {
            if (directory.empty()) continue;
            // Naming a directory is enough, even if loading it fails, whereas a file counts only
            // once loaded. One unreadable file and no directory therefore lead to the own
            // certificate; with a directory named, they do not.
            directorySet = true;
            report(m_layer.addTrustedCertificateDir(directory.c_str(), DCF_Filetype_PEM),
                   "Trusted certificates loaded from directory '" + directory + "'",
                   "Unable to load trusted certificates from directory '" + directory + "', ignoring");
        }
        if (!fileAdded && !directorySet) trustOwnCertificate();
    }

    void loadDHParameters() {
        const std::string& file = m_settings.dhParameterFile;
        if (file.empty()) return;
        const bool loaded = m_layer.setTempDHParameters(file.c_str());
        // The toolkit answers with a bool here, which is turned into a condition so that report()
        // can log it.
        report(loaded ? EC_Normal : EC_InvalidFilename, "Temporary DH parameter file '" + file + "' loaded",
               "Unable to load temporary DH parameter file '" + file + "', ignoring");
    }

    OFCondition loadIdentity() {
        const std::string& key = m_settings.privateKeyFile;
        const std::string& certificate = m_settings.certificateFile;
        // The password must be set before the key file is read, since an encrypted key is
        // decrypted during loading.
        if (!m_settings.privateKeyPassword.empty())
            m_layer.setPrivateKeyPasswd(m_settings.privateKeyPassword.c_str());
        OFCondition result = m_layer.setPrivateKeyFile(key.c_str(), DCF_Filetype_PEM);
        if (!report(result, "Private TLS key loaded from '" + key + "'",
                    "Unable to load private TLS key from '" + key + "'"))
            return result;
        result = loadCertificate(m_layer, certificate);
        if (!report(result, "Certificate loaded from '" + certificate + "'",
                    "Unable to load certificate from '" + certificate + "'"))
            return result;
        const std::string pair = "Private key '" + key + "' and certificate '" + certificate + "' do ";
        // Two readable files can still belong to different pairs. That is logged as an error and
        // makes the result bad.
        if (m_layer.checkPrivateKeyMatchesCertificate()) {
            trace(pair + "match");
            return EC_Normal;
        }
        OFLOG_ERROR(m_logger, m_prefix << "TLS: " << pair << "not match");
        return EC_IllegalParameter;
    }

    OFCondition selectCiphers() {
        std::string suites;
        // Joins the names with colons, as OpenSSL expects: the default settings give
        // "AES128-SHA:DES-CBC3-SHA".
        for (const std::string& suite : m_settings.cipherSuites)
            suites += (suites.empty() ? "" : ":") + suite;
        const OFCondition result = m_layer.setCipherSuites(suites.c_str());
        report(result, "Selected cipher suites '" + suites + "'", "Unable to add selected cipher");
        return result;
    }

    void setVerification() {
        // The number is cast as it stands, so it must be a value of the toolkit's enumeration.
        m_layer.setCertificateVerification(DcmCertificateVerification(m_settings.certificateVerification));
        trace("Certificate Verification set");
    }

private:
    void trustOwnCertificate() {
        const std::string& file = m_settings.certificateFile;
        trace("No trusted certificate file(s) installed yet, add own certificate");
        if (!file.empty())
            report(m_layer.addTrustedCertificateFile(file.c_str(), DCF_Filetype_PEM),
                   "Own certificate file '" + file + "' added to trusted certificates",
                   "Unable to load own certificate file, ignoring");
    }

    void trace(const std::string& text) { OFLOG_TRACE(m_logger, m_prefix << "TLS: " << text); }

    // Logs a success at trace level and a failure as a warning. The returned flag lets a caller
    // stop or carry on.
    bool report(const OFCondition& result, const std::string& success, const std::string& failure) {
        if (result.good())
            trace(success);
        else
            OFLOG_WARN(m_logger, m_prefix << "TLS: " << failure);
        return result.good();
    }

    DcmTLSTransportLayer& m_layer;
    const TlsSettings& m_settings;
    const OFLogger& m_logger;
    const std::string& m_prefix;
};

}  // namespace

OFCondition ConfigureTlsLayer(DcmTLSTransportLayer& layer, const TlsSettings& settings,
                              const OFLogger& logger, const std::string& prefix) {
    LayerSetup setup(layer, settings, logger, prefix);
    setup.addTrustedCertificates();
    setup.loadDHParameters();
    OFCondition result = setup.loadIdentity();
    // A bad identity ends the setup before ciphers and verification are touched. A bad cipher
    // selection still lets verification be set, and its result is returned afterwards.
    if (result.bad()) return result;
    result = setup.selectCiphers();
    setup.setVerification();
    return result;
}
