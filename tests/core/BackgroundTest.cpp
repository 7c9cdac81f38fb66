#include <gtest/gtest.h>

#include <QSemaphore>
#include <QTest>
#include <QThread>

#include "core/Background.h"

// Painting uses the common pool: a window would wait for what is busy there.
TEST(Background, LeavesTheCommonPoolToPainting) {
    QSemaphore begun, end;
    QObject owner;
    const int many = Workers().maxThreadCount();
    const auto work = [&] {
        begun.release();
        end.acquire();
        return 0;
    };
    for (int i = 0; i < many; ++i) RunInBackground(&owner, work, [](int) {});
    begun.acquire(many);
    EXPECT_EQ(QThreadPool::globalInstance()->activeThreadCount(), 0);
    end.release(many);
    Workers().waitForDone();
}

TEST(Background, TellsItsOwnerInItsThreadAndNobodyWhenItHasGone) {
    int argc = 0;
    std::unique_ptr<QCoreApplication> application;
    if (!QCoreApplication::instance()) application = std::make_unique<QCoreApplication>(argc, nullptr);
    QSemaphore begin;
    const auto work = [&begin] {
        begin.acquire();
        return 7;
    };
    int told = 0, toldTheGone = 0;
    QObject owner;
    auto gone = std::make_unique<QObject>();
    RunInBackground(&owner, work, [&, here = QThread::currentThread()](int result) {
        EXPECT_EQ(QThread::currentThread(), here);
        told = result;
    });
    RunInBackground(gone.get(), work, [&](int) { ++toldTheGone; });
    gone.reset();
    begin.release(2);
    Workers().waitForDone();
    EXPECT_TRUE(QTest::qWaitFor([&] { return told == 7; }, 10000));
    QCoreApplication::processEvents();
    EXPECT_EQ(toldTheGone, 0);
}
