/*
 * Keeps the ordered entries to be printed and works out from them what stands on which page. Fill
 * collects entries and captions, MeasureDocuments finds how many places each document needs, and
 * Pages deals the places out. The pages are not stored: Count, On, StyleOf, Captions and Render go
 * back to Pages on each call, so a page number holds only until the entries, their places or the
 * layout change.
 */
#include "printing/PrintPages.h"

#include <QPainter>
#include <algorithm>
#include <cmath>

#include "imageview/DocumentPanel.h"
#include "picture/StudyCaption.h"
#include "picture/pixels/ImageReader.h"
#include "printing/PagePainter.h"

namespace {

constexpr int widestRealSize = 7500;  // pixels; a page of that size takes 280 MB

}  // namespace

void PrintPages::Fill(const PrintMaterial& material, PrintScope scope) {
    m_entries.clear();
    m_captions.clear();
    for (const auto& study : material.studies)
        m_captions[study.info.StudyInstanceUID] = GetStudyTabCaption(study.info);
    if (!material.report.isEmpty()) {
        const QString study =
            material.studies.isEmpty() ? QString() : material.studies[0].info.StudyInstanceUID;
        // The document is set at once, so MeasureDocuments counts its pages without reading a
        // file; the key stays empty.
        m_entries += {{}, study, {}, true, DocumentPages::OfReport(material.report)};
        return;
    }
    QHash<QString, PrintEntry> known;
    for (const auto& study : material.studies) {
        for (const auto& series : study.series) {
            for (const FrameKey& image : series.images) {
                const PrintEntry entry{image, study.info.StudyInstanceUID, series.uid, series.isDocument, {}};
                // Images outside the scope are recorded too, because the selection may hold images
                // of other studies.
                known.insert(image.text(2), entry);
                const bool isShown = entry.study == material.shownStudy &&
                                     (scope == PrintScope::Study ||
                                      (scope == PrintScope::Series && entry.series == material.shownSeries));
                if (isShown) m_entries += entry;
            }
        }
    }
    const QList<FrameKey> single = scope == PrintScope::Image       ? QList<FrameKey>{material.shownImage}
                                   : scope == PrintScope::Selection ? material.selection
                                                                    : QList<FrameKey>();
    // An image that no series lists is still printed, as a picture of the shown study and series.
    for (const FrameKey& image : single)
        m_entries +=
            known.value(image.text(2), {image, material.shownStudy, material.shownSeries, false, {}});
}

void PrintPages::Move(int from, int to) {
    m_entries.move(from, to);
}

void PrintPages::RemoveSeries(const QString& uid) {
    m_entries.removeIf([&](const PrintEntry& entry) { return entry.series == uid; });
}

bool PrintPages::HasDocuments() const {
    return std::any_of(m_entries.begin(), m_entries.end(), [](const PrintEntry& e) { return e.isDocument; });
}

QList<PrintEntry> PrintPages::MeasureDocuments(QList<PrintEntry> entries, QSizeF place) {
    for (PrintEntry& entry : entries) {
        if (!entry.isDocument) continue;
        // A document is read only once. Its places are counted on each call, since they depend on
        // the size of `place`.
        if (entry.document.IsEmpty()) {
            const LoadedImagePtr read = ImageReader().Read(entry.key);
            // A file that yields no document loses its mark and is then laid out among the
            // pictures.
            entry.isDocument = read->kind != LoadedImage::Kind::Picture && !read->document.isEmpty();
            if (!entry.isDocument) continue;  // the place of this file tells why there is nothing to show
            entry.document = read->kind == LoadedImage::Kind::Pdf
                                 ? DocumentPages::OfPdf(read->document)
                                 : DocumentPages::OfReport(ReportHtml(read->document));
        }
        entry.places = entry.document.Count(place);
    }
    return entries;
}

QList<QList<PrintPages::Place>> PrintPages::Pages() const {
    QList<QList<Place>> pages;
    bool isFull = true;
    for (int i = 0; i < m_entries.size(); ++i) {
        for (int number = 0; number < m_entries[i].places; ++number) {
            // A document takes a new page for each of its places and closes it behind itself. With
            // a 2x2 layout, five images, a document of two places and one more image give pages of
            // 4, 1, 1, 1 and 1 places.
            if (isFull || m_entries[i].isDocument) pages.append(QList<Place>());
            pages.last() += {i, number};
            isFull = m_entries[i].isDocument || pages.last().size() == style.layout.ImagesPerPage();
        }
    }
    return pages;
}

int PrintPages::Count() const {
    // Without entries there is still one page, an empty one, for which On returns an empty list.
    return std::max(1, int(Pages().size()));
}

QList<PrintPages::Place> PrintPages::On(int page) const {
    return Pages().value(page);
}

PageStyle PrintPages::DocumentStyle(PageStyle style) {
    style.layout = {};
    return style;
}

PageStyle PrintPages::StyleOf(int page) const {
    const QList<Place> places = On(page);
    // A document is alone on its page, so the first place decides for the whole page.
    return !places.isEmpty() && m_entries[places[0].entry].isDocument ? DocumentStyle(style) : style;
}

QStringList PrintPages::Captions(int page) const {
    QStringList studies, captions;
    // Each study is named once, in the order in which its images first appear on the page.
    for (const Place& place : On(page))
        if (const QString& study = m_entries[place.entry].study; !studies.contains(study)) studies << study;
    for (const QString& study : std::as_const(studies)) captions << m_captions.value(study);
    return captions;
}

QImage PrintPages::Render(int page) const {
    QList<std::shared_ptr<const PageTile>> tiles;
    // The tiles are loaded before the size is settled, because the first one may determine it.
    for (const Place& place : On(page)) tiles += PageTile::Load(m_entries[place.entry], place.number, rules);
    QSize size = style.pixels;
    if (const auto pixel = style.realSize && !tiles.isEmpty() ? tiles[0]->Millimetres() : std::nullopt) {
        // Paper 200 mm wide and 0.1 mm per image pixel give 2000 pixels, and the height follows
        // the paper's proportions. The page never gets narrower than style.pixels, whose width
        // must not exceed widestRealSize, since std::clamp needs its limits in order.
        const double width =
            std::clamp(style.millimetres.width() / *pixel, double(size.width()), double(widestRealSize));
        size = {int(std::nearbyint(width)),
                int(std::nearbyint(width * style.millimetres.height() / style.millimetres.width()))};
    }
    QImage picture(size, QImage::Format_RGB32);
    // The null image tells the caller that memory was short; savePage turns it into a message.
    if (picture.isNull()) return {};
    const PageFrame frame(StyleOf(page), Captions(page), size);
    QPainter painter(&picture);
    frame.Paint(painter, int(tiles.size()));
    for (int i = 0; i < tiles.size(); ++i)
        TilePainter().Paint(painter, frame.Place(i), *tiles[i], frame, *this, ShowsTexts(page));
    return picture;
}
