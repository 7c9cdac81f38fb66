#pragma once

#include <QObject>
#include <QSet>
#include <functional>

#include "database/ImageBox.h"
#include "database/Registration.h"

/// Makes the rows of the study database anew from the files of the image box, one study after the other.
/// Files stay where they are, but for those that lie in a wrong place; studies that arrive meanwhile stay,
/// too. It can end at any time: no study is left half done. Headers are read by a worker.
class Regeneration : public QObject {
    Q_OBJECT
public:
    enum Outcome { Done, NoFiles, Cancelled };

    explicit Regeneration(QObject* parent = nullptr);

    /// Begins the work. Finished is emitted once, when it has ended.
    void Start();
    void Cancel();
    /// Called before the files of a study are read, and calls `then` when that may begin. Set it before
    /// Start.
    std::function<void(const QString& studyUid, const std::function<void()>& then)> BeforeStudy;
    struct Content {
        QList<PlacedFile> objects;
        QStringList failed;
        QStringList cutOff;  ///< paths of those objects whose files are cut off
    };
    /// Reads the headers of files of the image box. Any thread.
    static Content Read(const QStringList& files, const QString& box);
    /// Reads the objects in a study's folder. Any thread.
    static QList<PlacedFile> ReadStudy(const ImageBox& box, const QString& studyUid);
    /// Files that could not be read. Ask when the work has ended as Done.
    QStringList Failed() const { return m_failed; }
    /// Files that have rows, but are cut off.
    QStringList CutOff() const { return m_cutOff; }

signals:
    void Progress(int files, int allFiles);
    void Finished(Regeneration::Outcome outcome);

private:
    struct Folder {
        QString path;
        int files = 0;
    };
    static QList<Folder> ListFolders(const QString& box);

    void Listed(const QList<Folder>& folders);
    void ReadNext();
    void ReadFolder(const QString& path);
    void FolderRead(const Content& content);
    void ReadFailedAgain();
    void FailedRead(const Content& content);
    void RemoveLostStudies();
    void NoteCutOff(const QStringList& files);
    void Enter(const QList<PlacedFile>& objects, const QString& study);
    void End(Outcome outcome);

    QString m_box;
    QList<Folder> m_folders;
    qsizetype m_next = 0;
    int m_done = 0, m_all = 0;
    QSet<QString> m_seen;  ///< studies that were found in the image box
    QStringList m_failed, m_cutOff;
    QStringList m_lost;        ///< studies in the database of which no file was found
    bool m_cancelled = false;  ///< the work ends before the next study
};
