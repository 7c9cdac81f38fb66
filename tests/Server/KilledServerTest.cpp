/*
 * Eight threads store CT objects, each over its own connection, in a server that is killed
 * meanwhile and started again. What the senders got acknowledged is then compared with the files
 * and with the rows of the database. The set of acknowledged objects grows over all rounds, so a
 * later kill must not lose an object of an earlier one.
 */
#include <gtest/gtest.h>

#include <QFileInfo>
#include <QRandomGenerator>
#include <QSemaphore>
#include <QSet>
#include <QThread>
#include <atomic>
#include <thread>

#include "QuorinProcess.h"
#include "codec/FileStructure.h"
#include "support/RawDicomPeer.h"

namespace {

constexpr int senders = 8;
const QByteArray ctImage = "1.2.840.10008.5.1.4.1.1.2";

QByteArray object(const QByteArray& study, const QByteArray& instance) {
    const auto element = RawDicomPeer::element;
    return element(8, 0x16, ctImage) + element(8, 0x18, instance) + element(0x20, 0xd, study) +
           element(0x20, 0xe, study + ".1") + element(0x7fe0, 0x10, QByteArray(100'000, 'x'));
}

// Sends until the connection breaks. Returns the objects that the server has acknowledged.
QList<QByteArray> sendUntilTheEnd(int port, const QByteArray& study, QSemaphore& first) {
    QList<QByteArray> acknowledged;
    RawDicomPeer peer(port);
    if (!peer.associate(ctImage)) return acknowledged;
    // Only a failed store ends this loop, so the caller has to kill the server before it joins the
    // threads.
    for (int i = 1;; ++i) {
        const QByteArray instance = study + ".1." + QByteArray::number(i);
        if (peer.store(ctImage, instance, object(study, instance)) != 0) return acknowledged;
        if (acknowledged.isEmpty()) first.release();
        acknowledged << instance;
    }
}

}  // namespace

// Kills the server again and again while eight devices send. The environment variable KILLS sets how often.
TEST(KilledServerTest, WhatWasAcknowledgedIsThereAndListed) {
    const int kills = qEnvironmentVariableIsSet("KILLS") ? qEnvironmentVariableIntValue("KILLS") : 5;
    QuorinProcess server;
    QSet<QString> acknowledged;
    for (int kill = 1; kill <= kills; ++kill) {
        QList<QByteArray> sent[senders];
        QSemaphore first;
        std::vector<std::thread> threads;
        for (int i = 0; i < senders; ++i)
            threads.emplace_back([&, i] {
                // Study UIDs differ in each round and thread: round 1 uses 1.2.10 to 1.2.17, round
                // 2 starts with 1.2.20.
                sent[i] = sendUntilTheEnd(server.port(), "1.2." + QByteArray::number(kill * 10 + i), first);
            });
        EXPECT_TRUE(first.tryAcquire(1, 60'000)) << "no answer";
        QThread::msleep(QRandomGenerator::global()->bounded(300));
        server.kill();
        for (std::thread& thread : threads) thread.join();
        for (const QList<QByteArray>& instances : sent)
            for (const QByteArray& instance : instances) acknowledged << instance;

        server.start();
        QSet<QString> files;
        for (const QString& file : server.storedFiles()) {
            EXPECT_TRUE(FileStructure::check(file.toStdString()).isSound()) << qPrintable(file);
            // Only the last suffix goes: 1.2.10.1.3.dcm gives 1.2.10.1.3, the instance UID.
            files << QFileInfo(file).completeBaseName();
        }
        const QStringList rows = server.query(
            "select sop_iuid from image join series using (series_iuid) join study using (study_iuid)");
        // There may be more files than acknowledged objects, since the kill can come between
        // storing and answering. Files and rows must match exactly all the same.
        EXPECT_TRUE(files.contains(acknowledged)) << "kill " << kill;
        EXPECT_EQ(QSet<QString>(rows.begin(), rows.end()), files) << "kill " << kill;
        EXPECT_EQ(server.leftovers(), QStringList());
        if (HasFailure()) break;
    }
    // Fails too when KILLS is 0, as no round has run then.
    EXPECT_FALSE(acknowledged.isEmpty());
}
