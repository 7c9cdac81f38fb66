// SMTP and POP3: failures are reported with their reason, and a mail is found again after the mailbox has
// changed.
#include <gtest/gtest.h>

#include <QProcess>

#include "MailPeer.h"
#include "core/Files.h"
#include "core/SettingsRecords.h"
#include "exchange/mail/Pop3Session.h"
#include "exchange/mail/SendMail.h"
#include "support/FileContent.h"
#include "support/FreePort.h"
#include "support/TestInstallation.h"

namespace {

// Provides a small mail and a fresh self-signed certificate to every test. The certificate is
// valid for the name localhost only, which the tests of failures make use of.
class MailServers : public testing::Test {
protected:
    MailServers() {
        // The line that begins with a dot shows whether both directions double it and remove the
        // double again.
        WriteFile(mail, "Subject: Knee\r\n\r\n.hidden dot\r\nend\r\n");
        QProcess openssl;
        // "-nodes" leaves the key without a passphrase, so the peer can load it without being
        // asked for one.
        openssl.start("openssl", {"req", "-x509", "-newkey", "rsa:2048", "-nodes", "-subj", "/CN=localhost",
                                  "-addext", "subjectAltName=DNS:localhost", "-keyout",
                                  installation.path("key"), "-out", installation.path("certificate")});
        EXPECT_TRUE(openssl.waitForFinished() && openssl.exitCode() == 0);
    }

    // With false the peer offers STARTTLS on a clear connection, with true it expects the
    // handshake first.
    MailPeer::Rules encrypted(bool fromStart) const {
        return {.certificate = installation.path("certificate"),
                .key = installation.path("key"),
                .isSecure = fromStart};
    }
    MailResult send(const MailServer& server, const QStringList& to = {"a@b.example"},
                    const MailProgress& progress = {}) const {
        return SendMail(server, "me@north.example", to, mail, progress);
    }

    const TestInstallation installation;
    // Initialised from installation, so it has to be declared after it.
    const QString mail = installation.path("mail.eml");
};

}  // namespace

TEST_F(MailServers, MailArrivesWholeEncryptedOrNot) {
    for (const MailPeer::Rules& rules : {MailPeer::Rules(), encrypted(false), encrypted(true)}) {
        const MailPeer peer(rules);
        const MailResult result = send(peer.smtp());
        EXPECT_TRUE(result) << result.answer.toStdString();
        // Compared byte for byte: the dots and line ends must be exactly those of the file.
        EXPECT_EQ(peer.mails(), QByteArrayList{contentOf(mail)});
        // The subject may be overheard just when the peer has no certificate.
        EXPECT_EQ(peer.heardInClear("Knee"), rules.certificate.isEmpty());

        Pop3Session session(peer.pop3());
        // Open() is called here only for the upgraded connection, since the earlier conditions end
        // the evaluation. It has to fail, because the peer's POP3 cannot upgrade and the settings
        // demand encryption.
        ASSERT_TRUE(rules.certificate.isEmpty() || rules.isSecure || !session.Open()) << "offers no STLS";
        if (!rules.certificate.isEmpty() && !rules.isSecure) continue;
        ASSERT_TRUE(session.Open());
        ASSERT_EQ(session.Mails().size(), 1);
        ASSERT_TRUE(session.Retrieve(1, installation.path("back.eml")));
        // Trimmed, since the peer ends what it sends with an additional blank line.
        EXPECT_EQ(contentOf(installation.path("back.eml")).trimmed(), contentOf(mail).trimmed());
    }
}

TEST(OutgoingMail, ThePortTellsWhereEncryptionBegins) {
    // The same setting means two things: on 465 the handshake comes first, on 587 the conversation
    // starts in clear and is upgraded.
    for (const auto& [port, encryption] :
         {std::pair{"465", MailServer::FromStart}, {"587", MailServer::Upgraded}}) {
        TSMTPSettings settings;
        settings.ServerPort = port;
        settings.UseSSLTLS = true;
        EXPECT_EQ(OutgoingServer(settings).encryption, encryption) << port;
    }
}

TEST_F(MailServers, WhatIsOfferedIsUsedWithoutBeingAskedFor) {
    const MailPeer secure(encrypted(false)), plain;
    for (const MailPeer* peer : {&secure, &plain}) {
        MailServer server = peer->smtp();
        server.encryption = MailServer::WhenOffered;
        // Without the peer's certificate its signature cannot be verified. As encryption was not
        // demanded, the mail must still go out, and encrypted where that is offered.
        server.certificates.clear();
        const MailResult result = send(server);
        EXPECT_TRUE(result) << result.answer.toStdString();
        EXPECT_EQ(peer->mails().size(), 1);
        EXPECT_EQ(peer->heardInClear("Knee"), peer == &plain);
    }
}

TEST_F(MailServers, FailuresAreToldByTheirReason) {
    const MailPeer plain({.refusedRecipient = "unknown"}), secure(encrypted(false));
    // Takes the server by value, so every case alters a copy of its own and the others keep the
    // valid settings.
    const auto with = [](MailServer server, auto change) {
        change(server);
        return server;
    };
    const auto wrongPassword = [](MailServer& server) { server.password = "guessed"; };
    const FreePort nobody;
    struct {
        MailServer server;
        MailResult::Reason reason;
    } const cases[] = {
        {with(plain.smtp(), wrongPassword), MailResult::Login},
        {with(plain.smtp(), [](MailServer& server) { server.encryption = MailServer::Upgraded; }),
         MailResult::NoEncryption},
        {with(plain.smtp(), [](MailServer& server) { server.encryption = MailServer::FromStart; }),
         MailResult::NoEncryption},
        {with(secure.smtp(), [](MailServer& server) { server.certificates.clear(); }),
         MailResult::Certificate},
        {with(secure.smtp(), [](MailServer& server) { server.host = "127.0.0.1"; }), MailResult::Certificate},
        {with(plain.smtp(), [&](MailServer& server) { server.port = QString::number(nobody); }),
         MailResult::NotReached},
        {with(plain.smtp(), [](MailServer& server) { server.host = "no.such.host.invalid"; }),
         MailResult::NotFound},
        {with(plain.smtp(), [](MailServer& server) { server.host = "localhost/x@y"; }), MailResult::NotFound},
    };
    for (const auto& [server, reason] : cases) {
        const MailResult result = send(server);
        EXPECT_EQ(result.reason, reason)
            << server.Title().toStdString() << ": " << result.answer.toStdString();
        EXPECT_FALSE(result.answer.isEmpty());
        // The text shown to the user must not give away the password that was tried.
        EXPECT_FALSE(result.answer.contains("guessed"));
    }
    // One refused recipient stops the whole mail, so the accepted one gets nothing either, and the
    // result names the address at fault.
    const MailResult refused = send(plain.smtp(), {"a@b.example", "unknown@b.example"});
    EXPECT_EQ(refused.reason, MailResult::Recipient);
    EXPECT_EQ(refused.subject, "unknown@b.example");
    EXPECT_TRUE(refused.answer.contains("unknown user"));
    // The temporary peer lives until the end of the full expression, thus longer than the sending.
    // The mail is larger than 10 bytes, as its subject line alone has 15.
    EXPECT_EQ(send(MailPeer({.largestMail = 10}).smtp()).reason, MailResult::TooLarge);
    // Returning false from the progress function cancels the sending.
    EXPECT_EQ(send(plain.smtp(), {"a@b.example"}, [](qint64) { return false; }).reason,
              MailResult::Cancelled);
    EXPECT_TRUE(plain.mails().isEmpty() && secure.mails().isEmpty()) << "all or nothing";
    EXPECT_FALSE(secure.heardInClear("secret"));

    EXPECT_EQ(Pop3Session(with(plain.pop3(), wrongPassword)).Open().reason, MailResult::Login);
}

TEST_F(MailServers, ACancelledMailThatHasGoneOutIsTold) {
    const MailPeer peer({.isSilent = true});
    // Goes on while the mailbox is empty and cancels once the mail is there. The peer gives no
    // confirmation, so the result may be neither success nor a plain cancellation.
    const auto untilItIsThere = [&](qint64) { return peer.mails().isEmpty(); };
    EXPECT_EQ(send(peer.smtp(), {"a@b.example"}, untilItIsThere).reason, MailResult::Unconfirmed);
    EXPECT_FALSE(peer.heardInClear("QUIT")) << "whoever cancels does not wait for a silent server";
}

TEST_F(MailServers, MailsAreKnownByTheirKey) {
    MailPeer peer;
    for (const char* text :
         {"Subject: 1\r\n\r\none\r\n", "Subject: 2\r\n\r\ntwo\r\n", "Subject: 3\r\n\r\nthree\r\n"})
        peer.put(text);
    Pop3Session first(peer.pop3());
    ASSERT_TRUE(first.Open());
    ASSERT_EQ(first.Mails().size(), 3);
    // The key is remembered instead of the number 2, which is valid for this session only.
    const QString wanted = first.Mails()[1].key;
    QByteArray head;
    ASSERT_TRUE(first.ReadHead(2, head));
    EXPECT_EQ(head.trimmed(), "Subject: 2");
    ASSERT_TRUE(first.Close());

    // The second mail now moves up to number 1, but its key stays the same.
    peer.remove(0);
    Pop3Session second(peer.pop3());
    ASSERT_TRUE(second.Open());
    ASSERT_EQ(second.Mails()[0].key, wanted);
    ASSERT_TRUE(second.Delete(second.Mails()[0].number));
    // Delete only marks the mail. The peer removes it when the session is closed properly.
    EXPECT_EQ(peer.mails().size(), 2) << "not before the end of the session";
    ASSERT_TRUE(second.Close());
    EXPECT_EQ(peer.mails(), QByteArrayList{"Subject: 3\r\n\r\nthree\r\n"});
}
