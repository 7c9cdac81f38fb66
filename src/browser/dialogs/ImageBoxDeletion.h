#pragma once

#include "browser/BrowserTexts.h"
#include "ui/NyForm.h"

class QLabel;
class QProgressBar;

/// Deletes every study of the local database, one in each turn of the event loop. Cancel keeps those that are
/// still there. What could not be deleted is named at the end.
class ImageBoxDeletion : public TNyCustomForm {
    Q_OBJECT
public:
    /// Studies in use are not deleted.
    explicit ImageBoxDeletion(QWidget* AOwner = nullptr);

protected:
    void showEvent(QShowEvent* event) override;
    void done(int result) override;

private:
    void DeleteNext();
    void Report(BrowserMessage message, const QStringList& studies);

    QStringList m_studies, m_inUse, m_failed;
    int m_next = 0;
    QLabel* m_count;
    QProgressBar* m_gauge;
};
