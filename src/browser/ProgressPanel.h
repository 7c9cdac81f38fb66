#pragma once

#include <QFrame>
#include <functional>

class QLabel;
class QProgressBar;
class QPushButton;

/// ProcessPanel: shows work that the study list waits for, and cancels it. It lies over the last rows of the
/// study table; the rest of the window stays usable. One piece of work at a time.
class ProgressPanel : public QFrame {
    Q_OBJECT
public:
    /// The panel is at the lower edge of `area`.
    explicit ProgressPanel(QWidget* area);

    /// Shows the panel, with a button when there is a `cancel`. The button calls `cancel` once, and the work
    /// must then call End.
    void Begin(const QString& text, std::function<void()> cancel = {});
    /// Shows work that nothing has to wait for, such as a search of archives. The panel does not count as
    /// active, and other work takes it over.
    void BeginBeside(const QString& text, std::function<void()> cancel);
    void EndBeside();
    void SetText(const QString& text);
    /// A maximum of 0 means that the amount of work is not known.
    void SetProgress(int position, int maximum);
    /// Shows the progress as a percentage: "43 %".
    void SetShare(int position, int maximum);
    /// A function with which a worker shows its position from its own thread, by SetProgress or SetShare.
    std::function<void(int position)> FromWorker(void (ProgressPanel::*show)(int, int), int maximum);
    void End();
    bool IsActive() const { return m_active; }
    /// Lets the program end during the present work, such as a retrieve.
    void AllowClosing() { m_allowsClosing = true; }
    bool AllowsClosing() const { return !m_active || m_allowsClosing; }
    void Cancel();

signals:
    void ActiveChanged(bool active);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void Show(const QString& text, std::function<void()> cancel);
    void Place();

    QWidget* m_area;
    QLabel *StaticText1, *m_count;
    QProgressBar* ProcessGauge;
    QPushButton* btnCancelProcess;
    std::function<void()> m_cancel;
    bool m_active = false, m_isBeside = false, m_allowsClosing = false;
};
