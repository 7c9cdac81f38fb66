#pragma once

#include <QObject>
#include <memory>

#include "database/ModifiedCopy.h"

/// Corrects the objects of a study in the local database: copies are written and checked, then take the
/// places of the originals, files and rows, all or none. A worker has the files. Also when the program is
/// killed, each object is there once afterwards, under its old or its new name. What arrives meanwhile or
/// later is corrected alike. The worker goes on to its end when this object is deleted; the next start enters
/// the rows then.
class ModificationRun : public QObject {
    Q_OBJECT
public:
    enum Outcome { Done, Question, Failed };

    explicit ModificationRun(QObject* parent = nullptr);

    /// Finished follows, once; then it can start again.
    void Start(const ModificationOrder& order);
    /// After a question: the answer is yes.
    void GoOn() { Start(m_agreed); }

signals:
    /// With all done the rows follow.
    void Progress(int done, int all);
    /// text: the question, or the reason.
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
