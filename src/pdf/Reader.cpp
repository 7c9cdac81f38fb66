// The module pdfreader.
#include <poppler-qt6.h>

#include "pdf/pdfreader_api.h"

namespace {

// Holds a document that is already unlocked, since OpenPdf lets no other through. Pages are
// fetched anew for each call and not kept; a null page gives an empty size, image or text.
class Document : public PdfFile {
public:
    explicit Document(std::unique_ptr<Poppler::Document> document) : m_document(std::move(document)) {
        m_document->setRenderHint(Poppler::Document::Antialiasing);
        m_document->setRenderHint(Poppler::Document::TextAntialiasing);
    }

    int PageCount() const override { return m_document->numPages(); }
    QSizeF PageSize(int page) const override {
        const auto sheet = m_document->page(page);
        return sheet ? sheet->pageSizeF() : QSizeF();
    }
    QImage Draw(int page, double dpi, const QRect& part, int quarters) const override {
        const auto sheet = m_document->page(page);
        if (!sheet) return {};
        // The cast takes quarters from 0 to 3 without a check: 1 is Rotate90, 3 is Rotate270.
        const auto turn = Poppler::Page::Rotation(quarters);
        // Poppler takes -1 for position and size as the complete page.
        return part.isEmpty()
                   ? sheet->renderToImage(dpi, dpi, -1, -1, -1, -1, turn)
                   : sheet->renderToImage(dpi, dpi, part.x(), part.y(), part.width(), part.height(), turn);
    }
    QString TextIn(int page, const QRectF& part) const override {
        const auto sheet = m_document->page(page);
        return sheet ? sheet->text(part) : QString();
    }
    QList<Attachment> Attachments() const override {
        QList<Attachment> all;
        // The embedded files belong to the document, so they are not deleted here.
        for (Poppler::EmbeddedFile* file : m_document->embeddedFiles())
            all.append({file->name(), file->data()});
        return all;
    }
    QString Info(const QString& key) const override { return m_document->info(key); }
    QDateTime Date(const QString& key) const override { return m_document->date(key); }

private:
    std::unique_ptr<Poppler::Document> m_document;
};

}  // namespace

#pragma GCC visibility push(default)

PdfFile* OpenPdf(const QByteArray& content) {
    auto document = Poppler::Document::loadFromData(content);
    // A document that needs a password still loads, but locked; it is given up here.
    return document && !document->isLocked() ? new Document(std::move(document)) : nullptr;
}

PdfFile::State CheckPdf(const QByteArray& content) {
    // Bytes may follow the end marker, so it is looked for in the last 2048 bytes and not only at
    // the very end. A rebuilt cross-reference table alone does not make a document Damaged; the
    // marker must be missing as well.
    constexpr int tail = 2048;
    const auto document = Poppler::Document::loadFromData(content);
    if (!document) return PdfFile::State::Damaged;
    if (document->isLocked()) return PdfFile::State::Locked;
    // Poppler repairs a file without its end, but pages may be lost.
    if (document->xrefWasReconstructed() && !content.right(tail).contains("%%EOF"))
        return PdfFile::State::Damaged;
    // The page count alone does not show that each page can be read, so every page is fetched
    // once. The time grows with the length of the document.
    for (int i = 0; i < document->numPages(); ++i)
        if (!document->page(i)) return PdfFile::State::Damaged;
    return document->numPages() > 0 ? PdfFile::State::Whole : PdfFile::State::Damaged;
}

#pragma GCC visibility pop
