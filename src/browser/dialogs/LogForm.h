#pragma once

#include "network/hosts.h"
#include "ui/NyForm.h"

class JobsPage;
class LogView;
class QStatusBar;
class QTabWidget;
class TDCMNetThrdClass;
class TToolBar;

/// The log window: what the program's logger says since its start, and the network jobs. Made before the
/// other windows, hidden, and lives to the program's end. UI thread.
class TLogForm : public TNyForm, public INetworkHistory {
    Q_OBJECT
public:
    explicit TLogForm(QWidget* AOwner = nullptr);
    ~TLogForm() override;

    void ActivateJobTab();
    void ActivateLogTab();
    void ShowInFront();

    /// Adds a finished request or job to the history. The window adds jobs of the queue by itself.
    void UpdateHistoryWith(const TDCMNetClass& request);
    void UpdateHistoryWith(const TDCMNetThrdClass& job);
    void LogDCMNetClassHistory(const TDCMNetClass& request) override { UpdateHistoryWith(request); }

    /// These update the server's row in the job list.
    void ImageReceived();
    void ImagesStored(int number);
    void SetServerRunning(bool running);

    void UpdateLanguage() override;

protected:
    void InitializeVariables() override;
    void InitializeControls() override;
    void UpdateCompProperties() override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void AddCommands();
    void Clear();
    void SaveLog();
    void SetDebug(bool on);
    void SetStayOnTop(bool on);
    void SetAutoScroll(bool on);
    bool LogPageIsActive() const;

    LogView* TheLog;
    JobsPage* m_jobs;
    QTabWidget* m_pcLogWindow;
    TToolBar* m_tools = nullptr;
    QStatusBar* m_status;
};
