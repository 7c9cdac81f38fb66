/*
 * Writes a list of pictures in batches, off the UI thread. Next gathers files that need no further
 * question and hands them to the workers; BatchDone then starts the next batch or ends the run.
 * Workers and window share one Work object, whose atomic flag and counter carry stop requests one
 * way and progress the other. Questions, messages and the signal stay with the PictureRun object.
 */
#include "viewer/output/PictureRun.h"

#include <QFileInfo>
#include <QTimer>
#include <QtConcurrent>
#include <atomic>
#include <mutex>

#include "core/Background.h"
#include "core/Error.h"
#include "picture/PictureFile.h"
#include "ui/MessageDialog.h"
#include "ui/dialogs/WorkProgressForm.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"

namespace {

constexpr int maxThreads = 4;  // each holds a picture and its image
constexpr int showEveryMs = 100;

}  // namespace

// The files that are being written. The workers share this object and may outlive the window.
struct PictureRun::Work {
    Work(const OutputPictures& output, const QList<PictureFile>& files) : output(output), files(files) {}

    const OutputPictures output;
    const QList<PictureFile> files;
    std::atomic<int> done = 0;
    std::atomic<bool> isStopped = false;
    std::mutex lock;
    QString failure;

    void Write(const PictureFile& file) {
        // Stopping takes effect between pictures: one that has been begun is still finished and
        // counted.
        if (isStopped) return;
        try {
            const QImage picture = file.isPage ? output.Page(file.images, file.first)
                                               : output.Single(file.images.value(file.first));
            if (picture.isNull()) throw Error(file.images.value(file.first).file + " cannot be shown");
            SavePicture(picture, file.name);
            // Reached only when rendering and saving have not thrown, so that Ended does not
            // report failed files.
            ++done;
        } catch (const std::exception& e) {
            Fail(QFileInfo(file.name).fileName() + ": " + QString::fromUtf8(e.what()));
        }
    }
    // Several workers can fail at the same time. The lock lets the first reason win, and the flag
    // makes the others skip their remaining files.
    void Fail(const QString& reason) {
        const std::lock_guard guard(lock);
        if (failure.isEmpty()) failure = reason;
        isStopped = true;
    }
};

PictureRun::PictureRun(const OutputPictures& output, const QList<PictureFile>& files, QWidget* owner)
    : QObject(owner),
      m_work(std::make_shared<Work>(output, files)),
      m_owner(owner),
      m_timer(new QTimer(this)) {
    if (files.size() > 1) {
        m_progress = std::make_unique<TWorkProgressForm>(
            TNyLocalize::Localize("ExportCaption", "Save image"),
            TNyLocalize::Localize("ExportRuns", "Writing pictures..."), owner);
        // The button only sets the flag. The run ends in BatchDone, after the current batch has
        // returned.
        connect(m_progress.get(), &TWorkProgressForm::Cancelled, this, [this] { m_work->isStopped = true; });
        m_progress->show();
    }
    // The counter is polled, since workers change it in other threads. There is no form for a
    // single file, nor after End, while the timer may still tick.
    connect(m_timer, &QTimer::timeout, this, [this] {
        if (m_progress) m_progress->SetProgress(m_work->done, int(m_work->files.size()));
    });
    m_timer->start(showEveryMs);
    // Starts from the event loop, so that the caller can connect to Ended first; an empty list
    // would end at once.
    QTimer::singleShot(0, this, &PictureRun::Next);
}

PictureRun::~PictureRun() {
    // Workers hold their own reference to Work, so they can finish their current picture after
    // this object is gone.
    m_work->isStopped = true;
}

bool PictureRun::MayReplace(const PictureFile& file) {
    const qsizetype count = m_work->files.size();
    QString details = QFileInfo(file.name).fileName();
    if (count > 1)
        details += '\n' + FillPlaceholders(TNyLocalize::Localize("ExportNoEnds",
                                                                 "No ends the export; %d of %d pictures are "
                                                                 "written."),
                                           {QString::number(m_work->done), QString::number(count)});
    const auto forAll = count > 1 ? QMessageBox::YesToAll : QMessageBox::NoButton;
    const auto answer = ShowMessage(
        m_owner,
        {.text = TNyLocalize::Localize("FileExists", "File already exists. Do you wish to overwrite it?"),
         .details = details,
         .type = QMessageBox::Question,
         .buttons = QMessageBox::Yes | QMessageBox::No | forAll});
    m_replacesAll = answer == QMessageBox::YesToAll;
    return m_replacesAll || answer == QMessageBox::Yes;
}

// Writes the files up to the next one that exists already.
void PictureRun::Next() {
    const QList<PictureFile>& files = m_work->files;
    if (m_next == files.size()) return End();
    if (!m_replacesAll && QFileInfo::exists(files[m_next].name) && !MayReplace(files[m_next])) return End();
    // The file at m_next is new or may be replaced, so it is taken unchecked. If only the third of
    // three files exists, the first batch is 0 and 1, and the question comes before file 2.
    const int first = m_next++;
    while (m_next < files.size() && (m_replacesAll || !QFileInfo::exists(files[m_next].name))) ++m_next;
    // Captures the shared Work and not `this`, which may be deleted while the batch runs.
    const auto write = [work = m_work, first, count = m_next - first] {
        // A pool of its own keeps the limit of threads away from the global pool.
        QThreadPool threads;
        threads.setMaxThreadCount(maxThreads);
        QList<PictureFile> batch = work->files.mid(first, count);
        QtConcurrent::blockingMap(&threads, batch, [&](const PictureFile& file) { work->Write(file); });
    };
    RunInBackground(this, write, [this](const auto& outcome) {
        // Write turns exceptions into failures itself; this covers a batch that failed outside of
        // it.
        if (!outcome) m_work->Fail(outcome.Problem());
        BatchDone();
    });
}

void PictureRun::BatchDone() {
    // A stop by the user leaves `failure` empty and so ends without a message.
    if (!m_work->isStopped) return Next();
    if (!m_work->failure.isEmpty())
        ShowMessage(m_owner, {.text = TNyLocalize::Localize("ExportFailed",
                                                            "The export has ended: a picture could not be "
                                                            "written."),
                              .details = m_work->failure,
                              .type = QMessageBox::Critical});
    End();
}

void PictureRun::End() {
    m_progress.reset();
    emit Ended(m_work->done);
    deleteLater();
}
