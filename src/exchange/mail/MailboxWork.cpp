/*
 * Runs the commands for a POP3 mailbox in the background and reports their course by signals.
 * Check(), Retrieve() and Delete() each hand Run() two functions: one that opens a Pop3Session in
 * a worker and returns an outcome, and one that emits the closing signal with it. Interim reports
 * of listing and fetching go through Teller(), which queues them for the thread of the application
 * object. Numbers of mails hold for one session only, so mails are named by their keys between
 * commands, and numbersOf() looks the numbers up again after Open().
 */
#include "exchange/mail/MailboxWork.h"

#include <QCoreApplication>
#include <QDir>
#include <QElapsedTimer>
#include <QPointer>
#include <QTemporaryFile>

#include "core/Background.h"
#include "core/Config.h"
#include "core/Error.h"
#include "exchange/mail/Pop3Session.h"

namespace {

constexpr int interval = 50;  // milliseconds between two reports

// The numbers that the mails have in this session, by their keys.
QHash<QString, int> numbersOf(const Pop3Session& session) {
    // After a failed Open() the list is empty, so the hash is too. If two mails had the same key,
    // insert() would keep the number of the later one.
    QHash<QString, int> numbers;
    for (const Pop3Session::Mail& mail : session.Mails()) numbers.insert(mail.key, mail.number);
    return numbers;
}

MailResult missing(const MailboxEntry& mail) {
    return {MailResult::Gone, mail.head.subject};
}

}  // namespace

std::function<void(std::function<void(MailboxWork&)>)> MailboxWork::Teller() {
    // The pointer is tested when the queued call runs, not when it is queued. This object belongs
    // to the same thread, so it cannot be deleted between the test and the call. The context is
    // qApp because the worker may outlive this object.
    return [self = QPointer<MailboxWork>(this)](const std::function<void(MailboxWork&)>& tell) {
        QMetaObject::invokeMethod(
            qApp,
            [self, tell] {
                if (self) tell(*self);
            },
            Qt::QueuedConnection);
    };
}

template <class Work, class Use>
void MailboxWork::Run(Work work, Use use) {
    // A command given while another runs is dropped without a signal.
    if (std::exchange(m_isRunning, true)) return;
    RunInBackground(this, std::move(work), [this, use = std::move(use)](const auto& outcome) {
        // Cleared before the signal goes out, so that a slot can start the next command at once.
        m_isRunning = false;
        // When the work threw an exception, the outcome is made of a File result with the text of
        // the problem, while the other fields keep their defaults.
        use(outcome.ValueOr({{MailResult::File, {}, outcome.Problem()}}));
    });
}

void MailboxWork::Check(const MailServer& server) {
    // The worker shares this very flag. Cancel() sets it and puts a new one into m_cancelled, so
    // the old worker stays cancelled while the next command starts with a flag that is not set.
    const auto work = [server, flag = m_cancelled, tell = Teller()]() -> MailboxState {
        Pop3Session session(server, [flag](qint64) { return !*flag; });
        MailResult result = session.Open();
        const int count = int(session.Mails().size());
        const qint64 size = session.Size();
        if (result) tell([count, size](MailboxWork& self) { emit self.Connected(count, size); });
        QList<MailboxEntry> found;
        QElapsedTimer since;
        since.start();
        for (int i = 0; i < count && result; ++i) {
            const Pop3Session::Mail& mail = session.Mails()[i];
            QByteArray lines;
            result = session.ReadHead(mail.number, lines);
            if (!result) break;
            const MailHead head = ReadMailHead(lines);
            found.append({mail.key, mail.size, head, ReadMailPart(head.subject)});
            // Mails are gathered and sent on when 50 ms have passed, and after the last one in any
            // case. Three mails read in 15 ms each give one signal with three entries and done =
            // 3.
            if (i + 1 < count && !since.hasExpired(interval)) continue;
            since.restart();
            tell([found, done = i + 1, count](MailboxWork& self) { emit self.Found(found, done, count); });
            found.clear();
        }
        if (result) result = session.Close();
        return {result, count, size};
    };
    Run(work, [this](const MailboxState& state) { emit Checked(state); });
}

void MailboxWork::Retrieve(const MailServer& server, const QList<MailboxEntry>& mails,
                           const QString& folder) {
    struct Outcome {
        MailResult result;
        QList<ReceivedMail> mails{};
    };
    // Read before the worker starts, so that the configuration is used in the calling thread only.
    const QString temp = TConfig::GetInstance()->GetInfo()->TempDir();
    const auto work = [server, mails, folder, temp, flag = m_cancelled, tell = Teller()]() -> Outcome {
        Outcome outcome;
        int number = 0;
        QElapsedTimer since;
        since.start();
        const auto progress = [&](qint64 bytes) {
            // The number is 0 while the session opens, so the bytes of login and listing are not
            // reported as those of a mail.
            if (number > 0 && since.hasExpired(interval)) {
                since.restart();
                tell([number, bytes](MailboxWork& self) { emit self.Receiving(number, bytes); });
            }
            return !*flag;
        };
        if (!QDir().mkpath(folder)) throw Error(folder + ": the folder could not be made");
        Pop3Session session(server, progress);
        outcome.result = session.Open();
        const QHash<QString, int> numbers = numbersOf(session);
        for (const MailboxEntry& mail : mails) {
            // Catches a failed Open() as well as a failure of the mail before. Mails that were
            // already read stay in the outcome.
            if (!outcome.result) return outcome;
            ++number;
            tell([number](MailboxWork& self) { emit self.Receiving(number, 0); });
            // The file goes at the end of each turn, so ReadMail() has to be done with it by then.
            QTemporaryFile file(temp + "Received-XXXXXX.eml");
            if (!file.open()) throw Error(file.fileName() + ": " + file.errorString());
            outcome.result = numbers.contains(mail.key) ? session.Retrieve(numbers[mail.key], file.fileName())
                                                        : missing(mail);
            if (outcome.result)
                outcome.mails << ReadMail(file.fileName(), folder + QString::number(number) + '/');
        }
        if (outcome.result) session.Close();  // its answer does not matter: all mails are here
        return outcome;
    };
    Run(work, [this](const Outcome& outcome) { emit Retrieved(outcome.result, outcome.mails); });
}

void MailboxWork::Delete(const MailServer& server, const QStringList& keys) {
    struct Outcome {
        MailboxState state;
        QStringList gone{};
    };
    const auto work = [server, keys]() -> Outcome {  // a deletion is not cancelled half way
        Outcome outcome;
        Pop3Session session(server);
        // A reference, so that each later step writes its result straight into the outcome.
        MailResult& result = outcome.state.result = session.Open();
        const QHash<QString, int> numbers = numbersOf(session);
        outcome.state.count = int(session.Mails().size());
        outcome.state.size = session.Size();
        for (const QString& key : keys) {
            if (!result) return outcome;
            // A key that the server no longer lists is passed over and still counts as deleted.
            if (numbers.contains(key)) result = session.Delete(numbers[key]);
        }
        if (result) result = session.Close();
        if (!result) return outcome;
        // Reached only after QUIT has succeeded; before that the server has removed nothing. Of
        // three mails with 10, 20 and 30 bytes, deleting the second leaves count 2 and size 40.
        for (const Pop3Session::Mail& mail : session.Mails()) {
            if (!keys.contains(mail.key)) continue;
            --outcome.state.count;
            outcome.state.size -= mail.size;
        }
        outcome.gone = keys;
        return outcome;
    };
    Run(work, [this](const Outcome& outcome) { emit Deleted(outcome.state, outcome.gone); });
}
