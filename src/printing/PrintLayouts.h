#pragma once

#include <QSizeF>
#include <QString>
#include <QStringList>

/// The number of images on a page: "2x3" means two columns and three rows, each 1 to 7.
struct PrintLayout {
    int columns = 1, rows = 1;

    /// One image for a text that is no layout.
    static PrintLayout Of(const QString& text);
    int ImagesPerPage() const { return columns * rows; }
};
bool IsValidPrintLayout(const QString& text);

/// The user's layouts; the usual ones when the file is missing or holds none.
QStringList LoadPrintLayouts(const QString& file);
/// Writes the layouts sorted, or deletes the file when there are none. Throws Error.
void SavePrintLayouts(const QString& file, QStringList layouts);

/// The film sizes as DICOM printers know them: "14INX17IN", "24CMX30CM", "A4".
const QStringList& FilmSizes();
/// Width and height in inches, upright; an unreadable text gives an empty size.
QSizeF FilmInches(const QString& filmSize);
