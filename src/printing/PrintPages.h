#pragma once

#include <QHash>
#include <QImage>
#include <QList>
#include <QStringList>

#include "printing/DocumentPages.h"
#include "printing/PrintLayouts.h"
#include "printing/PrintMaterial.h"
#include "printing/PrintScalingHelper.h"

/// Which images are printed.
enum class PrintScope { Image, Series, Study, Selection };

/// The look of pages, whatever their content.
struct PageStyle {
    PrintLayout layout;
    QSizeF millimetres{210, 297};  ///< size of the picture of the whole page
    QSize pixels{1488, 2105};
    bool isBlack = false;     ///< a black page with white texts
    bool blackTiles = false;  ///< places without image are black, since film would be clear there
    double margin = 0;        ///< sum of two opposite margins, as a share of the page's shorter side
    bool realSize = false;    ///< a millimetre of the patient is one on the page
    bool showHeader = true;   ///< title and captions of the studies
    QString title;
    int smallestHeader = 5;
    bool showTexts = true, showRuler = true;
    TextStyle texts;
    QString notRealSize;  ///< shown on an image without a size in millimetres
};

/// An image, or a report or document, which may need several places.
struct PrintEntry {
    FrameKey key;
    QString study, series;  ///< UIDs
    bool isDocument = false;
    DocumentPages document;  ///< empty until MeasureDocuments has read it
    int places = 1;
};

/// The pages to print, as a plain value: the preview changes its own, a job gets a copy and takes it to
/// another thread.
class PrintPages {
public:
    PageStyle style;
    DisplayRules rules;
    TPrintScalingHelper changes;

    /// @name What is printed
    /// @{
    void Fill(const PrintMaterial& material, PrintScope scope);
    const QList<PrintEntry>& Entries() const { return m_entries; }
    void Move(int from, int to);
    void RemoveImage(int entry) { m_entries.removeAt(entry); }
    void RemoveSeries(const QString& uid);
    bool HasDocuments() const;
    /// Reads the documents and counts the places that they need in this layout. Any thread.
    static QList<PrintEntry> MeasureDocuments(QList<PrintEntry> entries, QSizeF place);
    void SetEntries(const QList<PrintEntry>& entries) { m_entries = entries; }
    /// @}

    /// @name Pages, counted from 0
    /// @{
    struct Place {
        int entry = 0;
        int number = 0;  ///< page of a document
    };
    int Count() const;  ///< at least 1
    QList<Place> On(int page) const;
    /// The style of a page. Pages of reports and documents get the whole sheet, whatever the layout of the
    /// images.
    PageStyle StyleOf(int page) const;
    static PageStyle DocumentStyle(PageStyle style);
    /// The captions of all studies that have images on the page.
    QStringList Captions(int page) const;
    /// Images of two studies are never printed without the texts that tell them apart.
    bool ShowsTexts(int page) const { return style.showTexts || Captions(page).size() > 1; }
    /// Reads the images and paints the page. Any thread. In real size the picture is as fine as the image,
    /// and larger than the style says when need be.
    QImage Render(int page) const;
    /// @}

private:
    QList<QList<Place>> Pages() const;

    QList<PrintEntry> m_entries;
    QHash<QString, QString> m_captions;  ///< by study
};
