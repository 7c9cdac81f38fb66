// While the suite is built: the disc viewer's manual, and the picture that its starter shows.
//
//     make_disc_files MANUAL.html MANUAL.pdf OpeningPicture.h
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
    text.print(&writer);
    return QFile::exists(target);
}

bool writePicture(const QString& target) {
    constexpr int width = 420, height = 96, ground = 0x26;
    QImage picture(width, height, QImage::Format_Grayscale8);
    picture.fill(ground);
    QPainter painter(&picture);
    QFont font("DejaVu Sans");
    const auto write = [&](int pixels, int grey, int top, const QString& text) {
        font.setPixelSize(pixels);
        painter.setFont(font);
        painter.setPen(QColor(grey, grey, grey));
        painter.drawText(QRect(0, top, width, pixels * 2), Qt::AlignCenter, text);
    };
    write(17, 0xF0, 14, "The images are being opened ...");
    write(14, 0xA8, 46, "Die Bilder werden ge\u00f6ffnet ...");
    painter.end();

    QFile file(target);
    if (!file.open(QFile::WriteOnly)) return false;
    file.write(QStringLiteral("constexpr int openingWidth = %1, openingHeight = %2, openingGround = %3;\n"
                              "constexpr unsigned char openingPicture[openingWidth * openingHeight] = {\n")
                   .arg(width)
                   .arg(height)
                   .arg(ground)
                   .toLatin1());
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) file.write(QByteArray::number(picture.constScanLine(y)[x]) + ',');
        file.write("\n");
    }
    return file.write("};\n") > 0;
}

}  // namespace

int main(int argc, char** argv) {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QGuiApplication application(argc, argv);
    const QStringList files = application.arguments().mid(1);
    return files.size() == 3 && writeManual(files[0], files[1]) && writePicture(files[2]) ? 0 : 1;
}
