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
    /// Stands at the lower edge of this widget.
    explicit ProgressPanel(QWidget* area);

    /// With `cancel` there is a button; it is called once, and what runs then ends by itself.
    void Begin(const QString& text, std::function<void()> cancel = {});
    /// For work that nothing has to wait for, a search of archives: the panel does not count as active, and
    /// other work takes it over.
    void BeginBeside(const QString& text, std::function<void()> cancel);
    void EndBeside();
    void SetText(const QString& text);
    /// A maximum of 0: something is being done, nobody knows how much.
    void SetProgress(int position, int maximum);
    /// The same without numbers to read: "43 %".
    void SetShare(int position, int maximum);
    /// For a worker, which may call it from its own thread: shows his position by SetProgress or SetShare.
    std::function<void(int position)> FromWorker(void (ProgressPanel::*show)(int, int), int maximum);
    void End();
    bool IsActive() const { return m_active; }
    /// Work that the end of the program may break off: a retrieve. Until End.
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
