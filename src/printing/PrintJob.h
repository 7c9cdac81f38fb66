#pragma once

#include <QObject>
#include <QPageLayout>
#include <atomic>
#include <memory>

#include "network/BackgroundRequest.h"
#include "printing/PrintPages.h"

/// The destination of printed pages.
struct PrintTarget {
    enum Kind {
        Paper,  ///< a printer of the system
        Film,   ///< a DICOM printer
        Files   ///< nowhere: the pages stay in the spooler folder as pictures
    };
    Kind kind = Files;
    QString name;

    /// @name Paper
    /// @{
    QPageLayout layout;
    QString file;  ///< path of a PDF document that is written instead of printing; may be empty
    int contrast = 0, brightness = 0;
    bool isReduced = false;  ///< half as many pixels on each side
    /// The page's place on the paper. 0: as large as fits, in the middle. 1: as large as fits, in the upper
    /// left corner. 2: between margins, with the date below. 3: stretched over the whole paper.
    int mode = 0;
    /// @}

    /// @name Film
    /// @{
    std::shared_ptr<TDCMNetClass> node;
    TPrintConfig film;
    /// @}
};

/// Prints pages, beside the UI thread. Paper gets its pages together when all of them are ready, so that a
/// cancelled job prints nothing; films go out one by one.
class PrintJob : public QObject {
    Q_OBJECT
public:
    PrintJob(const PrintPages& pages, const PrintTarget& target, QObject* parent = nullptr);
    ~PrintJob() override;

    void Start();
    /// Cancels the job. The present page is finished or given up, then Finished is sent.
    void Cancel();
    /// Whether the paper is being printed. Then the job cannot be cancelled any more.
    bool IsPrinting() const { return m_isPrinting; }
    /// The page under way, counted from 1.
    int Page() const { return std::min(m_page + 1, m_count); }
    /// Answers SendFailed. `again`: sends the film once more. Otherwise the job ends or, when this film may
    /// have been exposed, goes on with the next one.
    void Retry(bool again);

signals:
    void Progress(int page, int percent);  ///< pages counted from 1, percent of the whole job
    /// A film did not reach the printer, or the printer has not said what became of it. The job waits for
    /// Retry.
    void SendFailed(int page, const QString& reason, bool mayBeExposed);
    /// `problem`: a failure that the user does not know yet; empty when all pages were printed, or when he
    /// has ended the job.
    void Finished(const QString& problem);

private:
    void RenderNext();
    void Rendered(const QString& problem);
    void Send();
    void PrintPaper();
    QString PageFile(int page) const;

    const std::shared_ptr<const PrintPages> m_pages;
    PrintTarget m_target;
    const int m_count;
    int m_page = 0;             ///< counted from 0
    bool m_isPrinting = false;  ///< a worker is printing the pages on paper
    std::shared_ptr<std::atomic<bool>> m_isCancelled = std::make_shared<std::atomic<bool>>(false);
    BackgroundRequest m_request;
};

/// "The film may already have been exposed."
QString FilmMayBeExposed();

/// Draws a page file onto paper. `mode`: see PrintTarget. Throws an exception.
void PrintBitmapFile(QPainter& painter, const QString& file, int mode, bool isReduced);
