#pragma once

#include <QObject>
#include <memory>

#include "database/Registration.h"

class TPACSDatabaseClass;

/// Takes the studies of an older installation's text tables into the study database. Files of the image box
/// stay where they are. It can be stopped or killed at any time: what it has taken stays, and the next run
/// goes on with the rest. Tables and headers are read by a worker.
class Migration : public QObject {
    Q_OBJECT
public:
    /// NoFiles: the image box has no image of any listed study. The table stays, as it does whenever the
    /// outcome is not Done.
    enum Outcome { Done, Cancelled, NoTable, NoFiles, NoStudies };

    explicit Migration(const QString& databaseDir, QObject* parent = nullptr);
    ~Migration() override;

    /// The table that an older installation has left; empty when there is none.
    static QString TableIn(const QString& databaseDir);

    /// Begins the work. Finished is emitted once, when it has ended.
    void Start();
    void Cancel() { m_cancelled = true; }
    /// Listed files that could not be taken over, and the UIDs of studies without files.
    const QStringList& Failed() const { return m_failed; }

signals:
    /// Numbers of images; `skipped` of those done were in the database before.
    void Progress(int done, int skipped, int all);
    void Finished(Migration::Outcome outcome);

private:
    struct Contents {
        QStringList studies;
        int images = 0;
        bool hasFiles = false;
    };
    struct Study {
        TStudyInfo row;
        QStringList files;
        bool hasFiles = false;  ///< at least one of `files` exists
    };

    void Listed(const Contents& contents);
    void NextStudy();
    void StudyRead(const Study& study);
    void NextFiles();
    void End(Outcome outcome);

    const QString m_table;
    const QString m_imageBox;
    const std::shared_ptr<TPACSDatabaseClass> m_old;  ///< used by one worker at a time
    QStringList m_studies, m_files, m_failed;
    QString m_readStudy;  ///< the present study when it gets the mark "read", which its new images take off
    qsizetype m_next = 0;
    int m_done = 0, m_skipped = 0, m_all = 0;
    bool m_cancelled = false, m_hasFoundFiles = false;
};
