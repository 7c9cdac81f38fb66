#pragma once

#include <QObject>
#include <memory>

#include "database/Correction.h"
#include "database/ModifiedCopy.h"
#include "database/Registration.h"
#include "platform/InstanceLock.h"

/// Corrects the objects of a study in the local database: copies are written and checked, then take the
/// places of the originals, files and rows, all or none. A worker has the files. Also when the program is
/// killed, each object is there once afterwards, under its old or its new name. What arrives meanwhile or
/// later is corrected alike.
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
    void Progress(int done, int all);
    void Registering();
    /// text: the question, or the reason.
    void Finished(ModificationRun::Outcome outcome, const QString& text);

private:
    struct Prepared {
        std::shared_ptr<Correction> correction;  ///< null: nothing has changed
        QList<PlacedFile> objects;
        QString problem;
        std::optional<ModifiedElement> lostText;
        QStringList damaged;  ///< files
    };
    Prepared Prepare(ModificationOrder order);
    Prepared PrepareLate() const;
    void WriteCopies(ModificationOrder order, Correction& correction);
    void Commit(const Prepared& prepared);
    void Ask(const Prepared& prepared);
    void End(Outcome outcome, const QString& text);

    ModificationOrder m_order, m_agreed;
    QStringList m_done;  ///< corrected files, in their places
    QDateTime m_begun;
    std::unique_ptr<InstanceLock> m_lock;
    std::vector<std::shared_ptr<void>> m_uses;
};
