#pragma once

#include <QTextBrowser>

#include "exchange/mail/MailMessage.h"

/// Shows the text of a mail from outside. It shows pictures that the mail itself brings, and nothing of this
/// computer or of the network; links do nothing.
class MailText : public QTextBrowser {
public:
    explicit MailText(QWidget* parent = nullptr);

    void ShowMail(const ReceivedMail& mail);

protected:
    QVariant loadResource(int type, const QUrl& name) override;

private:
    QHash<QString, QByteArray> m_inside;
};
