/*
 * Declares a page that owns two table models and their views. Other code feeds the models through
 * Running() and Finished(), while the private handlers answer clicks and refreshes.
 */
#pragma once

#include <QWidget>

#include "browser/dialogs/JobHistory.h"
#include "browser/dialogs/JobTable.h"

class QPushButton;
class QTableView;

/// The page "Job status" of the log window: running and finished network jobs.
class JobsPage : public QWidget {
    Q_OBJECT
public:
    explicit JobsPage(QWidget* parent = nullptr);

    void SetTexts(const QStringList& headers, const QStringList& words);
    JobTableModel* Running() const { return m_running; }
    JobHistoryModel* Finished() const { return m_finished; }

private:
    int SelectedJob() const;
    void Update();
    void ShowButtons();
    void SuspendClick();
    void TerminateClick();
    void RepeatClick();
    void ShowDetails(const QModelIndex& index);

    // Declared before the models, so they cannot be built from them in the initialiser list.
    QTableView *ActiveThreads, *JobHistory;
    JobTableModel* m_running;
    JobHistoryModel* m_finished;
    QPushButton *btnSuspend, *btnTerminate, *btnRepeat;
    // Kept from SetTexts(), since button texts and the terminate question are chosen later.
    QStringList Localize;
};
