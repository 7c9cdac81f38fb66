#include "exchange/mail/MailText.h"

#include "ui/language/Language.h"

MailText::MailText(QWidget* parent) : QTextBrowser(parent) {
    setOpenLinks(false);
    setFrameShape(QFrame::NoFrame);
    document()->setDocumentMargin(12);
    setWordWrapMode(QTextOption::WordWrap);  // Qt would need minutes to break long words with many formats
}

void MailText::ShowMail(const ReceivedMail& mail) {
    // The largest number of letters that are shown, and the number that each picture counts as.
    constexpr int longest = 60'000, picture = 500;
    constexpr int symbol = 64;  // the height of a picture that may stand within a line
    clear();
    QTextCursor cursor(document());
    cursor.beginEditBlock();
    QTextBlockFormat paragraph;
    paragraph.setBottomMargin(6);
    cursor.setBlockFormat(paragraph);
    qsizetype left = longest;
    for (const LetterPart& part : mail.letter) {
        cursor.insertText(part.text.left(left), part.look);
        if (const QImage image = mail.inside.value(part.picture); !image.isNull()) {
            // A large picture begins a new paragraph. When it did not fit into the line before, Qt would
            // still make that line as high as the picture.
            if (image.height() > symbol && !cursor.atBlockStart()) cursor.insertBlock();
            cursor.insertImage(image);
        }
        left -= part.picture.isEmpty() ? part.text.size() : picture;
        if (left >= 0) continue;
        cursor.insertText('\n' + TNyLocalize::Localize("MailIsLonger",
                                                       "The letter is longer. Only its beginning is shown."),
                          {});
        break;
    }
    cursor.endEditBlock();
    moveCursor(QTextCursor::Start);
}
