#include "exchange/mail/MailText.h"

#include "ui/DialogParts.h"

MailText::MailText(QWidget* parent) : QTextBrowser(parent) {
    setOpenLinks(false);
    setFrameShape(QFrame::NoFrame);
    document()->setDocumentMargin(12);
}

void MailText::ShowMail(const ReceivedMail& mail) {
    m_inside = mail.inside;
    // The colours of such a text are made for white paper.
    Mark(this, "paper", mail.isHtml);
    if (mail.isHtml)
        setHtml(mail.text);
    else
        setPlainText(mail.text);
}

QVariant MailText::loadResource(int, const QUrl& name) {
    return name.scheme() == "cid" ? m_inside.value(name.path()) : QVariant(QByteArray());
}
