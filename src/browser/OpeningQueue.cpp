#include "browser/OpeningQueue.h"

#include <QApplication>
#include <QDialog>
#include <utility>

#include "ui/Busy.h"
#include "ui/MessageDialog.h"
#include "ui/language/Language.h"
#include "viewer/ViewerForm.h"

namespace {

constexpr int lookEveryMs = 50;

// None in tests of the browser alone.
bool isHeld(const TViewerForm* viewer) {
    return viewer && viewer->HoldsStudies();
}

QString reasonOf(const OpeningQueue::Opening& opening) {
    return opening.asked ? TNyLocalize::Localize("CallWaits", "Another program asks for images of %s.")
                               .replace("%s", opening.asked())
                         : QString();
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

bool OpeningQueue::Waits(const Opening& opening) {
    const int before = m_cleared;
    const bool isFree = !UserIsBusy() && (opening.append || !isHeld(m_parts.viewer) ||
                                          m_parts.viewer->MayLeaveStudies(reasonOf(opening)));
    if (before != m_cleared) return true;  // others have come while the reader answered
    if (isFree && m_waiting.isEmpty()) return false;
    m_waiting << opening;
    m_isTold = false;
    m_timer.start();
    Tell();
    return true;
}

// One after the other: what is to be added belongs to the studies that came before it.
void OpeningQueue::Look() {
    if (UserIsBusy() || (!m_waiting.first().append && isHeld(m_parts.viewer))) return Tell();
    const Opening next = m_waiting.first();
    const QList<Opening> others = m_waiting.mid(1);
    Clear();
    next.open();
    if (!m_waiting.isEmpty() || others.isEmpty()) return;
    m_waiting = others;
    m_timer.start();
}

// The keys still go to the window below: whoever types there is not interrupted.
void OpeningQueue::Tell() {
    QWidget* front = QApplication::activeModalWidget();
    if (!front && isHeld(m_parts.viewer)) front = QApplication::activeWindow();
    const QString reason = reasonOf(m_waiting.last());
    if (m_isTold || !front || reason.isEmpty()) return;
    m_isTold = true;
    delete m_notice;
    m_notice = MakeMessageDialog(
        front,
        {.text = reason,
         .details = TNyLocalize::Localize("CallOpensLater", "They come when the window below is closed.")});
    m_notice->setAttribute(Qt::WA_DeleteOnClose);
    m_notice->setAttribute(Qt::WA_ShowWithoutActivating);
    m_notice->show();
}
