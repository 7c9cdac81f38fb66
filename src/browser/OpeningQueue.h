#pragma once

#include <QList>
#include <QObject>
#include <QPointer>
#include <QTimer>
#include <functional>

#include "browser/BrowserParts.h"

class QDialog;

/// Keeps back studies that would come to the screen while the reader is busy: while a window asks, a menu is
/// open, a mouse button is down, or a report is being written that the reader wants to finish.
class OpeningQueue : public QObject {
public:
    explicit OpeningQueue(const BrowserParts& parts, QObject* parent = nullptr);
    ~OpeningQueue() override;

    struct Opening {
        bool append = false;
        /// Names the patient that another program wants to show, for a notice.
        std::function<QString()> asked;
        std::function<void()> open;  ///< opens the studies, unless Waits keeps them back once more
    };
    /// True when the reader is busy: `open` is called later, unless Clear comes before. A reader who is
    /// writing a report is asked whether the studies may go; when he says no, they stay until it is closed.
    /// While he types he only gets a notice.
    bool Waits(const Opening& opening);
    /// Drops all waiting studies. Call when something else is opened in their place.
    void Clear();

private:
    void Look();
    bool MayReplace();
    void Tell();

    const BrowserParts& m_parts;
    QList<Opening> m_waiting;
    int m_cleared = 0;
    /// Whether the reader knows of the newest opening, and was asked about it.
    bool m_isTold = false, m_isAsked = false;
    QTimer m_timer;
    QPointer<QDialog> m_notice;
};
