#pragma once

#include "ui/NyForm.h"

class QLabel;
class QProgressBar;
class QPushButton;

/// Shows the progress of longer work, and lets the user stop it. The window behind it can be used.
class TWorkProgressForm : public TNyCustomForm {
    Q_OBJECT
public:
    TWorkProgressForm(const QString& caption, const QString& text, QWidget* AOwner);

    void SetProgress(int done, int all);

signals:
    void Cancelled();  ///< the user wants to stop the work; sent only once

protected:
    void done(int result) override;

private:
    QProgressBar* m_gauge;
    QLabel* m_count;
    QPushButton* m_cancel;
};
