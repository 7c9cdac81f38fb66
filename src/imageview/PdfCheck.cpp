/*
 * Loads a document with Poppler and grades it: Locked when it needs a password, Damaged when it
 * cannot be loaded or lacks pages.
 */
#include "imageview/PdfCheck.h"

#include <poppler-qt6.h>

#include <memory>

PdfState CheckPdf(const QByteArray& file) {
    constexpr int tail = 2048;
    const std::unique_ptr<Poppler::Document> document = Poppler::Document::loadFromData(file);
    if (!document) return PdfState::Damaged;
    if (document->isLocked()) return PdfState::Locked;
    // Without its end a file is put together again from what is there.
    if (document->xrefWasReconstructed() && !file.right(tail).contains("%%EOF")) return PdfState::Damaged;
    // A document can load although one of its pages cannot, so each is opened once.
    for (int i = 0; i < document->numPages(); ++i)
        if (!std::unique_ptr<Poppler::Page>(document->page(i))) return PdfState::Damaged;
    return document->numPages() > 0 ? PdfState::Whole : PdfState::Damaged;
}
