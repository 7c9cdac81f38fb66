#pragma once

#include <QList>
#include <QObject>
#include <QPointer>
#include <QTimer>
#include <functional>

#include "browser/BrowserParts.h"

class QDialog;

/// Studies come to the screen only when that takes nothing out of the reader's hands: no window asks, no menu
/// is open, no mouse button is down, and no report is being written that he wants to finish. What comes at
/// another moment waits here.
class OpeningQueue : public QObject {
public:
    explicit OpeningQueue(const BrowserParts& parts, QObject* parent = nullptr);
    ~OpeningQueue() override;

    struct Opening {
        bool append = false;
        std::function<QString()> asked;  ///< whose images another program wants: the window in front says so
        std::function<void()> open;      ///< asks Waits again
    };
    /// True when the moment is bad: `open` is called at a better one, unless Clear comes before. The reader
    /// is asked about a report that he is writing, and keeps the studies until it is closed when he says no.
    /// While he types he is only told.
    bool Waits(const Opening& opening);
    /// Something else takes the place of the studies: nothing that waits is wanted any more.
    void Clear();

private:
    void Look();
    bool MayReplace();
    void Tell();

    const BrowserParts& m_parts;
    QList<Opening> m_waiting;
    int m_cleared = 0;
    bool m_isTold = false, m_isAsked = false;  ///< about the opening that came last
    QTimer m_timer;
    QPointer<QDialog> m_notice;
};
