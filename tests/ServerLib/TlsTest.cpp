#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmtls/tlslayer.h>
#include <gtest/gtest.h>

#include <QElapsedTimer>
#include <QProcess>

#include "EchoRequester.h"
#include "ServerLib/Loggers.h"
#include "TestListener.h"
#include "support/RawDicomPeer.h"
#include "support/TestInstallation.h"

namespace {

// Identities that trust each other as a test wants it.
class TlsTest : public testing::Test {
protected:
    TlsTest() {
        for (const char* name : {"server", "client", "stranger"})
            EXPECT_EQ(QProcess::execute("openssl", {"req", "-x509", "-newkey", "rsa:2048", "-nodes", "-subj",
                                                    QString("/CN=") + name, "-keyout", key(name), "-out",
                                                    certificate(name)}),
                      0);
    }

    QString key(const QString& name) const { return m_folder.path(name + ".key"); }
    QString certificate(const QString& name) const { return m_folder.path(name + ".crt"); }

    TlsSettings identity(const QString& name, const QString& trusted) const {
        TlsSettings settings;
        settings.privateKeyFile = key(name).toStdString();
        settings.certificateFile = certificate(name).toStdString();
        settings.trustedCertificateFiles = {certificate(trusted).toStdString()};
        return settings;
    }

    // With DCMTK's own program.
    static bool echo(int port, const QStringList& options) {
        QProcess process;
        process.start("echoscu", QStringList{"-q", "-to", "5"} + options +
                                     QStringList{"localhost", QString::number(port)});
        return process.waitForFinished(20000) && process.exitCode() == 0;
    }

private:
    TestInstallation m_folder;
};

}  // namespace

TEST_F(TlsTest, KeyAndCertificateMustMatch) {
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
    TestListener listener({.acseTimeout = 1, .tls = identity("server", "client")});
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
    QElapsedTimer timer;
    timer.start();
    EXPECT_TRUE(echo(port, client + trusting));
    EXPECT_LT(timer.elapsed(), 900) << "waited for a silent peer";
    EXPECT_TRUE(half.waitForClose(5000));
}

TEST_F(TlsTest, PeersWithoutCertificateWhereNoneIsDemanded) {
    TlsSettings settings = identity("server", "client");
    settings.certificateVerification = DCV_ignoreCertificate;
    TestListener listener({.tls = settings});
    EXPECT_TRUE(echo(listener.securePort(), {"+tla", "+cf", certificate("server"), "+pa"}));
}

TEST_F(TlsTest, RequesterTakesOnlyPeersThatItTrusts) {
    TestListener listener({.tls = identity("server", "client")});
    const auto result = [&](const std::optional<TlsSettings>& tls) {
        EchoRequester requester;
        requester.tls = tls;
        const OFCondition requested =
            requester.RequestAssociation("TEST", "LISTENER", "localhost", uint16_t(listener.securePort()));
        return requested.good() ? requester.echo() : requested;
    };
    EXPECT_TRUE(result(identity("client", "server")).good());
    EXPECT_TRUE(result(identity("client", "stranger")).bad());
    EXPECT_TRUE(result(identity("stranger", "server")).bad());
    EXPECT_TRUE(result({}).bad());
}
