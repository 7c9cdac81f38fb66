#include <gtest/gtest.h>

#include <QSemaphore>
#include <QTest>
#include <QThread>
#include <QtConcurrent>

#include "core/Background.h"
#include "core/Error.h"

namespace {

// An application that handles events, for test programs that have none.
struct Application {
    int argc = 0;
    std::unique_ptr<QCoreApplication> own{QCoreApplication::instance() ? nullptr
                                                                       : new QCoreApplication(argc, nullptr)};
};

struct Teller {
    QStringList told;
    Teller() {
        TellForgottenFailures([this](const QString& problem) { told << problem; });
    }
    ~Teller() { TellForgottenFailures({}); }
};

}  // namespace

// Qt paints with its common thread pool, so other work there would make windows wait.
TEST(Background, LeavesTheCommonPoolToPainting) {
    QSemaphore begun, end;
    QObject owner;
    const int many = Workers().maxThreadCount();
    const auto work = [&] {
        begun.release();
        end.acquire();
        return 0;
    };
    for (int i = 0; i < many; ++i) RunInBackground(&owner, work, [](const auto&) {});
    begun.acquire(many);
    EXPECT_EQ(QThreadPool::globalInstance()->activeThreadCount(), 0);
    end.release(many);
    Workers().waitForDone();
}

TEST(Background, TellsItsOwnerInItsThreadAndNobodyWhenItHasGone) {
    const Application application;
    QSemaphore begin;
    const auto work = [&begin] {
        begin.acquire();
        return 7;
    };
    int told = 0, toldTheGone = 0;
    QObject owner;
    auto gone = std::make_unique<QObject>();
    RunInBackground(&owner, work, [&, here = QThread::currentThread()](const auto& result) {
        EXPECT_EQ(QThread::currentThread(), here);
        told = *result;
    });
    RunInBackground(gone.get(), work, [&](const auto&) { ++toldTheGone; });
    gone.reset();
    begin.release(2);
    Workers().waitForDone();
    EXPECT_TRUE(QTest::qWaitFor([&] { return told == 7; }, 60000));
    QCoreApplication::processEvents();
    EXPECT_EQ(toldTheGone, 0);
}

TEST(Background, ToldIsEachFailureThatItsCallerForgot) {
    const Application application;
    const std::pair<std::function<int()>, QString> cases[] = {
        {[]() -> int { throw Error("Über uns"); }, "Über uns"},
        {[]() -> int { throw std::bad_alloc(); }, "There is not enough memory."},
        {[]() -> int { throw 7; }, "Unknown error"},
        {[] { return QtConcurrent::run([]() -> int { throw Error("In a part"); }).result(); }, "In a part"},
        {[] { return 1; }, QString()}};
    for (const auto& [work, problem] : cases) {
        Teller teller;
        QObject owner;
        bool isOver = false;
        QString asked;
        RunInBackground(&owner, work, [&](const auto& outcome) { isOver = outcome.ValueOr(2) > 0; });
        ASSERT_TRUE(QTest::qWaitFor([&] { return isOver; }, 60000));
        EXPECT_EQ(teller.told, problem.isNull() ? QStringList() : QStringList(problem));
        isOver = false;
        RunInBackground(&owner, work, [&](const auto& outcome) {
            asked = outcome.Problem();
            isOver = true;
        });
        ASSERT_TRUE(QTest::qWaitFor([&] { return isOver; }, 60000));
        EXPECT_EQ(asked, problem);
        EXPECT_EQ(teller.told.size(), problem.isNull() ? 0 : 1);
    }
}

TEST(Background, AQuestionWaitsForItsAnswerButHoldsUpNoEnd) {
    const Application application;
    QObject owner;
    std::optional<int> given;
    const auto ask = [self = QPointer<QObject>(&owner)] {
        return AskFromBackground(self, [] { return 5; }).value_or(-1);
    };
    const auto keep = [&](const auto& answer) { given = *answer; };
    RunInBackground(&owner, ask, keep);
    ASSERT_TRUE(QTest::qWaitFor([&] { return given.has_value(); }, 60000));
    EXPECT_EQ(given, 5);
    given.reset();
    RunInBackground(&owner, ask, keep);
    EndWorkers();  // this thread cannot answer while it waits here
    ASSERT_TRUE(QTest::qWaitFor([&] { return given.has_value(); }, 60000));
    EXPECT_EQ(given, -1);
}
