#pragma once

#include <QElapsedTimer>

#include "database/legacy/Migration.h"
#include "ui/NyForm.h"

class QLabel;
class QProgressBar;
class QPushButton;

/// Offers to take over the studies of an older installation, and shows the progress. The program can be used
/// meanwhile.
class TDBMigrationForm : public TNyCustomForm {
    Q_OBJECT
public:
    explicit TDBMigrationForm(const QString& databaseDir, QWidget* AOwner = nullptr);

    bool IsWorking() const { return m_work != nullptr; }

signals:
    void Ended();  ///< after the user has read the result

protected:
    void done(int result) override;

private:
    void Start();
    void Cancel();
    void ShowProgress(int images, int skipped, int all);
    void Finish(Migration::Outcome outcome);

    const QString m_databaseDir;
    Migration* m_work = nullptr;  ///< null when no work runs
    QElapsedTimer m_elapsed;
    QProgressBar* Gauge1;
    QLabel *TimeIconLabel, *TimeLabel;
    QPushButton *CancelButton, *StartButton;
};
