/*
 * Each test runs a real server with routing rules, sends it phantom images under a device's title
 * and checks what arrives at the nodes. A node is a peer inside the test that can refuse, delay or
 * break off, a storescp program, or a port where nobody listens. Usually the node or its port
 * comes first, as the rule needs the port; then the server starts and the device sends. Forwarding
 * goes on after the device has its answer, so the tests poll the routing log or wait for the
 * peer's objects before they compare anything. The notices for people are checked as well, as they
 * must appear only when something is really missing.
 */
#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dctk.h>
#include <gtest/gtest.h>
#include <sys/inotify.h>
#include <unistd.h>

#include <QCoreApplication>
#include <QDir>
#include <QElapsedTimer>
#include <QTcpServer>
#include <QTcpSocket>
#include <QThread>
#include <memory>

#include "QuorinProcess.h"
#include "serveradmin/model/ServerFolders.h"
#include "serveradmin/model/ServerNotices.h"
#include "support/FileContent.h"
#include "support/PeerPrograms.h"
#include "support/Phantom.h"
#include "support/RawDicomPeer.h"
#include "support/StoragePeer.h"

namespace {

const QString ctImage = "1.2.840.10008.5.1.4.1.1.2", secondaryCapture = "1.2.840.10008.5.1.4.1.1.7";
const QString implicitLittle = "1.2.840.10008.1.2", explicitLittle = "1.2.840.10008.1.2.1";
const QString jpegBaseline = "1.2.840.10008.1.2.4.50", jpegExtended = "1.2.840.10008.1.2.4.51";
const QString jpegLossless = "1.2.840.10008.1.2.4.70", jpeg2000 = "1.2.840.10008.1.2.4.90";

QString value(const QString& file, const DcmTagKey& tag) {
    DcmFileFormat format;
    format.loadFile(file.toUtf8().constData());
    OFString text;
    format.getDataset()->findAndGetOFStringArray(tag, text);
    return text.c_str();
}

// The condition is tested before the time, so one that holds already costs no wait. It runs again
// every 50 ms, and a condition with side effects repeats them.
bool happens(const std::function<bool()>& condition) {
    QElapsedTimer timer;
    timer.start();
    while (!condition())
        if (timer.hasExpired(60000))
            return false;
        else
            QThread::msleep(50);
    return true;
}

class RoutingTest : public testing::Test {
protected:
    // Sets a rule by which a node on this port gets what the device CT1 sends. Failed attempts are repeated
    // at once.
    static void route(DcmConfiguration& c, int port, E_TransferSyntax syntax = EXS_LittleEndianExplicit) {
        c.autorouting.general.enabled = true;
        c.autorouting.logging.loglevel = 10000;
        c.routing.waittime = 0;
        c.routing.AddRule("CT1", "NODE2", "localhost", uint16_t(port), syntax);
    }
    static QString routingLog(const QuorinProcess& server) {
        return QString::fromUtf8(contentOf(server.path("Logs/autoroute.log")));
    }
    // Waits up to a minute until `processes` routing processes have finished.
    static bool isRouted(const QuorinProcess& server, int processes = 1) {
        // Counts in the whole log, so a test that sends a second time has to wait for 2, not again
        // for 1.
        return happens([&] { return routingLog(server).count("Routing finished (cleanup)") >= processes; });
    }

    // Each call makes a new phantom with UIDs of its own. To send another version of the same
    // object, a test keeps one Phantom and writes it again.
    QStringList series(int slices = 3, Phantom::Kind kind = Phantom::CT) {
        Phantom phantom(kind);
        phantom.slices = slices;
        return phantom.write(m_files.path("phantom" + QString::number(kind)));
    }

    TestInstallation m_files;
    const QStringList m_fromCt1{"-aet", "CT1"};
};

}  // namespace

// The first transfer, from MR1, matches no rule and only stores the objects. The second brings the
// same objects from CT1 and must reach both nodes, while the number of stored files stays at 3.
TEST_F(RoutingTest, RulesDecideByTheSendersTitle) {
    const StoragePeer first({ctImage}, {explicitLittle}), second({ctImage}, {implicitLittle});
    QuorinProcess server([&](DcmConfiguration& c) {
        route(c, first.port());
        c.autorouting.general.mode = 2;
        c.routing.AddRule("CT1", "NODE3", "localhost", uint16_t(second.port()), EXS_LittleEndianImplicit);
        // This title differs from CT1 only in its case and leads to the same port as NODE3. If
        // case did not matter, `second` would be sent the series twice.
        c.routing.AddRule("ct1", "NODE4", "localhost", uint16_t(second.port()), EXS_LittleEndianImplicit);
    });
    const QStringList files = series();
    ASSERT_EQ(server.send(files, {"-aet", "MR1"}), 0);
    ASSERT_EQ(server.send(files, m_fromCt1), 0) << "objects that are stored already are routed all the same";
    ASSERT_TRUE(isRouted(server, 2));
    for (const StoragePeer* peer : {&first, &second}) {
        const auto objects = peer->waitForObjects(3);
        ASSERT_EQ(objects.size(), 3u);
        for (int i = 0; i < 3; ++i) {
            EXPECT_EQ(objects[i].sopInstance, value(files[i], DCM_SOPInstanceUID));
            EXPECT_EQ(objects[i].callingAETitle, "CT1");
            EXPECT_TRUE(decodedPixels(objects[i].path) == decodedPixels(files[i]));
        }
    }
    EXPECT_EQ(server.storedFiles().size(), 3);
}

TEST_F(RoutingTest, NodeThatWasDownGetsEverythingWhenItComesBack) {
    const FreePort port;
    QuorinProcess server([&](DcmConfiguration& c) {
        route(c, port);
        c.routing.waittime = 1;
    });
    ASSERT_EQ(server.send(series(10), m_fromCt1), 0);
    // At least four failed attempts, more than the three after which refused objects are given up
    // in GivesUpAfterTheLastAttemptAndTellsWhatIsMissing. A node that cannot be reached must not
    // use up its attempts.
    ASSERT_TRUE(happens([&] { return routingLog(server).count("try again in 1 seconds") > 3; }));
    EXPECT_EQ(ServerNotice::After(0).value(0).kind, ServerNotice::nodeSilent);
    // The node gets all that was received, even when the stored files have been deleted here and the server
    // was started anew.
    for (const QString& file : server.storedFiles()) ASSERT_TRUE(QFile::remove(file));
    ASSERT_TRUE(server.stop());
    server.start();
    const QString folder = m_files.path("received");
    const PeerProgram storescp("storescp", {"-aet", "NODE2", "-od", folder, "PORT"}, folder, port);
    EXPECT_TRUE(isRouted(server));
    EXPECT_EQ(QDir(folder).entryList({"CT.*"}).size(), 10);
    for (const char* name : {".incoming", ".forwarding"})
        EXPECT_TRUE(QDir(server.path("Tessaro_Database/") + name).isEmpty()) << name;
}

// The files are sent one by one, so five deliveries wait, and they wait for a port that nobody
// uses. The rule is then changed to the port of a running peer. What waits must follow the rule as
// it is now, not as it was on arrival.
TEST_F(RoutingTest, WhatHasWaitedIsSentInItsOrderToThePresentAddress) {
    const FreePort nobody;
    QuorinProcess server([&](DcmConfiguration& c) { route(c, nobody); });
    const QStringList files = series(5);
    for (const QString& file : files) ASSERT_EQ(server.send({file}, m_fromCt1), 0);
    // The peer refuses the first object once, with the DICOM status for a lack of resources. The
    // counter lives in the lambda, which is why it is mutable.
    const StoragePeer peer({ctImage}, {explicitLittle},
                           [refusals = 1](const auto&) mutable { return refusals-- > 0 ? 0xA700 : 0; });
    DcmConfiguration configuration;
    ASSERT_TRUE(configuration.LoadOwn());
    configuration.routing.rules[0].port = uint16_t(peer.port());
    // The first start, with routing off, must leave alone what waits; the second must send it.
    for (const bool isEnabled : {false, true}) {  // switched off for a while, as when an archive moves
        ASSERT_TRUE(server.stop());
        configuration.autorouting.general.enabled = isEnabled;
        ASSERT_TRUE(configuration.Save(GetConfigurationFile()));
        server.start();
    }
    const auto objects = peer.waitForObjects(6);
    ASSERT_EQ(objects.size(), 6u);
    // The six objects are file 0 refused, file 0 again, then files 1 to 4. A refusal must not let
    // a later delivery overtake, so object i + 1 belongs to file i.
    EXPECT_EQ(objects[0].sopInstance, objects[1].sopInstance);
    for (int i = 0; i < 5; ++i)
        EXPECT_EQ(objects[i + 1].sopInstance, value(files[i], DCM_SOPInstanceUID)) << i;
}

// All three versions have the same instance UID, as they come from one Phantom. RIGHT replaces
// LEFT, but the lossy copy must not push out the uncompressed RIGHT, so both of these are
// delivered.
TEST_F(RoutingTest, LaterVersionTakesThePlaceOfTheOneThatWaits) {
    const FreePort port;
    QuorinProcess server([&](DcmConfiguration& c) { route(c, port); });
    Phantom phantom(Phantom::CT);
    phantom.slices = 1;
    for (const char* version : {"LEFT", "RIGHT", "lossy copy"}) {
        phantom.seriesDescription = version;
        if (phantom.seriesDescription == "lossy copy") phantom.transferSyntax = jpegExtended;
        // With -xx storescu also offers JPEG Extended, which the lossy copy needs.
        ASSERT_EQ(server.send(phantom.write(m_files.path("phantom")), m_fromCt1 + QStringList("-xx")), 0);
        // The restart after each version makes the server find the waiting one on disc, not in its
        // memory.
        ASSERT_TRUE(server.stop());
        server.start();
    }
    const QString folder = m_files.path("received");
    // The two objects that arrive share their UID. With +uf storescp gives each file a unique
    // name, so the second does not overwrite the first.
    const PeerProgram storescp("storescp", {"-aet", "NODE2", "+uf", "-od", folder, "PORT"}, folder, port);
    ASSERT_TRUE(happens([&] { return QDir(server.path("Tessaro_Database/.forwarding")).isEmpty(); }));
    QStringList received;
    for (const QString& file : QDir(folder).entryList({"CT*"}))
        received << value(folder + '/' + file, DCM_SeriesDescription);
    // The order of arrival is not tested here. Sorting puts capitals first, hence RIGHT before the
    // lossy copy.
    received.sort();
    EXPECT_EQ(received, QStringList({"RIGHT", "lossy copy"}));
}

// The counterpart of the test before: here the uncompressed version comes after the lossy copy and
// takes the place of both others, so the node gets one object.
TEST_F(RoutingTest, LatestOfSeveralVersionsInOneAssociationIsSent) {
    const StoragePeer peer({ctImage}, {explicitLittle});
    const QuorinProcess server([&](DcmConfiguration& c) { route(c, peer.port()); });
    Phantom phantom(Phantom::CT);
    phantom.slices = 1;
    QStringList files;
    for (const char* version : {"LEFT", "lossy copy", "RIGHT"}) {
        phantom.seriesDescription = version;
        // One file is in the list when the second version is written, so only the lossy copy is
        // compressed.
        phantom.transferSyntax = files.size() == 1 ? jpegExtended : explicitLittle;
        files << phantom.write(m_files.path(version));
    }
    ASSERT_EQ(server.send(files, m_fromCt1 + QStringList("-xx")), 0);
    ASSERT_TRUE(isRouted(server));
    const auto objects = peer.waitForObjects(1);
    ASSERT_EQ(objects.size(), 1u);
    EXPECT_EQ(value(objects[0].path, DCM_SeriesDescription), "RIGHT");
    EXPECT_TRUE(ServerNotice::After(0).isEmpty());
}

// The later version arrives while the node still holds back its answer to the first object of the
// former one. Whether that answer is then a success, a refusal or a broken connection, the later
// version must be delivered whole and nobody be told of a failure.
TEST_F(RoutingTest, LaterVersionIsSentWhateverBecomesOfTheFormerOne) {
    for (const int answer : {0, 0xA700, StoragePeer::breakOff}) {
        SCOPED_TRACE(answer);
        std::atomic<bool> isLaterWaiting = false;
        const StoragePeer peer({ctImage}, {explicitLittle}, [&, objects = 0](const auto&) mutable {
            if (++objects > 1) return 0;
            // The peer calls this while the test goes on sending, so the flag is atomic.
            // ASSERT_TRUE cannot be used in a lambda that returns a value, hence ADD_FAILURE.
            if (!happens([&] { return isLaterWaiting.load(); })) ADD_FAILURE();
            return answer;
        });
        const QuorinProcess server([&](DcmConfiguration& c) {
            route(c, peer.port());
            c.routing.retries = 1;
        });
        Phantom phantom(Phantom::CT);
        phantom.slices = 2;
        phantom.seriesDescription = "LEFT";
        ASSERT_EQ(server.send(phantom.write(m_files.path("phantom")), m_fromCt1), 0);
        ASSERT_EQ(peer.waitForObjects(1).size(), 1u);
        phantom.seriesDescription = "RIGHT";
        ASSERT_EQ(server.send(phantom.write(m_files.path("phantom")), m_fromCt1), 0);
        // Set only after storescu has returned, when the server has acknowledged both objects of
        // the later version.
        isLaterWaiting = true;
        ASSERT_TRUE(isRouted(server, 2));
        QStringList received;
        for (const StoragePeer::Object& object : peer.waitForObjects(3))
            received << value(object.path, DCM_SeriesDescription) +
                            (object.sopInstance == phantom.sopInstanceUid(0) ? " 0" : " 1");
        // LEFT 0 was already on its way. LEFT 1 is never sent, as RIGHT 1 has replaced it, and
        // LEFT 0 is not repeated even when it was refused.
        EXPECT_EQ(received, QStringList({"LEFT 0", "RIGHT 0", "RIGHT 1"}));
        EXPECT_TRUE(ServerNotice::After(0).isEmpty());
    }
}

// Otherwise the node gets neither of them when the server is killed in between.
TEST_F(RoutingTest, FormerVersionIsDeletedOnlyWhenTheLaterOneIsNoted) {
    const FreePort nobody;
    const QuorinProcess server([&](DcmConfiguration& c) { route(c, nobody); });
    // One association stays open for both versions, and each store returns with the server's
    // answer.
    RawDicomPeer device(server.port());
    ASSERT_TRUE(device.associate(ctImage.toLatin1(), implicitLittle.toLatin1(), "CT1"));
    const auto store = [&](const QByteArray& description) {
        const auto element = RawDicomPeer::element;
        return device.store(ctImage.toLatin1(), "1.2.3.4.5",
                            element(8, 0x16, ctImage.toLatin1()) + element(8, 0x18, "1.2.3.4.5") +
                                element(8, 0x103e, description) + element(0x20, 0xd, "1.2.3") +
                                element(0x20, 0xe, "1.2.3.4"));
    };
    ASSERT_EQ(store("LEFT"), 0);
    const QDir waiting(server.path("Tessaro_Database/.forwarding"));
    // After the first store only this delivery waits, so its folder is the only one here.
    const QString folder = waiting.filePath(waiting.entryList(QDir::Dirs | QDir::NoDotAndDotDot).value(0));
    // The watch begins between the two stores and so sees only what the second one does. Without
    // IN_NONBLOCK, read() would hang if nothing had happened.
    const int watch = inotify_init1(IN_NONBLOCK);
    ASSERT_GE(inotify_add_watch(watch, folder.toUtf8().constData(), IN_CREATE | IN_DELETE), 0);
    ASSERT_EQ(store("RIGHT"), 0);
    alignas(inotify_event) char events[4096] = {};
    EXPECT_GT(read(watch, events, sizeof(events)), 0);
    close(watch);
    // inotify reports events in the order in which they occurred. The first has to be the new
    // file; a deletion in this place would mean a moment with neither version on disc.
    EXPECT_EQ(reinterpret_cast<const inotify_event*>(events)->mask, uint32_t(IN_CREATE));
}

TEST_F(RoutingTest, NodeWithoutAFreePlaceIsAskedUntilItHasOne) {
    const FreePort port;
    const QuorinProcess server([&](DcmConfiguration& c) { route(c, port); });
    // A plain TCP listener plays a node that is there but has no free association. It turns the
    // request down with fixed bytes, so no DICOM peer is needed.
    QTcpServer busy;
    ASSERT_TRUE(busy.listen(QHostAddress::LocalHost, quint16(port)));
    ASSERT_EQ(server.send(series(), m_fromCt1), 0);
    const QByteArray rejectedForNow = QByteArray::fromHex("03000000000400020302");
    // Four rejections are one more than the three attempts after which refused objects are given
    // up. Being told to come later must not count as such a failure.
    for (int i = 0; i < 4; ++i) {
        ASSERT_TRUE(busy.waitForNewConnection(60000));
        // The socket is deleted at the end of each round, which closes the connection and lets the
        // server try anew.
        const std::unique_ptr<QTcpSocket> request(busy.nextPendingConnection());
        ASSERT_TRUE(request->waitForReadyRead());
        request->write(rejectedForNow);
        ASSERT_TRUE(request->waitForBytesWritten());
    }
    // Frees the port, so that storescp can listen on it.
    busy.close();
    const QString folder = m_files.path("received");
    const PeerProgram storescp("storescp", {"-aet", "NODE2", "-od", folder, "PORT"}, folder, port);
    EXPECT_TRUE(isRouted(server));
    EXPECT_EQ(QDir(folder).entryList({"CT.*"}).size(), 3);
}

// Two ways in which waiting ends without delivery: the objects are too old, or no rule names the
// node any longer. In both cases the folder is cleared and people get a notice.
TEST_F(RoutingTest, NothingWaitsLongerThanAWeekOrWithoutARule) {
    const FreePort nobody;
    QuorinProcess server([&](DcmConfiguration& c) { route(c, nobody); });
    const QStringList files = series(2);
    const QString study = value(files[0], DCM_StudyInstanceUID);
    for (const QString& file : files) ASSERT_EQ(server.send({file}, m_fromCt1), 0);
    ASSERT_TRUE(happens([&] { return routingLog(server).contains("try again in"); }));
    for (const QString& path : server.storedFiles()) {  // what waits is the same file under another name
        QFile file(path);
        ASSERT_TRUE(file.open(QFile::ReadWrite));
        // The time belongs to the file and not to its name, so the waiting entry is eight days old
        // as well, one more than the week it may wait.
        file.setFileTime(QDateTime::currentDateTime().addDays(-8), QFile::FileModificationTime);
    }
    ASSERT_TRUE(isRouted(server, 2));
    // Two deliveries wait for the node, as the files were sent one by one. The first to give up
    // speaks for both, and its notice counts 2 files.
    EXPECT_EQ(routingLog(server).count("no further try"), 1) << "the other one ends with the first";
    const QString node = "NODE2@localhost:" + QString::number(nobody);
    EXPECT_EQ(ServerNotice::After(0).last().values, QStringList({node, study, "2"}));

    // From here on the second case: three new objects wait, and the rules are removed while the
    // server is stopped.
    ASSERT_EQ(server.send(series(3), m_fromCt1), 0);
    ASSERT_TRUE(server.stop());
    DcmConfiguration configuration;
    ASSERT_TRUE(configuration.LoadOwn());
    configuration.routing.Clear();
    ASSERT_TRUE(configuration.Save(GetConfigurationFile()));
    server.start();
    // Only the node's title is compared, as no rule is left that could give an address. Neither
    // check polls, so the clearing has to be done by the time start() returns.
    EXPECT_EQ(ServerNotice::After(0).last().values.mid(0, 1), QStringList("NODE2"));
    EXPECT_TRUE(QDir(server.path("Tessaro_Database/.forwarding")).isEmpty());
}

TEST_F(RoutingTest, OnlyRefusedObjectsAreSentAgain) {
    int refusals = 2;
    const QStringList files = series(4);
    const QString refused = value(files[1], DCM_SOPInstanceUID), warned = value(files[2], DCM_SOPInstanceUID);
    const StoragePeer peer({ctImage}, {explicitLittle}, [&](const StoragePeer::Object& object) {
        // The counter goes down only for the refused object: it is refused twice and taken at the
        // third attempt.
        if (object.sopInstance == refused && refusals-- > 0) return 0xA700;
        // 0xB000 is a warning in DICOM: the node has stored the object, so it must not be sent
        // again.
        return object.sopInstance == warned ? 0xB000 : 0;
    });
    const QuorinProcess server([&](DcmConfiguration& c) { route(c, peer.port()); });
    ASSERT_EQ(server.send(files, m_fromCt1), 0);
    ASSERT_TRUE(isRouted(server));
    const auto objects = peer.waitForObjects(6);
    ASSERT_EQ(objects.size(), 6u);
    // The first association carries files 0 to 3 as objects 0 to 3, with file 1 refused. Objects 4
    // and 5 are file 1 alone, in the second and third association.
    for (int i : {1, 4, 5}) EXPECT_EQ(objects[i].sopInstance, refused);
    EXPECT_EQ(objects[3].association, 1);
    EXPECT_EQ(objects[5].association, 3);
    EXPECT_FALSE(routingLog(server).contains("no further try"));
}

// The peer takes the first association and refuses all objects of the later ones. So the first
// series arrives, and the second one fails until its attempts are used up.
TEST_F(RoutingTest, GivesUpAfterTheLastAttemptAndTellsWhatIsMissing) {
    const StoragePeer peer({ctImage}, {explicitLittle}, [](const StoragePeer::Object& object) {
        return object.association == 1 ? 0 : 0xA700;
    });
    const QuorinProcess server([&](DcmConfiguration& c) { route(c, peer.port()); });
    ASSERT_EQ(server.send(series(2), m_fromCt1), 0);
    ASSERT_TRUE(isRouted(server));
    const QStringList files = series(2);
    ASSERT_EQ(server.send(files, m_fromCt1), 0);
    ASSERT_TRUE(isRouted(server, 2));
    // Two objects of the first series and three attempts with two objects each: 2 + 3 * 2 = 8.
    EXPECT_EQ(peer.waitForObjects(8).size(), 8u);
    EXPECT_TRUE(
        routingLog(server).contains("Auto-routing failed 3 times, no further try (2 files not delivered)"));
    EXPECT_EQ(server.storedFiles().size(), 4);
    const ServerNotice notice = ServerNotice::After(0).last();
    EXPECT_EQ(notice.kind, ServerNotice::notForwarded);
    // The notice may name the node by either form of the local address.
    EXPECT_TRUE(notice.values[0].endsWith(QString("@localhost:%1").arg(peer.port())) ||
                notice.values[0].endsWith(QString("@127.0.0.1:%1").arg(peer.port())))
        << qPrintable(notice.values[0]);
    EXPECT_EQ(notice.values.mid(1), QStringList({value(files[0], DCM_StudyInstanceUID), "2"}));
}

// The peer takes every odd object and breaks off at every even one. With six files that makes five
// breaks, more than the three failures that end a delivery. An attempt that has delivered
// something must therefore not count towards the end.
TEST_F(RoutingTest, LineThatBreaksOffAgainAndAgainDeliversAll) {
    const StoragePeer peer({ctImage}, {explicitLittle}, [objects = 0](const auto&) mutable {
        return ++objects % 2 ? 0 : StoragePeer::breakOff;
    });
    const QuorinProcess server([&](DcmConfiguration& c) { route(c, peer.port()); });
    ASSERT_EQ(server.send(series(6), m_fromCt1), 0);
    ASSERT_TRUE(isRouted(server));
    // Six objects delivered and five broken off make 11; the eleventh is odd and completes the
    // series.
    EXPECT_EQ(peer.waitForObjects(11).size(), 11u) << "one is delivered each time, and one is not";
    EXPECT_TRUE(ServerNotice::After(0).isEmpty());
}

// The node needs 2.5 seconds for file 0, but the server waits only one second for an answer and
// gives up the association. The other files must then go first, and file 0 once more at the end.
TEST_F(RoutingTest, ObjectThatBreaksTheExchangeHoldsNoOtherBack) {
    const QStringList files = series(4);
    const QString disliked = value(files[0], DCM_SOPInstanceUID);
    const StoragePeer peer({ctImage}, {explicitLittle}, [&](const StoragePeer::Object& object) {
        // Slow only in the first association, so the repeat succeeds.
        if (object.sopInstance == disliked && object.association == 1) QThread::msleep(2500);
        return 0;
    });
    const QuorinProcess server([&](DcmConfiguration& c) {
        route(c, peer.port());
        c.autorouting.general.dimsetimeout = 1;
        c.autorouting.general.acsetimeout = 10;
    });
    ASSERT_EQ(server.send(files, m_fromCt1), 0);
    ASSERT_TRUE(isRouted(server));
    // The five objects are file 0 without an answer in time, files 1 to 3, and file 0 again.
    const auto objects = peer.waitForObjects(5);
    ASSERT_EQ(objects.size(), 5u) << "the run ends with the late answer";
    EXPECT_EQ(objects[1].sopInstance, value(files[1], DCM_SOPInstanceUID));
    EXPECT_EQ(objects[4].sopInstance, disliked);
}

// The syntax in the rule is a wish. What arrives depends also on the syntax of the stored object,
// on its bit depth and on what the node accepts.
TEST_F(RoutingTest, NodesGetTheSyntaxTheyTake) {
    struct Case {
        const char* what;
        Phantom::Kind kind;
        QString sentAs;  // the syntax in which the server receives the object
        E_TransferSyntax rule;
        QStringList accepted;
        QString received;
        bool isLossless;
    };
    // In the second case the rule wants JPEG, but the node takes only uncompressed objects, so the
    // server has to decompress. In the last case the rule wants JPEG Baseline, which holds 8 bits
    // per sample, so the 12-bit image goes out as JPEG Extended.
    const Case cases[] = {
        {"lossless compression",
         Phantom::CT,
         explicitLittle,
         EXS_JPEG2000LosslessOnly,
         {jpeg2000},
         jpeg2000,
         true},
        {"decompression",
         Phantom::MR,
         jpegLossless,
         EXS_JPEGProcess1,
         {implicitLittle},
         implicitLittle,
         true},
        {"one compression after the other",
         Phantom::MR,
         jpegLossless,
         EXS_JPEG2000LosslessOnly,
         {implicitLittle, jpeg2000},
         jpeg2000,
         true},
        {"8 bits",
         Phantom::Ultrasound,
         explicitLittle,
         EXS_JPEGProcess1,
         {jpegBaseline},
         jpegBaseline,
         false},
        {"12 bits do not fit into JPEG Baseline",
         Phantom::MR,
         explicitLittle,
         EXS_JPEGProcess1,
         {jpegBaseline, jpegExtended},
         jpegExtended,
         false},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.what);
        Phantom phantom(c.kind);
        phantom.slices = 2;
        phantom.transferSyntax = c.sentAs;
        const QStringList files = phantom.write(m_files.path("syntax"));
        const StoragePeer peer({phantom.sopClassUid()}, c.accepted);
        const QuorinProcess server([&](DcmConfiguration& configuration) {
            route(configuration, peer.port(), c.rule);
            configuration.server.general.storageformat = 1;
        });
        // storescu has to offer the syntax of the files: -xs is for lossless JPEG, -xe for
        // explicit little endian.
        ASSERT_EQ(server.send(files, m_fromCt1 + QStringList(c.sentAs == jpegLossless ? "-xs" : "-xe")), 0);
        ASSERT_TRUE(isRouted(server));
        const auto objects = peer.waitForObjects(2);
        ASSERT_EQ(objects.size(), 2u);
        EXPECT_EQ(objects[0].transferSyntax, c.received);
        EXPECT_EQ(objects[0].sopInstance, value(files[0], DCM_SOPInstanceUID));
        // Lossy compression changes the pixel values, so only their amount can be compared then.
        if (c.isLossless)
            EXPECT_TRUE(decodedPixels(objects[0].path) == decodedPixels(files[0]));
        else
            EXPECT_EQ(decodedPixels(objects[0].path).size(), decodedPixels(files[0]).size());
    }
}

// The rule asks for JPEG 2000 and the node accepts it, but an object without pixels has nothing to
// compress. It must arrive uncompressed instead of being offered as a compressed image or held
// back.
TEST_F(RoutingTest, ObjectsWithoutPixelsAreNotSentAsCompressedImages) {
    const QStringList files = series(1);
    DcmFileFormat report;
    ASSERT_TRUE(report.loadFile(files[0].toUtf8().constData()).good());
    // remove() only takes the element out of the dataset and leaves it to the caller, who has to
    // delete it.
    delete report.getDataset()->remove(DCM_PixelData);
    ASSERT_TRUE(report.saveFile(files[0].toUtf8().constData(), EXS_LittleEndianExplicit).good());
    const StoragePeer peer({ctImage}, {implicitLittle, jpeg2000});
    const QuorinProcess server([&](DcmConfiguration& c) { route(c, peer.port(), EXS_JPEG2000LosslessOnly); });
    ASSERT_EQ(server.send(files, m_fromCt1), 0);
    const auto objects = peer.waitForObjects(1);
    ASSERT_EQ(objects.size(), 1u);
    EXPECT_EQ(objects[0].transferSyntax, implicitLittle);
}

TEST_F(RoutingTest, OptionsForConvertedObjectsChangeTheForwardedCopyOnly) {
    const QStringList files = series(1);
    const QString original = value(files[0], DCM_SOPInstanceUID);
    for (const bool toSecondaryCapture : {false, true}) {
        // The one refusal forces a second transfer, so that the UIDs of two attempts can be
        // compared.
        int refusals = 1;
        const StoragePeer peer({ctImage, secondaryCapture}, {jpeg2000},
                               [&](const StoragePeer::Object&) { return refusals-- > 0 ? 0xA700 : 0; });
        const QuorinProcess server([&](DcmConfiguration& c) {
            route(c, peer.port(), EXS_JPEG2000LosslessOnly);
            // Just one of the two options is on in each run. Both have to give the copy a new
            // instance UID.
            c.autorouting.general.createinstanceuid = !toSecondaryCapture;
            c.autorouting.general.converttosc = toSecondaryCapture;
        });
        // Sent without the title CT1, so no rule matches. This stores the object before any
        // routing and gives the bytes to compare with later.
        ASSERT_EQ(server.send(files), 0);
        const QByteArray before = contentOf(server.storedFiles().value(0));
        ASSERT_EQ(server.send(files, m_fromCt1), 0);
        ASSERT_TRUE(isRouted(server));
        const auto objects = peer.waitForObjects(2);
        ASSERT_EQ(objects.size(), 2u);
        for (const StoragePeer::Object& object : objects) {
            EXPECT_EQ(object.sopClass, toSecondaryCapture ? secondaryCapture : ctImage);
            // The class and UID inside the dataset have to agree with those under which the object
            // was sent.
            EXPECT_EQ(value(object.path, DCM_SOPClassUID), object.sopClass);
            EXPECT_NE(object.sopInstance, original);
            EXPECT_EQ(value(object.path, DCM_SOPInstanceUID), object.sopInstance);
        }
        EXPECT_EQ(objects[0].sopInstance, objects[1].sopInstance) << "a repeat makes no second object";
        EXPECT_TRUE(contentOf(server.storedFiles().value(0)) == before);
    }
}

// The three nodes fall silent at different stages: one takes an object but never answers it, one
// accepts the connection but not the association, and one does not even complete the connection.
// In each of these waits the server must still react to the signal to end.
TEST_F(RoutingTest, SilentNodesDoNotHoldTheServersEnd) {
    const StoragePeer noAnswer({ctImage}, {explicitLittle}, [](const auto&) { return StoragePeer::silence; });
    QTcpServer noAssociation, noConnection;
    ASSERT_TRUE(noAssociation.listen(QHostAddress::LocalHost));
    // Connections that are never accepted fill the listener's queue, so the next one stays half open.
    noConnection.setListenBacklogSize(1);
    ASSERT_TRUE(noConnection.listen(QHostAddress::LocalHost));
    // These two fill the queue and have to live until the end of the test, or there would be room
    // for the server's connection.
    QTcpSocket first, second;
    for (QTcpSocket* socket : {&first, &second})
        socket->connectToHost(QHostAddress::LocalHost, noConnection.serverPort());
    QuorinProcess server([&](DcmConfiguration& c) {
        route(c, noAnswer.port());
        for (const QTcpServer* node : {&noAssociation, &noConnection})
            c.routing.AddRule("CT1", std::to_string(node->serverPort()), "127.0.0.1", node->serverPort(),
                              EXS_LittleEndianExplicit);
    });
    ASSERT_EQ(server.send(series(), m_fromCt1), 0);
    ASSERT_EQ(noAnswer.waitForObjects(1).size(), 1u);
    // Stops the server only when all three deliveries have begun and so can hang.
    ASSERT_TRUE(happens([&] { return routingLog(server).count("Requesting Association to") == 3; }));
    EXPECT_TRUE(server.stop());
    EXPECT_EQ(routingLog(server).count("Auto-routing stopped before all was delivered"), 3);
}

// A day cannot be waited for, so the server runs with a preloaded library, and the test moves its
// clock through the file DAYS_AHEAD while a delivery hangs.
TEST_F(RoutingTest, PeopleHearOfANodeThatHasNotAnsweredForADay) {
    const StoragePeer peer({ctImage}, {explicitLittle}, [](const auto&) { return StoragePeer::silence; });
    QFile days(m_files.path("days"));
    qputenv("LD_PRELOAD", (QCoreApplication::applicationDirPath() + "/libclock_ahead.so").toUtf8());
    qputenv("DAYS_AHEAD", days.fileName().toUtf8());
    // The server inherits the variables when the constructor starts it. They are removed at once,
    // so that storescu and other later processes do not load the library too.
    const QuorinProcess server([&](DcmConfiguration& c) { route(c, peer.port()); });
    qunsetenv("LD_PRELOAD");
    qunsetenv("DAYS_AHEAD");
    ASSERT_EQ(server.send(series(1), m_fromCt1), 0);
    ASSERT_EQ(peer.waitForObjects(1).size(), 1u);
    // As long as the file has not been written, silence alone is no reason for a notice.
    EXPECT_TRUE(ServerNotice::After(0).isEmpty());
    ASSERT_TRUE(days.open(QFile::WriteOnly | QFile::Unbuffered));
    // Each poll writes one more byte, until the notice comes. The file is unbuffered, as the
    // server has to see each byte at once.
    ASSERT_TRUE(happens([&] { return days.write("+") == 1 && !ServerNotice::After(0).isEmpty(); }));
    EXPECT_EQ(ServerNotice::After(0)[0].kind, ServerNotice::nodeSilent);
    EXPECT_EQ(ServerNotice::After(0)[0].values,
              QStringList("NODE2@localhost:" + QString::number(peer.port())));
}

// The peer holds its answer twice: at object 1 until the later series waits, and at object 3 until
// the server is dead. So the kill hits a delivery in which two of five objects are done and the
// third is not acknowledged, with another delivery behind it.
TEST_F(RoutingTest, WhatAKilledServerHasNotSentIsSentByTheNext) {
    std::atomic<bool> isLaterWaiting = false, isKilled = false;
    const StoragePeer peer({ctImage}, {explicitLittle}, [&, objects = 0](const auto&) mutable {
        ++objects;
        if (objects == 1 && !happens([&] { return isLaterWaiting.load(); })) ADD_FAILURE();
        if (objects == 3 && !happens([&] { return isKilled.load(); })) ADD_FAILURE();
        return 0;
    });
    QuorinProcess server([&](DcmConfiguration& c) {
        route(c, peer.port());
        // With one association at a time the later series cannot overtake the first.
        c.routing.multithreaded = false;
    });
    ASSERT_EQ(server.send(series(5), m_fromCt1), 0);
    ASSERT_EQ(peer.waitForObjects(1).size(), 1u);
    const QStringList later = series(1);
    ASSERT_EQ(server.send(later, m_fromCt1), 0);
    isLaterWaiting = true;
    ASSERT_EQ(peer.waitForObjects(3).size(), 3u);
    server.kill();
    // Only after the kill. If the peer answered before, the server could note the third object as
    // delivered and would not repeat it.
    isKilled = true;
    server.start();
    ASSERT_TRUE(isRouted(server, 2));
    const auto objects = peer.waitForObjects(7);
    // Three objects before the kill, then the third again with the fourth and fifth, and last the
    // later one: 3 + 3 + 1 = 7.
    ASSERT_EQ(objects.size(), 7u);
    EXPECT_EQ(objects[6].sopInstance, value(later[0], DCM_SOPInstanceUID)) << "the latest comes last";
    EXPECT_TRUE(ServerNotice::After(0).isEmpty());
}

// Devices may repeat a test image. The limit ends the circle of two servers that forward to each other.
TEST_F(RoutingTest, NodesGetTheSameObjectTenTimes) {
    const StoragePeer peer({ctImage}, {explicitLittle});
    const QuorinProcess server([&](DcmConfiguration& c) {
        route(c, peer.port());
        // Both senders lead to the same node. As the loop alternates between them, the limit has
        // to count by object and node, whoever sends.
        c.routing.AddRule("NODE2", "NODE2", "localhost", uint16_t(peer.port()), EXS_LittleEndianExplicit);
    });
    const QStringList files = series(2);
    constexpr int times = 10;
    for (int i = 0; i < times; ++i) {
        ASSERT_EQ(server.send(files.first(1), {"-aet", i % 2 ? "NODE2" : "CT1"}), 0);
        // Waits for each round, as otherwise a repeat would only replace the version that still
        // waits and not be sent on its own.
        ASSERT_TRUE(isRouted(server, i + 1));
    }
    EXPECT_EQ(peer.waitForObjects(times).size(), size_t(times));
    // Rounds 11 and 12 send both files. File 0 has reached its limit, while file 1 is new to the
    // node, so just one object arrives per round.
    for (int i : {times, times + 1}) {
        ASSERT_EQ(server.send(files, {"-aet", i % 2 ? "NODE2" : "CT1"}), 0);
        ASSERT_TRUE(isRouted(server, i + 1));
    }
    const auto objects = peer.waitForObjects(times + 2);
    ASSERT_EQ(objects.size(), size_t(times + 2));
    for (int i : {times, times + 1}) EXPECT_EQ(objects[i].sopInstance, value(files[1], DCM_SOPInstanceUID));
}

// If each waiting delivery kept files or connections open, soon none would be left for those who send.
TEST_F(RoutingTest, WhatWaitsForANodeKeepsNothingOpen) {
    const FreePort port;
    const QuorinProcess server([&](DcmConfiguration& c) {
        route(c, port);
        // After its first failed attempt the delivery rests for the whole test, so the handles are
        // counted while it waits.
        c.routing.waittime = 1000;
    });
    const auto openFiles = [&] {
        // Each entry of this folder is a handle that the server has open. QDir::System is needed
        // because links to sockets and pipes lead to no ordinary file.
        return QDir(QString("/proc/%1/fd").arg(server.pid()))
            .entryList(QDir::AllEntries | QDir::System)
            .size();
    };
    constexpr int waiting = 20;
    ASSERT_EQ(server.send(series(1), m_fromCt1), 0);
    ASSERT_TRUE(happens([&] { return routingLog(server).count("try again in") == 1; }));
    const qsizetype before = openFiles();
    for (int i = 0; i < waiting; ++i) ASSERT_EQ(server.send(series(1), m_fromCt1), 0);
    // One handle for each of the 20 waiting deliveries would exceed the 10 allowed here. The check
    // is repeated, as connections that have just ended may take a moment to close.
    EXPECT_TRUE(happens([&] { return openFiles() < before + waiting / 2; })) << openFiles();
    EXPECT_EQ(QDir(server.path("Tessaro_Database/.forwarding")).entryList({"* CT1 NODE2"}).size(),
              1 + waiting);
    EXPECT_LT(routingLog(server).count("try again in"), waiting) << "one delivery tries for all";
}

// A converted copy can have its own UID, so the other server takes it for a new object.
TEST_F(RoutingTest, ConvertedCopiesDoNotCircleBetweenTwoServers) {
    const QStringList files = series(1);
    constexpr std::pair<bool, bool> whoConverts[] = {{true, true}, {true, false}, {false, true}};
    for (const auto& [first, second] : whoConverts) {
        // Both ports are fixed before either server starts, as the rules of each need the other's.
        const FreePort ports[2];
        const auto settings = [&](int own, bool converts) {
            // `own` and `converts` are copied, since the inner lambda is called after this one has
            // returned. The ports outlive both servers and are taken by reference.
            return [&ports, own, converts](DcmConfiguration& c) {
                const int other = ports[1 - own];
                const E_TransferSyntax syntax =
                    converts ? EXS_JPEG2000LosslessOnly : EXS_LittleEndianExplicit;
                c.server.general.port = uint16_t(ports[own]);
                // The first server converts by giving a new UID, the second by making a secondary
                // capture, so both options are tested against each other.
                c.autorouting.general.createinstanceuid = converts && own == 0;
                c.autorouting.general.converttosc = converts && own == 1;
                route(c, other, syntax);
                // Together with the rule for CT1 this sends back what comes from the other server,
                // whether under the device's title or the server's own. Without a guard the circle
                // would be closed.
                c.routing.AddRule(c.server.general.aetitle, "NODE2", "localhost", uint16_t(other), syntax);
            };
        };
        const QuorinProcess one(settings(0, first)), other(settings(1, second));
        ASSERT_EQ(one.send(files, m_fromCt1), 0);
        ASSERT_TRUE(isRouted(one, 2) && isRouted(other, 1));
        EXPECT_EQ(one.storedFiles().size(), 2) << "the original, and the copy that came back";
        // If the first server passed the returned copy on, it would arrive here as a second
        // object.
        EXPECT_EQ(other.storedFiles().size(), 1);
    }
}

TEST_F(RoutingTest, KindsThatANodeDoesNotTakeAreToldOnce) {
    const StoragePeer peer({ctImage}, {explicitLittle});
    const QuorinProcess server([&](DcmConfiguration& c) { route(c, peer.port()); });
    QStringList studies;
    for (int i = 1; i <= 2; ++i) {
        const QStringList other = series(2, Phantom::MR);
        studies << value(other[0], DCM_StudyInstanceUID);
        // The CT image goes along so that the node has something to accept. The MR images must not
        // stop it, nor it hide them.
        ASSERT_EQ(server.send(series(1) + other, m_fromCt1), 0);
        ASSERT_TRUE(isRouted(server, i));
    }
    const QList<ServerNotice> notices = ServerNotice::After(0);
    // Two transfers, but one notice: people are told once that the node does not take MR images,
    // while the log names the files of both studies.
    ASSERT_EQ(notices.size(), 1);
    EXPECT_EQ(notices[0].kind, ServerNotice::kindNotForwarded);
    EXPECT_EQ(notices[0].values[1], "1.2.840.10008.5.1.4.1.1.4");
    for (const QString& study : studies)
        EXPECT_TRUE(routingLog(server).contains("MRImageStorage: 2 files of study " + study));
}

TEST_F(RoutingTest, OneAssociationAtATimeWhenSoConfigured) {
    const StoragePeer peer({ctImage}, {explicitLittle}, [](const auto&) {
        // Three slices of 300 ms keep the first delivery busy for about a second, so that the
        // following ones find the only association in use.
        QThread::msleep(300);
        return 0;
    });
    const QuorinProcess server([&](DcmConfiguration& c) {
        route(c, peer.port());
        c.routing.multithreaded = false;
    });
    for (int i = 0; i < 3; ++i) ASSERT_EQ(server.send(series(), m_fromCt1), 0);
    ASSERT_TRUE(isRouted(server, 3));
    EXPECT_EQ(peer.waitForObjects(9).size(), 9u);
    EXPECT_TRUE(routingLog(server).contains("Maximum number of associations is reached"));
}
