#pragma once

#include <QList>
#include <QTextCharFormat>

/// A piece of a letter: text in one format, or a picture.
struct LetterPart {
    QString text;  ///< "\n" ends a paragraph, U+2028 a line
    QTextCharFormat look;
    QString picture;  ///< content id that the picture has in the mail
};
using Letter = QList<LetterPart>;

/// Returns what can be read on an HTML page from outside: its text, the formats that change what it says, and
/// the mail's own pictures. Nothing else of the page is kept, so that no page can block a window. Empty when
/// there is nothing to read. Any thread; the time grows only with the length.
Letter ReadPage(const QString& page);
