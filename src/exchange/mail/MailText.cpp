#include "exchange/mail/MailText.h"

#include <QBuffer>
#include <QImageReader>
#include <QRegularExpression>
#include <QTextDocumentFragment>
#include <QTextTable>
#include <algorithm>

#include "ui/DialogParts.h"

namespace {

constexpr auto anyCase = QRegularExpression::CaseInsensitiveOption;

// The most cells that a page can have: Qt fills all rows of a table up to the widest one.
qint64 MostCells(QString page) {
    constexpr int unreadable = 20'480;  // the most that Qt takes
    // For Qt, "&#50;" is "2", in tags, too.
    for (int letter = '0'; letter <= 'z' && page.contains("&#"); ++letter) {
        const QString code = QString("&#(?:[+]?0*%1|x[+]?0*%2);").arg(letter).arg(letter, 0, 16);
        page.replace(QRegularExpression(code, anyCase), QString(QChar(letter)));
    }
    static const QRegularExpression columns("<t[dh]\\b|\\bcolspan\\s*=\\s*[\"']?\\s*(\\d{0,6})", anyCase);
    qint64 width = 0;
    for (auto found = columns.globalMatch(page); found.hasNext();) {
        const QRegularExpressionMatch match = found.next();
        const QString span = match.captured(1);
        width += !match.hasCaptured(1) ? 1 : span.isEmpty() ? unreadable : span.toInt();
    }
    return width * (1 + page.count("<tr", Qt::CaseInsensitive));
}

struct Tables {
    int depth = 0;
    qint64 cells = 0;
};

Tables TablesIn(const QTextFrame* frame) {
    Tables all;
    for (const QTextFrame* child : frame->childFrames()) {
        const Tables inside = TablesIn(child);
        all.depth = std::max(all.depth, inside.depth);
        all.cells += inside.cells;
    }
    if (const auto* table = qobject_cast<const QTextTable*>(frame)) {
        ++all.depth;
        all.cells += qint64(table->rows()) * table->columns();
    }
    return all;
}

// A page that could be higher than Qt can count is never laid out to its end. Its margins, fonts, pictures
// and so on stand in the formats as plain numbers.
bool IsEndless(const QTextDocument& document, qsizetype tags) {
    constexpr double highest = 3e7;
    double largest = 0, largestFont = 40, lineHeight = 0;  // in pixels or per cent
    for (const QTextFormat& format : document.allFormats())
        for (const auto& [property, value] : format.properties().asKeyValueRange()) {
            const bool isFont =
                property == QTextFormat::FontPixelSize || property == QTextFormat::FontPointSize;
            const bool isNumber = value.typeId() == QMetaType::Double || value.typeId() == QMetaType::Int;
            double& known = isFont ? largestFont : property == QTextFormat::LineHeight ? lineHeight : largest;
            if (isNumber) known = std::max(known, std::abs(value.toDouble()));
        }
    const double highestLine = largestFont * (1 + lineHeight / 100) + lineHeight;
    return 2 * (largest * double(tags) + highestLine * document.characterCount()) > highest;
}

QString TextOfPage(QString page) {
    static const QRegularExpression lineEnds("<(?:br|/p|/div|/tr|/li|/h[1-6])\\b[^<>]*>?", anyCase);
    static const QRegularExpression others(unseenParts + "|<(?!br>)[^<>]*>?", anyCase);
    static const QRegularExpression emptyLines("\\n\\s*\\n");
    page.replace(lineEnds, "<br>").replace(others, " ");
    return QTextDocumentFragment::fromHtml(page).toPlainText().replace(emptyLines, "\n\n");
}

// Of the marks on one letter, thousands take Qt minutes.
const QRegularExpression& PiledMarks() {
    static const QRegularExpression marks("(\\p{M}{20})\\p{M}++");
    return marks;
}

// Whether a page would hold up all windows, for minutes or for good. Anybody can send one.
bool IsHeavy(const QString& page) {
    constexpr int mostTags = 5000, mostToRead = 1'000'000, mostCells = 40'000;
    constexpr int mostToMatch = 5'000'000, mostToLayOut = 5'000'000;
    constexpr int deepestTable = 12;  // each table inside another doubles the time
    const qsizetype tags = page.count('<');
    const qsizetype styles = page.count('{') + page.count(',');  // each is compared with each tag
    if (tags > mostTags || styles * tags > mostToMatch || MostCells(page) > mostToRead) return true;
    QTextDocument document;
    document.setHtml(page);
    const Tables tables = TablesIn(document.rootFrame());
    return tables.depth > deepestTable || qint64(document.characterCount()) << tables.depth > mostToLayOut ||
           tables.cells > mostCells || IsEndless(document, tags) ||
           document.toPlainText().contains(PiledMarks());
}

// The same by pictures that the mail brings.
bool HasEndlessPictures(const ReceivedMail& mail) {
    constexpr qsizetype highest = 10'000'000;
    qsizetype tallest = 0;
    for (const QByteArray& picture : mail.inside) {
        QBuffer buffer;
        buffer.setData(picture);
        tallest = std::max(tallest, qsizetype(QImageReader(&buffer).size().height()));
    }
    return tallest * mail.text.count("<img", Qt::CaseInsensitive) > highest;
}

}  // namespace

MailText::MailText(QWidget* parent) : QTextBrowser(parent) {
    setOpenLinks(false);
    setFrameShape(QFrame::NoFrame);
    document()->setDocumentMargin(12);
    setWordWrapMode(QTextOption::WordWrap);  // within words, a long one takes Qt minutes
}

void MailText::ShowMail(const ReceivedMail& mail) {
    m_inside = mail.inside;
    // "CRP < 5" is text, which Qt takes for a tag and leaves out, with all up to the next one.
    static const QRegularExpression noTag("<(?![a-z/!?])", anyCase);
    // Qt hides what follows it.
    static const QRegularExpression link("<link\\b[^<>]*>", anyCase);
    const QString page = QString(mail.text).replace(noTag, "&lt;").remove(link);
    const bool isPage = mail.isHtml && !HasEndlessPictures(mail) && !IsHeavy(page);
    // The colours of such a text are made for white paper.
    Mark(this, "paper", isPage);
    if (isPage)
        setHtml(page);
    else
        setPlainText((mail.isHtml ? TextOfPage(page) : QString(mail.text)).replace(PiledMarks(), "\\1"));
}

// Nothing but pictures: a style sheet could do what IsHeavy looks for.
QVariant MailText::loadResource(int type, const QUrl& name) {
    const bool isPicture = type == QTextDocument::ImageResource && name.scheme() == "cid";
    return isPicture ? m_inside.value(name.path()) : QVariant(QByteArray());
}
