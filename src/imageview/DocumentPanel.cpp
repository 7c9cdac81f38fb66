/*
 * Shows a loaded document, either a report as HTML or a PDF. ShowDocument passes it to showReport
 * or showPdf, each of which creates its viewer on first use, and then hides the other viewer.
 * Report pages go through ReportHtml, which adapts dates and captions, and lose their outside
 * links once they are set. Mouse presses and wheel turns over the viewers come in through
 * eventFilter, which turns them into signals where the surrounding view has to react.
 */
#include "imageview/DocumentPanel.h"

#include <QFileInfo>
#include <QHBoxLayout>
#include <QRegularExpression>
#include <QScrollBar>
#include <QTextBlock>
#include <QTextBrowser>
#include <QUrl>

#include "core/Dates.h"
#include "imageview/PDFiumViewer.h"
#include "ui/language/Language.h"

namespace {

// Turns links that lead out of the report into plain text, since they are not followed. Links within it stay.
void keepOwnLinks(QTextDocument& report) {
    // Collected first, because changing formats while walking through the fragments would upset
    // the iterators. The positions stay right, since only formats change, not text.
    QList<std::pair<int, int>> others;
    for (QTextBlock block = report.begin(); block.isValid(); block = block.next())
        for (auto part = block.begin(); !part.atEnd(); ++part) {
            const QTextFragment text = part.fragment();
            const QString target = text.charFormat().anchorHref();
            if (!target.isEmpty() && !target.startsWith('#'))
                others << std::pair(text.position(), text.position() + text.length());
        }
    for (const auto& [begin, end] : others) {
        QTextCursor cursor(&report);
        cursor.setPosition(begin);
        cursor.setPosition(end, QTextCursor::KeepAnchor);
        QTextCharFormat plain;
        plain.setAnchor(false);
        plain.setAnchorHref({});
        plain.setFontUnderline(false);
        plain.setForeground(Qt::black);
        cursor.mergeCharFormat(plain);
    }
}

// Translates the captions, which every stored page has in English. What the physician has written is left
// alone.
QString withOwnCaptions(QString page) {
    constexpr const char *caption = "<td><b>%1</b></td>", *state = "<td>%1</td>";
    constexpr struct {
        const char *key, *english, *frame;
    } texts[] = {{"SRPatient", "Patient:", caption},
                 {"SRFemale", "female", "(%1, *"},  // before a date of birth; below: before an ID, and alone
                 {"SRFemale", "female", "(%1, #"},
                 {"SRFemale", "female", "(%1)</td>"},
                 {"SRMale", "male", "(%1, *"},
                 {"SRMale", "male", "(%1, #"},
                 {"SRMale", "male", "(%1)</td>"},
                 {"SRStudy", "Study:", caption},
                 {"SRSeries", "Series:", caption},
                 {"SRProtocol", "Protocol:", caption},
                 {"SRManufacturer", "Manufacturer:", caption},
                 {"SRReferring", "Referring Physician:", caption},
                 {"SRPreliminary", "Preliminary Flag:", caption},
                 {"SRCompletion", "Completion Flag:", caption},
                 {"SRPredecessors", "Predecessor Docs:", caption},
                 {"SRIdentical", "Identical Docs:", caption},
                 {"SRReferenced", "Referenced Objects:", caption},
                 {"SRVerification", "Verification Flag:", caption},
                 {"SRObservers", "Verifying Observers:", caption},
                 {"SRContentDate", "Content Date/Time:", caption},
                 {"SRComplete", "COMPLETE", state},
                 {"SRPartial", "PARTIAL", state},
                 {"SRVerified", "VERIFIED", state},
                 {"SRUnverified", "UNVERIFIED", state},
                 {"SRReport", "Report", "<h1>%1</h1>"},
                 {"SRContext", "Observation Context", "<span class=\"under\">%1</span>"},
                 {"SRObserver", "Observer", "</span>: %1 = "}};
    for (const auto& [key, english, frame] : texts) {
        // The English word is sought together with its frame, so the same word within a sentence
        // stays. "(female, *" can become "(weiblich, *", and the cell VERIFIED is not found inside
        // the cell UNVERIFIED.
        const QString form = QString::fromLatin1(frame);
        page.replace(form.arg(english), form.arg(TNyLocalize::Localize(key, english)));
    }
    return page;
}

// Writes the dates in the table above the report in the user's own format: stored pages have the year first.
QString withDatesOfThePlace(QString page) {
    // The characters on both sides must not continue the number, so a part of a longer number or
    // identifier is not taken for a date.
    static const QRegularExpression written(R"((?<![\w.-])\d{4}-\d\d-\d\d(?![\w.-]))");
    const qsizetype head = page.indexOf(QLatin1String("<hr>"));
    const FormatSettings place;
    // Goes backwards from the first hr element, so that a date of another length does not shift
    // the places still to be searched. Without such an element head is -1 and nothing is changed.
    // The loop must stop at 0, because a start of -1 would mean the end of the page.
    for (qsizetype at = head; at > 0;) {
        QRegularExpressionMatch match;
        at = page.lastIndexOf(written, at - 1, &match);
        if (at < 0) break;
        const QDate date = QDate::fromString(match.captured(), Qt::ISODate);
        if (date.isValid()) page.replace(at, match.capturedLength(), place.DateToStr(date));
    }
    return page;
}

}  // namespace

QString ReportHtml(const QByteArray& page) {
    return withOwnCaptions(withDatesOfThePlace(QString::fromUtf8(page)));
}

DocumentPanel::DocumentPanel(QWidget* parent) : QWidget(parent), m_layout(new QHBoxLayout(this)) {
    m_layout->setContentsMargins(0, 0, 0, 0);
    m_layout->setSpacing(0);
    // The two stretches centre a document that is narrower than the panel.
    m_layout->addStretch();
    m_layout->addStretch();
}

void DocumentPanel::ShowDocument(const LoadedImage& document) {
    m_content = document.document;
    const bool isPdf = document.kind == LoadedImage::Kind::Pdf;
    isPdf ? showPdf(document) : showReport(document);
    if (m_report) m_report->setVisible(!isPdf);
    if (m_pdf) m_pdf->setVisible(isPdf);
}

void DocumentPanel::showReport(const LoadedImage& document) {
    if (!m_report) {
        auto* page = new QTextBrowser(this);
        // The browser must not follow links itself; the handler of anchorClicked below scrolls to
        // the place instead.
        page->setOpenLinks(false);
        page->setContextMenuPolicy(Qt::PreventContextMenu);  // the viewer has a menu of its own
        page->setFrameShape(QFrame::NoFrame);
        // Reports are written for white paper, whatever the style of the windows is.
        page->setStyleSheet(
            "QTextBrowser { background: white; color: black; border: 0; border-radius: 0; padding: 0 }");
        // Qt applies this sheet only to HTML that is set later, so it must come before setHtml.
        page->document()->setDefaultStyleSheet("a { color: #1F5F99 } td { padding-right: 8px }");
        page->document()->setDocumentMargin(24);
        // Index 1 lies between the two stretches, also when the other viewer is there already.
        m_layout->insertWidget(1, page, 1);
        page->viewport()->installEventFilter(this);
        connect(page, &QTextBrowser::anchorClicked, page,
                [page](const QUrl& link) { page->scrollToAnchor(link.fragment()); });
        m_report = page;
    }
    m_report->setHtml(ReportHtml(document.document));
    keepOwnLinks(*m_report->document());
    applyTextSize();
}

// Needs a report viewer, so a report must have been shown before. Without a selection it copies
// the whole text, and the former cursor is put back so that the page does not stay selected.
void DocumentPanel::CopyText() const {
    const QTextCursor chosen = m_report->textCursor();
    if (!chosen.hasSelection()) m_report->selectAll();
    m_report->copy();
    m_report->setTextCursor(chosen);
}

void DocumentPanel::SetTextSize(int points) {
    // Before the first report the size is only stored; showReport applies it.
    if (std::exchange(m_textSize, points) != points && m_report) applyTextSize();
}

void DocumentPanel::applyTextSize() {
    QFont font = m_report->font();
    font.setPointSize(m_textSize);
    m_report->document()->setDefaultFont(font);
    // The width is limited, since long lines are hard to read.
    constexpr int longestLine = 100;
    // For characters 7 wide, a margin of 24 and a scroll bar of 14, this gives 700 + 48 + 14 =
    // 762.
    m_report->setMaximumWidth(longestLine * QFontMetrics(font).averageCharWidth() +
                              int(2 * m_report->document()->documentMargin()) +
                              m_report->verticalScrollBar()->sizeHint().width());
}

void DocumentPanel::showPdf(const LoadedImage& document) {
    if (!m_pdf) {
        m_pdf = new TPDFiumViewer(this);
        m_layout->insertWidget(1, m_pdf, 1);
        connect(m_pdf, &TPDFiumViewer::WheelBeyondEnd, this, &DocumentPanel::WheelBeyondEnd);
        // findChildren gives the parts that exist now; one added later would not be watched.
        for (QWidget* part : m_pdf->findChildren<QWidget*>()) part->installEventFilter(this);
        emit PdfViewerCreated();
    }
    const QFileInfo file(document.key.file);
    // "scan.1.dcm" becomes "scan.1.pdf", since only the last suffix is dropped.
    m_pdf->LoadDocument(document.document, file.completeBaseName() + ".pdf");
}

bool DocumentPanel::eventFilter(QObject* watched, QEvent* event) {
    if (event->type() == QEvent::MouseButtonPress) {
        auto* press = static_cast<QMouseEvent*>(event);
        emit Pressed(press);
        // The page would pass a right click on to the view, where it would count once more.
        if (press->button() == Qt::RightButton && m_report && watched == m_report->viewport()) return true;
    }
    if (event->type() == QEvent::MouseButtonDblClick && m_report && watched == m_report->viewport())
        emit DoubleClicked();
    if (event->type() == QEvent::Wheel && m_report && watched == m_report->viewport()) {
        auto* wheel = static_cast<QWheelEvent*>(event);
        const QScrollBar* bar = m_report->verticalScrollBar();
        const int turn = wheel->angleDelta().y();
        // A report that fits has a minimum equal to its maximum, so a turn up or down goes beyond
        // the end at once. A purely sideways turn has y 0 and is passed on.
        if ((turn < 0 && bar->value() == bar->maximum()) || (turn > 0 && bar->value() == bar->minimum())) {
            emit WheelBeyondEnd(wheel);
            return true;
        }
    }
    return QWidget::eventFilter(watched, event);
}

// Scrolls the report when the wheel is turned beside the page, too.
void DocumentPanel::wheelEvent(QWheelEvent* event) {
    if (!IsReportShown()) return event->ignore();
    // Borrows the filter's check for the ends by naming the viewport as the target; otherwise the
    // scroll bar handles the turn.
    if (!eventFilter(m_report->viewport(), event)) m_report->verticalScrollBar()->event(event);
}

bool DocumentPanel::IsPdfShown() const {
    // isHidden asks for a widget's own state only, so the answer holds even while the window
    // around it is not visible.
    return !isHidden() && m_pdf && !m_pdf->isHidden();
}

bool DocumentPanel::IsReportShown() const {
    return !isHidden() && m_report && !m_report->isHidden();
}
