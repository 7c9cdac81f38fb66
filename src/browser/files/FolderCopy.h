#pragma once

#include <QObject>

#include "database/StudyInfo.h"

class ProgressPanel;
class TNyCustomForm;

/// Copies studies into a folder of the user's choice, as STUDY UID/SERIES UID/file. Takes the files of the
/// local database or, when it does not know the study, the files that were read. Equal files that are there
/// already stay; others are replaced when the user says so.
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
    struct Result {
        int copied = 0, there = 0, failed = 0;
        QList<File> different{};   ///< files that exist in the folder with other content
        QStringList missing = {};  ///< among the failed: files that are gone or cut off
    };

signals:
    void Finished(const QString& text);

private:
    void CopyFiles(const QList<File>& files, bool replaces, const Result& before);
    void Tell(const Result& result, const QString& problem);

    TNyCustomForm* m_window;
    ProgressPanel* m_progress;
    TArrStudyInfo m_studies;
    QStringList m_files;  ///< all files to copy
    QString m_folder;
};
