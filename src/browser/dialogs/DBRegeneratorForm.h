#pragma once

#include "database/Regeneration.h"
#include "ui/NyForm.h"

class QLabel;
class QProgressBar;
class QPushButton;

// Makes the study database anew when it no longer matches the files of the image box.
class TDBRegeneratorForm : public TNyCustomForm {
    Q_OBJECT
public:
    explicit TDBRegeneratorForm(QWidget* AOwner = nullptr);

protected:
    void done(int result) override;

private:
    void StartClick();
    void CancelClick();
    void ShowProgress(int files, int allFiles);
    void Ended(Regeneration::Outcome outcome);

    Regeneration* m_work = nullptr;  // while it runs
    QLabel* m_count;
    QProgressBar* Gauge1;
    QPushButton *Button1, *Button2;
};
