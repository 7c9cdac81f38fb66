/*
 * Carries pages to paper, film or picture files, with the slow work in workers and the decisions
 * on the UI thread. RenderNext draws page m_page and stores it under the name from PageFile;
 * Rendered then chooses the next step. A film is sent at once, and the answer decides whether the
 * following page is drawn, while paper waits until all pages are stored and PrintPaper hands them
 * over together. Workers get copies or shared pointers, because they may outlive the job, and
 * learn of its end through m_isCancelled. Failures travel back as Trouble and become text in told.
 */
#include "printing/PrintJob.h"

#include <QDateTime>
#include <QDir>
#include <QLocale>
#include <QPainter>
#include <QPrinter>
#include <QPrinterInfo>
#include <QScopeGuard>
#include <QStorageInfo>

#include "core/Background.h"
#include "core/Config.h"
#include "core/Logger.h"
#include "dicom/DICOM.h"
#include "imageview/PrinterAnswer.h"
#include "network/forms/RequestErrors.h"
#include "network/hosts.h"
#include "picture/PictureFile.h"
#include "printing/PageBitmaps.h"
#include "ui/language/Language.h"

namespace {

constexpr char logSource[] = "PRINT MANAGER";

// A failure in a worker, with the key under which the UI thread finds its text.
struct Trouble : std::runtime_error {
    Trouble(const char* key, const char* english, const QString& details = {})
        : std::runtime_error(english), key(key), details(details) {}
    // Only the pointer is kept, so it must be a literal: the UI thread reads it after the worker's
    // function has ended.
    const char* key;
    QString details;
};

QString text(const char* key, const char* english) {
    return TNyLocalize::Localize(key, english);
}

QString cancelled() {
    return text("PrintCancelled", "Cancelled");
}

// Deletes the files of an earlier job, which must never be taken for pages of this one.
void emptySpooler(const QString& folder) {
    if (!QDir().mkpath(folder)) {
        TLogger::getInstance()->LogError(
            QStringLiteral("Could not create \"%1\". Aborting print operation.").arg(folder), logSource);
        throw Trouble("PrintNoFolder", "This folder cannot be created:", folder);
    }
    // The names are appended to `folder` as they are, so it must end with a separator; PageFile
    // relies on the same. Both endings are cleared whatever this job writes, and pictures left by
    // an earlier Files job go too.
    for (const QString& name : QDir(folder).entryList({"PrintOut*.raw", "PrintOut*.bmp"}, QDir::Files))
        if (!QFile::remove(folder + name)) throw Trouble("PrintNotSaved", "The page could not be saved.");
}

void saveFilm(const QImage& page, const QString& file) {
    const QByteArray grey = ConvertBitmapToMonochrome2(page);
    const std::unique_ptr<IDcmRawImageFile, ToolkitDeleter> raw(TDICOM::GetInstance()->CreateRawImageFile());
    if (!raw ||
        !raw->Save(reinterpret_cast<const char16_t*>(file.utf16()), 1, u"MONOCHROME2", quint16(page.height()),
                   quint16(page.width()), 8, 8, 0, 0, quint32(grey.size()), grey.constData()))
        throw Trouble("PrintNotSaved", "The page could not be saved.");
}

void savePage(const PrintPages& pages, const PrintTarget& target, int page, const QString& file) {
    QImage picture = pages.Render(page);
    if (picture.isNull()) throw Trouble("PrintNoMemory", "There is not enough memory for the page.");
    TLogger::getInstance()->Log(
        LOG_BASIC, logSource,
        QStringLiteral("Bitmap dimension: %1 x %2").arg(picture.width()).arg(picture.height()));
    // Film pages leave here, so contrast and brightness act on paper and picture files only.
    if (target.kind == PrintTarget::Film) return saveFilm(picture, file);
    if (target.contrast != 0) BitmapContrast(picture, target.contrast);
    if (target.brightness != 0) BitmapBrightness(picture, target.brightness);
    SavePicture(picture, file);
}

// Throws when the disc has no room for the other pages: all are stored before the first one is printed.
void checkSpace(const QString& firstPage, int others) {
    const QFileInfo page(firstPage);
    // The first page stands for the size of the others. With 4 pages and a first file of 100 MB,
    // `others` is 3 and 300 MB must be free.
    if (page.size() * others > QStorageInfo(page.path()).bytesAvailable())
        throw Trouble("NotEnoughSpace", "There is not enough disc space.");
}

// Prints the pages. Deletes their files in any case, since they name the patient.
void printFiles(const PrintTarget& target, const QStringList& files, const std::atomic<bool>& isCancelled) {
    // Declared before the printer and the painter and therefore destroyed after them, whether the
    // function returns or throws.
    const auto erase = qScopeGuard([&files] {
        for (const QString& file : files) QFile::remove(file);
    });
    QPrinter printer(QPrinter::HighResolution);
    if (target.file.isEmpty()) {
        if (QPrinterInfo::printerInfo(target.name).isNull())
            throw Trouble("PrintNoPrinter", "There is no printer of this name.");
        printer.setPrinterName(target.name);
    } else {
        printer.setOutputFileName(target.file);
    }
    printer.setPageLayout(target.layout);
    printer.setDocName(QStringLiteral("Tessaro"));
    // From here on the job cannot be cancelled.
    if (isCancelled) throw Trouble("PrintCancelled", "Cancelled");
    QPainter painter;
    if (!painter.begin(&printer)) throw Trouble("PrintNotStarted", "The printer does not take the job.");
    // In a PDF document this keeps images from being stored as JPEG; reduced pages accept that
    // loss for a smaller file.
    painter.setRenderHint(QPainter::LosslessImageRendering, !target.isReduced);
    for (const QString& file : files) {
        // The first page is already open after begin, so a new one is needed only before the later
        // files.
        if (file != files.first() && !printer.newPage())
            throw Trouble("PrintNotStarted", "The printer does not take the job.");
        PrintBitmapFile(painter, file, target.mode, target.isReduced);
    }
    // Ended by hand, because the destructor would hide a failure, and RefusalOf is to be asked
    // after the document is complete.
    if (!painter.end()) throw Trouble("PrintNotStarted", "The printer does not take the job.");
    if (const QString refusal = RefusalOf(printer); !refusal.isEmpty())
        throw Trouble("PrintNotStarted", "The printer does not take the job.", refusal);
}

// Runs `work` and returns its failure, which the UI thread puts into words; null after a success.
template <class Work>
std::shared_ptr<Trouble> troubleIn(const Work& work) {
    try {
        work();
        return nullptr;
    } catch (const Trouble& trouble) {
        // Copied, because the caught exception does not outlive this handler.
        return std::make_shared<Trouble>(trouble);
    } catch (const std::exception& error) {
        return std::make_shared<Trouble>("PrintNotSaved", "The page could not be saved.",
                                         QString::fromUtf8(error.what()));
    }
}

QString told(const std::shared_ptr<Trouble>& trouble) {
    // Without details a blank remains at the end, which trimmed removes.
    return trouble ? (text(trouble->key, trouble->what()) + ' ' + trouble->details).trimmed() : QString();
}

}  // namespace

PrintJob::PrintJob(const PrintPages& pages, const PrintTarget& target, QObject* parent)
    : QObject(parent),
      m_pages(std::make_shared<PrintPages>(pages)),
      m_target(target),
      m_count(pages.Count()) {}

// Deletes the files of the pages, which name the patient. Pages that are being printed or drawn are deleted
// by the worker that has them.
PrintJob::~PrintJob() {
    *m_isCancelled = true;
    // Runs up to and including m_page, since the present page may be stored already; removing a
    // name that does not exist does no harm. The pictures of a Files job are its result and stay.
    for (int page = 0; m_target.kind != PrintTarget::Files && !m_isPrinting && page <= m_page; ++page)
        QFile::remove(PageFile(page));
}

QString PrintJob::PageFile(int page) const {
    return TConfig::GetInstance()->GetInfo()->SpoolerDir() + "PrintOut" + QString::number(page) +
           (m_target.kind == PrintTarget::Film ? ".raw" : ".bmp");
}

void PrintJob::Start() {
    RenderNext();
}

void PrintJob::Cancel() {
    *m_isCancelled = true;
    // Finished is not sent from here: the callback of the present step sees the flag and sends it.
    if (m_target.node) m_target.node->Cancel();
}

void PrintJob::RenderNext() {
    // With 4 pages and m_page at 1 this reports page 2 and 25 percent; Send adds half a page and
    // reports 37.
    emit Progress(m_page + 1, 100 * m_page / m_count);
    RunInBackground(
        this,
        [pages = m_pages, target = m_target, page = m_page, count = m_count, file = PageFile(m_page),
         isCancelled = m_isCancelled, folder = TConfig::GetInstance()->GetInfo()->SpoolerDir()] {
            return troubleIn([&] {
                if (page == 0) emptySpooler(folder);
                savePage(*pages, target, page, file);
                if (page == 0 && target.kind != PrintTarget::Film) checkSpace(file, count - 1);
                // The job may have been deleted during the drawing, when its destructor found no
                // file to remove yet.
                if (*isCancelled) QFile::remove(file);
            });
        },
        [this](const auto& outcome) { Rendered(outcome ? told(*outcome) : outcome.Problem()); });
}

void PrintJob::Rendered(const QString& problem) {
    // Cancelling wins over a failure, so a cancelled job does not report an error as well.
    if (!problem.isEmpty() || *m_isCancelled) {
        emit Finished(*m_isCancelled ? cancelled() : problem);
        return;
    }
    // For a film m_page stays as it is until the film has succeeded or Retry passes over it.
    // Otherwise it rises here: with 3 pages, 1 and 2 lead to another drawing and 3 to the end.
    if (m_target.kind == PrintTarget::Film) return Send();
    if (++m_page < m_count) return RenderNext();
    if (m_target.kind == PrintTarget::Paper) return PrintPaper();
    emit Finished({});
}

void PrintJob::Send() {
    emit Progress(m_page + 1, (100 * m_page + 50) / m_count);
    m_request.Start(
        m_target.node,
        [file = PageFile(m_page), film = m_target.film](TDCMNetClass& node) { node.DicomPrint(file, film); },
        [this](TDCMNetClass& node) {
            if (TDCMNetClass::History) TDCMNetClass::History->LogDCMNetClassHistory(node);
            // m_page rises only after a success, so SendFailed and a repeated Send still mean the
            // film that failed. A success on the last film counts as such even if the job was
            // cancelled meanwhile. A refused value ends the job without the question, whereas
            // other failures wait for Retry.
            if (node.Success() && ++m_page == m_count)
                emit Finished({});
            else if (*m_isCancelled)
                emit Finished(node.MayBeExposed() ? cancelled() + ". " + FilmMayBeExposed() : cancelled());
            else if (node.Success())
                RenderNext();
            else if (node.IsValueRefused())
                emit Finished(LocalizedReason(node.LastError()));
            else
                emit SendFailed(m_page + 1, LocalizedReason(node.LastError()), node.MayBeExposed());
        });
}

// Sending again uses the stored file without drawing it anew. If the second of three films failed
// but may be exposed, m_page goes from 1 to 2 and the third is drawn. Ending sends no text,
// because the user has seen the failure.
void PrintJob::Retry(bool again) {
    if (again)
        Send();
    else if (m_target.node->MayBeExposed() && ++m_page < m_count)
        RenderNext();
    else
        emit Finished({});
}

void PrintJob::PrintPaper() {
    // Set before the worker starts, so that from now on the destructor leaves the files to
    // printFiles.
    m_isPrinting = true;
    emit Progress(m_count, 95);
    QStringList files;
    for (int page = 0; page < m_count; ++page) files << PageFile(page);
    RunInBackground(
        this,
        [target = m_target, files, isCancelled = m_isCancelled] {
            return troubleIn([&] { printFiles(target, files, *isCancelled); });
        },
        [this](const auto& outcome) { emit Finished(outcome ? told(*outcome) : outcome.Problem()); });
}

QString FilmMayBeExposed() {
    return text("PrintMayBeExposed", "The film may already have been exposed.");
}

void PrintBitmapFile(QPainter& painter, const QString& file, int mode, bool isReduced) {
    const std::optional<TDIB> dib = LoadBitmapFileAsDIB(file);
    QImage page = dib ? dib->ToImage() : QImage();
    if (page.isNull()) throw Trouble("PrintBitmapLoadError", "Bitmap load error");
    if (isReduced) page = page.scaled(page.size() / 2, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);

    const QRect paper(0, 0, painter.device()->width(), painter.device()->height());
    // Modes 0 and 1 use this size: a page of 3000 x 4000 on paper of 5000 x 7000 becomes 5000 x
    // 6666, at the upper left until mode 0 centres it.
    QRect place(QPoint(0, 0), page.size().scaled(paper.size(), Qt::KeepAspectRatio));
    if (mode == 3) {
        // Leaves 30 device pixels free at the left and top, and gives up the page's proportions.
        place = paper.adjusted(30, 30, 0, 0);
    } else if (mode == 2) {
        painter.setFont(QFont("Noto Sans", 12));
        // The line height belongs to the 12 point font, so it is taken before the smaller font for
        // the date is set. Paper 5000 wide gives a width of 4300 and a left margin of 350; a page
        // of 3000 x 4000 then becomes 5733 high. The product is formed in 64 bits, as two pixel
        // counts multiplied can exceed an int.
        const int width = paper.width() * 86 / 100, line = painter.fontMetrics().height();
        place = {paper.width() * 7 / 100, 5 * line, width, int(qint64(page.height()) * width / page.width())};
        painter.setFont(QFont("Noto Sans", 8));
        painter.drawText(paper.adjusted(place.left(), 0, 0, 0), Qt::AlignBottom | Qt::AlignLeft,
                         QLocale().toString(QDateTime::currentDateTime(), QLocale::ShortFormat));
    } else if (mode != 1) {
        place.moveCenter(paper.center());
    }
    painter.drawImage(place, page);
}
