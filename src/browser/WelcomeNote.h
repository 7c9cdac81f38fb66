#pragma once

#include <QWidget>

class QLabel;
class QPushButton;

/// Lies over the study table while the database is empty: how images come here.
class WelcomeNote : public QWidget {
    Q_OBJECT
public:
    /// Stands in the middle of this widget.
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
