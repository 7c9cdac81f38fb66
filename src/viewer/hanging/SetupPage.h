#pragma once

#include <QWidget>

class HangingProtocolFile;
class QLabel;
class QLineEdit;
class QListWidget;
class QPushButton;
class QTableWidget;

/// "Setup": which protocols there are, and which series count as alike.
class SetupPage : public QWidget {
    Q_OBJECT
public:
    SetupPage(const HangingProtocolFile& file, const QString& modalities);

    /// A line for each alternative of each kind of study.
    void ShowProtocols(const HangingProtocolFile& file);
    /// A text that was typed and not yet added is meant, too.
    QStringList TakeSubStrings();
    QStringList SubStrings() const;
    void ShowDescription(const QString& description);  ///< what the open study counts as
    QWidget* FirstField() const;

signals:
    void DeleteWanted(const QString& section, int alternative);
    void SubStringsChanged();

private:
    QLayout* makeProtocols();
    QLayout* makeSubStrings(const QStringList& texts);
    void PlusBtn1Click();
    void MinusBtn1Click();

    QTableWidget* cbProtocols;
    QPushButton* SpeedButton2;
    QLineEdit* m_subString;
    QListWidget* cbSubStrings;
    QLabel* m_description;
};
