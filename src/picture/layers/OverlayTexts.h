#pragma once

#include <QColor>
#include <QFont>
#include <QList>
#include <QPoint>
#include <QRect>
#include <QSize>
#include <QString>

#include "picture/ViewState.h"

class QPainter;

/// Size in points of all texts in a view of this size. `ratio`: the view's pixels for one pixel of the
/// desktop, in which the limits of the style are given.
int GetOverlayFontSize(const TextStyle& style, QSize client, double ratio = 1);
/// A font of this size, whatever the scaling of the screen, since views count device pixels.
QFont OverlayFont(int points);

/// The numbers in a text with the decimal separator of the user's locale: "3.5 mm" becomes "3,5 mm".
QString ShownNumbers(QString text);

/// Draws a text with an outline of one pixel, which keeps it readable on any picture. `at` is its upper left
/// corner.
void DrawOutlinedText(QPainter& painter, QPoint at, const QString& text, QColor color = Qt::white,
                      QColor outline = Qt::black);

/// Finds places for the texts beside measurements, so that none covers another or leaves the view.
class LabelPlaces {
public:
    explicit LabelPlaces(QSize client) : m_client(client) {}

    struct Place {
        QRect text;
        bool moved = false;  ///< the text is not where it was wanted
    };
    Place PlaceLabel(QPoint wanted, QSize text);

private:
    QPoint ClampLabelPosition(QPoint at, QSize text) const;
    bool IsFree(const QRect& text) const;

    QSize m_client;
    QList<QRect> m_taken;
};
