#pragma once

#include <memory>

#include "core/Logger.h"
#include "ui/controls/TextEdit.h"

class LogQueue;

/// A line of the log as it is shown.
struct TLogMessage {
    TLogLevel LogLevel = LOG_BASIC;
    QString LogLine;

    static TLogMessage Of(const TLogRecord& record);
    /// The colour for the line's level, on a white ground. Lines that tell of a success have their own
    /// colour.
    QColor Color() const;
};

/// Shows what the program's logger lets through, from whatever thread, while it lives. Lines are added in
/// batches, so that a busy program logs as fast as a quiet one. When there are very many, the oldest are
/// deleted.
class LogView : public TTextEdit {
    Q_OBJECT
public:
    explicit LogView(QWidget* parent = nullptr);
    ~LogView() override;

    /// When on, the view follows the newest line. When off, it does not move.
    void SetAutoScroll(bool on);

protected:
    void showEvent(QShowEvent* event) override;

private:
    void TakeLines();
    void Append(const std::vector<TLogMessage>& lines);
    void ScrollToEnd();
    void RemoveOldest();

    std::shared_ptr<LogQueue> FLogQueue;  ///< also held by calls that are still under way in other threads
    class QTimer* m_tmUpdateLog;
    bool m_autoScroll = true;
};
