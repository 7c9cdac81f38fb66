/*
 * Starts real programs and checks waiting for them, finding them by name and ending them.
 */
#include <QElapsedTimer>
#include <QFile>
#include <QThread>
#include <QTimer>

#include "CoreInstallation.h"
#include "core/Processes.h"

using Processes = CoreInstallation;

TEST_F(Processes, EventsGoOnWhileAProgramIsWaitedFor) {
    int ticks = 0;
    QTimer timer;
    QObject::connect(&timer, &QTimer::timeout, [&] { ++ticks; });
    // With a tick every 10 ms, the 0.3 s program leaves room for about 30. More than 5 are asked
    // for, so a slow machine still passes.
    timer.start(10);
    ShellExecuteAndWait(Data(""), "sh", {"-c", "sleep 0.3; echo done > marker"});
    EXPECT_EQ(Read(Data("marker")), "done\n");
    EXPECT_GT(ticks, 5);
}

TEST_F(Processes, AProgramThatDoesNotExistIsNotWaitedFor) {
    ShellExecuteAndWait(Data(""), "no such program", {});
    Write(Data("noprogram"), "text");
    ShellExecuteAndWait(Data(""), Data("noprogram"), {});
    EXPECT_FALSE(RunProcess("no such program"));
}

TEST_F(Processes, AreFoundByNameAndEnded) {
    // The copy has a name of its own, so ending processes by name cannot hit another sleep on the
    // machine.
    const QString name = Data("sleeper");
    ASSERT_TRUE(QFile::copy("/bin/sleep", name));
    EXPECT_FALSE(IsProcessRunning(name));
    ASSERT_TRUE(RunProcess(name, {"60"}));
    QElapsedTimer waited;
    for (waited.start(); !IsProcessRunning(name) && waited.elapsed() < 60000;) QThread::msleep(5);
    EXPECT_TRUE(IsProcessRunning(name));
    TerminateProcessesByName(name);
    EXPECT_FALSE(IsProcessRunning(name));
}

TEST_F(Processes, TheMachineTellsItsMemory) {
    EXPECT_GT(GetAvailablePhysicalMemoryMB(), 10u);
}
