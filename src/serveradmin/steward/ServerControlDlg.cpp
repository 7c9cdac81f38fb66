/*
 * Stops, restarts or switches the storage server while a dialog shows the progress. Showing the
 * dialog starts a worker thread that runs CarryOut; its progress calls are queued to the window's
 * thread, where ShowStep displays them. When the thread ends, Finish reports the failures it has
 * left in m_failures and closes the dialog.
 */
#include "serveradmin/steward/ServerControlDlg.h"

#include <QLabel>
#include <QProgressBar>
#include <QThread>
#include <QTimer>
#include <QVBoxLayout>

#include "serveradmin/model/ServerFolders.h"
#include "serveradmin/steward/CaptionTable.h"
#include "ui/DialogParts.h"
#include "ui/MessageDialog.h"

std::vector<ServerControl::Result> ServerControlRequest::CarryOut(
    const std::function<void(ServerControl::Caption)>& progress) {
    constexpr int pauseMs = 500;  // a server that has just ended may still hold its port
    std::vector<ServerControl::Result> failures;
    // Records a failure and passes on whether the step succeeded, so that it can also serve as a
    // condition.
    const auto note = [&failures](const ServerControl::Result& result) {
        if (!result.succeeded()) failures.push_back(result);
        return result.succeeded();
    };
    ServerControl control(progress);
    note(control.StopServer());
    if (action == Stop) return failures;
    QThread::msleep(pauseMs);
    // The mode changes only if the service was installed or removed. Switching from 0 to 1 starts
    // the server as a service; if the installation fails, currentMode stays 0 and the server
    // starts as an application again.
    if (action == SwitchMode && newMode != currentMode &&
        note(newMode == 1 ? control.InstallService() : control.UninstallService()))
        currentMode = newMode;
    note(control.StartServer(currentMode));
    return failures;
}

CServerControlDlg::CServerControlDlg(const CCaptionTable& captions, const ServerControlRequest& request,
                                     QWidget* AOwner)
    : TNyCustomForm(AOwner),
      m_captions(captions),
      m_request(request),
      m_step(MakeLabel("sentence")),
      m_progress(new QProgressBar) {
    setObjectName("ServerControlDlg");
    m_progress->setTextVisible(false);
    m_progress->setMinimumWidth(360);
    auto* content = new QVBoxLayout(this);
    content->setContentsMargins(16, 16, 16, 20);
    content->setSpacing(12);
    content->addWidget(m_step);
    content->addWidget(m_progress);
    UpdateLanguage();
}

CServerControlDlg::~CServerControlDlg() {
    // The thread uses this object, and a QThread must not be destroyed while it runs.
    if (m_thread) m_thread->wait();
}

void CServerControlDlg::UpdateLanguage() {
    setWindowTitle(m_captions.GetCaption(23));
    m_progress->setAccessibleName(windowTitle());
}

void CServerControlDlg::showEvent(QShowEvent* event) {
    TNyCustomForm::showEvent(event);
    // A dialog can be shown more than once, but the request must run only once.
    if (m_thread) return;
    m_thread.reset(QThread::create([this] {
        m_failures = m_request.CarryOut([this](ServerControl::Caption step) {
            // This callback runs on the worker thread, and widgets may be touched only on the
            // window's thread.
            QMetaObject::invokeMethod(
                this, [this, step] { ShowStep(step); }, Qt::QueuedConnection);
        });
    }));
    connect(m_thread.get(), &QThread::finished, this, &CServerControlDlg::Finish);
    m_thread->start();
}

void CServerControlDlg::ShowStep(ServerControl::Caption step) {
    constexpr int stride = 5;
    // A step without a caption leaves the last text in place, but still moves the bar.
    if (m_captions.HasCaption(step)) m_step->setText(m_captions.GetCaption(step));
    m_progress->setValue(m_progress->value() + stride);
}

void CServerControlDlg::Finish() {
    constexpr int lastLookMs = 100;
    m_progress->setValue(m_progress->maximum());
    for (const ServerControl::Result& failure : m_failures) ShowFailure(failure);
    // Leaves the full bar visible for a moment before the dialog closes.
    QTimer::singleShot(lastLookMs, this, &QDialog::accept);
}

void CServerControlDlg::ShowFailure(const ServerControl::Result& failure) {
    QStringList details;
    if (m_captions.HasCaption(failure.detail)) details << m_captions.GetCaption(failure.detail);
    if (!failure.reason.empty()) details << QString::fromStdString(failure.reason);
    if (!m_request.otherwise.isEmpty()) details << m_request.otherwise;
    // A server that ended at once has told its reason only to its log.
    if (failure.problem == ServerControl::CannotStart && details.isEmpty())
        details << QString::fromStdString(GetLogPath());
    ShowMessage(this, {.text = m_captions.GetCaption(failure.problem),
                       .details = details.join('\n'),
                       .type = QMessageBox::Critical});
}
