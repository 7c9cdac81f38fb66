#pragma once

#include <QObject>
#include <memory>

#include "database/Correction.h"
#include "database/Registration.h"
#include "import/ModifiedCopy.h"
#include "platform/InstanceLock.h"

/// Corrects the objects of a study in the local database: copies are written and checked, then take the
/// places of the originals, files and rows, all or none. A worker has the files. Also when the program is
/// killed, each object is there once afterwards, under its old or its new name.
class ModificationRun : public QObject {
    Q_OBJECT
public:
    enum Outcome { Done, Question, Failed };

    explicit ModificationRun(QObject* parent = nullptr);

    /// Finished follows, once; then it can start again.
    void Start(const ModificationOrder& order);

signals:
    void Progress(int done, int all);
    void Registering();
    /// text: the question, to which "yes" is another start with acceptLostTexts, or the reason.
    void Finished(ModificationRun::Outcome outcome, const QString& text);

private:
    struct Prepared {
        std::shared_ptr<Correction> correction;  ///< null: nothing has changed
        QList<PlacedFile> objects;
        Outcome outcome = Done;
        QString text;
    };
    Prepared Prepare(ModificationOrder order);
    QList<Correction::Object> WriteCopies(const ModificationOrder& order, const Correction& correction);
    void Commit(const Prepared& prepared);
    void End(Outcome outcome, const QString& text);

    std::unique_ptr<InstanceLock> m_lock;
    std::vector<std::shared_ptr<void>> m_uses;
};
