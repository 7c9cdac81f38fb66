#include "browser/OpeningQueue.h"

#include <QApplication>
#include <QDialog>
#include <QScreen>
#include <utility>

#include "ui/Busy.h"
#include "ui/MessageDialog.h"
#include "ui/language/Language.h"
#include "viewer/ViewerForm.h"

namespace {

constexpr int lookEveryMs = 50;

// False without a viewer, as in tests of the browser alone.
bool isHeld(const TViewerForm* viewer) {
    return viewer && viewer->HoldsStudies();
}

QString reasonOf(const OpeningQueue::Opening& opening) {
    return opening.asked ? TNyLocalize::Localize("CallWaits", "Another program asks for images of %s.")
                               .replace("%s", opening.asked())
                         : QString();
}

// The position for a window of this size beside `window`, or over its middle when there is no room.
QPoint placeBeside(const QRect& window, const QSize& size, const QRect& screen) {
    constexpr int gap = 8, frame = 32;
    const int left = window.left(), top = window.top() + frame;
    const QPoint places[] = {{left, window.bottom() + gap},
                             {left, window.top() - gap - frame - size.height()},
                             {window.left() - gap - size.width(), top},
                             {window.right() + gap, top}};
    for (const QPoint& place : places)
        if (screen.contains(QRect(place, size + QSize(0, frame)))) return place;
    return window.center() - QPoint(size.width(), size.height()) / 2;
}

}  // namespace

OpeningQueue::OpeningQueue(const BrowserParts& parts, QObject* parent) : QObject(parent), m_parts(parts) {
    m_timer.setInterval(lookEveryMs);
    connect(&m_timer, &QTimer::timeout, this, &OpeningQueue::Look);
}

OpeningQueue::~OpeningQueue() {
    delete m_notice;
}

void OpeningQueue::Clear() {
    ++m_cleared;
    m_waiting.clear();
    m_timer.stop();
    delete m_notice;
}

// Returns at once, so that the caller gets its answer. Look asks the reader later.
bool OpeningQueue::Waits(const Opening& opening) {
    const bool isFree = !UserIsBusy() && (opening.append || !isHeld(m_parts.viewer));
    if (isFree && m_waiting.isEmpty()) return false;
    m_waiting << opening;
    m_isTold = m_isAsked = false;
    m_timer.start();
    return true;
}

// Opens the waiting studies in their order, since studies that are to be added belong to those before them.
void OpeningQueue::Look() {
    if (UserIsBusy()) return Tell();
    if (!m_waiting.first().append && isHeld(m_parts.viewer)) {
        // While the reader types, a question would take his next keys as the answer. He gets a notice
        // instead.
        m_isAsked = m_isAsked || TakesText(QApplication::focusWidget());
        if (m_isAsked || !MayReplace()) return Tell();
    }
    const Opening next = m_waiting.first();
    const QList<Opening> others = m_waiting.mid(1);
    Clear();
    next.open();
    if (!m_waiting.isEmpty() || others.isEmpty()) return;
    m_waiting = others;
    m_timer.start();
}

// Asks the reader, once for each opening, whether the open studies may go. False also when the waiting
// studies were dropped while he answered.
bool OpeningQueue::MayReplace() {
    const int before = m_cleared;
    m_isAsked = m_isTold = true;
    const bool may = m_parts.viewer->MayLeaveStudies(reasonOf(m_waiting.first()));
    if (before == m_cleared) m_isTold = false;
    return may && before == m_cleared;
}

// Shows a notice that does not take the focus, so that nobody who types is interrupted.
void OpeningQueue::Tell() {
    if (m_isTold || m_waiting.isEmpty()) return;
    QWidget* front = QApplication::activeModalWidget();
    if (!front && isHeld(m_parts.viewer)) front = QApplication::activeWindow();
    const QString reason = reasonOf(m_waiting.last());
    if (!front || reason.isEmpty()) return;
    m_isTold = true;
    delete m_notice;
    m_notice = MakeMessageDialog(
        front, {.text = reason,
                .details = TNyLocalize::Localize("CallOpensLater", "They come when \"%s\" is closed.")
                               .replace("%s", front->windowTitle())});
    m_notice->setAttribute(Qt::WA_DeleteOnClose);
    m_notice->setAttribute(Qt::WA_ShowWithoutActivating);
    m_notice->adjustSize();
    m_notice->move(
        placeBeside(front->frameGeometry(), m_notice->size(), front->screen()->availableGeometry()));
    m_notice->show();
}
