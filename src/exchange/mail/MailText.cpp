#include "exchange/mail/MailText.h"

#include <QRegularExpression>

#include "ui/language/Language.h"

MailText::MailText(QWidget* parent) : QTextBrowser(parent) {
    setOpenLinks(false);
    setFrameShape(QFrame::NoFrame);
    document()->setDocumentMargin(12);
    setWordWrapMode(QTextOption::WordWrap);  // within words, long ones of many looks take Qt minutes
}

void MailText::ShowMail(const ReceivedMail& mail) {
    constexpr int longest = 60'000, picture = 500;  // in letters
    // Of the marks on one letter, thousands take Qt minutes.
    static const QRegularExpression piledMarks("(\\p{M}{20})\\p{M}++");
    clear();
    QTextCursor cursor(document());
    cursor.beginEditBlock();
    QTextBlockFormat paragraph;
    paragraph.setBottomMargin(6);
    cursor.setBlockFormat(paragraph);
    qsizetype left = longest;
    for (const LetterPart& part : mail.letter) {
        const QString text = QString(part.text).replace(piledMarks, "\\1");
        cursor.insertText(text.left(left), part.look);
        if (const QImage image = mail.inside.value(part.picture); !image.isNull()) cursor.insertImage(image);
        left -= part.picture.isEmpty() ? text.size() : picture;
        if (left >= 0) continue;
        cursor.insertText('\n' + TNyLocalize::Localize("MailIsLonger",
                                                       "The letter is longer. Only its beginning is shown."),
                          {});
        break;
    }
    cursor.endEditBlock();
    moveCursor(QTextCursor::Start);
}
