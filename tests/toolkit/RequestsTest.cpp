/*
 * Runs echo, query, retrieve, send and print requests of the module against peers on this machine
 * and checks their result, their error text and what arrived. The peers are started programs such
 * as storescp, wlmscpfs and dcmprscp, or threads and bare sockets in this process that stay
 * silent, refuse or break off. A request blocks its caller, so the cancel tests call CancelRequest
 * from a second thread and join it before they read the error. The query helper keeps its results
 * in shared variables that it clears at the start, so they describe the latest query.
 */
#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dctk.h>
#include <dcmtk/dcmnet/assoc.h>
#include <dcmtk/dcmnet/dcmtrans.h>
#include <dcmtk/dcmnet/dimse.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <QDir>
#include <QElapsedTimer>
#include <QFile>
#include <QTcpServer>
#include <QTemporaryDir>
#include <atomic>
#include <functional>
#include <thread>

#include "Toolkit.h"
#include "support/PeerPrograms.h"
#include "support/Phantom.h"
#include "support/RawDicomPeer.h"
#include "support/StoragePeer.h"

namespace {

constexpr auto studyFind = u"1.2.840.10008.5.1.4.1.2.2.1";
constexpr auto studyMove = u"1.2.840.10008.5.1.4.1.2.2.2";
constexpr auto worklistFind = u"1.2.840.10008.5.1.4.31";
constexpr auto localhost = u"127.0.0.1";

const Toolkit& toolkit() {
    return Toolkit::get();
}

// The callback takes no arguments, so keepName can reach the current response only through this
// variable, whose address find() gives to the request.
TFindResponse found;
QStringList names;
// Runs once per callback and appends the patient name (0010,0010). A response without that element
// adds "(absent)", so names still grows by one.
void keepName() {
    names << textOf(*found.responsedata, 0x0010, 0x0010);
}

// Builds a study level query. An empty name matches every patient, and the empty study UID
// (0020,000D) asks the peer to return that value. The character set defaults to UTF-8 (ISO_IR
// 192). A value that cannot be put throws, so a query is never returned half filled.
Owned<IDcmDataset> studyQuery(const QString& name, const QString& characterSet = "ISO_IR 192") {
    Owned<IDcmDataset> query = newDataset();
    put(*query, 0x0008, 0x0005, characterSet);
    put(*query, 0x0008, 0x0052, "STUDY");
    put(*query, 0x0010, 0x0010, name);
    put(*query, 0x0020, 0x000D, "");
    return query;
}

// Runs one query to its end and returns whether it succeeded. The answers are left in found and
// names, which the next call clears, so a test has to check them before it queries again. The
// query is passed by pointer and must live until the call returns.
bool find(quint16 port, IDcmDataset& query, const char16_t* model = studyFind,
          const char16_t* called = u"ARCHIVE") {
    names.clear();
    found = {};
    const Owned<IDcmFindScu> finder(toolkit().CreateFindScu());
    finder->SetAbstractSyntax(model);
    finder->SetDataset(&query);
    finder->SetCallback(keepName, &found, 1);
    return finder->Find(u"TEST", called, localhost, port);
}

// Sends a folder with its subfolders to an archive or storage program. The default syntax "0" is
// refused by AddTransferSyntaxUID, as a test below checks, so it leaves the request without a
// preferred syntax; that is why the result of the call is not looked at here.
bool store(quint16 port, const QString& folder, const char16_t* syntax = u"0") {
    const Owned<IDcmStoreScu> sender(toolkit().CreateStoreScu());
    sender->AddTransferSyntaxUID(syntax);
    sender->AddFolder(utf16(folder), true);
    return sender->Store(u"TEST", u"ARCHIVE", localhost, port);
}

// Writes a black image of 2 x 2 pixels with 8 bits each, hence the length of 4 bytes. The file
// lies in the given folder, which must outlive the request that reads it.
QString writeSmallFilm(const QTemporaryDir& folder) {
    const QString image = folder.filePath("film.dcm");
    const std::uint8_t pixels[4] = {};
    EXPECT_TRUE(Owned<IDcmRawImageFile>(toolkit().CreateRawImageFile())
                    ->Save(utf16(image), 1, u"MONOCHROME2", 2, 2, 8, 8, 0, 0, 4, pixels));
    return image;
}

// A peer that accepts the association but answers no request. If `hangs` is set, it does not even read.
class SilentPeer {
public:
    // Returns only when the port is open, so a test can connect at once without being refused.
    explicit SilentPeer(bool hangs = false) : isHanging(hangs), thread([this] { run(); }) {
        while (!isReady) std::this_thread::yield();
    }
    // Clearing the flag lets run() leave its sleep loop; without it join() would wait for ever on
    // a hanging peer. Requests declared after the peer are destroyed before it, so their
    // connection is gone by then.
    ~SilentPeer() {
        isHanging = false;
        thread.join();
    }

    quint16 port() const { return quint16(int(freePort)); }

private:
    // Serves a single association on its own thread and then ends, so a test makes one request for
    // each peer.
    void run() {
        T_ASC_Network* network = nullptr;
        T_ASC_Association* association = nullptr;
        ASC_initializeNetwork(NET_ACCEPTOR, freePort, 30, &network);
        // The listening socket exists from here on. A connection that comes before
        // ASC_receiveAssociation is queued by the system and not lost.
        isReady = true;
        ASC_receiveAssociation(network, &association, ASC_DEFAULTMAXPDU);
        const char* syntax = UID_LittleEndianExplicitTransferSyntax;
        // One class for the cancelled query and one for the cancelled send. The count of 2 in the
        // call below must follow this array.
        const char* models[] = {UID_FINDStudyRootQueryRetrieveInformationModel,
                                UID_ComputedRadiographyImageStorage};
        ASC_acceptContextsWithPreferredTransferSyntaxes(association->params, models, 2, &syntax, 1);
        ASC_acknowledgeAssociation(association);
        while (isHanging) std::this_thread::sleep_for(std::chrono::milliseconds(20));
        T_ASC_PresentationContextID context;
        T_DIMSE_Message message;
        DcmDataset* ignored = nullptr;
        // Reads all messages until the other side gives up.
        while (
            DIMSE_receiveCommand(association, DIMSE_NONBLOCKING, 100, &context, &message, &ignored).good()) {
            // The query follows its command as a separate dataset. It has to be taken off the
            // connection, or the next read would meet data where it expects a command.
            if (message.CommandField == DIMSE_C_FIND_RQ)
                DIMSE_receiveDataSetInMemory(association, DIMSE_NONBLOCKING, 5, &context, &ignored, nullptr,
                                             nullptr);
            delete ignored;
            // Without this the next round could use or delete the freed dataset again.
            ignored = nullptr;
        }
        // The order matters: close the connection, free the association, and only then give up the
        // network it came from.
        ASC_dropAssociation(association);
        ASC_destroyAssociation(&association);
        ASC_dropNetwork(&network);
    }

    FreePort freePort;
    // Written by one thread and read by the other, hence atomic.
    std::atomic<bool> isReady = false, isHanging;
    // Must stay the last member. Members are initialized in the order of their declaration, and
    // the thread starts to use the port and both flags at once.
    std::thread thread;
};

}  // namespace

// Covers one success and two failures at different depths: a peer that rejects the called title,
// and a port where no one listens. The padded titles " TEST " and " ARCHIVE" must work like the
// plain ones.
TEST(Requests, EchoTellsWhyItFailed) {
    QTemporaryDir folder;
    const FreePort nobody;
    // The second argument is the port of a move destination, as the retrieve test uses it. Nothing
    // is moved here, so 1 will do.
    const ArchiveProgram archive(folder.path(), 1);
    const auto echo = [](const char16_t* called, const char16_t* host, quint16 port) {
        return Owned<IDcmEchoScu>(toolkit().CreateEchoScu())->Echo(u" TEST ", called, host, port);
    };
    EXPECT_TRUE(echo(u" ARCHIVE", localhost, archive.port()));
    // A successful request leaves an empty error text.
    EXPECT_EQ(requestError(), "");
    EXPECT_FALSE(echo(u"WRONG", localhost, archive.port()));
    EXPECT_EQ(requestError(), "Called AE title not recognized");
    EXPECT_FALSE(echo(u"ARCHIVE", localhost, quint16(int(nobody))));
    EXPECT_EQ(requestError(), "Connection refused");
}

// Stores one image for each patient, each name in another character set, then queries in UTF-8 and
// in Latin-1. Names are compared as Unicode text, so the encodings on the way must not show in the
// result.
TEST(Requests, NamesInManyLettersArriveAndAreFound) {
    // A leading backslash means that the first character set is the default one and the second is
    // switched to by escape sequences. The "=" signs separate the alphabetic, ideographic and
    // phonetic forms of one name.
    const std::pair<const char*, const char*> patients[] = {
        {"ISO_IR 144", "Иванов^Иван"},
        {"ISO_IR 126", "Παπαδόπουλος^Γιώργος"},
        {"\\ISO 2022 IR 87", "Yamada^Tarou=山田^太郎"},
        {"\\ISO 2022 IR 149", "Hong^Gildong=洪^吉洞=홍^길동"},
        {"ISO_IR 100", "Müller^Jörg"},
    };
    QTemporaryDir folder;
    const ArchiveProgram archive(folder.path(), 1);
    for (const auto& [characterSet, name] : patients) {
        Phantom mr(Phantom::MR);
        mr.slices = 1;
        // A placeholder that no check expects: a name that is found later can only come from the
        // put() below.
        mr.patientName = "Nobody";
        const QString file = mr.write(folder.filePath("sent")).front();
        const Owned<IDcmDataset> dataset = load(file);
        put(*dataset, 0x0008, 0x0005, characterSet);
        put(*dataset, 0x0010, 0x0010, name);
        ASSERT_TRUE(dataset->SaveFile(utf16(file), -1, 1, 3, 0, 0, 0));
        ASSERT_TRUE(store(archive.port(), folder.filePath("sent"))) << requestError().toStdString();
    }
    // The empty name matches all five patients, each with a study of their own, which gives 5
    // responses.
    ASSERT_TRUE(find(archive.port(), *studyQuery("")));
    EXPECT_EQ(found.responsecount, 5u);
    for (const auto& [characterSet, name] : patients) EXPECT_TRUE(names.contains(name)) << name;
    // The query is in UTF-8 while the image was stored in ISO_IR 144, so the match has to work
    // across character sets.
    ASSERT_TRUE(find(archive.port(), *studyQuery("Иванов*")));
    EXPECT_EQ(names, QStringList{"Иванов^Иван"});
    // The same for a query in a single byte set, the one this image was stored in.
    ASSERT_TRUE(find(archive.port(), *studyQuery("Müller*", "ISO_IR 100")));
    EXPECT_EQ(names, QStringList{"Müller^Jörg"});
}

// Three parties take part: the test asks the archive to move a study, and the archive sends it to
// a storescp that runs as TARGET. Both programs get targetPort, the one to listen on and the other
// to send to.
TEST(Requests, StudiesAreRetrievedToTheirDestination) {
    QTemporaryDir folder;
    const FreePort targetPort;
    // The folder must exist before storescp starts to write into it.
    QDir().mkpath(folder.filePath("received"));
    const PeerProgram target("storescp", {"-od", folder.filePath("received"), "PORT"}, folder.path(),
                             targetPort);
    const ArchiveProgram archive(folder.path(), targetPort);
    Phantom ct(Phantom::CT);
    ct.slices = 4;
    ct.write(folder.filePath("sent"));
    ASSERT_TRUE(store(archive.port(), folder.filePath("sent")));

    const Owned<IDcmDataset> query = newDataset();
    put(*query, 0x0008, 0x0052, "STUDY");
    put(*query, 0x0020, 0x000D, ct.studyUid);
    // Static, so the address handed to the request stays valid whatever the lifetime of the
    // sender. It is cleared before each move, so no count of the first one can pass for the
    // second.
    static TMoveResponse progress;
    // Separates two results: the return value tells whether an answer came, and status holds what
    // the answer said. A refused move therefore returns true with a failure status.
    const auto move = [&](const char16_t* destination, std::uint16_t& status) {
        progress = {};
        const Owned<IDcmMoveScu> mover(toolkit().CreateMoveScu());
        mover->SetAbstractSyntax(studyMove);
        mover->SetMoveDestination(destination);
        mover->SetDataset(query.get());
        mover->SetCallback([] {}, &progress, 1);
        const bool isAnswered = mover->Move(u"TEST", u"ARCHIVE", localhost, archive.port());
        // Has to be read here, since the request is freed when the lambda returns.
        status = mover->GetMoveStatus();
        return isAnswered;
    };
    // Starts at a value other than 0, so the 0 expected below must have come from the answer.
    std::uint16_t status = 1;
    EXPECT_TRUE(move(u"TARGET", status));
    EXPECT_EQ(status, 0);
    // Four slices make four sub-operations, and the same four must lie as files in the folder of
    // the target.
    EXPECT_EQ(progress.numberOfCompletedSubOperations, 4);
    EXPECT_EQ(QDir(folder.filePath("received")).entryList(QDir::Files).size(), 4);
    EXPECT_TRUE(move(u"UNKNOWN", status)) << "an answer came, a failed one";
    // 0xA801 is the DICOM status for an unknown move destination.
    EXPECT_EQ(status, 0xA801);
    EXPECT_EQ(requestError(), "Move destination unknown");
}

// Sends two CT slices and one palette image to a peer that accepts every syntax (+xa) and to one
// that accepts only Implicit Little Endian (+xi). The preferred JPEG 2000 lossless syntax must be
// used where both the peer and the image allow it, and no file may be lost where they do not.
TEST(Requests, FilesAreSentInThePreferredSyntaxOrAsTheyAre) {
    QTemporaryDir folder;
    Phantom ct(Phantom::CT);
    ct.slices = 2;
    ct.write(folder.filePath("sent"));
    Phantom palette(Phantom::MR);
    palette.slices = 1;
    // The palette image goes into a subfolder, so it also shows whether folders are searched in
    // depth. It is loaded, relabelled and saved over itself.
    const Owned<IDcmDataset> indexed = load(palette.write(folder.filePath("sent/palette")).front());
    put(*indexed, 0x0028, 0x0004, "PALETTE COLOR");
    ASSERT_TRUE(indexed->SaveFile(utf16(folder.filePath("sent/palette/IM0001.dcm")), -1, 1, 3, 0, 0, 0));

    // Both are static because the callback has to be a plain function: a lambda that captures
    // nothing can still reach static variables.
    static TStoreResponse progress;
    static int calls;
    for (const char* options : {"+xa", "+xi"}) {
        progress = {};
        calls = 0;
        const FreePort port;
        // The third character of the option names the folder: "+xa" gives "receiveda" and "+xi"
        // gives "receivedi", so the rounds do not mix their files.
        const QString received = folder.filePath(QString("received") + options[2]);
        QDir().mkpath(received);
        const PeerProgram peer("storescp", {options, "-od", received, "PORT"}, folder.path(), port);
        const Owned<IDcmStoreScu> sender(toolkit().CreateStoreScu());
        // "0" is no syntax: it is refused and not counted, so the count below is 1 and not 2.
        EXPECT_FALSE(sender->AddTransferSyntaxUID(u"0"));
        EXPECT_TRUE(sender->AddTransferSyntaxUID(u"1.2.840.10008.1.2.4.90"));
        EXPECT_EQ(sender->GetTransferSyntaxesCount(), 1);
        sender->SetSingleTransferSyntaxSOPPairs(true);
        // The flag decides about subfolders: 2 files lie in "sent" itself, and 3 are found when
        // "sent/palette" is searched too. The list is reset in between so that the second count
        // starts anew.
        EXPECT_EQ(sender->AddFolder(utf16(folder.filePath("sent")), false), 2);
        sender->ResetFiles();
        EXPECT_EQ(sender->AddFolder(utf16(folder.filePath("sent")), true), 3);
        sender->SetCallback([] { ++calls; }, &progress, 1);
        ASSERT_TRUE(sender->Store(u"TEST", u"ANY", localhost, peer.port())) << requestError().toStdString();
        // One callback for each file, whether it was converted or not.
        EXPECT_EQ(calls, 3);
        EXPECT_EQ(progress.sent, 3u);
        EXPECT_EQ(progress.failed, 0u);

        // Counts the received files by the transfer syntax in their file header (0002,0010).
        QMap<QString, int> syntaxes;
        for (const QString& name : QDir(received).entryList(QDir::Files))
            ++syntaxes[textOf(*load(received + '/' + name), 0x0002, 0x0010)];
        const QMap<QString, int> implicitOnly{{"1.2.840.10008.1.2", 3}};
        // The two CT slices arrive compressed, while the palette image stays in Explicit Little
        // Endian.
        const QMap<QString, int> compressed{{"1.2.840.10008.1.2.4.90", 2}, {"1.2.840.10008.1.2.1", 1}};
        // One side is made a std::string so that the text is compared; two plain literals would be
        // compared by address.
        EXPECT_EQ(syntaxes, options == std::string("+xi") ? implicitOnly : compressed);
    }
}

// Removes the pixels from a CT file and asks for compression twice, once on saving and once on
// sending. Both times the object must come out in Explicit Little Endian and not carry a
// compressed syntax without an image.
TEST(Requests, ObjectsWithoutPixelsAreNotSentOrSavedAsCompressedImages) {
    QTemporaryDir folder;
    const FreePort port;
    const QString received = folder.filePath("received"), saved = folder.filePath("saved.dcm");
    QDir().mkpath(received);
    const PeerProgram peer("storescp", {"+xa", "-od", received, "PORT"}, folder.path(), port);
    Phantom ct(Phantom::CT);
    ct.slices = 1;
    const QString file = ct.write(folder.filePath("sent")).front();
    DcmFileFormat report;
    ASSERT_TRUE(report.loadFile(file.toUtf8().constData()).good());
    // remove() only detaches the element and hands it to the caller, who has to delete it.
    delete report.getDataset()->remove(DCM_PixelData);
    ASSERT_TRUE(report.saveFile(file.toUtf8().constData(), EXS_LittleEndianExplicit).good());

    // The call must succeed although the requested syntax 26 cannot be applied; the check below
    // reads which one was written instead.
    ASSERT_TRUE(load(file)->SaveFile(utf16(saved), 26, 1, 3, 0, 0, 0));
    EXPECT_EQ(textOf(*load(saved), 0x0002, 0x0010), "1.2.840.10008.1.2.1");
    ASSERT_TRUE(store(peer.port(), folder.filePath("sent"), u"1.2.840.10008.1.2.4.90"));
    const QStringList names = QDir(received).entryList(QDir::Files);
    // An ASSERT and not an EXPECT, because names[0] below needs at least one file.
    ASSERT_EQ(names.size(), 1);
    EXPECT_EQ(textOf(*load(received + '/' + names[0]), 0x0002, 0x0010), "1.2.840.10008.1.2.1");
}

// Sends three slices of one series in one request: the first two are saved again in syntaxes 27
// and 22, the third stays as written. Just one of them may arrive marked as compressed with loss,
// so the treatment of one file must not carry over to the next.
TEST(Requests, NoImageIsCompressedWithLossBecauseAnotherOneWas) {
    QTemporaryDir folder;
    const FreePort port;
    const QString received = folder.filePath("received");
    QDir().mkpath(received);
    const PeerProgram peer("storescp", {"+xa", "-od", received, "PORT"}, folder.path(), port);
    Phantom ct(Phantom::CT);
    ct.slices = 3;
    const QStringList files = ct.write(folder.filePath("sent"));
    // The first pair spells out its type, which the compiler needs to deduce the type of the list.
    for (const auto& [file, syntax] : {std::pair<QString, int>{files[0], 27}, {files[1], 22}})
        ASSERT_TRUE(load(file)->SaveFile(utf16(file), syntax, 1, 3, 0, 0, 0));
    ASSERT_TRUE(store(peer.port(), folder.filePath("sent")));
    // Counts the objects whose Lossy Image Compression (0028,2110) is "01". An absent element
    // reads as "(absent)" and adds 0.
    int lossy = 0;
    for (const QString& name : QDir(received).entryList(QDir::Files))
        lossy += textOf(*load(received + '/' + name), 0x0028, 0x2110) == "01";
    EXPECT_EQ(lossy, 1);
}

// Sends the same six slices twice at the same time, once with InitEncoder(true, true) and once
// with false. The setting must belong to its request: had it been shared, one thread could change
// what the other sends.
TEST(Requests, ConvertedObjectsAreRenamedOnlyForTheRequestThatAsksForIt) {
    QTemporaryDir folder;
    const FreePort port;
    QDir().mkpath(folder.filePath("received"));
    const PeerProgram peer("storescp", {"+xa", "-od", folder.filePath("received"), "PORT"}, folder.path(),
                           port);
    Phantom ct(Phantom::CT);
    ct.slices = 6;
    ct.write(folder.filePath("sent"));
    const auto send = [&](bool isNew) {
        const Owned<IDcmStoreScu> sender(toolkit().CreateStoreScu());
        sender->AddTransferSyntax(26);
        sender->InitEncoder(isNew, isNew);
        sender->AddFolder(utf16(folder.filePath("sent")), true);
        return sender->Store(u"TEST", u"ANY", localhost, peer.port());
    };
    // Both threads add to it, hence atomic. Each successful send adds 1, so 2 means that neither
    // failed.
    std::atomic<int> sent = 0;
    std::thread other([&] { sent += send(true); });
    sent += send(false);
    // Both sends must be over before the folder is read, or files could still be missing.
    other.join();
    ASSERT_EQ(sent, 2);
    int unchanged = 0, captures = 0;
    for (const QString& name : QDir(folder.filePath("received")).entryList(QDir::Files)) {
        // The converted objects are Secondary Captures, and only these may hold a Source Image
        // Sequence (0008,2112). Six of each kind make 12 files, so the converted ones must not
        // overwrite the originals.
        const Owned<IDcmDataset> object = load(folder.filePath("received/") + name);
        const bool isCapture = textOf(*object, 0x0008, 0x0016) == "1.2.840.10008.5.1.4.1.1.7";
        (isCapture ? captures : unchanged) += 1;
        EXPECT_EQ(object->TagExists(0x0008, 0x2112, false), isCapture) << "refers to its source";
    }
    EXPECT_EQ(unchanged, 6);
    EXPECT_EQ(captures, 6);
}

// The peer takes the query and never answers, so Find() can only end soon through the cancel. The
// peer itself waits up to 100 seconds for another command, longer than the limit checked below,
// and so does not end the request first.
TEST(Requests, ACancelledQueryEndsThoughThePeerIsSilent) {
    const SilentPeer peer;
    const Owned<IDcmFindScu> finder(toolkit().CreateFindScu());
    finder->SetAbstractSyntax(studyFind);
    finder->SetDataset(studyQuery("").get());
    // The pause lets Find() connect and start to wait, so the cancel meets a request that is under
    // way.
    std::thread user([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
        toolkit().CancelRequest(finder.get());
    });
    QElapsedTimer clock;
    clock.start();
    EXPECT_FALSE(finder->Find(u"TEST", u"SILENT", localhost, peer.port()));
    // The thread uses the request, so it must end before the request is freed. A thread that was
    // not joined would also end the program on its destruction.
    user.join();
    EXPECT_EQ(requestError(), "Cancelled");
    EXPECT_LT(clock.elapsed(), 60000) << "far below the 300 seconds of an answer";
}

// Here the request is stuck while it writes, not while it waits for an answer: the peer reads
// nothing, so the buffers fill up and the send blocks.
TEST(Requests, ACancelledSendEndsThoughThePeerHangs) {
    QTemporaryDir folder;
    Phantom radiograph(Phantom::Radiograph);
    // 4000 x 4000 is 16 million pixels.
    radiograph.columns = radiograph.rows = 4000;  // more than the system buffers for a peer
    radiograph.slices = 1;
    const QString file = radiograph.write(folder.path()).front();
    const SilentPeer peer(true);
    const Owned<IDcmStoreScu> sender(toolkit().CreateStoreScu());
    ASSERT_TRUE(sender->AddFile(utf16(file)));
    std::thread user([&] {
        // Longer than in the other cancel tests, since the file has to be read and the buffers
        // filled before the send blocks.
        std::this_thread::sleep_for(std::chrono::milliseconds(1000));
        toolkit().CancelRequest(sender.get());
    });
    QElapsedTimer clock;
    clock.start();
    EXPECT_FALSE(sender->Store(u"TEST", u"SILENT", localhost, peer.port()));
    user.join();
    EXPECT_EQ(requestError(), "Cancelled");
    EXPECT_LT(clock.elapsed(), 50000) << "below the 60 seconds of a silent peer";
}

// The peer breaks the connection on chosen objects. In the first round only the second of five is
// hit: the other 4 must arrive, and the peer sees 5 objects in all, so the broken one is not sent
// again. In the second round each object is hit, and the request must give up after 2 and not try
// all five.
TEST(Requests, AnObjectThatBreaksTheAssociationHoldsNoOtherBack) {
    QTemporaryDir folder;
    Phantom ct(Phantom::CT);
    ct.slices = 5;
    ct.write(folder.path());
    // Not cleared between the rounds, so the 0 expected in the second one has to be written by the
    // request itself.
    static TStoreResponse progress;
    for (const bool isAlwaysBroken : {false, true}) {
        // Declared before the peer, whose handler counts in it, so it outlives the peer.
        std::atomic<int> objects = 0;
        const StoragePeer peer({ct.sopClassUid()}, {ct.transferSyntax}, [&](const StoragePeer::Object&) {
            return ++objects == 2 || isAlwaysBroken ? StoragePeer::breakOff : 0;
        });
        const Owned<IDcmStoreScu> sender(toolkit().CreateStoreScu());
        sender->AddFolder(utf16(folder.path()), true);
        sender->SetCallback([] {}, &progress, 1);
        // False in both rounds, even when 4 of 5 objects arrived: one lost object makes the whole
        // request fail.
        EXPECT_FALSE(sender->Store(u"TEST", u"ANY", localhost, quint16(peer.port())));
        EXPECT_EQ(progress.sent, isAlwaysBroken ? 0u : 4u);
        EXPECT_EQ(objects, isAlwaysBroken ? 2 : 5);
    }
}

TEST(Requests, ACancelledRequestDoesNotWaitForTheAssociation) {
    // The listener accepts a connection but never answers.
    const FreePort port;
    // There is no call of accept(). The system completes the connection from the queue of
    // listen(), so the echo connects and then waits for a reply to its association request.
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    const int on = 1;
    // Allows bind() to take the port even if an earlier connection on it has not quite expired.
    setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &on, sizeof(on));
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(std::uint16_t(int(port)));
    ASSERT_EQ(bind(listener, reinterpret_cast<sockaddr*>(&address), sizeof(address)), 0);
    ASSERT_EQ(listen(listener, 1), 0);
    const Owned<IDcmEchoScu> echo(toolkit().CreateEchoScu());
    std::thread user([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
        toolkit().CancelRequest(echo.get());
    });
    QElapsedTimer clock;
    clock.start();
    EXPECT_FALSE(echo->Echo(u"TEST", u"SILENT", localhost, std::uint16_t(int(port))));
    user.join();
    // Closed only after the request has ended; a listener closed earlier could end the wait in
    // place of the cancel.
    close(listener);
    EXPECT_EQ(requestError(), "Cancelled");
    EXPECT_LT(clock.elapsed(), 25000) << "below the 30 seconds of an association";
}

// Writes a worklist entry as a file, lets wlmscpfs serve it and queries it by modality. The name
// must come back with its umlaut, which shows that the character set is respected here too.
TEST(Requests, TheWorklistIsRead) {
    QTemporaryDir folder;
    // wlmscpfs looks for its entries in a subfolder named like the called title, so this name must
    // equal the one given to find() below. It also expects a file called lockfile there.
    QDir().mkpath(folder.filePath("WORKLIST"));
    QFile lock(folder.filePath("WORKLIST/lockfile"));
    ASSERT_TRUE(lock.open(QIODevice::WriteOnly));
    // The scheduled step is a dataset of its own that becomes an item of the sequence (0040,0100)
    // in the entry.
    const Owned<IDcmDataset> entry = newDataset(), step = newDataset();
    put(*entry, 0x0008, 0x0005, "ISO_IR 100");
    put(*entry, 0x0010, 0x0010, "Müller^Eva");
    put(*entry, 0x0010, 0x0020, "42");
    put(*step, 0x0008, 0x0060, "CT");
    put(*step, 0x0040, 0x0001, "SCANNER");
    put(*step, 0x0040, 0x0002, "20240131");
    put(*step, 0x0040, 0x0003, "101112");
    ASSERT_TRUE(entry->InsertSequenceItem(0x0040, 0x0100, step.get(), -2));
    ASSERT_TRUE(entry->SaveFile(utf16(folder.filePath("WORKLIST/entry.wl")), 2, 1, 3, 0, 0, 0));

    const FreePort port;
    // The option -dfr keeps the program from rejecting entries that lack required attributes, and
    // this one holds only a few.
    const PeerProgram peer("wlmscpfs", {"-dfr", "-dfp", folder.path(), "PORT"}, folder.path(), port);
    // Mirrors the entry: the empty name is asked for, and the modality CT in the nested item is
    // what has to match.
    const Owned<IDcmDataset> query = newDataset(), wanted = newDataset();
    put(*query, 0x0008, 0x0005, "ISO_IR 100");
    put(*query, 0x0010, 0x0010, "");
    put(*wanted, 0x0008, 0x0060, "CT");
    ASSERT_TRUE(query->InsertSequenceItem(0x0040, 0x0100, wanted.get(), -2));
    ASSERT_TRUE(find(peer.port(), *query, worklistFind, u"WORKLIST")) << requestError().toStdString();
    EXPECT_EQ(names, QStringList{"Müller^Eva"});
}

// Prints to dcmprscp with values it knows, with a medium it does not know and with a film size it
// does not know. The unknown medium must not prevent the print, while the unknown size must fail
// with a text that names the value.
TEST(Requests, AFilmIsPrinted) {
    QTemporaryDir folder;
    const FreePort port;
    QFile configuration(folder.filePath("printer.cfg"));
    ASSERT_TRUE(configuration.open(QIODevice::WriteOnly));
    // The section name FILM is what the option -p selects below. The port stands in this text, so
    // the arguments of the program need no PORT. PAPER is the only medium listed, which makes
    // GLASS an unknown one.
    configuration.write(
        "[[GENERAL]]\n[DATABASE]\nDirectory = " + folder.path().toUtf8() +
        "\n[PRINT]\nDirectory = " + folder.path().toUtf8() +
        "\n[[COMMUNICATION]]\n[FILM]\nType = LOCALPRINTER\nHostname = localhost\nAetitle = FILM\nPort = " +
        QByteArray::number(int(port)) +
        "\nDisplayFormat = 1,1\nFilmSizeID = 14INX17IN\nMediumType = PAPER\nSupports12Bit = true\n"
        "MagnificationType = NONE\nFilmDestination = MAGAZINE\nMaxDensity = 320\nMinDensity = 20\n");
    // Closing writes the text to disk, which must happen before the printer reads it.
    configuration.close();
    const PeerProgram printer("dcmprscp", {"-c", configuration.fileName(), "-p", "FILM"}, folder.path(),
                              port);

    // Printers take greyscale of 8 or 12 bits, as the print preview makes it.
    const QString image = folder.filePath("film.dcm");
    // An even grey of 100 x 80 pixels with one byte each, which gives the length of 8000 below.
    const std::vector<std::uint8_t> pixels(100 * 80, 128);
    ASSERT_TRUE(Owned<IDcmRawImageFile>(toolkit().CreateRawImageFile())
                    ->Save(utf16(image), 1, u"MONOCHROME2", 100, 80, 8, 8, 0, 0, 8000, pixels.data()));
    static TPrintResponse answer;
    answer = {};
    // Makes a new request for each print, so nothing set for one film remains for the next.
    const auto print = [&](const char16_t* medium, const char16_t* size) {
        const Owned<IDcmPrintScu> sender(toolkit().CreatePrintScu());
        sender->SetAbstractSyntax(u"1.2.840.10008.5.1.1.9");
        sender->UsePrinterSopBeforePrint(true);
        sender->SetFilmSession(u"1", u"MED", medium, u"MAGAZINE");
        sender->SetFilmBox(u"PORTRAIT", size, u"NONE", u"", u"", 65535, 320, u"");
        sender->SetImageBox(utf16(image), false, u"", u"FAIL");
        sender->SetCallback([] {}, &answer, 1);
        return sender->Print(u"TEST", u"FILM", localhost, quint16(int(port)));
    };
    EXPECT_TRUE(print(u"PAPER", u"14INX17IN")) << requestError().toStdString();
    EXPECT_EQ(answer.status, 0);
    EXPECT_EQ(answer.currentpage, 1);
    EXPECT_TRUE(print(u"GLASS", u"14INX17IN")) << "without a medium: " << requestError().toStdString();
    EXPECT_FALSE(print(u"PAPER", u"3INX3IN"));
    EXPECT_EQ(requestError(), "The printer refuses a value: film size 3INX3IN, orientation PORTRAIT");
}

namespace {

/// A printer that runs a function of the test for each association.
class ScriptedPrinter {
public:
    // Opens the port before the thread starts, so a test can connect as soon as the object exists.
    // The thread copies the function, because the caller's argument may be gone while it still
    // runs. The number of associations is binding: the destructor waits until that many have been
    // served.
    ScriptedPrinter(int associations, const std::function<void(T_ASC_Association*)>& serve) {
        ASC_initializeNetwork(NET_ACCEPTOR, port, 10, &m_network);
        m_thread = std::thread([this, associations, serve] {
            for (int i = 0; i < associations; ++i) {
                T_ASC_Association* association = nullptr;
                ASC_receiveAssociation(m_network, &association, ASC_DEFAULTMAXPDU);
                // Only the greyscale print class in Implicit Little Endian is accepted, so the
                // functions of the tests can rely on that encoding.
                const char* syntax = UID_LittleEndianImplicitTransferSyntax;
                const char* model = UID_BasicGrayscalePrintManagementMetaSOPClass;
                ASC_acceptContextsWithPreferredTransferSyntaxes(association->params, &model, 1, &syntax, 1);
                ASC_acknowledgeAssociation(association);
                serve(association);
                ASC_dropAssociation(association);
                ASC_destroyAssociation(&association);
            }
        });
    }
    // The thread still uses the network, so it has to end before the network is dropped.
    ~ScriptedPrinter() {
        m_thread.join();
        ASC_dropNetwork(&m_network);
    }

    /// Receives the next request with its dataset. False when the other side has closed the connection.
    static bool receive(T_ASC_Association* association, T_DIMSE_Message& message) {
        T_ASC_PresentationContextID context = 0;
        DcmDataset *detail = nullptr, *values = nullptr;
        // A wait of 20 seconds without a command also gives false, so a script cannot block for
        // ever here.
        if (DIMSE_receiveCommand(association, DIMSE_NONBLOCKING, 20, &context, &message, &detail).bad())
            return false;
        // These two requests bring a dataset after the command. It must be read as well, or the
        // next call would find it in place of a command.
        const bool hasValues =
            message.CommandField == DIMSE_N_CREATE_RQ || message.CommandField == DIMSE_N_SET_RQ;
        if (hasValues)
            DIMSE_receiveDataSetInMemory(association, DIMSE_NONBLOCKING, 20, &context, &values, nullptr,
                                         nullptr);
        // Callers get the command only; deleting a null pointer does nothing, so neither needs a
        // check.
        delete detail;
        delete values;
        return true;
    }

    const FreePort port;

private:
    T_ASC_Network* m_network = nullptr;
    std::thread m_thread;
};

}  // namespace

// Answers the first request with data that opens 40,000 nested levels: 40 parts with 1000 copies
// each. Print() must return false, and the test process must survive reading it.
TEST(Requests, APrinterWithANestedAnswerEndsTheRequestAndNotTheProcess) {
    const ScriptedPrinter printer(1, [](T_ASC_Association* association) {
        T_DIMSE_Message message;
        ScriptedPrinter::receive(association, message);
        // The bytes go straight to the connection, past the DIMSE functions, which would encode a
        // proper message.
        DcmTransportConnection* line = DUL_getTransportConnection(association->DULassociation);
        // The length of 16 is given because the bytes include zeros, at which a plain C string
        // would end.
        const QByteArray level("\x40\x00\x75\x02\xFF\xFF\xFF\xFF\xFE\xFF\x00\xE0\xFF\xFF\xFF\xFF", 16);
        QByteArray part = RawDicomPeer::dataPdu(level.repeated(1000), 1);
        for (int i = 0; i < 40; ++i)
            if (line->write(part.data(), size_t(part.size())) <= 0) break;
        // Waits for the sender to react or leave, so that the connection is not dropped from this
        // side straight after the writing.
        ScriptedPrinter::receive(association, message);
    });
    QTemporaryDir folder;
    const Owned<IDcmPrintScu> sender(toolkit().CreatePrintScu());
    sender->UsePrinterSopBeforePrint(true);
    sender->SetImageBox(utf16(writeSmallFilm(folder)), false, u"", u"");
    EXPECT_FALSE(sender->Print(u"TEST", u"FILM", localhost, quint16(int(printer.port))));
}

// The printer also sends an event report before it answers.
TEST(Requests, ARefusingPrinterIsQuoted) {
    // Two associations are served, so the sender has to connect twice before the printer can be
    // destroyed.
    const ScriptedPrinter printer(2, [](T_ASC_Association* association) {
        T_DIMSE_Message message = {};
        // Answers the request that message holds at the time of the call, since it is captured by
        // reference. The flag in opts states that the instance UID is filled in.
        const auto answer = [&](DIC_US status, DcmDataset* detail) {
            T_DIMSE_Message response = {};
            response.CommandField = DIMSE_N_CREATE_RSP;
            T_DIMSE_N_CreateRSP& create = response.msg.NCreateRSP;
            create.MessageIDBeingRespondedTo = message.msg.NCreateRQ.MessageID;
            create.DataSetType = DIMSE_DATASET_NULL;
            create.DimseStatus = status;
            create.opts = O_NCREATE_AFFECTEDSOPINSTANCEUID;
            OFStandard::strlcpy(create.AffectedSOPInstanceUID, "1.2.3", sizeof(DIC_UI));
            DIMSE_sendMessageUsingMemoryData(association, 1, &response, detail, nullptr, nullptr, nullptr);
        };
        if (!ScriptedPrinter::receive(association, message)) return;
        // The event goes out between the request and its answer, so the sender must acknowledge it
        // while it still waits. The number 7 is there to be recognized in the acknowledgement.
        T_DIMSE_Message event = {}, acknowledged = {};
        event.CommandField = DIMSE_N_EVENT_REPORT_RQ;
        event.msg.NEventReportRQ.MessageID = 7;
        event.msg.NEventReportRQ.EventTypeID = 2;
        event.msg.NEventReportRQ.DataSetType = DIMSE_DATASET_NULL;
        OFStandard::strlcpy(event.msg.NEventReportRQ.AffectedSOPClassUID, UID_PrinterSOPClass,
                            sizeof(DIC_UI));
        OFStandard::strlcpy(event.msg.NEventReportRQ.AffectedSOPInstanceUID, UID_PrinterSOPInstance,
                            sizeof(DIC_UI));
        DIMSE_sendMessageUsingMemoryData(association, 1, &event, nullptr, nullptr, nullptr, nullptr);
        // Received into a variable of its own: message must still hold the create request that is
        // answered next.
        ScriptedPrinter::receive(association, acknowledged);
        EXPECT_EQ(acknowledged.CommandField, DIMSE_N_EVENT_REPORT_RSP);
        EXPECT_EQ(acknowledged.msg.NEventReportRSP.MessageIDBeingRespondedTo, 7);
        answer(0, nullptr);
        if (!ScriptedPrinter::receive(association, message)) return;
        // The film session was accepted; the film box is refused with 0x0106, the DICOM status for
        // an invalid attribute value. The comment in the detail must appear in brackets at the end
        // of the error text.
        DcmDataset detail;
        detail.putAndInsertString(DCM_ErrorComment, "No such film loaded");
        answer(0x0106, &detail);
        ScriptedPrinter::receive(association, message);
    });
    QTemporaryDir folder;
    const Owned<IDcmPrintScu> sender(toolkit().CreatePrintScu());
    sender->SetFilmSession(u"1", u"", u"", u"");
    sender->SetFilmBox(u"PORTRAIT", u"3INX3IN", u"", u"", u"", 65535, 320, u"");
    sender->SetImageBox(utf16(writeSmallFilm(folder)), false, u"", u"");
    EXPECT_FALSE(sender->Print(u"TEST", u"FILM", localhost, quint16(int(printer.port))));
    EXPECT_EQ(requestError(),
              "The printer refuses a value: film size 3INX3IN, orientation PORTRAIT (No such film loaded)");
}

// The printer accepts the session and the film box, then answers the image with a warning that it
// was made smaller. The sender must stop there: a further command, such as the one to print, would
// set isExposed.
TEST(Requests, AFilmThatWouldShowTheImageSmallerIsNotExposed) {
    bool isExposed = false;
    {
        // The inner block destroys the printer, and so joins its thread, before isExposed is read.
        // That is why a plain bool is enough.
        const ScriptedPrinter printer(1, [&](T_ASC_Association* association) {
            T_DIMSE_Message message = {};
            DcmDataset film;
            DcmItem* box = nullptr;
            film.findOrCreateSequenceItem(DCM_ReferencedImageBoxSequence, box, 0);
            box->putAndInsertString(DCM_ReferencedSOPInstanceUID, "1.2.4");
            // The session is answered without a dataset, the film box with one that names the
            // image box 1.2.4, which the sender needs for its next request. The status stays 0,
            // success, from the initialization.
            for (DcmDataset* values : {static_cast<DcmDataset*>(nullptr), &film}) {
                if (!ScriptedPrinter::receive(association, message)) return;
                T_DIMSE_Message response = {};
                response.CommandField = DIMSE_N_CREATE_RSP;
                T_DIMSE_N_CreateRSP& create = response.msg.NCreateRSP;
                create.MessageIDBeingRespondedTo = message.msg.NCreateRQ.MessageID;
                create.DataSetType = values ? DIMSE_DATASET_PRESENT : DIMSE_DATASET_NULL;
                create.opts = O_NCREATE_AFFECTEDSOPINSTANCEUID;
                OFStandard::strlcpy(create.AffectedSOPInstanceUID, "1.2.3", sizeof(DIC_UI));
                DIMSE_sendMessageUsingMemoryData(association, 1, &response, nullptr, values, nullptr,
                                                 nullptr);
            }
            if (!ScriptedPrinter::receive(association, message)) return;
            T_DIMSE_Message response = {};
            response.CommandField = DIMSE_N_SET_RSP;
            response.msg.NSetRSP.MessageIDBeingRespondedTo = message.msg.NSetRQ.MessageID;
            response.msg.NSetRSP.DataSetType = DIMSE_DATASET_NULL;
            // 0xB604 is the DICOM warning that the image was demagnified. It is no failure, so the
            // sender has to treat it as one itself.
            response.msg.NSetRSP.DimseStatus = 0xB604;
            DIMSE_sendMessageUsingMemoryData(association, 1, &response, nullptr, nullptr, nullptr, nullptr);
            isExposed = ScriptedPrinter::receive(association, message);
        });
        QTemporaryDir folder;
        const Owned<IDcmPrintScu> sender(toolkit().CreatePrintScu());
        sender->SetImageBox(utf16(writeSmallFilm(folder)), true, u"300", u"CROP");
        EXPECT_FALSE(sender->Print(u"TEST", u"FILM", localhost, quint16(int(printer.port))));
        EXPECT_EQ(requestError(), "The printer makes the image smaller than its true size");
    }
    EXPECT_FALSE(isExposed);
}

TEST(Requests, ACancelledPrintEndsThoughThePrinterIsSilent) {
    // No event loop runs here, so the server object never takes the connection; the system alone
    // completes it. The sender then waits for a reply to its association request.
    QTcpServer printer;  // connects, but never answers
    ASSERT_TRUE(printer.listen(QHostAddress::LocalHost));
    QTemporaryDir folder;
    const Owned<IDcmPrintScu> sender(toolkit().CreatePrintScu());
    sender->SetImageBox(utf16(writeSmallFilm(folder)), false, u"", u"");
    std::thread user([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
        toolkit().CancelRequest(sender.get());
    });
    QElapsedTimer clock;
    clock.start();
    // The system chose the port in listen(), so it has to be asked for.
    EXPECT_FALSE(sender->Print(u"TEST", u"FILM", localhost, printer.serverPort()));
    user.join();
    EXPECT_EQ(requestError(), "Cancelled");
    EXPECT_LT(clock.elapsed(), 50000) << "below the 60 seconds of an answer";
}
