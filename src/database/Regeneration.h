#pragma once

#include "database/Registration.h"

#include <QObject>
#include <QSet>
#include <atomic>
#include <memory>

/// Makes the rows of the study database anew from the files of the image box, one study after the other.
/// Files stay where they are, but for those that lie in a wrong place; studies that arrive meanwhile stay,
/// too. It can end at any time: each study has its old or its new rows. Headers are read by a worker.
class Regeneration : public QObject {
    Q_OBJECT
public:
    enum Outcome { Done, NoFiles, Cancelled };

    explicit Regeneration(QObject* parent = nullptr);
    ~Regeneration() override;

    /// Finished follows, once.
    void Start();
    void Cancel();
    /// Files that could not be read, after Done.
    QStringList Failed() const { return m_failed; }

signals:
    void Progress(int files, int allFiles);
    void Finished(Regeneration::Outcome outcome);

private:
    struct Folder {
        QString path;
        int files = 0;
    };
    struct Content {
        QList<PlacedFile> objects;
        QStringList failed;
    };
    static QList<Folder> ListFolders(const QString& box);
    static Content Read(const QStringList& files, const QString& box, const std::atomic<bool>& cancelled);

    void Listed(const QList<Folder>& folders);
    void ReadNext();
    void FolderRead(const Content& content);
    void ReadFailedAgain();
    void FailedRead(const Content& content);
    void RemoveLostStudies();
    void Enter(const QList<PlacedFile>& objects, const QString& study);
    void End(Outcome outcome);

    QString m_box;
    QList<Folder> m_folders;
    qsizetype m_next = 0;
    int m_done = 0, m_all = 0;
    QSet<QString> m_seen;  ///< studies that have new rows
    QStringList m_failed;
    QStringList m_lost;  ///< studies in the database of which no file was found
    std::shared_ptr<std::atomic<bool>> m_cancelled;
};
