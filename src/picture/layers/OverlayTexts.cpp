/*
 * Helpers with which the layers choose a font, write numbers, draw readable text and find room for
 * labels. A size from GetOverlayFontSize goes into OverlayFont, and DrawOutlinedText then paints
 * with the font set in the painter. LabelPlaces remembers each place it hands out, so one object
 * must serve all labels that shall avoid each other.
 */
#include "picture/layers/OverlayTexts.h"

#include <QFontMetrics>
#include <QLocale>
#include <QPainter>
#include <algorithm>

constexpr int margin = 3;

int GetOverlayFontSize(const TextStyle& style, QSize client, double ratio) {
    const int side = std::min(client.width(), client.height());
    // A view of 800 x 600 with divider 50 gives 600 / 50 = 12 points, if the limits allow it. The
    // upper limit is raised to the lower one where needed, because std::clamp requires them in
    // order.
    return std::clamp(side / std::max(1, style.divider), qRound(style.minSize * ratio),
                      qRound(std::max(style.minSize, style.maxSize) * ratio));
}

QFont OverlayFont(int points) {
    QFont font(QStringLiteral("Noto Sans"));
    font.setStyleHint(QFont::SansSerif);
    // 12 points become 16 pixels.
    font.setPixelSize(std::max(1, points * 96 / 72));
    return font;
}

QString ShownNumbers(QString text) {
    const QString separator = QLocale().decimalPoint();
    // Runs backwards, so a separator of another length does not shift the places still to be
    // visited. Both ends are left out, since a dot there lacks a digit on one side.
    for (qsizetype i = text.size() - 2; i > 0; --i)
        if (text[i] == '.' && text[i - 1].isDigit() && text[i + 1].isDigit()) text.replace(i, 1, separator);
    return text;
}

void DrawOutlinedText(QPainter& painter, QPoint at, const QString& text, QColor color, QColor outline) {
    // drawText counts from the base line, not from the upper edge.
    const QPoint base = at + QPoint(0, painter.fontMetrics().ascent());
    painter.setPen(outline);
    for (int dx : {-1, 0, 1})
        for (int dy : {-1, 0, 1})
            if (dx || dy) painter.drawText(base + QPoint(dx, dy), text);
    painter.setPen(color);
    // Strokes thinner than a pixel are half transparent: the second time makes them solid.
    for (int time = 0; time < 2; ++time) painter.drawText(base, text);
}

QPoint LabelPlaces::ClampLabelPosition(QPoint at, QSize text) const {
    // The left and upper margins win when a text is larger than the view.
    return {std::max(margin, std::min(at.x(), m_client.width() - text.width() - margin)),
            std::max(margin, std::min(at.y(), m_client.height() - text.height() - margin))};
}

bool LabelPlaces::IsFree(const QRect& text) const {
    return std::none_of(m_taken.begin(), m_taken.end(),
                        [&](const QRect& other) { return other.intersects(text); });
}

LabelPlaces::Place LabelPlaces::PlaceLabel(QPoint wanted, QSize text) {
    QRect best(ClampLabelPosition(wanted, text), text);
    // Tries places further down and up in turn, a line apart, until one is free. A full view keeps the first
    // place.
    const int step = text.height() + margin, most = 2 * m_client.height() / std::max(1, step);
    for (int i = 1; i <= most && !IsFree(best); ++i) {
        // The offsets are +1, -1, +2, -2 steps and so on.
        const int offset = (i + 1) / 2 * (i % 2 ? step : -step);
        const QRect next(ClampLabelPosition(wanted + QPoint(0, offset), text), text);
        if (IsFree(next)) best = next;
    }
    m_taken += best;
    // A text that was only pushed inside the view counts as moved too.
    return {best, best.topLeft() != wanted};
}
