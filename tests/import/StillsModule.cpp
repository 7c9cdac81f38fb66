// Replaces the module that takes still pictures.
#include <QImage>

extern "C" __attribute__((visibility("default"))) void OpenNyCapture(const char16_t* folder) {
    QImage still(8, 6, QImage::Format_RGB32);
    still.fill(Qt::green);
    for (const char* name : {"1.bmp", "2.bmp"}) still.save(QString::fromUtf16(folder) + name);
}
