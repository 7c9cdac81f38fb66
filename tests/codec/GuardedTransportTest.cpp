#include <dcmtk/dcmdata/dctk.h>
#include <dcmtk/dcmnet/assoc.h>
#include <dcmtk/dcmnet/dimse.h>
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "codec/GuardedTransport.h"
#include "support/FreePort.h"
#include "support/RawDicomPeer.h"

namespace {

constexpr char command = 1, data = 0, last = 2;

bool passes(const QByteArray& bytes, qsizetype step) {
    CommandWatch watch;
    for (qsizetype i = 0; i < bytes.size(); i += step) {
        const QByteArray part = bytes.mid(i, step);
        if (!watch.pass(reinterpret_cast<const unsigned char*>(part.constData()), std::size_t(part.size())))
            return false;
    }
    return true;
}

}  // namespace

TEST(GuardedTransport, OnlyLongCommandSetsAreStopped) {
    const QByteArray short300 = RawDicomPeer::dataPdu(QByteArray(300, ' '), char(command | last));
    const QByteArray pixels = RawDicomPeer::dataPdu(QByteArray(15000, ' '), data);
    const QByteArray part = RawDicomPeer::dataPdu(QByteArray(9000, ' '), command);
    const QByteArray end = RawDicomPeer::dataPdu(QByteArray(), char(command | last));
    for (const qsizetype step : {1, 7, 4096, 1000000}) {
        EXPECT_TRUE(passes((short300 + pixels + pixels).repeated(100), step)) << step;
        EXPECT_TRUE(passes((part + end).repeated(3), step)) << step;
        EXPECT_FALSE(passes(part + part, step)) << step;
    }
}

TEST(GuardedTransport, ANestedCommandEndsTheConnectionAndNotTheProcess) {
    const FreePort port;
    std::atomic<bool> isReady = false, hasEnded = false;
    std::thread server([&] {
        GuardedTransportLayer layer;
        T_ASC_Network* network = nullptr;
        T_ASC_Association* association = nullptr;
        ASC_initializeNetwork(NET_ACCEPTOR, port, 10, &network);
        ASC_setTransportLayer(network, &layer, 0);
        isReady = true;
        ASC_receiveAssociation(network, &association, ASC_DEFAULTMAXPDU);
        const char* syntax = UID_LittleEndianImplicitTransferSyntax;
        const char* model = UID_VerificationSOPClass;
        ASC_acceptContextsWithPreferredTransferSyntaxes(association->params, &model, 1, &syntax, 1);
        ASC_acknowledgeAssociation(association);
        T_ASC_PresentationContextID context;
        T_DIMSE_Message message;
        DcmDataset* detail = nullptr;
        hasEnded =
            DIMSE_receiveCommand(association, DIMSE_NONBLOCKING, 10, &context, &message, &detail).bad();
        ASC_dropAssociation(association);
        ASC_destroyAssociation(&association);
        ASC_dropNetwork(&network);
    });
    while (!isReady) std::this_thread::yield();
    RawDicomPeer peer(port);
    EXPECT_TRUE(peer.associate(UID_VerificationSOPClass));
    const QByteArray level("\x40\x00\x75\x02\xFF\xFF\xFF\xFF\xFE\xFF\x00\xE0\xFF\xFF\xFF\xFF", 16);
    for (int i = 0; i < 40 && peer.isConnected(); ++i)
        peer.send(RawDicomPeer::dataPdu(level.repeated(1000), command));
    server.join();
    EXPECT_TRUE(hasEnded);
}
