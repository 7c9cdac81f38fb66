/*
 * Checks which TLS peers are accepted in both directions: a listener that is called by DCMTK's
 * echoscu, and a requester that calls DCMTK's storescp. The fixture lets openssl make three
 * self-signed identities, and each test pairs one of them with the certificate that it trusts. The
 * programs openssl, echoscu and storescp have to be installed.
 */
#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmtls/tlslayer.h>
#include <gtest/gtest.h>

#include <QProcess>

#include "EchoRequester.h"
#include "ServerLib/Loggers.h"
#include "TestListener.h"
#include "support/PeerPrograms.h"
#include "support/RawDicomPeer.h"
#include "support/TestInstallation.h"

namespace {

// Makes three identities. Each test chooses which of them trust each other.
class TlsTest : public testing::Test {
protected:
    TlsTest() {
        // Each certificate is signed with its own key, so a peer can trust it just by listing that
        // very certificate. The option -nodes leaves the key without a passphrase, so no program
        // stops to ask for one.
        for (const char* name : {"server", "client", "stranger"})
            EXPECT_TRUE(succeeds(
                "openssl", {"req", "-x509", "-newkey", "rsa:2048", "-nodes", "-subj", QString("/CN=") + name,
                            "-keyout", key(name), "-out", certificate(name)}));
    }

    QString key(const QString& name) const { return m_folder.path(name + ".key"); }
    QString certificate(const QString& name) const { return m_folder.path(name + ".crt"); }

    // For example, identity("server", "client") presents the server's key and certificate and
    // trusts the client's certificate alone.
    TlsSettings identity(const QString& name, const QString& trusted) const {
        TlsSettings settings;
        settings.privateKeyFile = key(name).toStdString();
        settings.certificateFile = certificate(name).toStdString();
        settings.trustedCertificateFiles = {certificate(trusted).toStdString()};
        return settings;
    }

    // Also false when the program cannot be started or runs longer than 60 seconds. A case that
    // expects false therefore needs a similar case beside it that expects true.
    static bool succeeds(const QString& program, const QStringList& arguments) {
        QProcess process;
        process.start(program, arguments);
        // A peer that writes to a closed connection is killed by a signal. Its exit code is 0 then.
        return process.waitForFinished(60000) && process.exitStatus() == QProcess::NormalExit &&
               process.exitCode() == 0;
    }

    // Whether DCMTK's echoscu gets an answer.
    static bool echo(int port, const QStringList& options) {
        return succeeds("echoscu", QStringList{"-q", "-to", "5"} + options +
                                       QStringList{"localhost", QString::number(port)});
    }

    TestInstallation m_folder;
};

}  // namespace

TEST_F(TlsTest, KeyAndCertificateMustMatch) {
    // result(a, b) joins the key of a with the certificate of b. No files were made for "missing",
    // so that case stands for a key file that does not exist.
    const auto result = [&](const QString& keyOf, const QString& certificateOf) {
        TlsSettings settings = identity(keyOf, "client");
        settings.certificateFile = certificate(certificateOf).toStdString();
        DcmTLSTransportLayer layer(NET_ACCEPTOR, nullptr, OFTrue);
        return ConfigureTlsLayer(layer, settings, getScpLogger());
    };
    EXPECT_TRUE(result("server", "server").good());
    EXPECT_TRUE(result("server", "client").bad());
    EXPECT_TRUE(result("missing", "server").bad());
}

TEST_F(TlsTest, ListenerTakesOnlyPeersThatItTrusts) {
    // The longer timeout of 30 instead of 5 leaves the two mute peers at the end of this test
    // connected while the echo runs.
    TestListener listener({.acseTimeout = 30, .tls = identity("server", "client")});
    const QStringList trusting = {"+cf", certificate("server"), "+pa"};
    const QStringList client = {"+tls", key("client"), certificate("client")};
    const QStringList stranger = {"+tls", key("stranger"), certificate("stranger")};
    const int port = listener.securePort();
    EXPECT_TRUE(echo(port, client + trusting));
    EXPECT_FALSE(echo(port, stranger + trusting));
    EXPECT_FALSE(echo(port, QStringList{"+tla"} + trusting)) << "no certificate";
    EXPECT_FALSE(echo(port, client + QStringList{"+cf", certificate("stranger"), "+pa"}))
        << "the client does not trust the server";
    EXPECT_FALSE(echo(port, {})) << "no TLS";
    EXPECT_TRUE(echo(listener.port(), {})) << "the plain port beside it";

    RawDicomPeer silent(port), half(port);
    half.send(QByteArray("\x16\x03\x01\x02\x00\x01", 6));
    // One peer has sent nothing and the other just six bytes. If either held up the listener, this
    // echo would have to wait for it.
    EXPECT_TRUE(echo(port, client + trusting));
    EXPECT_FALSE(silent.waitForClose(10) || half.waitForClose(10)) << "served only when they had ended";
}

TEST_F(TlsTest, PeersWithoutCertificateWhereNoneIsDemanded) {
    TlsSettings settings = identity("server", "client");
    // The listener demands no certificate here, while the client still checks the listener's with
    // +cf.
    settings.certificateVerification = DCV_ignoreCertificate;
    TestListener listener({.tls = settings});
    EXPECT_TRUE(echo(listener.securePort(), {"+tla", "+cf", certificate("server"), "+pa"}));
}

// The requester connects to DCMTK's own server.
TEST_F(TlsTest, RequesterTakesOnlyPeersThatItTrusts) {
    const FreePort port;
    const PeerProgram server("storescp",
                             {"+tls", key("server"), certificate("server"), "+cf", certificate("client"),
                              "+pa", "--ignore", "PORT"},
                             m_folder.path("received"), port);
    const auto result = [&](const std::optional<TlsSettings>& tls) {
        EchoRequester requester;
        requester.tls = tls;
        const OFCondition requested =
            requester.RequestAssociation("TEST", "SERVER", "localhost", server.port());
        // A failed association returns its own condition, so a case can fail at the connection or
        // at the echo.
        return requested.good() ? requester.echo() : requested;
    };
    // In the second case the requester distrusts the server, in the third the server distrusts the
    // requester, and the last one comes without TLS.
    EXPECT_TRUE(result(identity("client", "server")).good());
    EXPECT_TRUE(result(identity("client", "stranger")).bad());
    EXPECT_TRUE(result(identity("stranger", "server")).bad());
    EXPECT_TRUE(result({}).bad());
}
