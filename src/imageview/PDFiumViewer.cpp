/*
 * Shows, prints, saves and copies a PDF document. Changes of page, zoom or turn end in render,
 * which sizes the sheet in PdfPageArea and then has drawPart render the needed part in a worker;
 * scrolling reaches drawPart directly through PartWanted. m_generation numbers the drawings, so
 * that only the latest one is shown. The GUI thread reads m_document, the drawing workers read
 * m_drawn one at a time, and printing opens a copy of its own from the content.
 */
#include "imageview/PDFiumViewer.h"

#include <QAction>
#include <QClipboard>
#include <QComboBox>
#include <QGuiApplication>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPainter>
#include <QPrintDialog>
#include <QPrinter>
#include <QSaveFile>
#include <QScrollBar>
#include <QToolButton>
#include <algorithm>
#include <cmath>

#include "core/Background.h"
#include "core/Texts.h"
#include "imageview/PdfPageArea.h"
#include "imageview/PrinterAnswer.h"
#include "ui/FileDialogs.h"
#include "ui/Icons.h"
#include "ui/MessageDialog.h"
#include "ui/language/Language.h"

namespace {

// Page sizes come in points, and a zoom of 100 % means 96 dpi: a page 600 points wide takes 800
// pixels.
constexpr double pointsPerInch = 72, screenDpi = 96;
constexpr int leastZoom = 5, maxZoom = 800;
constexpr int margin = 8;

QString text(const QString& key, const QString& english) {
    return TNyLocalize::Localize("PDFiumViewer", "PDFiumViewer." + key, english);
}

// Turns a part of a page back by a number of quarter turns, to its place on the unturned page. Parts are in
// shares of the page's size.
QRectF unturned(const QRectF& part, int quarters) {
    // One quarter turn to the right takes the point (x, y) to (1 - y, x), and each pass undoes
    // one. The part at (0.7, 0.1) with size 0.2 x 0.3 goes back to (0.1, 0.1) with size 0.3 x 0.2.
    // A part without size stays without size.
    QRectF result = part;
    for (int turn = 0; turn < quarters; ++turn)
        result = {result.y(), 1 - result.right(), result.height(), result.width()};
    return result;
}

// The finest resolution at which a whole page still fits into memory.
double dpiFor(QSizeF inches) {
    constexpr double mostPixels = 60e6;
    // The pixels of a page are dpi² times its area. A sheet of 40 x 50 inches has 2000 square
    // inches, which allows about 173 dpi. The lower bound of 1 keeps an empty page from dividing
    // by zero.
    return std::sqrt(mostPixels / std::max(1.0, inches.width() * inches.height()));
}

// The area with anything drawn in it, in pixels.
QRect inkOf(const QImage& picture) {
    // In grey one comparison for each pixel is enough, whatever the colours of the page.
    const QImage grey = picture.convertToFormat(QImage::Format_Grayscale8);
    const auto isInk = [](uchar level) { return level < 250; };
    QRect ink;
    for (int y = 0; y < grey.height(); ++y) {
        const uchar *const line = grey.constScanLine(y), *const end = line + grey.width();
        const uchar* const first = std::find_if(line, end, isInk);
        // Blank rows add nothing, so a blank page gives an empty rectangle.
        if (first == end) continue;
        // Searches from the right end. base() points just behind the last ink, and the corners of
        // a QRect are inclusive, hence the 1 taken off below.
        const auto last = std::find_if(std::reverse_iterator(end), std::reverse_iterator(line), isInk);
        ink |= QRect(QPoint(int(first - line), y), QPoint(int(last.base() - line) - 1, y));
    }
    return ink;
}

// Turns the sheet upright or sideways, like the page.
void turnSheet(QPrinter& printer, const QSizeF& page) {
    printer.setPageOrientation(page.width() > page.height() ? QPageLayout::Landscape : QPageLayout::Portrait);
}

// Prints pages; for a worker. Returns why the printer does not take them; empty when it does.
QString printPages(QPrinter& printer, const QByteArray& content, int first, int last) {
    constexpr double printDpi = 300;
    // A PdfFile is for one thread at a time, so this worker opens its own from the content.
    const auto document = PdfFile::Open(content);
    if (!document) return printer.printerName();
    // Puts the painter's origin at the corner of the sheet, not of the margins, as PlaceOnSheet
    // counts.
    printer.setFullPage(true);
    // The first sheet takes its orientation when painting begins, later ones at newPage, so the
    // turn comes before either call. Page numbers count from 1, the pages of the document from 0.
    turnSheet(printer, document->PageSize(first - 1));
    QPainter painter;
    if (!painter.begin(&printer)) return printer.printerName();
    for (int number = first; number <= last; ++number) {
        const QSizeF inches = document->PageSize(number - 1) / pointsPerInch;
        if (number > first) {
            turnSheet(printer, inches);
            if (!printer.newPage()) return printer.printerName();
        }
        // An ordinary page is drawn at 300 dpi; a very large one gets less, so that its picture
        // fits into memory.
        const QImage picture = document->Draw(number - 1, std::min(printDpi, dpiFor(inches)));
        painter.drawImage(PlaceOnSheet(picture, inches, printer.pageLayout(), printer.resolution()), picture);
    }
    // Some printers refuse only when the job is closed, so the answer is read after end().
    return painter.end() ? RefusalOf(printer) : printer.printerName();
}

// Writes the whole content or leaves an existing file as it was: QSaveFile replaces the target
// only at commit. A failure is shown to the user with the file's name and the reason.
bool write(QWidget* owner, const QString& file, const QByteArray& content) {
    QSaveFile out(file);
    if (out.open(QIODevice::WriteOnly) && out.write(content) == content.size() && out.commit()) return true;
    ShowMessage(owner, {.text = text("NotSaved", "The file could not be saved."),
                        .details = file + "\n" + out.errorString(),
                        .type = QMessageBox::Warning});
    return false;
}

}  // namespace

// First centres the page in its true size on the full sheet, then finds where its ink would fall
// and compares that with the area the printer reaches. White edges may therefore lie outside that
// area without shrinking or moving the page.
QRectF PlaceOnSheet(const QImage& picture, const QSizeF& inches, QPageLayout layout, int dpi) {
    const auto centred = [](const QSizeF& size, const QRectF& room) {
        QRectF place(QPointF(0, 0), size);
        place.moveCenter(room.center());
        return place;
    };
    const QSizeF size = inches * dpi;
    const QRectF place = centred(size, layout.fullRectPixels(dpi));
    layout.setMode(QPageLayout::StandardMode);  // the mode for full pages has no margins
    layout.setMargins(layout.minimumMargins());
    const QRectF reached = layout.paintRectPixels(dpi);
    const QRectF ink = inkOf(picture);
    // Sheet pixels for each pixel of the picture: 2 when a page drawn at 300 dpi is printed at 600
    // dpi.
    const double unit = place.width() / picture.width();
    const QRectF drawn(place.topLeft() + ink.topLeft() * unit, ink.size() * unit);
    // Ink larger than the reachable area cannot be saved by moving, so the whole page is scaled
    // into it. This check also keeps the lower bound of each clamp below from exceeding its upper
    // one.
    if (drawn.width() > reached.width() || drawn.height() > reached.height())
        return centred(size.scaled(reached.size(), Qt::KeepAspectRatio), reached);
    // Moves by the least that is needed. With ink from 10 to 500 and a reach from 50 to 800, the
    // bounds are 40 and 300, so the page moves by 40. Ink that is already within reach has bounds
    // around 0 and stays.
    return place.translated(std::clamp(0.0, reached.left() - drawn.left(), reached.right() - drawn.right()),
                            std::clamp(0.0, reached.top() - drawn.top(), reached.bottom() - drawn.bottom()));
}

TPDFiumViewer::TPDFiumViewer(QWidget* parent)
    : QWidget(parent),
      m_area(new PdfPageArea(this)),
      SpeedButtonPageNumber(new QLabel("0 / 0", this)),
      ComboBoxZoom(new QComboBox(this)),
      ListViewAttachments(new QListWidget(this)) {
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    auto* bar = new QWidget(this);
    bar->setAutoFillBackground(true);
    buildToolBar(bar);
    layout->addWidget(bar);
    layout->addWidget(m_area, 1);
    layout->addWidget(ListViewAttachments);
    ListViewAttachments->setObjectName("ListViewAttachments");
    ListViewAttachments->setMaximumHeight(72);
    ListViewAttachments->hide();
    connect(ListViewAttachments, &QListWidget::itemActivated, this,
            [this](QListWidgetItem* item) { saveAttachment(ListViewAttachments->row(item)); });
    // A page that did not change means the document ends here, so the wheel is handed on.
    // Otherwise reading continues where it should: at the top of the next page, or at the bottom
    // of the previous one.
    connect(m_area, &PdfPageArea::PageWanted, this, [this](int step, QWheelEvent* event) {
        const int before = m_page;
        GotoPage(m_page + step);
        if (m_page == before)
            emit WheelBeyondEnd(event);
        else
            m_area->verticalScrollBar()->setValue(step > 0 ? 0 : m_area->verticalScrollBar()->maximum());
    });
    connect(m_area, &PdfPageArea::PartWanted, this, &TPDFiumViewer::drawPart);
    auto* copy = new QAction(this);
    copy->setShortcut(QKeySequence::Copy);
    // Copy acts only while the focus is within this viewer, so that it does not compete with the
    // same shortcut elsewhere in the window.
    copy->setShortcutContext(Qt::WidgetWithChildrenShortcut);
    connect(copy, &QAction::triggered, this, &TPDFiumViewer::CopyToClipboard);
    addAction(copy);
}

TPDFiumViewer::~TPDFiumViewer() = default;

// Adds a button at the end of the bar, which must already have its layout. The name serves as
// object name, by which the print button is found again, and as key of the translated hint.
QToolButton* TPDFiumViewer::addButton(QWidget* bar, const QString& name, const QString& icon,
                                      const QString& hint) {
    auto* button = new QToolButton(bar);
    button->setObjectName(name);
    button->setIcon(NyIcon(icon));
    button->setIconSize({20, 20});
    button->setToolTip(text(name + ".Hint", hint));
    button->setAutoRaise(true);
    bar->layout()->addWidget(button);
    return button;
}

void TPDFiumViewer::buildToolBar(QWidget* bar) {
    auto* row = new QHBoxLayout(bar);
    row->setContentsMargins(8, 2, 8, 2);
    row->setSpacing(2);
    const auto add = [&](const char* name, const char* icon, const char* hint, auto action) {
        connect(addButton(bar, name, icon, hint), &QToolButton::clicked, this, action);
    };
    add("SpeedButtonSaveAs", "save", "Save as", [this] { SpeedButtonSaveAsClick(); });
    add("SpeedButtonPrint", "print", "Print", [this] { SpeedButtonPrintClick(); });
    row->addSpacing(12);
    add("SpeedButtonFirstPage", "first", "First page", [this] { GotoPage(0); });
    add("SpeedButtonPreviousPage", "previous", "Previous page", [this] { GotoPage(m_page - 1); });
    SpeedButtonPageNumber->setObjectName("SpeedButtonPageNumber");
    SpeedButtonPageNumber->setAlignment(Qt::AlignCenter);
    SpeedButtonPageNumber->setMinimumWidth(56);
    row->addWidget(SpeedButtonPageNumber);
    add("SpeedButtonNextPage", "next", "Next page", [this] { GotoPage(m_page + 1); });
    add("SpeedButtonLastPage", "last", "Last page", [this] { GotoPage(PageCount() - 1); });
    row->addSpacing(12);
    // The zoom buttons step by one percent; larger steps are in the list.
    add("SpeedButtonZoomOut", "zoom-out", "Zoom out", [this] { SetZoomPercentage(m_zoom - 1); });
    ComboBoxZoom->setObjectName("ComboBoxZoom");
    ComboBoxZoom->setEditable(true);
    // A typed zoom is applied by takeTypedZoom and must not become an entry, since entries carry
    // their percentage as item data.
    ComboBoxZoom->setInsertPolicy(QComboBox::NoInsert);
    connect(ComboBoxZoom->lineEdit(), &QLineEdit::returnPressed, this, &TPDFiumViewer::takeTypedZoom);
    for (int percent : {10, 25, 50, 75, 100, 125, 150, 200, 400, 800})
        ComboBoxZoom->addItem(QString::number(percent) + "%", percent);
    ComboBoxZoom->setCurrentText("100%");
    connect(ComboBoxZoom, &QComboBox::activated, this,
            [this](int index) { SetZoomPercentage(ComboBoxZoom->itemData(index).toInt()); });
    row->addWidget(ComboBoxZoom);
    add("SpeedButtonZoomIn", "zoom-in", "Zoom in", [this] { SetZoomPercentage(m_zoom + 1); });
    add("SpeedButtonFitToWidth", "fit", "Fit to width", [this] { SpeedButtonFitToWidthClick(); });
    add("SpeedButtonFitToPage", "fullscreen", "Fit to page", [this] { SpeedButtonFitToPageClick(); });
    row->addSpacing(12);
    add("SpeedButtonRotateLeft", "rotate-left", "Rotate left", [this] { turnPage(3); });
    add("SpeedButtonRotateRight", "rotate-right", "Rotate right", [this] { turnPage(1); });
    row->addStretch();
    add("SpeedButtonShowInfo", "information", "Document information", [this] { SpeedButtonShowInfoClick(); });
}

bool TPDFiumViewer::LoadDocument(const QByteArray& newContent, const QString& newName) {
    m_content = newContent;
    m_name = newName;
    // Opened twice: one for calls on the GUI thread, one for the drawing workers. Both stay null
    // when the content cannot be read, while m_content is kept and can still be saved.
    m_document = PdfFile::Open(m_content);
    m_drawn = m_document ? PdfFile::Open(m_content) : nullptr;
    ++m_generation;  // a late page of the former document no longer counts
    m_area->SetNote(m_document
                        ? QString()
                        : text("Unreadable", "This document is damaged or protected and cannot be shown."));
    // Reset before applyFit, which measures the current page in its current turn.
    m_page = m_quarters = 0;
    m_fit = Fit::Page;
    fillAttachments();
    applyFit();
    updateCounter();
    return m_document != nullptr;
}

int TPDFiumViewer::PageCount() const {
    return m_document ? m_document->PageCount() : 0;
}

// An empty size is replaced by 595 x 842 points, so that applyFit does not divide by zero. An odd
// number of quarter turns swaps width and height: 600 x 800 becomes 800 x 600.
QSizeF TPDFiumViewer::pageSize() const {
    QSizeF size = m_document ? m_document->PageSize(m_page) : QSizeF();
    if (size.isEmpty()) size = {595, 842};
    return m_quarters % 2 ? size.transposed() : size;
}

void TPDFiumViewer::GotoPage(int index) {
    if (!m_document) return;
    // The inner max keeps the upper bound from falling below 0 in a document without pages, as
    // std::clamp requires.
    const int wanted = std::clamp(index, 0, std::max(0, PageCount() - 1));
    // Leaving m_page as it is tells the PageWanted handler that there is no further page.
    if (wanted == m_page) return;
    m_page = wanted;
    applyFit();
    updateCounter();
}

void TPDFiumViewer::updateCounter() {
    SpeedButtonPageNumber->setText(
        QStringLiteral("%1 / %2").arg(m_document ? m_page + 1 : 0).arg(PageCount()));
}

void TPDFiumViewer::SetZoomPercentage(int percent) {
    // A zoom chosen by hand ends the fit, else the next resize would overwrite it.
    m_fit = Fit::None;
    m_zoom = std::clamp(percent, leastZoom, maxZoom);
    render();
}

void TPDFiumViewer::SpeedButtonFitToWidthClick() {
    m_fit = Fit::Width;
    applyFit();
}

void TPDFiumViewer::SpeedButtonFitToPageClick() {
    m_fit = Fit::Page;
    applyFit();
}

// Derives the zoom from the room in the area, then renders; with Fit::None the zoom stays and the
// page is only rendered again. A viewport of 1016 x 716 leaves 1000 x 700 inside the margins. A
// page of 600 x 900 points measures 800 x 1200 pixels at 100 %, so Fit::Page takes the smaller of
// 125 % and 58 %.
void TPDFiumViewer::applyFit() {
    const QSizeF size = pageSize() * screenDpi / pointsPerInch;
    // The size without scroll bars, so that the result does not depend on whether bars are showing
    // now. Fit::Width leaves room for the vertical bar itself.
    const QSize room = m_area->maximumViewportSize() - QSize(2 * margin, 2 * margin);
    const int bar = m_area->verticalScrollBar()->sizeHint().width();
    if (m_fit == Fit::Width) m_zoom = int(100 * (room.width() - bar) / size.width());
    if (m_fit == Fit::Page)
        m_zoom = int(100 * std::min(room.width() / size.width(), room.height() / size.height()));
    m_zoom = std::clamp(m_zoom, leastZoom, maxZoom);
    render();
}

void TPDFiumViewer::turnPage(int by) {
    // A left turn comes as 3 quarters rather than -1, since the remainder of a negative number
    // would be negative. The result stays from 0 to 3.
    m_quarters = (m_quarters + by) % 4;
    applyFit();
}

void TPDFiumViewer::resizeEvent(QResizeEvent* event) {
    QWidget::resizeEvent(event);
    // With a fixed zoom nothing needs computing here; the area asks by itself for a part that
    // comes into sight.
    if (m_fit != Fit::None) applyFit();
}

// Sets the typed zoom: digits with or without "%". Any other text changes nothing.
void TPDFiumViewer::takeTypedZoom() {
    const std::optional<double> typed = ReadNumber(ComboBoxZoom->currentText().remove('%').trimmed());
    // Limited before the conversion, since a huge number would not fit an int. Unreadable text
    // passes the present zoom, so that render writes it back into the box.
    SetZoomPercentage(typed ? int(std::clamp<double>(*typed, leastZoom, maxZoom)) : m_zoom);
}

void TPDFiumViewer::render() {
    ComboBoxZoom->setCurrentText(QString::number(m_zoom) + "%");
    if (!m_document) return;
    // The sheet gets its new size before drawPart, which takes the part from it. At 150 % a page
    // of 600 x 800 points becomes 1200 x 1600 pixels. At least one pixel remains in each
    // direction.
    m_area->SetPage((pageSize() * screenDpi / pointsPerInch * m_zoom / 100).toSize().expandedTo({1, 1}));
    drawPart();
}

void TPDFiumViewer::drawPart() {
    const QRect part = m_area->PartToDraw();
    if (!m_document || part.isEmpty()) return;
    // Parts count in logical pixels, the drawing in those of the screen. At a ratio of 1.5 and 200
    // % the drawing has 288 dpi, and a part of 400 x 300 becomes 600 x 450 pixels.
    const double ratio = devicePixelRatioF(), dpi = screenDpi * m_zoom / 100 * ratio;
    const QRect pixels = QRectF(part.topLeft() * ratio, part.size() * ratio).toAlignedRect();
    // The number is raised for each request, so an earlier drawing that finishes late is dropped.
    // `part` goes along because the view may have scrolled meanwhile, and the picture belongs
    // where it was asked for.
    RunInBackground(this, drawing(dpi, pixels), [this, part, turn = ++m_generation](const auto& picture) {
        if (turn == m_generation && picture && !picture->isNull()) m_area->SetPicture(*picture, part);
    });
}

// Draws a part of the page in a worker.
std::function<QImage()> TPDFiumViewer::drawing(double dpi, const QRect& part) const {
    // Everything is captured by value on the calling thread, so the worker does not touch the
    // viewer. The shared pointer keeps the document open even when another one is loaded during
    // the drawing.
    return [document = m_drawn, page = m_page, quarters = m_quarters, dpi, part] {
        static std::mutex oneAtATime;  // all workers draw from the same document
        const std::lock_guard lock(oneAtATime);
        return document->Draw(page, dpi, part, quarters);
    };
}

void TPDFiumViewer::SpeedButtonSaveAsClick() {
    if (m_content.isEmpty()) return;
    const QString file = SaveFileName(this, "PDF", m_name, "PDF (*.pdf)");
    // Saves the bytes as they were loaded; turns and zoom do not enter the file.
    if (!file.isEmpty()) write(this, file, m_content);
}

void TPDFiumViewer::SpeedButtonPrintClick() {
    if (!m_document) return;
    // Shared with the worker, which goes on using the printer after this method has returned.
    const auto printer = std::make_shared<QPrinter>(QPrinter::HighResolution);
    printer->setDocName("PDF");
    QPrintDialog dialog(printer.get(), this);
    dialog.setMinMax(1, PageCount());
    if (dialog.exec() != QDialog::Accepted) return;
    // Without a chosen range both ends are 0, which means the whole document: 1 to 12 for twelve
    // pages.
    const int first = printer->fromPage() > 0 ? printer->fromPage() : 1;
    const int last = printer->toPage() > 0 ? printer->toPage() : PageCount();
    auto* button = findChild<QToolButton*>("SpeedButtonPrint");
    // Stays off until the worker has finished, so that this viewer runs one print job at a time.
    // The worker has its own copy of the content, so loading another document does not disturb the
    // job.
    button->setEnabled(false);
    RunInBackground(
        this,
        [printer, content = m_content, first, last] { return printPages(*printer, content, first, last); },
        [this, button](const auto& outcome) {
            button->setEnabled(true);
            // Without a result from the worker, its problem is reported in place of the printer's
            // refusal.
            const QString refusal = outcome ? *outcome : outcome.Problem();
            if (refusal.isEmpty()) return;
            ShowMessage(this, {.text = text("NotPrinted", "The printer does not take the document."),
                               .details = refusal,
                               .type = QMessageBox::Warning});
        });
}

// Keeps the rows in the order of Attachments(), since saveAttachment uses the row as index. The
// list is hidden when there is nothing in it.
void TPDFiumViewer::fillAttachments() {
    ListViewAttachments->clear();
    if (m_document)
        for (const auto& [name, content] : m_document->Attachments())
            ListViewAttachments->addItem(QStringLiteral("%1 (%2 Bytes)").arg(name).arg(content.size()));
    ListViewAttachments->setVisible(ListViewAttachments->count() > 0);
}

void TPDFiumViewer::saveAttachment(int index) {
    const auto all = m_document ? m_document->Attachments() : QList<PdfFile::Attachment>();
    if (index < 0 || index >= all.size()) return;
    // An attachment's name may contain folders; only its last part is proposed, so "a/b/notes.txt"
    // becomes "notes.txt".
    const QString target = SaveFileName(this, "PDF", QFileInfo(all[index].name).fileName());
    if (!target.isEmpty()) write(this, target, all[index].content);
}

void TPDFiumViewer::SpeedButtonShowInfoClick() {
    if (!m_document) return;
    const std::pair<const char*, const char*> entries[] = {{"Author: ", "Author"},
                                                           {"Creator: ", "Creator"},
                                                           {"Keywords: ", "Keywords"},
                                                           {"Producer: ", "Producer"},
                                                           {"Subject: ", "Subject"},
                                                           {"Title: ", "Title"},
                                                           {"Creation date: ", "CreationDate"},
                                                           {"Modified date: ", "ModDate"}};
    QStringList lines;
    for (const auto& [caption, key] : entries) {
        // Only the two keys that end in "Date" are read as dates and shown in local time. One that
        // does not give a valid date is shown as the text in the document.
        const QDateTime date = QByteArray(key).endsWith("Date") ? m_document->Date(key) : QDateTime();
        lines << caption + (date.isValid() ? date.toLocalTime().toString("yyyy-MM-dd hh:mm:ss")
                                           : m_document->Info(key));
    }
    ShowMessage(this, {.text = m_name, .details = lines.join('\n')});
}

void TPDFiumViewer::CopyToClipboard() {
    // The mark is in shares of the turned page, while the text is looked up on the unturned one.
    const QRectF part = unturned(m_area->Selection(), m_quarters);
    if (!m_document) return;
    if (part.isNull()) return copyPage();
    // The size from the document, not pageSize(), which is turned. On a page of 600 x 800 points
    // the part (0.1, 0.1, 0.3, 0.2) starts at (60, 80) and measures 180 x 160.
    const QSizeF size = m_document->PageSize(m_page);
    const QRectF inPoints(part.x() * size.width(), part.y() * size.height(), part.width() * size.width(),
                          part.height() * size.height());
    QGuiApplication::clipboard()->setText(m_document->TextIn(m_page, inPoints));
}

void TPDFiumViewer::copyPage() {
    constexpr double copyDpi = 150;
    // The clipboard must not keep a picture of another patient until this page is drawn.
    QGuiApplication::clipboard()->clear();
    const QSizeF inches = pageSize() / pointsPerInch;
    const double dpi = std::min(copyDpi, dpiFor(inches));
    // Takes the whole page in its present turn, independent of zoom and scrolling. No generation
    // is compared, so the page copied is the one shown at the call, even when the user has moved
    // on.
    RunInBackground(this, drawing(dpi, QRect(QPoint(0, 0), (inches * dpi).toSize())),
                    [](const auto& picture) {
                        if (picture && !picture->isNull()) QGuiApplication::clipboard()->setImage(*picture);
                    });
}
