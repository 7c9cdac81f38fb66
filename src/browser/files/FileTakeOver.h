#pragma once

#include <QObject>
#include <QStringList>
#include <QThreadPool>
#include <QTimer>
#include <functional>
#include <memory>

#include "database/Registration.h"

/// Takes files over into the local database: workers put them into the image box, and their rows follow a few
/// at a time, so that the windows stay usable.
class FileTakeOver : public QObject {
    Q_OBJECT
public:
    struct Result {
        QStringList failed;  ///< files that were not stored; the log has the reasons
        QStringList cutOff;  ///< files that were stored, but of which the source has only a part
        QString problem;     ///< why files could not be stored, as on a full disc
        bool cancelled = false;
    };

    explicit FileTakeOver(QObject* parent = nullptr);
    ~FileTakeOver() override;

    /// A function that is called before the end, when the first `count` files are entered.
    struct Ahead {
        int count = 0;
        std::function<void()> then;
    };
    /// Begins a run; there is one at a time. `then` is called once, on the UI thread. `mayChangePatient`: see
    /// PlacingOptions.
    void Start(const QStringList& files, const QStringList& mayChangePatient,
               std::function<void(const Result&)> then, const Ahead& ahead);
    /// Stops the run. Files that are in the database already stay.
    void Cancel();

signals:
    void Progress(int done, int count);

private:
    struct Placing;  ///< shared with the workers
    void EnterSome();

    QThreadPool m_workers;
    std::shared_ptr<Placing> m_placing;
    QTimer m_turn;
    Ahead m_ahead;
    int m_aheadLeft = 0, m_done = 0;
    Result m_result;
    std::function<void(const Result&)> m_then;
};
