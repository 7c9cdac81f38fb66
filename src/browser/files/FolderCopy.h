#pragma once

#include <QObject>

#include "database/StudyInfo.h"

class ProgressPanel;
class TNyCustomForm;

/// Copies studies into a folder of the user's choice, as STUDY UID/SERIES UID/file: those of the local
/// database, or, where there is none, the files that were read.
/// Files that are there already are never replaced.
class FolderCopy : public QObject {
    Q_OBJECT
public:
    FolderCopy(TNyCustomForm* window, ProgressPanel* progress, QObject* parent = nullptr);

    /// Asks for the folder; false when the user cancels.
    bool ChooseFolder();
    void Copy(const TArrStudyInfo& studies);

    struct File {
        QString from, to;
    };

signals:
    void Finished(const QString& text);

private:
    QList<File> FilesOf(const TStudyInfo& study) const;

    TNyCustomForm* m_window;
    ProgressPanel* m_progress;
    QString m_folder;
};
