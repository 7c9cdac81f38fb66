#pragma once

#include <QTextBrowser>

#include "exchange/mail/MailMessage.h"

/// Shows the text of a mail from outside, at most some twenty sheets. Links do nothing; their addresses can
/// be seen and copied.
class MailText : public QTextBrowser {
public:
    explicit MailText(QWidget* parent = nullptr);

    void ShowMail(const ReceivedMail& mail);
};
