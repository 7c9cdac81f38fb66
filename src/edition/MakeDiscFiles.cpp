// Runs while the suite is built. Makes the disc viewer's manual, and the pictures that its starter shows.
//
//     make_disc_files MANUAL.html MANUAL.pdf StarterPictures.h
#include <QFile>
#include <QGuiApplication>
#include <QImage>
#include <QPageLayout>
#include <QPainter>
#include <QPdfWriter>
#include <QTextDocument>

namespace {

bool writeManual(const QString& page, const QString& target) {
    QFile source(page);
    if (!source.open(QFile::ReadOnly)) return false;
    QPdfWriter writer(target);
    writer.setTitle("Pellam");
    writer.setPageLayout(QPageLayout(QPageSize(QPageSize::A4), QPageLayout::Portrait,
                                     QMarginsF(18, 16, 18, 16), QPageLayout::Millimeter));
    QTextDocument text;
    text.setDefaultFont(QFont("DejaVu Sans", 9));
    text.setHtml(QString::fromUtf8(source.readAll()));
    // The document has no page size of its own, so print() breaks it into pages that fit the
    // writer. The page layout must be set before this.
    text.print(&writer);
    return QFile::exists(target);
}

// These values also go into the generated header, where the starter takes the size and background
// of its window from them.
constexpr int width = 420, height = 96, ground = 0x26;

// Makes a picture with these lines of text, English first. Returns it as the C++ code of an array of greys.
QByteArray picture(const char* name, const QStringList& english, const QStringList& german) {
    QImage picture(width, height, QImage::Format_Grayscale8);
    picture.fill(ground);
    QPainter painter(&picture);
    QFont font("DejaVu Sans");
    // More than two lines are set smaller and closer. The opening picture has 2 lines, so the text
    // starts at (96 - 2 * 28) / 2 = 20; the failure picture has 4, so it starts at (96 - 4 * 20) /
    // 2 = 8.
    const int lines = int(english.size() + german.size()), distance = lines > 2 ? 20 : 28;
    font.setPixelSize(lines > 2 ? 13 : 16);
    painter.setFont(font);
    int top = (height - lines * distance) / 2;
    // Moves `top` on with each line, so the second call continues below the first. The order of
    // the calls is the order in the picture.
    const auto write = [&](const QStringList& texts, int grey) {
        painter.setPen(QColor(grey, grey, grey));
        for (const QString& text : texts) {
            painter.drawText(QRect(0, top, width, distance), Qt::AlignCenter, text);
            top += distance;
        }
    };
    write(english, 0xF0);
    write(german, 0xA8);
    // Ends the drawing before the pixels are read below.
    painter.end();

    QByteArray code = "constexpr unsigned char " + QByteArray(name) + "[openingWidth * openingHeight] = {\n";
    for (int y = 0; y < height; ++y) {
        // Goes through constScanLine() because QImage may pad its rows to a multiple of 4 bytes,
        // and padding must not get into the array. The comma after the last number is allowed in
        // C++.
        for (int x = 0; x < width; ++x) code += QByteArray::number(picture.constScanLine(y)[x]) + ',';
        code += '\n';
    }
    return code + "};\n";
}

bool writePictures(const QString& target) {
    // The constants come first, since the arrays after them use openingWidth and openingHeight for
    // their size.
    const QByteArray code =
        QStringLiteral("constexpr int openingWidth = %1, openingHeight = %2, openingGround = %3;\n")
            .arg(width)
            .arg(height)
            .arg(ground)
            .toLatin1() +
        picture("openingPicture", {"The images are being opened ..."},
                {"Die Bilder werden ge\u00f6ffnet ..."}) +
        picture("failurePicture",
                {"This viewer does not run on your computer.", "Other viewers open the file DICOMDIR."},
                {"Dieses Programm l\u00e4uft auf Ihrem Rechner nicht.",
                 "Andere Programme \u00f6ffnen die Datei DICOMDIR."});
    QFile file(target);
    // A file written only in part also counts as a failure.
    return file.open(QFile::WriteOnly) && file.write(code) == code.size();
}

}  // namespace

int main(int argc, char** argv) {
    // Must be set before the application object exists, which chooses its platform when it is
    // made. The build then needs no display, while the application is still there for the fonts.
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QGuiApplication application(argc, argv);
    const QStringList files = application.arguments().mid(1);
    // Stops at the first failure, so without a manual no pictures are written. A wrong number of
    // parameters also gives the exit code 1, which a build can notice.
    return files.size() == 3 && writeManual(files[0], files[1]) && writePictures(files[2]) ? 0 : 1;
}
