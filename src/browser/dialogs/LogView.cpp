/*
 * Shows log records that may come from any thread. The logger's callback turns each record into a
 * line and puts it into a LogQueue; a timer in the window's thread fetches the lines in portions
 * and appends them in colour. The timer runs only while lines keep coming. The queue is the only
 * part that several threads share, and its lock guards both the lines and the timer pointer.
 */
#include "browser/dialogs/LogView.h"

#include <QRegularExpression>
#include <QScrollBar>
#include <QTextBlock>
#include <QTimer>
#include <deque>
#include <mutex>

// Takes lines from any thread and wakes the window's timer for them.
class LogQueue {
public:
    explicit LogQueue(QTimer* timer) : m_timer(timer) {}

    void Put(TLogMessage line) {
        const std::lock_guard guard(m_lock);
        if (!m_timer) return;
        m_lines.push_back(std::move(line));
        // Only the line that ends an empty queue starts the timer: of 500 lines in a burst, one
        // makes the call. It goes through invokeMethod because a QTimer may be started only in its
        // own thread.
        if (m_lines.size() == 1) QMetaObject::invokeMethod(m_timer, qOverload<>(&QTimer::start));
    }
    std::vector<TLogMessage> Take(size_t most) {
        const std::lock_guard guard(m_lock);
        const auto end = m_lines.begin() + std::min(most, m_lines.size());
        std::vector<TLogMessage> lines(std::make_move_iterator(m_lines.begin()),
                                       std::make_move_iterator(end));
        m_lines.erase(m_lines.begin(), end);
        return lines;
    }
    // Drops all lines that come later.
    void Close() {
        const std::lock_guard guard(m_lock);
        // Taking the lock means that no Put() is still using the timer once Close() has returned.
        m_timer = nullptr;
    }

private:
    std::mutex m_lock;
    std::deque<TLogMessage> m_lines;
    QTimer* m_timer;
};

TLogMessage TLogMessage::Of(const TLogRecord& record) {
    const bool isKnown = record.Level <= LOG_DEBUG;
    const QString level = isKnown ? "[" + LogLevelToString(record.Level) + "] " : QString();
    return {record.Level, record.Time + " " + level + record.LogMessage};
}

QColor TLogMessage::Color() const {
    // The lookbehind keeps "unsuccessful" black, while "Successful" turns green.
    static const QRegularExpression success("(?<!un)successful", QRegularExpression::CaseInsensitiveOption);
    switch (LogLevel) {
        case LOG_ERROR:
            return {255, 0, 0};
        case LOG_WARNING:
            return {128, 128, 0};
        case LOG_DICOM:
            return {0, 0, 255};
        case LOG_DEBUG:
            return {128, 0, 128};
        case LOG_BASIC:
            break;
    }
    return success.match(LogLine).hasMatch() ? QColor(0, 128, 0) : QColor(Qt::black);
}

LogView::LogView(QWidget* parent) : TTextEdit(parent), m_tmUpdateLog(new QTimer(this)) {
    setReadOnly(true);
    setTextInteractionFlags(Qt::TextSelectableByMouse | Qt::TextSelectableByKeyboard);
    setUndoRedoEnabled(false);  // else every line is kept twice
    setProperty("paper", true);
    m_tmUpdateLog->setInterval(300);
    connect(m_tmUpdateLog, &QTimer::timeout, this, &LogView::TakeLines);
    // Shared with the callback, so the queue outlives the view if a record is just being
    // delivered.
    FLogQueue = std::make_shared<LogQueue>(m_tmUpdateLog);
    TLogger::getInstance()->SetOnLogNotify(
        [queue = FLogQueue](const TLogRecord& record) { queue->Put(TLogMessage::Of(record)); });
}

LogView::~LogView() {
    TLogger::getInstance()->SetOnLogNotify({});
    FLogQueue->Close();
}

// Takes many lines in portions, so that the window can be used meanwhile.
void LogView::TakeLines() {
    constexpr size_t portion = 1000;
    const auto lines = FLogQueue->Take(portion);
    // A line put in just before stop() is not lost, since its start call waits in the event loop
    // and runs afterwards.
    if (lines.empty()) return m_tmUpdateLog->stop();
    Append(lines);
    // 2500 waiting lines are taken as 1000, 1000 and 500 without waiting for the next tick.
    if (lines.size() == portion) QTimer::singleShot(0, this, &LogView::TakeLines);
}

void LogView::showEvent(QShowEvent* event) {
    TakeLines();
    TTextEdit::showEvent(event);
}

void LogView::SetAutoScroll(bool on) {
    m_autoScroll = on;
    if (on) ScrollToEnd();
}

void LogView::ScrollToEnd() {
    verticalScrollBar()->setValue(verticalScrollBar()->maximum());
}

// Writes with a cursor of its own, so that the user's selection and scroll position stay.
void LogView::Append(const std::vector<TLogMessage>& lines) {
    QTextCursor cursor(document());
    cursor.beginEditBlock();
    QTextCharFormat format;
    for (const TLogMessage& line : lines) {
        cursor.movePosition(QTextCursor::End);
        if (!document()->isEmpty()) cursor.insertBlock();
        format.setForeground(line.Color());
        cursor.insertText(line.LogLine, format);
    }
    cursor.endEditBlock();
    RemoveOldest();
    if (m_autoScroll) ScrollToEnd();
}

// Removes many lines at once, since the document's own limit would remove them one by one, which is slow.
void LogView::RemoveOldest() {
    constexpr int most = 100000, surplus = 20000;
    if (blockCount() < most + surplus) return;
    const int place = verticalScrollBar()->value();
    QTextCursor cursor(document());
    // At 120000 blocks this selects from the start to block 20000, so the newest 100000 remain. A
    // scroll value of 50000 then becomes 30000.
    cursor.setPosition(document()->findBlockByNumber(blockCount() - most).position(),
                       QTextCursor::KeepAnchor);
    cursor.removeSelectedText();
    verticalScrollBar()->setValue(qMax(0, place - surplus));
}
