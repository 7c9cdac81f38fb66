#pragma once

#include <QStatusBar>

class QLabel;
class QProgressBar;
class QToolButton;
class ServerWatch;
class StudyTableModel;

/// StatusBar1: the number of studies, the last event, the running retrieve, the jobs and the server's light.
class BrowserStatusBar : public QStatusBar {
    Q_OBJECT
public:
    BrowserStatusBar(const StudyTableModel* list, const ServerWatch* server, QWidget* parent = nullptr);

    void ShowEvent(const QString& text);
    void UpdateTexts();

signals:
    void JobsClicked();
    void LogClicked();

private:
    void ShowCounts();
    void ShowJobs();
    void ShowServer();

    const StudyTableModel* m_list;
    const ServerWatch* m_server;
    QLabel *m_counts, *m_event, *m_retrieve;
    QProgressBar* m_gauge;
    QToolButton *m_jobs, *m_light;
    QTimer* m_jobTimer;
};
