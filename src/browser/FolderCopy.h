#pragma once

#include <QObject>

#include "database/StudyInfo.h"

class LocalStudies;
class ProgressPanel;
class TNyCustomForm;

// Copies studies of the local database into a folder of the user's choice, as STUDY UID/SERIES UID/file.
// Files that are there already are never replaced.
class FolderCopy : public QObject {
    Q_OBJECT
public:
    FolderCopy(TNyCustomForm* window, LocalStudies* database, ProgressPanel* progress,
               QObject* parent = nullptr);

    // Asks for the folder; false when the user cancels.
    bool ChooseFolder();
    void Copy(const TArrStudyInfo& studies);

signals:
    void Finished(const QString& text);

private:
    TNyCustomForm* m_window;
    LocalStudies* m_database;
    ProgressPanel* m_progress;
    QString m_folder;
};
