/*
 * Checks the life of singletons and the stop watch. Small classes derived from TSingleton note
 * their start, end and destruction in a shared list or counter, which the tests compare
 * afterwards. The fixture frees all singletons before and after each test, so that none survives
 * into the next.
 */
#include <gtest/gtest.h>

#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include "core/Singleton.h"
#include "core/StopWatch.h"

namespace {

std::vector<std::string> events;

class Inner : public TSingleton {
protected:
    void Initialize() override { events.push_back("Inner made"); }
    void Finalize() override { events.push_back("Inner ended"); }
};

class Outer : public TSingleton {
public:
    ~Outer() override { events.push_back("Outer destroyed"); }

protected:
    void Initialize() override {
        // Asking for another singleton during the own start must not block. Inner is complete
        // before Outer, and so it is also ended first.
        TSingleton::Of<Inner>();
        events.push_back("Outer made");
    }
    void Finalize() override { events.push_back("Outer ended"); }
};

class FailsOnce : public TSingleton {
public:
    // Static, and not reset by the fixture: the start fails once in the whole run of the program.
    static inline int attempts = 0;

protected:
    void Initialize() override {
        if (++attempts == 1) throw std::runtime_error("first");
    }
};

class Slow : public TSingleton {
public:
    static inline std::atomic<int> made = 0;

protected:
    void Initialize() override {
        // Keeps the first start busy long enough for the other threads to ask while it is still
        // going on.
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        ++made;
    }
};

class Singletons : public ::testing::Test {
protected:
    void SetUp() override {
        FreeAllSingletons();
        // Emptied after the freeing, which may itself add events.
        events.clear();
    }
    void TearDown() override { FreeAllSingletons(); }
};

}  // namespace

TEST_F(Singletons, AreMadeOnceAndEndInTheirOrderBeforeAnyIsDestroyed) {
    Outer* const first = TSingleton::Of<Outer>();
    EXPECT_EQ(TSingleton::Of<Outer>(), first);
    FreeAllSingletons();
    // Outer was asked for first, but the order of ending follows the order in which the starts
    // were completed. The destructor comes last: while Finalize runs, the other objects still
    // exist.
    EXPECT_EQ(events, (std::vector<std::string>{"Inner made", "Outer made", "Inner ended", "Outer ended",
                                                "Outer destroyed"}));
}

TEST_F(Singletons, AFailedStartIsTriedAgain) {
    EXPECT_THROW(TSingleton::Of<FailsOnce>(), std::runtime_error);
    EXPECT_NE(TSingleton::Of<FailsOnce>(), nullptr);
    EXPECT_EQ(FailsOnce::attempts, 2);
}

TEST_F(Singletons, ThreadsThatAskAtTheSameMomentShareOne) {
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i) threads.emplace_back([] { TSingleton::Of<Slow>(); });
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(Slow::made, 1);
}

TEST(StopWatch, MeasuresBetweenStartAndStop) {
    TStopWatch watch(true);
    EXPECT_TRUE(watch.IsRunning());
    std::this_thread::sleep_for(std::chrono::milliseconds(30));
    watch.Stop();
    EXPECT_FALSE(watch.IsRunning());
    EXPECT_GE(watch.ElapsedMilliseconds(), 30);
    // The stopped watch no longer advances, so its separate readings agree. 31 ms gives
    // "00:00.031".
    EXPECT_EQ(watch.Elapsed().toStdString(),
              "00:" + QString("%1.%2")
                          .arg(watch.ElapsedMilliseconds() / 1000, 2, 10, QChar('0'))
                          .arg(watch.ElapsedMilliseconds() % 1000, 3, 10, QChar('0'))
                          .toStdString());
}
