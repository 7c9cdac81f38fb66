#pragma once

#include "database/Regeneration.h"
#include "ui/NyForm.h"

class QLabel;
class QProgressBar;
class QPushButton;
class QRadioButton;
class StudyResending;

/// Makes the study database anew from the image box, when the two do not match any more. Studies in use are
/// never sent to the server, but only read where they are.
class TDBRegeneratorForm : public TNyCustomForm {
    Q_OBJECT
public:
    explicit TDBRegeneratorForm(QWidget* AOwner = nullptr);

protected:
    void done(int result) override;

private:
    void StartClick();
    void Begin(bool resend);
    void CancelClick();
    void ShowProgress(int files, int allFiles);
    void Ended(Regeneration::Outcome outcome);

    Regeneration* m_work = nullptr;  ///< null when no work runs
    StudyResending* m_resending;
    QLabel* m_count;
    QProgressBar* Gauge1;
    QPushButton *m_cancel, *m_start;
    QRadioButton *m_rebuild, *m_resend;
};
