/*
 * Counts and paints the pages of a document that is either HTML or a PDF. Nothing is kept between
 * calls: Count and Paint each lay out the HTML or open the PDF again. Paint clears the place to
 * white and hands over to paintReport or paintPdf, which fit the page into it.
 */
#include "printing/DocumentPages.h"

#include <QAbstractTextDocumentLayout>
#include <QPainter>
#include <QTextDocument>
#include <algorithm>
#include <cmath>
#include <memory>

#include "pdf/PdfFile.h"

namespace {

// Sizes of letters are given for screens, which have 96 dots to the inch.
constexpr double dotsPerPoint = 96.0 / 72;

std::unique_ptr<QTextDocument> laidOut(const QString& html, QSizeF page) {
    auto document = std::make_unique<QTextDocument>();
    document->setDefaultFont(QFont("Noto Sans", 10));
    document->setDocumentMargin(0);
    // Links have the colour of the style, which can be as pale as the paper.
    document->setDefaultStyleSheet("a { color: black; text-decoration: none } td { padding-right: 6px }");
    document->setHtml(html);
    // The size comes in points: 595 by 842 becomes about 793 by 1123 dots. Count and Paint have to
    // pass the same size, or the page breaks differ.
    document->setPageSize(page * dotsPerPoint);
    return document;
}

void paintReport(QPainter& painter, const QString& html, int number, QSizeF page, const QRectF& place) {
    const auto document = laidOut(html, page);
    const QSizeF size = document->pageSize();
    const double scale = std::min(place.width() / size.width(), place.height() / size.height());
    painter.translate(place.topLeft());
    painter.scale(scale, scale);
    // The layout stacks all pages in one tall column, so page 2 is pulled up by two page heights.
    painter.translate(0, -number * size.height());
    QAbstractTextDocumentLayout::PaintContext context;
    context.clip = QRectF(QPointF(0, number * size.height()), size);
    context.palette.setColor(QPalette::Text, Qt::black);  // paper is white in every style
    painter.setClipRect(context.clip, Qt::IntersectClip);
    document->documentLayout()->draw(&painter, context);
}

void paintPdf(QPainter& painter, const QByteArray& file, int number, const QRectF& place) {
    const auto document = PdfFile::Open(file);
    const QSizeF size = document ? document->PageSize(number) : QSizeF();
    // A missing document or page leaves the place white.
    if (size.isEmpty()) return;
    const double scale = std::min(place.width() / size.width(), place.height() / size.height());
    // The length of a transformed horizontal unit, which stays right when the painter is rotated.
    const double sharpness = std::hypot(painter.transform().m11(), painter.transform().m12());
    // The picture is drawn in the resolution of the target: a scale of 2 and a sharpness of 1.5
    // give 216 dots to the inch.
    const QImage picture = document->Draw(number, 72 * scale * sharpness);
    QRectF target(QPointF(), size * scale);
    target.moveCenter(place.center());
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.drawImage(target, picture);
}

}  // namespace

DocumentPages DocumentPages::OfReport(const QString& html) {
    DocumentPages pages;
    pages.m_html = html;
    return pages;
}

DocumentPages DocumentPages::OfPdf(const QByteArray& file) {
    DocumentPages pages;
    pages.m_pdf = file;
    return pages;
}

int DocumentPages::Count(QSizeF page) const {
    if (m_pdf.isEmpty()) return m_html.isEmpty() ? 1 : std::max(1, laidOut(m_html, page)->pageCount());
    const auto document = PdfFile::Open(m_pdf);
    return document ? std::max(1, document->PageCount()) : 1;
}

void DocumentPages::Paint(QPainter& painter, int number, QSizeF page, const QRectF& place) const {
    // paintReport moves, scales and clips the painter, and the caller must not notice that.
    painter.save();
    painter.fillRect(place, Qt::white);
    if (!m_pdf.isEmpty())
        paintPdf(painter, m_pdf, number, place);
    else if (!m_html.isEmpty())
        paintReport(painter, m_html, number, page, place);
    painter.restore();
}
