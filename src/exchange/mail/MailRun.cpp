/*
 * Carries one mailing from the choice of studies to the sent mail. The steps start each other:
 * Start, Retrieve if an archive may have more, Prepare, Prepared, Pack and Send, with Finished at
 * the end. Making, packing and sending run in the background on copies of what they need, since
 * the run can be destroyed meanwhile. The work and the run share the folder, which goes with its
 * last user, and the cancel flag, which the destructor sets and the work asks as it goes along.
 */
#include "exchange/mail/MailRun.h"

#include <QCoreApplication>
#include <QDateTime>
#include <QDir>
#include <QPointer>
#include <QProcess>

#include "core/Background.h"
#include "core/Config.h"
#include "core/Error.h"
#include "core/Files.h"
#include "core/FolderContents.h"
#include "dicom/PersonNames.h"
#include "exchange/StudyFiles.h"
#include "exchange/mail/MailContent.h"
#include "exchange/mail/MailMessage.h"
#include "exchange/mail/SendMail.h"
#include "exchange/mail/StudyMail.h"
#include "network/RetrieveJob.h"
#include "ui/language/Language.h"

namespace {

constexpr char source[] = "email send";

void log(TLogLevel level, const QString& text) {
    TLogger::getInstance()->Log(level, source, text);
}

QString nameOf(const TStudyInfo& study) {
    return ShownName(study.PatientName) + ", " + study.StudyDate + ", " + ShownText(study.StudyDescription);
}

void logResult(const MailResult& result) {
    if (result) return log(LOG_DEBUG, "Mail has been sent");
    // A stop is the user's wish, so it is logged for debugging and not as an error.
    if (result.reason == MailResult::Cancelled) return log(LOG_DEBUG, "Sending was canceled.");
    const QString what = result.reason == MailResult::Login ? "Login failed! Please check your SMTP settings."
                         : result.reason == MailResult::Sender ? "MAIL FROM: failed"
                         : result.reason == MailResult::Recipient
                             ? "Sending email to " + result.subject + " failed."
                             : "Sending mail failed";
    log(LOG_ERROR, what);
    log(LOG_ERROR, "Enhanced error description: " + result.answer);
}

// Sends one mail after the other, and stops at the first failure.
MailResult sendToServer(const MailRun::Order& order, const QList<QStringList>& mails, const QString& folder,
                        const std::function<bool(int percent)>& progress) {
    const MailServer server = OutgoingServer(order.settings.SMTP);
    const MailAddress from = ReadMailAddresses(order.settings.POP3.EMail).value(0);
    QStringList recipients;
    for (const MailAddress& to : order.to) recipients << to.address;
    qint64 whole = 0, done = 0;
    for (const QStringList& files : mails)
        for (const QString& file : files) whole += GetFileSizeByName(file);
    // The mails do not exist yet, and their encoding makes them larger than the files, so the
    // whole is an estimate.
    whole = EstimateMailSize(whole);

    // The number is raised before each use, so the mails count from 1. They share one id and
    // count, by which the receiver finds the parts of an archive again.
    MailPart part{0, int(mails.size()), NewMailId()};
    // Lies beside the folder "Files", not in it. Each mail overwrites the one before, so the disk
    // holds one at a time.
    const QString mailFile = folder + "Mail.eml";
    for (const QStringList& files : mails) {
        ++part.number;
        WriteMail({from, order.to, SubjectOf(part, order.subject), order.text, files}, mailFile);
        const auto show = [&](qint64 sent) {
            // With 10 of 20 MB done and 5 sent of the current mail, this gives 75. `done` adds
            // real sizes while `whole` is estimated, so the sum can pass 100 and is capped.
            return progress(int(qMin<qint64>(100, (done + sent) * 100 / whole)));
        };
        const MailResult result = SendMail(server, from.address, recipients, mailFile, show);
        logResult(result);
        // Mails that went out before the failure are not called back, so a receiver can be left
        // with some of the parts.
        if (!result) return result;
        done += GetFileSizeByName(mailFile);
    }
    return {};
}

QString noMailProgram() {
    return TNyLocalize::Localize("MailNoProgram",
                                 "No e-mail program is set up on this computer. Choose \"Internal\" to send "
                                 "without one.");
}

// Without a mail program xdg-email opens a browser and reports success.
bool hasMailProgram() {
    QProcess query;
    // Prints the program that opens mail addresses, or nothing when there is none. If xdg-mime
    // itself cannot be started, the output is empty as well and the answer is no.
    query.start("xdg-mime", {"query", "default", "x-scheme-handler/mailto"});
    query.waitForFinished();
    return !query.readAllStandardOutput().trimmed().isEmpty();
}

// The mail program reads the files at a time of its own, so they are not deleted.
MailResult handToMailProgram(const MailRun::Order& order, const QList<QStringList>& mails,
                             const std::function<bool(int percent)>& progress) {
    if (!hasMailProgram()) return {MailResult::Refused, {}, noMailProgram()};
    MailPart part{0, int(mails.size()), NewMailId()};
    for (const QStringList& files : mails) {
        ++part.number;
        QStringList arguments{"--utf8"};
        // xdg-email refuses empty texts.
        if (const QString subject = SubjectOf(part, order.subject); !subject.isEmpty())
            arguments << "--subject" << subject;
        if (!order.text.isEmpty()) arguments << "--body" << order.text;
        for (const QString& file : files) arguments << "--attach" << file;
        for (const MailAddress& to : order.to) arguments << to.address;
        // Waits for xdg-email to end, which says that the mail was handed over, not that it was
        // sent.
        const int code = QProcess::execute("xdg-email", arguments);
        if (code != 0) {
            log(LOG_ERROR, QString("xdg-email failed with error code %1").arg(code));
            // xdg-email ends with 3 when it lacks a tool it needs, and QProcess::execute gives -2
            // when the program cannot be started. Both get the advice for a missing mail program;
            // other codes are shown as numbers.
            constexpr int noProgram = 3, notStarted = -2;
            const bool isMissing = code == noProgram || code == notStarted;
            return {
                MailResult::Refused, {}, isMissing ? noMailProgram() : QString("xdg-email: %1").arg(code)};
        }
        // Counts mails handed over: the second of 4 gives 50. A stop takes effect between two
        // mails.
        if (!progress(part.number * 100 / part.count)) return {MailResult::Cancelled};
    }
    return {};
}

}  // namespace

/// The folder of one mailing. It is deleted with the last object that uses it, unless a mail program needs
/// it.
struct MailRun::Folder {
    Folder() {
        const QString temp = TConfig::GetInstance()->GetInfo()->TempDir();
        QDir().mkpath(temp);
        // Files for mail programs are deleted at the next start of this program, their empty folders here.
        for (const QString& old : QDir(temp).entryList({"Mail*"}, QDir::Dirs)) {
            // rmdir removes empty folders only, so a folder that still has files stays. "Files"
            // goes first, because its parent is not empty before.
            QDir(temp).rmdir(old + "/Files");
            QDir(temp).rmdir(old);
        }
        qint64 number = QDateTime::currentMSecsSinceEpoch();
        // mkdir fails when the folder exists, so two mailings started in the same millisecond do
        // not share one: the later takes the next number.
        while (!QDir().mkdir(temp + QString("Mail%1").arg(number))) {
            // If the folder does not exist although mkdir failed, another number would not help,
            // and the loop would not end.
            if (!QFileInfo::exists(temp + QString("Mail%1").arg(number)))
                throw Error(temp + ": no folder can be made here");
            ++number;
        }
        path = temp + QString("Mail%1/").arg(number);
    }
    ~Folder() {
        if (stays) return;
        // Works on a copy of the path, as this object is gone by the time the work runs. Without
        // its last slash, "tmp/Mail5/" leads to the parent folder "tmp".
        RunInBackground(source, [path = path] { DeleteFolder(path, QFileInfo(path.chopped(1)).path()); });
    }
    Folder(const Folder&) = delete;
    Folder& operator=(const Folder&) = delete;

    QString path;
    // Atomic, because the worker that sends sets it while other threads can hold the folder.
    std::atomic<bool> stays = false;
};

MailRun::MailRun(Order order, std::shared_ptr<Pseudonyms> pseudonyms, QObject* parent)
    : QObject(parent), m_order(std::move(order)), m_pseudonyms(std::move(pseudonyms)) {}

// Tells work in the background to stop, without waiting for it. A download still under way is
// aborted; an id of 0 means that there is none.
MailRun::~MailRun() {
    *m_cancelled = true;
    if (m_retrieve) TDcmNetThreadHandler::Instance().Abort(m_retrieve);
}

void MailRun::Start() {
    TArrStudyInfo missing;  // studies of which an archive may have more images than this computer
    for (const TStudyInfo& study : m_order.studies)
        if (!study.ServerIP.isEmpty()) missing << study;
    if (missing.isEmpty()) return Prepare();
    emit Progress(Downloading, -1);
    Retrieve(missing);
}

// -------------------------------------------------------------------------------------- what is not here

void MailRun::Retrieve(const TArrStudyInfo& missing) {
    for (const TStudyInfo& study : missing)
        log(LOG_DEBUG, "Study with UID " + study.StudyInstanceUID +
                           ": what is not locally available is downloaded from server " + study.Server);
    TDcmNetThreadHandler& queue = TDcmNetThreadHandler::Instance();
    const TDcmNetThreadHandler::Job job = MakeRetrieveJob(missing);
    job->OwnerReports = true;
    queue.Add(job);
    m_retrieve = job->Id();
    // Queued, so that all other receivers have handled the end of the job first, and the study database is up
    // to date.
    connect(
        &queue, &TDcmNetThreadHandler::JobEnded, this,
        [this](const TDcmNetThreadHandler::Job& ended) {
            // The queue reports the end of every job, also of those that belong to others.
            if (ended->Id() == m_retrieve) RetrieveEnded(*ended);
        },
        Qt::QueuedConnection);
}

// A failed download does not end the run: what is stored here can still be sent. The failures are
// kept for the user's decision in Prepared, and the UIDs keep Prepare from naming the same study
// twice.
void MailRun::RetrieveEnded(const TDCMNetThrdClass& job) {
    m_retrieve = 0;
    for (const TJobFailure& failure : job.Failures()) {
        m_notRetrieved << failure.What + ": " + failure.Reason;
        m_named << failure.StudyInstanceUID;
        // The local images belong to another patient than the archive names.
        if (failure.Reason == storedAsOthers) m_refused << failure.StudyInstanceUID;
    }
    Prepare();
}

// --------------------------------------------------------------------------------------------- the files

void MailRun::Prepare() {
    emit Progress(Preparing, -1);
    TArrStudyInfo studies;
    QStringList changed;
    for (const TStudyInfo& ticked : m_order.studies) {
        if (m_refused.contains(ticked.StudyInstanceUID)) continue;
        if (HasAnotherPatient(ticked)) changed << nameOf(ticked);
        // Looks up the stored objects only now, so that images which have just been downloaded are
        // included.
        const TStudyInfo study = WithObjects(ticked);
        // Also true for a study without any series, since all_of accepts an empty range.
        const bool isEmpty = std::all_of(study.Series.begin(), study.Series.end(),
                                         [](const TSeriesInfo& series) { return series.Images.isEmpty(); });
        if (isEmpty && !m_named.contains(ticked.StudyInstanceUID)) m_notRetrieved << nameOf(ticked);
        // In a study that has images, each series without any is named on its own. A study without
        // images was named as a whole above.
        for (const TSeriesInfo& series : study.Series)
            if (!isEmpty && series.Images.isEmpty()) m_notRetrieved << nameOf(ticked) + ", " + series.SerDesc;
        studies << study;
    }
    // One study that now belongs to another patient stops the whole mailing before any file is
    // made.
    if (!changed.isEmpty())
        return emit Finished({MailResult::File}, ChooseAgainText() + '\n' + changed.join('\n'));
    m_files = FilesOf(studies);
    // Carries the folder along with the result, so that the files outlive the worker until the run
    // takes them over.
    struct Outcome {
        std::shared_ptr<Folder> folder;
        std::shared_ptr<MailContent> content;
        QStringList missing;
    };
    // The work captures copies and not `this`, because the run may be destroyed while it is under
    // way.
    RunInBackground(
        this,
        [studies, settings = m_order.settings, pseudonyms = m_pseudonyms, flag = m_cancelled] {
            Outcome outcome;
            outcome.folder = std::make_shared<Folder>();
            outcome.content = std::make_shared<MailContent>(settings, pseudonyms, outcome.folder->path,
                                                            [flag] { return !*flag; });
            outcome.missing = outcome.content->Prepare(studies);
            return outcome;
        },
        [this](const auto& outcome) {
            // An Error thrown by the worker arrives here as an outcome without a value, and
            // Problem() has its text.
            if (!outcome) return emit Finished({MailResult::File}, outcome.Problem());
            m_folder = outcome->folder;
            m_content = outcome->content;
            Prepared(m_notRetrieved + outcome->missing);
        });
}

void MailRun::Prepared(const QStringList& missing) {
    if (m_content->Count() == 0)
        return emit Finished(
            {MailResult::File},
            (QStringList(TNyLocalize::Localize("MailNothing", "There is nothing to send.")) + missing)
                .join('\n'));
    // Without a handler nobody can agree to an incomplete mail, so missing objects then end the
    // mailing as cancelled.
    if (!missing.isEmpty() && !(OnMissing && OnMissing(missing)))
        return emit Finished({MailResult::Cancelled}, {});
    Pack();
}

void MailRun::Pack() {
    // The folder is captured although the work does not name it: this keeps the files on the disk
    // until packing is done.
    RunInBackground(
        this, [content = m_content, folder = m_folder] { return content->Pack(); },
        [this](const auto& mails) {
            if (!mails) return emit Finished({MailResult::File}, mails.Problem());
            Send(*mails);
        });
}

// ------------------------------------------------------------------------------------------- the way out

void MailRun::Send(const QList<QStringList>& mails) {
    emit Progress(Sending, 0);
    const auto progress = [self = QPointer<MailRun>(this), flag = m_cancelled,
                           last = -1](int percent) mutable {
        // exchange() stores the new value and returns the old one, so the steps 41, 41, 42 cause
        // two messages and not three.
        if (percent != std::exchange(last, percent))
            QMetaObject::invokeMethod(
                qApp,
                [self, percent] {
                    // Asked in the thread of the application object and not in the worker, so that
                    // the run cannot be deleted between the question and the signal.
                    if (self) emit self->Progress(Sending, percent);
                },
                Qt::QueuedConnection);
        // This answer stops the sender once the run has been destroyed.
        return !*flag;
    };
    // A user who has closed the window believes that the mail was stopped: he is told when it was not.
    const auto tell = [self = QPointer<MailRun>(this),
                       isOwnClient = m_order.settings.UseInternalMailClient](MailResult result) {
        if (self) return void(emit self->Finished(result, {}));
        // With the run gone, a mail that was sent after all counts as unconfirmed. Other failures
        // then stay silent, since they agree with what the user believes, and so do mails handed
        // to a mail program.
        if (result) result.reason = MailResult::Unconfirmed;
        if (isOwnClient && result.reason == MailResult::Unconfirmed) TellForgottenFailure(InWords(result));
    };
    // Bound to the application and not to the run, so that `tell` is also called when the run no
    // longer exists.
    RunInBackground(
        qApp,
        [order = m_order, mails, folder = m_folder, progress] {
            // Set before the mail program gets the first path. If the run is destroyed during the
            // handover, the files stay for that program.
            folder->stays = !order.settings.UseInternalMailClient;
            return folder->stays ? handToMailProgram(order, mails, progress)
                                 : sendToServer(order, mails, folder->path, progress);
        },
        [tell](const auto& result) {
            // An Error, for example from writing the mail file, becomes a result of the kind File
            // with its text as the answer.
            tell(result.ValueOr({MailResult::File, {}, result.Problem()}));
        });
}
