// Replaces the library of the dictation program, and writes a line for each call into a file.
#include <QFile>
#include <QStringList>

#define EXPORT extern "C" __attribute__((visibility("default")))

namespace {

bool note(const QString& what, const char16_t* first, const char16_t* second) {
    QFile file(qEnvironmentVariable("TESSARO_ROOT") + "/dictated");
    const QByteArray line =
        QStringList{what, QString::fromUtf16(first), QString::fromUtf16(second)}.join('\t').toUtf8() + '\n';
    return file.open(QFile::Append) && file.write(line) == line.size();
}

}  // namespace

EXPORT bool checkNCHDictation(char16_t* file, int) {
    *file = u'D';
    return true;
}
EXPORT bool activateNCHDictation(const char16_t* file, const char16_t* text) {
    return note("activate", file, text);
}
EXPORT bool newDictate(const char16_t* name, const char16_t* text) {
    if (QString::fromUtf16(name).startsWith("refused")) return false;
    return note("new", name, text);
}
EXPORT bool setDictateData(const char16_t* tag, const char16_t* value, const char16_t*) {
    return note("set", tag, value);
}
