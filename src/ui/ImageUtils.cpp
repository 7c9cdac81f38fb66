/*
 * Resizes, greys and saves pictures, and moves old files away. The functions that change a picture
 * work on the caller's QImage: they look for a null picture first, then build a new image and
 * assign it, so its format may change to RGB32 or to 8 bits with a colour table.
 * DrawNoImagePlaceholder hands a real picture on to FitBitmapToSize and draws only the empty case
 * itself.
 */
#include "ui/ImageUtils.h"

#include <QFileInfo>
#include <QPainter>
#include <QSaveFile>

#include "core/FolderContents.h"
#include "ui/language/Language.h"

namespace {

// Integer division picks the source pixel: from 4 columns to 2 it takes 0 and 2, from 2 to 4 it
// takes 0, 0, 1, 1.
QImage nearest(const QImage& source, int width, int height) {
    QImage target(width, height, source.format());
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            target.setPixelColor(x, y,
                                 source.pixelColor(x * source.width() / width, y * source.height() / height));
    return target;
}

}  // namespace

bool ResampleBitmap(QImage& Bitmap, int NewWidth, int NewHeight, int Method) {
    if (Bitmap.isNull()) return false;
    // setPixelColor in nearest does not work on pictures with a colour table, so the format
    // changes first. Transparency is lost.
    Bitmap = Bitmap.convertToFormat(QImage::Format_RGB32);
    Bitmap = Method == 0
                 ? nearest(Bitmap, NewWidth, NewHeight)
                 : Bitmap.scaled(NewWidth, NewHeight, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
    return true;
}

void FitBitmapToSize(QImage& Bitmap, int Width, int Height, const QColor& BackColor, bool DrawFrame) {
    if (Bitmap.isNull()) {
        Bitmap = QImage(200, 200, QImage::Format_RGB32);
        Bitmap.fill(Qt::black);
        return;
    }
    const QImage fitted = Bitmap.scaled(Width, Height, Qt::KeepAspectRatio, Qt::SmoothTransformation);
    Bitmap = QImage(Width, Height, QImage::Format_RGB32);
    Bitmap.fill(BackColor);
    QPainter painter(&Bitmap);
    // 400 x 200 put into 100 x 100 becomes 100 x 50 and starts at y = 25.
    painter.drawImage((Width - fitted.width()) / 2, (Height - fitted.height()) / 2, fitted);
    if (DrawFrame) {
        painter.setPen(Qt::black);
        // The outline reaches one pixel beyond the given width and height, hence the minus 1.
        painter.drawRect(0, 0, Width - 1, Height - 1);
    }
}

void DrawNoImagePlaceholder(QImage& Bitmap, int Width, int Height, const QColor& BackColor, bool DrawFrame) {
    if (!Bitmap.isNull()) return FitBitmapToSize(Bitmap, Width, Height, BackColor, DrawFrame);
    Bitmap = QImage(Width, Height, QImage::Format_RGB32);
    Bitmap.fill(BackColor);
    QPainter painter(&Bitmap);
    painter.setPen(BackColor.lightness() < 128 ? Qt::white : Qt::black);
    painter.drawText(Bitmap.rect(), Qt::AlignCenter, TNyLocalize::Localize("NoImage", "No Image"));
}

bool ConvertTo8BitGray(QImage& Bitmap) {
    // Depth decides, not the colours: a 32-bit picture that looks grey is converted too.
    if (Bitmap.isNull() || Bitmap.depth() < 24) return false;
    const QImage colored = Bitmap.convertToFormat(QImage::Format_RGB32);
    QImage gray(colored.size(), QImage::Format_Indexed8);
    for (int i = 0; i < 256; ++i) gray.setColor(i, qRgb(i, i, i));
    for (int y = 0; y < colored.height(); ++y) {
        const auto* from = reinterpret_cast<const QRgb*>(colored.constScanLine(y));
        uchar* to = gray.scanLine(y);
        // The weights add up to 1, so the result stays within 0 to 255; pure red gives 76.
        for (int x = 0; x < colored.width(); ++x)
            to[x] = uchar(qRound(0.299 * qRed(from[x]) + 0.587 * qGreen(from[x]) + 0.114 * qBlue(from[x])));
    }
    Bitmap = gray;
    return true;
}

bool SaveBitmapAsJpeg(const QImage& Bitmap, const QString& FileName, int Quality) {
    QSaveFile file(FileName);
    // QSaveFile writes to a temporary file and replaces the target in commit(), which is reached
    // only after the picture was written.
    return file.open(QIODevice::WriteOnly) && Bitmap.save(&file, "JPG", Quality) && file.commit();
}

void DeleteFilesOlderThan(const QString& Folder, const QString& Mask, int Days) {
    // Days count, not hours: with 30 days on 31 March the limit is 1 March; a file of that day
    // stays, one of the day before goes.
    const QDate limit = QDate::currentDate().addDays(-Days);
    QStringList entries;
    FindFilesToList(Folder, Mask, entries);
    for (const QString& path : entries) {
        const QFileInfo entry(path);
        if (entry.isFile() && entry.lastModified().date() < limit) DeleteToRecycleBin(path);
    }
}
