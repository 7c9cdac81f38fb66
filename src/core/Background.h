#pragma once

#include <QFutureWatcher>
#include <QObject>
#include <QPointer>
#include <QPromise>
#include <QSemaphore>
#include <functional>
#include <memory>
#include <optional>
#include <type_traits>
#include <utility>
#include <variant>

#include "core/Workers.h"

/// The result of work in another thread: its value, or a text that says why there is none. Work fails by an
/// exception of any kind, which is in the log before `use` is called.
///
/// Call Problem() in `use` to show the failure there. Without this call the program reports the failure as
/// soon as `use` has returned: see TellForgottenFailures.
template <class Value>
class WorkOutcome {
public:
    explicit operator bool() const { return m_value.has_value(); }
    const Value& operator*() const { return *m_value; }
    const Value* operator->() const { return &*m_value; }
    Value ValueOr(Value other = {}) const { return m_value ? *m_value : std::move(other); }
    /// Empty when there is a value.
    const QString& Problem() const {
        m_isTold = true;
        return m_problem;
    }

private:
    template <class Work, class Use>
    friend void RunInBackground(QObject*, Work, Use, QThreadPool*, int);

    std::optional<Value> m_value;
    QString m_problem;
    mutable bool m_isTold = false;
};

/// In a catch block: writes what was caught to the log and returns it in words.
QString LogCaught(const char* source);

/// Sets how the user is told of failures that no caller has shown. Programs with windows call it once;
/// without it such failures are in the log only.
void TellForgottenFailures(std::function<void(const QString& problem)> tell);
void TellForgottenFailure(const QString& problem);

/// Does `work` in another thread and hands its WorkOutcome to `use` in the thread of `owner`, from which this
/// is called. `use` is not called when the owner has been deleted by then. QFuture::then() with a context is
/// no substitute: it uses the context in the other thread, while the context may be deleting itself. Work
/// without a result gives a std::monostate.
template <class Work, class Use>
void RunInBackground(QObject* owner, Work work, Use use, QThreadPool* pool = &Workers(), int priority = 0) {
    using Result = std::invoke_result_t<Work>;
    using Outcome = WorkOutcome<std::conditional_t<std::is_void_v<Result>, std::monostate, Result>>;
    const auto promise = std::make_shared<QPromise<Outcome>>();
    auto* watcher = new QFutureWatcher<Outcome>(owner);
    QObject::connect(watcher, &QFutureWatcherBase::finished, owner,
                     [watcher, use = std::move(use)]() mutable {
                         watcher->deleteLater();
                         if (watcher->isCanceled()) return;  // the pool was cleared before `work` began
                         const Outcome outcome = watcher->result();
                         use(outcome);
                         if (!outcome && !outcome.m_isTold) TellForgottenFailure(outcome.m_problem);
                     });
    watcher->setFuture(promise->future());
    const char* source = owner->metaObject()->className();
    auto run = [promise, source, work = std::move(work)]() mutable {
        promise->start();
        Outcome outcome;
        try {
            if constexpr (std::is_void_v<Result>) {
                work();
                outcome.m_value.emplace();
            } else {
                outcome.m_value = work();
            }
        } catch (...) {
            outcome.m_problem = LogCaught(source);
        }
        promise->addResult(std::move(outcome));
        promise->finish();
    };
    pool->start(std::move(run), priority);
}

/// Does `work` in another thread and reports no end. A failure is a line in the log.
void RunInBackground(const char* source, std::function<void()> work, QThreadPool* pool = &Workers());

/// Calls `question` in the UI thread, where `owner` lives, and waits for its answer: for background work that
/// has to ask the user. Returns nothing when the owner has been deleted by then, or when the program ends.
template <class Question>
auto AskFromBackground(const QPointer<QObject>& owner, Question question) {
    struct Exchange {
        QSemaphore isOver;
        std::optional<std::invoke_result_t<Question>> answer;
    };
    const auto exchange = std::make_shared<Exchange>();
    PostToUiThread([exchange, owner, question = std::move(question)]() mutable {
        if (owner) exchange->answer = question();
        exchange->isOver.release();
    });
    while (!exchange->isOver.tryAcquire(1, 50))
        if (WorkersAreEnding()) return std::optional<std::invoke_result_t<Question>>();
    return exchange->answer;
}
