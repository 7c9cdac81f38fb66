#pragma once

#include <QMouseEvent>
#include <QWheelEvent>
#include <QWidget>

#include "picture/ViewState.h"

class QHBoxLayout;
class QTextBrowser;
class TPDFiumViewer;

/// A report's page with captions in the user's language and dates in his format.
QString ReportHtml(const QByteArray& page);

/// Shows a report or a PDF document in place of a picture. Both kinds of page are made on first use.
class DocumentPanel : public QWidget {
    Q_OBJECT
public:
    explicit DocumentPanel(QWidget* parent);

    void ShowDocument(const LoadedImage& document);
    void SetTextSize(int points);  ///< size of a report's text
    bool IsPdfShown() const;
    bool IsReportShown() const;

    TPDFiumViewer* PdfiumViewer() const { return m_pdf; }  ///< null before the first PDF document
    QTextBrowser* HTMLview() const { return m_report; }    ///< null before the first report
    void CopyText() const;  ///< copies the marked text of a report, else all of it
    /// The report or document as it was loaded.
    QByteArray Content() const { return m_content; }

    bool eventFilter(QObject* watched, QEvent* event) override;

signals:
    void PdfViewerCreated();
    /// Events that the pages leave to the view: presses, and the wheel at the end of a page.
    void Pressed(QMouseEvent* event);
    void DoubleClicked();
    void WheelBeyondEnd(QWheelEvent* event);

protected:
    void wheelEvent(QWheelEvent* event) override;

private:
    void showReport(const LoadedImage& document);
    void applyTextSize();
    void showPdf(const LoadedImage& document);

    QHBoxLayout* m_layout;
    QTextBrowser* m_report = nullptr;
    TPDFiumViewer* m_pdf = nullptr;
    QByteArray m_content;
    int m_textSize = 13;
};
