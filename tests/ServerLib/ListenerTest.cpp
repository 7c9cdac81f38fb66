/*
 * Runs a listener inside the test process and talks to it over real sockets. Raw peers send PDUs
 * byte by byte, to show how broken, slow or surplus requests are treated, while the DCMTK
 * requester proves with a complete echo that the listener still serves others. Most limits are set
 * per test through the listener's options, and a peer holds its place for as long as its object or
 * its association lives.
 */
#include <gtest/gtest.h>

#include <QDir>
#include <QThread>
#include <memory>
#include <vector>

#include "EchoRequester.h"
#include "TestListener.h"
#include "support/RawDicomPeer.h"

namespace {

const QByteArray verification = "1.2.840.10008.1.1";
const QByteArray implicitSyntax = "1.2.840.10008.1.2";

// The chain stops at the first failure, so a refused association gives false without an echo being
// tried. That makes it usable in the retry loops below.
bool echoWorks(int port) {
    EchoRequester requester;
    return requester.RequestAssociation("TEST", "LISTENER", "localhost", uint16_t(port)).good() &&
           requester.echo().good() && requester.CloseAssociation(EC_Normal).good();
}

// The values of result, source and reason in an A-ASSOCIATE-RJ; nothing when the request was not rejected.
std::vector<int> rejection(int port, const QByteArray& request) {
    RawDicomPeer peer(port);
    peer.send(request);
    const QByteArray answer = peer.receivePdu();
    // A rejection is PDU type 3 and has a fixed size of 10 bytes: a 6-byte header, a reserved
    // byte, then result, source and reason at offsets 7 to 9.
    if (answer.size() != 10 || answer[0] != 3) return {};
    return {answer[7], answer[8], answer[9]};
}

constexpr int patience = 60'000;  // ms

// Sockets and pipes are listed only with QDir::System. Reading the directory opens a descriptor
// itself, which adds the same amount to every count, so only differences between two counts
// matter.
size_t openDescriptors() {
    return size_t(
        QDir("/proc/self/fd").entryList(QDir::AllEntries | QDir::System | QDir::NoDotAndDotDot).size());
}

}  // namespace

TEST(ListenerTest, SilentAndHalfRequestsDelayNobody) {
    // The limit of 600 s is far beyond the 60 s of patience, so a connection that closes in this
    // part was not closed by the time-out.
    TestListener listener({.acseTimeout = 600});
    const QByteArray request = RawDicomPeer::associationRequest(verification, implicitSyntax, "SLOW");
    const RawDicomPeer silent(listener.port());
    RawDicomPeer half(listener.port()), rubbish(listener.port()), huge(listener.port());
    half.send(request.left(request.size() / 2));
    rubbish.send("GET / HTTP/1.0\r\n\r\n");
    // A header of type 1 that announces 0xffffffff bytes to follow. The explicit size keeps the
    // zero byte from ending the array early.
    huge.send(QByteArray("\x01\0\xff\xff\xff\xff", 6));

    EXPECT_TRUE(echoWorks(listener.port()));

    EXPECT_TRUE(rubbish.waitForClose(patience)) << "what is no request is closed at once";
    EXPECT_TRUE(huge.waitForClose(patience));
    // left(n) and mid(n) with the same n join without gap or overlap, also when the size is odd.
    half.send(request.mid(request.size() / 2));
    EXPECT_EQ(half.receivePdu().left(1), "\x02") << "a slow request is taken when it is complete";

    const TestListener strict({.acseTimeout = 1});
    EXPECT_TRUE(RawDicomPeer(strict.port()).waitForClose(patience)) << "silence ends after the time limit";
}

TEST(ListenerTest, ManySilentConnectionsLeaveRoom) {
    TestListener listener;
    std::vector<std::unique_ptr<RawDicomPeer>> silent;
    // The vector keeps all 400 connections open until the test ends; a temporary peer would free
    // its place at once.
    for (int i = 0; i < 400; ++i) silent.push_back(std::make_unique<RawDicomPeer>(listener.port()));
    EXPECT_TRUE(echoWorks(listener.port()));
}

TEST(ListenerTest, RejectionsTellTheirReason) {
    TestListener listener(
        {.maxAssociations = 2, .maxAssociationsPerEntity = 1, .implementationClassUIDRequired = true});
    const auto request = [](const char* caller) {
        return RawDicomPeer::associationRequest(verification, implicitSyntax, caller);
    };
    // In the rejections, result 1 is permanent and 2 transient. With source 1, the service user,
    // reason 1 gives no reason, 2 means an unsupported application context and 3 an unknown
    // calling title.
    EXPECT_EQ(rejection(listener.port(),
                        RawDicomPeer::associationRequest(verification, implicitSyntax, "A", "1.2.3")),
              (std::vector{2, 1, 2}));
    EXPECT_EQ(rejection(listener.port(), request("STRANGER")), (std::vector{1, 1, 3}));
    EXPECT_EQ(rejection(listener.port(), RawDicomPeer::associationRequest("1.2.3", implicitSyntax, "A")),
              (std::vector{1, 1, 1}));
    // A request without its last item, the implementation class UID.
    QByteArray anonymous = request("A").replace(QByteArray("\x52\0\0\x07", 4) + "1.2.3.4", QByteArray());
    // The item removed has a 4-byte header and 7 characters, 11 bytes in all. Offset 5 is the
    // lowest byte of the big-endian PDU length, which must shrink by the same 11 or the listener
    // would wait for bytes that never come.
    anonymous[5] = char(anonymous[5] - 11);
    // The enclosing user information item had 0x13 = 19 bytes; 19 - 11 leaves 8. Both lengths must
    // agree, so that the missing UID is the cause of the rejection and not a malformed PDU.
    anonymous[anonymous.lastIndexOf(QByteArray("\x50\0\0\x13", 4)) + 3] = 8;
    EXPECT_EQ(rejection(listener.port(), anonymous), (std::vector{1, 1, 1}));

    RawDicomPeer first(listener.port());
    ASSERT_TRUE(first.associate(verification, implicitSyntax, "A"));
    // Source 3 with reason 2 is a local limit exceeded. The total limit of 2 still has room here,
    // so the limit per title is what refuses the second "A".
    EXPECT_EQ(rejection(listener.port(), request("A")), (std::vector{2, 3, 2})) << "one for each title";
}

TEST(ListenerTest, AFullServerRefusesTheNextAtOnce) {
    TestListener listener({.maxAssociations = 1, .maxAssociationsPerEntity = 1});
    auto first = std::make_unique<RawDicomPeer>(listener.port());
    ASSERT_TRUE(first->associate(verification, implicitSyntax, "A"));
    // Another title than the first, so that the limit for the whole server is reached and not just
    // the one for "A".
    EXPECT_EQ(rejection(listener.port(), RawDicomPeer::associationRequest(verification, implicitSyntax, "B")),
              (std::vector{2, 3, 2}));
    EXPECT_FALSE(first->waitForClose(100)) << "the idle one keeps its place";
    first.reset();
    bool accepted = false;
    // The listener notices the closed connection in its own time, so the place may still be taken
    // for the first few attempts.
    for (int i = 0; i < 100 && !accepted; ++i) accepted = echoWorks(listener.port());
    EXPECT_TRUE(accepted);
}

TEST(ListenerTest, PeerThatStaysAfterTheEndKeepsItsPlaceForSecondsOnly) {
    TestListener listener({.maxAssociations = 1, .acseTimeout = 60});
    RawDicomPeer peer(listener.port());
    ASSERT_TRUE(peer.associate(verification));
    // Data without a preceding command breaks the protocol, and the listener answers with PDU type
    // 7. The peer object lives on through the loop below, so the place has to become free without
    // the peer going away.
    peer.send(RawDicomPeer::dataPdu("no command", 3));
    EXPECT_EQ(peer.receivePdu().left(1), "\x07") << "an abort";
    EXPECT_TRUE(peer.waitForClose(patience));
    bool accepted = false;
    for (int i = 0; i < 100 && !accepted; ++i) accepted = echoWorks(listener.port());
    EXPECT_TRUE(accepted);
}

TEST(ListenerTest, OneAfterTheOther) {
    // With one association at a time, the later peers have to queue although their requests are
    // already sent.
    TestListener listener({.multiThreaded = false, .acseTimeout = 1});
    const QByteArray request = RawDicomPeer::associationRequest(verification, implicitSyntax, "TEST");
    std::vector<std::unique_ptr<RawDicomPeer>> peers;
    for (int i = 0; i < 3; ++i) {
        peers.push_back(std::make_unique<RawDicomPeer>(listener.port()));
        peers.back()->send(request);
    }
    for (size_t i = 0; i < peers.size(); ++i) {
        EXPECT_EQ(peers[i]->receivePdu().left(1), "\x02");
        if (i + 1 < peers.size()) {
            // The next peer sent its request long ago. It waits longer than the time-out for silent peers,
            // and is served all the same.
            EXPECT_EQ(peers[i + 1]->receivePdu(1200), "");
        }
        // Closing this connection is what lets the listener turn to the next peer.
        peers[i].reset();
    }
}

TEST(ListenerTest, StopEndsIdleAssociationsAtOnce) {
    for (const bool multiThreaded : {true, false}) {
        TestListener listener({.multiThreaded = multiThreaded});
        RawDicomPeer peer(listener.port());
        ASSERT_TRUE(peer.associate(verification));
        listener.stop();
        EXPECT_TRUE(peer.waitForClose(patience));
    }
}

TEST(ListenerTest, RequesterFindsItsContexts) {
    TestListener listener;
    EchoRequester requester;
    ASSERT_TRUE(
        requester.RequestAssociation("TEST", "LISTENER", "localhost", uint16_t(listener.port())).good());
    // An empty transfer syntax matches whichever was accepted. The result 1 is the number given in
    // AddPresentationContexts, and 0 means that no context fits.
    EXPECT_EQ(requester.FindPresentationContextID(UID_VerificationSOPClass, ""), 1);
    EXPECT_EQ(
        requester.FindPresentationContextID(UID_VerificationSOPClass, UID_LittleEndianImplicitTransferSyntax),
        1);
    EXPECT_EQ(requester.FindPresentationContextID(UID_VerificationSOPClass, UID_RLELosslessTransferSyntax),
              0);
    EXPECT_EQ(requester.FindPresentationContextID("", ""), 0);
    std::string abstractSyntax, transferSyntax;
    requester.FindPresentationContext(1, abstractSyntax, transferSyntax);
    EXPECT_EQ(abstractSyntax, UID_VerificationSOPClass);
    EXPECT_EQ(transferSyntax, UID_LittleEndianImplicitTransferSyntax);
    EXPECT_TRUE(requester.CloseAssociation(EC_Normal).good());
    // The contexts belong to the association and are gone once it is closed.
    EXPECT_EQ(requester.FindPresentationContextID(UID_VerificationSOPClass, ""), 0);

    requester.transferSyntax = UID_JPEG2000TransferSyntax;
    EXPECT_TRUE(
        requester.RequestAssociation("TEST", "LISTENER", "localhost", uint16_t(listener.port())).bad());
    EXPECT_TRUE(requester.RequestAssociation("TEST", "", "localhost", uint16_t(listener.port())).bad());
}

TEST(ListenerTest, FailedRequestsLeaveNothingOpen) {
    const FreePort nobody;
    EchoRequester requester;
    // One failed request before counting, so that descriptors opened once and then kept are not
    // taken for a leak.
    requester.RequestAssociation("TEST", "NOBODY", "localhost", uint16_t(nobody));
    const size_t before = openDescriptors();
    for (int i = 0; i < 20; ++i)
        EXPECT_TRUE(requester.RequestAssociation("TEST", "NOBODY", "localhost", uint16_t(nobody)).bad());
    EXPECT_EQ(openDescriptors(), before);
}

TEST(ListenerTest, SettersKeepWhatIsValid) {
    TestListener listener;
    listener.stop();  // first, since its threads read the values that are set below
    // An application entity title has at most 16 characters. This one has 17, and both ports are
    // 0, so each of the three old values stays.
    listener.SetGeneralNetworkParameter("SEVENTEEN-LETTERS", true, 0, false, 0);
    EXPECT_EQ(listener.GetAETitle(), "LISTENER");
    EXPECT_EQ(listener.GetPort(), listener.port());
    EXPECT_EQ(listener.GetSecurePort(), 2762);
    // Exactly 16 characters are accepted. The secure port equals the plain one, so it is refused
    // and 2762 stays.
    listener.SetGeneralNetworkParameter("SIXTEEN-LETTERS-", true, 4711, true, 4711);
    EXPECT_EQ(listener.GetAETitle(), "SIXTEEN-LETTERS-");
    EXPECT_EQ(listener.GetSecurePort(), 2762);

    struct Case {
        bool multiThreaded;
        unsigned maxPDU, associations, perEntity, expectedPDU, expectedAssociations, expectedPerEntity;
    };
    // The PDU size is clamped to 4096..131072, so 4095 becomes 4096. With threads, 0 or 101
    // associations become 20, and a limit per entity of 0 or above the total becomes the total:
    // 101 of 100 gives 100. Without threads, 5 becomes 1 while 0 stays 0.
    for (const Case& c : {Case{true, 4096, 100, 101, 4096, 100, 100}, Case{true, 4095, 101, 0, 4096, 20, 20},
                          Case{true, 131072, 0, 5, 131072, 20, 5}, Case{false, 131073, 5, 5, 131072, 1, 1},
                          Case{false, 16384, 0, 0, 16384, 0, 0}}) {
        listener.SetDULNetworkParameter(30, c.maxPDU, false, c.multiThreaded, c.associations, c.perEntity);
        EXPECT_EQ(listener.GetMaxPDU(), c.expectedPDU);
        EXPECT_EQ(listener.GetMaxAssociations(), c.expectedAssociations);
        EXPECT_EQ(listener.GetMaxAssociationsPerEntity(), c.expectedPerEntity);
    }
}
