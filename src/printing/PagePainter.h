#pragma once

#include <QImage>
#include <optional>

#include "picture/Layer.h"
#include "printing/PrintPages.h"

class QPainter;

/// Places everything on a page of the given size in pixels, and paints what is around the images. Preview and
/// print use the same, so that paper shows what the preview shows.
class PageFrame {
public:
    PageFrame(const PageStyle& style, const QStringList& captions, QSize pixels);

    /// The size of one image's place in points. The pages of documents are laid out for this size.
    static QSizeF PlaceInPoints(const PageStyle& style);

    /// Pixels for each point. The longer side of every page has 842 points, as A4 has.
    double Point() const { return m_point; }
    double PixelsPerMillimetre() const { return m_pixels.width() / m_style.millimetres.width(); }
    QRect Place(int number) const;
    /// Paints the ground, title and captions, and the places without image.
    void Paint(QPainter& painter, int images) const;

private:
    struct Line {
        QString text;
        QFont font;
        QPointF at;  ///< where the text's base line begins, in points
    };
    void addLine(const QString& text, double size, bool bold);

    PageStyle m_style;
    QSize m_pixels;
    double m_point, m_margin, m_top;
    QSizeF m_points;
    QList<Line> m_lines;
};

/// One place of a page, with the image or the page of a document that is printed there.
class PageTile {
public:
    /// Reads the file; any thread.
    static std::shared_ptr<const PageTile> Load(const PrintEntry& entry, int number,
                                                const DisplayRules& rules);

    bool HasImage() const { return state.picture != nullptr; }
    QString Image() const { return state.image ? state.image->key.text(2) : QString(); }
    QString Series() const { return state.data.SerInstUID; }
    /// The height of a pixel in millimetres, in the picture as views show it. Nothing when it is not known.
    std::optional<double> Millimetres() const;
    /// The part shown, in shares of the whole picture.
    QRectF Part(const TPrintScalingHelper& changes) const;
    /// Puts the part into the middle of a place of this size. `zoom`: pixels of the page for one of the
    /// picture; without it the part fills the place.
    ViewGeometry Geometry(const QRectF& part, QSize place, std::optional<double> zoom) const;

    ViewState state;  ///< for a place with an image
    DocumentPages document;
    int number = 0;  ///< page of the document, from 0

private:
    QRectF m_part{0, 0, 1, 1};  ///< the part that the viewer showed
};

/// Paints tiles. Keep one painter for each place, since it computes only changed parts again.
class TilePainter {
public:
    TilePainter() : m_layers(MakeLayers()) {}
    void Paint(QPainter& painter, const QRect& place, const PageTile& tile, const PageFrame& frame,
               const PrintPages& pages, bool showTexts);

private:
    std::vector<std::unique_ptr<Layer>> m_layers;
};
