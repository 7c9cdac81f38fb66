#include "exchange/mail/MailText.h"

#include <QRegularExpression>
#include <QTextTable>
#include <algorithm>

#include "ui/DialogParts.h"

namespace {

// Laying a page out takes twice as long with each table inside another, reading it takes long with many tags.
constexpr int deepestTable = 12, mostTags = 5000;

int depthOfTables(const QTextFrame* frame) {
    int deepest = 0;
    for (const QTextFrame* child : frame->childFrames()) deepest = std::max(deepest, depthOfTables(child));
    return deepest + (qobject_cast<const QTextTable*>(frame) ? 1 : 0);
}

// The text alone of a page that would hold up the window; null for all others.
QString TextOfHeavyPage(QString page) {
    const bool hasManyTags = page.count('<') > mostTags;
    if (hasManyTags) {
        constexpr auto anyCase = QRegularExpression::CaseInsensitiveOption;
        static const QRegularExpression lineEnds("<(?:br|/p|/div|/tr|/li|/h[1-6])\\b[^<>]*>?", anyCase);
        static const QRegularExpression others("<style\\b(?:[^<]++|<(?!/style))*+|<(?!br>)[^<>]*>?", anyCase);
        page.replace(lineEnds, "<br>").replace(others, " ");
    }
    QTextDocument document;
    document.setHtml(page);
    static const QRegularExpression emptyLines("\\n\\s*\\n");
    return hasManyTags || depthOfTables(document.rootFrame()) > deepestTable
               ? document.toPlainText().replace(emptyLines, "\n\n")
               : QString();
}

}  // namespace

MailText::MailText(QWidget* parent) : QTextBrowser(parent) {
    setOpenLinks(false);
    setFrameShape(QFrame::NoFrame);
    document()->setDocumentMargin(12);
}

void MailText::ShowMail(const ReceivedMail& mail) {
    m_inside = mail.inside;
    // "CRP < 5" is text, which Qt takes for a tag and leaves out, with all up to the next one.
    static const QRegularExpression noTag("<(?![a-z/!?])", QRegularExpression::CaseInsensitiveOption);
    const QString page = QString(mail.text).replace(noTag, "&lt;");
    const QString plain = mail.isHtml ? TextOfHeavyPage(page) : mail.text;
    const bool isPage = mail.isHtml && plain.isNull();
    // The colours of such a text are made for white paper.
    Mark(this, "paper", isPage);
    if (isPage)
        setHtml(page);
    else
        setPlainText(plain);
}

QVariant MailText::loadResource(int, const QUrl& name) {
    return name.scheme() == "cid" ? m_inside.value(name.path()) : QVariant(QByteArray());
}
