#include <gtest/gtest.h>

#include <QSemaphore>
#include <QTest>
#include <QThread>
#include <QThreadPool>

#include "core/Background.h"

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
    QThreadPool::globalInstance()->waitForDone();
    EXPECT_TRUE(QTest::qWaitFor([&] { return told == 7; }, 10000));
    QCoreApplication::processEvents();
    EXPECT_EQ(toldTheGone, 0);
}
