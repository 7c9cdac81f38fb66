#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "serveradmin/model/ServerControl.h"
#include "ui/NyForm.h"

class CCaptionTable;
class QLabel;
class QProgressBar;
class QThread;

/// What is to be done with the storage server. Modes: 0 application, 1 service.
struct ServerControlRequest {
    enum Action { Stop, Restart, SwitchMode };

    Action action = Stop;
    int currentMode = 0;
    int newMode = 0;         ///< for SwitchMode only
    QString otherwise = {};  ///< how an administrator can do it; shown with a failure

    /// Takes all steps, even after one has failed, and returns the failures. Call on a worker thread.
    std::vector<ServerControl::Result> CarryOut(const std::function<void(ServerControl::Caption)>& progress);
};

/// Shows the progress while a thread carries a request out, then what has failed. It cannot be cancelled and
/// closes by itself.
class CServerControlDlg : public TNyCustomForm {
    Q_OBJECT
public:
    CServerControlDlg(const CCaptionTable& captions, const ServerControlRequest& request, QWidget* AOwner);
    ~CServerControlDlg() override;

    void UpdateLanguage() override;
    void reject() override {}
    /// Whether the request has succeeded. Call after ShowModal.
    bool HasSucceeded() const { return m_failures.empty(); }

protected:
    void showEvent(QShowEvent* event) override;

private:
    void ShowStep(ServerControl::Caption step);
    void Finish();
    void ShowFailure(const ServerControl::Result& failure);

    const CCaptionTable& m_captions;
    ServerControlRequest m_request;
    std::vector<ServerControl::Result> m_failures;  ///< only the thread uses it until the thread has finished
    std::unique_ptr<QThread> m_thread;
    QLabel* m_step;
    QProgressBar* m_progress;
};
