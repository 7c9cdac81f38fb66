/*
 * Takes one request at a time from the inbox, lets the user choose a scanner if necessary, and
 * scans on a background thread. Take sets the lock FLocked, and each way through Handle ends by
 * releasing it: after the choice of a source, after a cancelled choice, or when the scan is done.
 * The choice is kept for later requests. Results are written as BMP files, and their names go back
 * as the answer.
 */
#include "companions/ScanRequests.h"

#include <QJsonArray>
#include <QJsonDocument>

#include "core/Background.h"
#include "core/Logger.h"
#include "platform/Messages.h"
#include "ui/language/Language.h"

namespace {

constexpr int maxPages = 1000;

// Both members can be filled: pages that were saved before a problem are kept.
struct Scanned {
    QStringList files;
    QString problem;
};

// The prefix "/tmp/a" and page 3 give "/tmp/a(3).bmp".
QString fileName(const QString& prefix, int page) {
    return prefix + '(' + QString::number(page) + ").bmp";
}

// Runs on the pool's thread, so it works on copies and touches no window.
Scanned scan(const ScanChoice& choice, const QString& prefix, bool isOneFile) {
    Scanned result;
    QString written;
    const auto keep = [&](const QImage& page) {
        const QString file =
            isOneFile ? prefix + "twain.bmp" : fileName(prefix, int(result.files.size()) + 1);
        if (page.save(file, "BMP")) {
            result.files << file;
            return true;
        }
        // Removes what a failed save may have left behind.
        QFile::remove(file);
        written = file + " cannot be written";
        return false;
    };
    result.problem = ScanPages(choice, isOneFile ? 1 : maxPages, keep);
    // ScanPages reports no problem when the callback stops it, so the failed write has to be added
    // here.
    if (!written.isEmpty()) result.problem = written;
    return result;
}

}  // namespace

ScanRequests::ScanRequests(QObject* parent)
    : QObject(parent), m_inbox(Messages::scanner, Messages::scannerPipe, Messages::importForm) {
    m_pool.setMaxThreadCount(1);
    // A negative timeout keeps the one thread alive, so that SANE stays on the same thread between
    // requests.
    m_pool.setExpiryTimeout(-1);
    connect(&m_inbox, &RequestInbox::Requested, this, &ScanRequests::Take);
    connect(&m_inbox, &RequestInbox::Unneeded, this, &ScanRequests::Unneeded);
}

ScanRequests::~ScanRequests() {
    // A job may still be scanning, and the pool must be idle before the members go.
    m_pool.waitForDone();
    delete m_form;
}

void ScanRequests::Take(quint32 number, const QString& prefix) {
    const bool needsPlace = number == Messages::scan || number == Messages::scanToFile;
    if (!needsPlace && number != Messages::selectSource) return;
    if (FLocked) {
        if (m_form && m_form->isVisible()) m_form->activateWindow();
        return Reply(
            Messages::scanError,
            TNyLocalize::Localize("ScannerBusy", "The scanner is still busy with the pages before."));
    }
    if (needsPlace && prefix.isEmpty())
        return Reply(Messages::scanError, "No place for the files was named.");
    FLocked = true;
    Handle(number, prefix);
}

void ScanRequests::Handle(quint32 number, const QString& prefix) {
    // A choice of source gets no answer through the pipe. It only changes m_choice for later
    // scans.
    if (number == Messages::selectSource) return Choose(false, [this](bool) { FLocked = false; });
    const bool isOneFile = number == Messages::scanToFile;
    // An earlier choice is used again without showing the window.
    if (m_choice) return Scan(prefix, isOneFile);
    Choose(true, [this, prefix, isOneFile](bool chosen) {
        if (chosen) return Scan(prefix, isOneFile);
        FLocked = false;
        Reply(Messages::scanError, {});  // ends the viewer's waiting, without a message to the user
    });
}

void ScanRequests::Choose(bool scans, std::function<void(bool)> then) {
    if (!m_form) m_form = new TScanForm;
    m_form->SetScans(scans);
    m_form->ShowSearching();
    // The window is reused. Without this the callbacks of earlier requests would run again when it
    // closes.
    m_form->disconnect(this);
    connect(m_form, &QDialog::finished, this, [this, then = std::move(then)](int result) {
        if (result == QDialog::Accepted) m_choice = m_form->Choice();
        then(result == QDialog::Accepted);
    });
    m_form->show();
    m_form->CenterOnMonitorFromMousePosition();
    m_form->raise();
    m_form->activateWindow();
    // The window is already visible while the search runs, and gets the list afterwards.
    RunInBackground(
        this, FindScanners, [this](const auto& scanners) { m_form->ShowScanners(scanners.ValueOr()); },
        &m_pool);
}

void ScanRequests::Scan(const QString& prefix, bool isOneFile) {
    RunInBackground(
        this, [choice = *m_choice, prefix, isOneFile] { return scan(choice, prefix, isOneFile); },
        [this, isOneFile](const auto& outcome) {
            FLocked = false;
            const Scanned scanned = outcome.ValueOr({{}, outcome.Problem()});
            // A problem on page 4 sends the error first and then the names of the three finished
            // pages.
            if (!scanned.problem.isEmpty()) Reply(Messages::scanError, scanned.problem);
            if (scanned.files.isEmpty()) return;
            if (isOneFile) return Reply(Messages::scanFileWritten, scanned.files.first());
            const QJsonArray names = QJsonArray::fromStringList(scanned.files);
            Reply(Messages::scanDone, QString::fromUtf8(QJsonDocument(names).toJson(QJsonDocument::Compact)));
        },
        &m_pool);
}

void ScanRequests::Reply(quint32 number, const QString& text) {
    TLogger::getInstance()->Log(LOG_DEBUG, "Brisk", QString::number(number) + ": " + text);
    // The text goes first, so that it is there when the message arrives. If the pipe does not take
    // it, no message is posted.
    if (m_inbox.Answer(text)) Mailbox::post(Mailbox::find(Messages::importForm), {.number = number});
}
