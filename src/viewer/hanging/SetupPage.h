#pragma once

#include <QWidget>

#include "viewer/hanging/HangingProtocolFile.h"

class QLabel;
class QLineEdit;
class QListWidget;
class QPushButton;
class QTableWidget;

/// The page "Setup": the list of protocols, and which series count as alike.
class SetupPage : public QWidget {
    Q_OBJECT
public:
    SetupPage(const QStringList& subStrings, const QString& modalities);

    /// Lists the protocols, with a line for each alternative of each kind of study.
    void ShowProtocols(const QList<const HangingProtocolFile*>& files);
    /// Adds a text that was typed and not yet added, and returns all texts.
    QStringList TakeSubStrings();
    QStringList SubStrings() const;
    void ShowDescription(const QString& description);  ///< text below "This study counts as"

signals:
    void DeleteWanted(const StoredProtocol& protocol);
    void SubStringsChanged();

private:
    QLayout* makeProtocols();
    QLayout* makeSubStrings(const QStringList& texts);
    void PlusBtn1Click();
    void MinusBtn1Click();

    QList<StoredProtocol> m_protocols;  ///< the protocol in each row of the table
    QTableWidget* cbProtocols;
    QPushButton* m_delete;
    QLineEdit* m_subString;
    QListWidget* cbSubStrings;
    QLabel* m_description;
};
