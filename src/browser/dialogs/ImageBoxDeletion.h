#pragma once

#include <functional>

#include "browser/BrowserTexts.h"
#include "ui/NyForm.h"

class LocalStudies;
class QLabel;
class QProgressBar;

/// Deletes every study of the local database, one in each turn of the event loop. Cancel keeps those that are
/// still there. What could not be deleted is named at the end.
class ImageBoxDeletion : public TNyCustomForm {
    Q_OBJECT
public:
    /// Studies in use stay.
    ImageBoxDeletion(LocalStudies* database, const std::function<bool(const QString& studyUid)>& isInUse,
                     QWidget* AOwner = nullptr);

protected:
    void showEvent(QShowEvent* event) override;
    void done(int result) override;

private:
    void DeleteNext();
    bool Delete(const QString& studyUid);
    void Report(BrowserMessage message, const QStringList& studies);

    LocalStudies* m_database;
    std::function<bool(const QString&)> m_isInUse;
    QStringList m_studies, m_inUse, m_failed;
    int m_next = 0;
    QLabel* m_count;
    QProgressBar* m_gauge;
};
