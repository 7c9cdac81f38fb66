#pragma once

#include <QWidget>

class QLabel;
class QPushButton;

/// Covers the study table while the database is empty, and tells how images get into it.
class WelcomeNote : public QWidget {
    Q_OBJECT
public:
    /// The note is in the middle of `area`.
    explicit WelcomeNote(QWidget* area);

    void ShowServer(const QString& title, const QString& port);
    /// Shows the button that changes title, port and language.
    void AllowConfiguration();

signals:
    void ConfigurationWanted();
    void FolderWanted();

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    QWidget* MakeServerCard();
    QWidget* MakeFolderCard();
    void Place();

    QWidget* m_area;
    QLabel *m_title, *m_port, *m_address;
    QPushButton* btnFirstStart;
};
