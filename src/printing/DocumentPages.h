#pragma once

#include <QByteArray>
#include <QRectF>
#include <QString>

class QPainter;

/// A report or a PDF document, cut into pages: as many as it needs. No line of a report is cut by the end of
/// a page. A plain value for any thread; pages are laid out anew at each call.
class DocumentPages {
public:
    DocumentPages() = default;
    static DocumentPages OfReport(const QString& html);
    static DocumentPages OfPdf(const QByteArray& file);

    bool IsEmpty() const { return m_html.isEmpty() && m_pdf.isEmpty(); }
    /// The number of pages, at least 1, also for a file that cannot be read. `page`: the size in points, 72
    /// to the inch.
    int Count(QSizeF page) const;
    /// Paints a page, counted from 0, black on white into a place of any size; the proportions are kept.
    void Paint(QPainter& painter, int number, QSizeF page, const QRectF& place) const;

private:
    QString m_html;
    QByteArray m_pdf;
};
