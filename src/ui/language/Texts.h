#pragma once

#include <QString>
#include <QStringList>

/// Prepares texts for widgets, which treat some characters as marks.

/// A caption as plain text: "&Open..." gives "Open", "Black && White" gives "Black & White".
QString WithoutAccessKey(const QString& caption);
/// A text from outside (name, series description) as caption of a menu entry, button or tab.
QString AsCaption(const QString& text);
/// A text from outside, cut to a length that people read. Dots replace the rest.
QString Shortened(const QString& text);
/// A text from outside as tool tip: never read as HTML, and no larger than a screen.
QString ToolTipText(const QString& text);
/// Puts the values in place of "%s" and "%d", one after the other. A mark too many stays, a value too many is
/// left out: the text may come from a language file.
QString FillPlaceholders(const QString& text, const QStringList& values);
