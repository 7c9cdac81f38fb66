#pragma once

#include <QColor>
#include <QIcon>
#include <QPixmap>
#include <QStringList>

/// A line icon by its file name in resources/icons, without ending: NyIcon("send").
///
/// It is drawn when it is painted: in the text colour of the present style, in its colour for disabled things
/// when disabled, sharp at any size and on any monitor. Nothing is to be done after a change of style.
/// An unknown name gives an icon that draws nothing, and a warning in the log.
///
/// A new icon is one more file in resources/icons: 24 x 24 units, black lines 1.75 wide with round ends.
QIcon NyIcon(const QString& name);

/// The icon in a fixed colour, for signs of messages and marks in tables.
QIcon NyIcon(const QString& name, const QColor& color);

/// `size` in device-independent pixels; the pixmap has that size times the ratio.
QPixmap NyIconPixmap(const QString& name, int size, const QColor& color, qreal devicePixelRatio = 1);

/// The names of all icons, sorted: for the gallery and the tests.
QStringList NyIconNames();
