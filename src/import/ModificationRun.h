#pragma once

#include <QObject>
#include <memory>

#include "database/ModifiedCopy.h"

/// Corrects the objects of a study in the local database. A worker writes and checks copies, which then
/// replace the originals, all or none. Even when the program is killed, each object exists once afterwards,
/// under its old or its new name. Objects that arrive meanwhile or later get the same correction. When this
/// object is deleted, the worker still finishes its files, and the next start of the program enters the rows.
class ModificationRun : public QObject {
    Q_OBJECT
public:
    enum Outcome { Done, Question, Failed };

    explicit ModificationRun(QObject* parent = nullptr);

    /// Begins a correction, which ends with one Finished. Then the next one can begin.
    void Start(const ModificationOrder& order);
    /// Call when the user has answered the question with yes.
    void GoOn() { Start(m_agreed); }

signals:
    /// Tells how many copies are written. After the last one, the rows in the database still have to be
    /// replaced.
    void Progress(int done, int all);
    /// `text`: the question, or the reason of the failure.
    void Finished(ModificationRun::Outcome outcome, const QString& text);

private:
    struct Prepared;
    struct Work;
    void Commit(const Prepared& prepared);
    void Ask(const Prepared& prepared);
    void End(Outcome outcome, const QString& text);

    std::shared_ptr<Work> m_work;  ///< shared with the worker
    ModificationOrder m_agreed;
};
