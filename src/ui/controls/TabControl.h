#pragma once

#include <QTabBar>
#include <QTimer>
#include <QVariant>

/// Tabs that all stay in sight: where there is no room for all texts, the long ones are cut to an even share
/// and the short ones stay. The tool tip has the whole text.
class TCEOTabControl : public QTabBar {
    Q_OBJECT
public:
    explicit TCEOTabControl(QWidget* parent = nullptr);

    /// The tab with that data (setTabData), or -1.
    int TabWithData(const QVariant& data) const;
    QSize sizeHint() const override;

signals:
    void OnTabIndexChanged();
    void OnTabAdded(int index);
    void OnTabRemoved(int index);

protected:
    void tabInserted(int index) override;
    void tabRemoved(int index) override;
    QSize tabSizeHint(int index) const override;
    QSize minimumTabSizeHint(int index) const override;

private:
    int Share() const;
};

/// Draws attention to a tab for three seconds by an orange dot in front of its text. It remembers the tab's
/// data, so the tab may move or close meanwhile. A new blink ends the one before.
class TTabBlinkHelper : public QObject {
    Q_OBJECT
public:
    explicit TTabBlinkHelper(TCEOTabControl* AOwner);

    void StartBlinking(const QVariant& TabData);
    bool IsActive() const { return FBlinkTimer.isActive(); }

private:
    void Show(bool on);
    void Tick();

    TCEOTabControl* m_tabs;
    QTimer FBlinkTimer;
    QVariant m_blinking;
    int FBlinkCount = 0;
};
