/*
 * Finds the file of a module, loads it with dlopen, and reads version text from an ELF file
 * without running any of it. The constructor settles the path once through find(). load() turns
 * that path into a handle, and resolve() asks this handle through address(), so it gives null
 * until load() has succeeded. versionValues() needs no object: it walks the section table of the
 * file that it is given.
 */
#include "platform/Module.h"

#include <dlfcn.h>
#include <elf.h>

#include <QFile>
#include <QFileInfo>
#include <cstring>

#include "platform/Folders.h"

namespace {

constexpr char versionSection[] = "veltmark.version";
constexpr qint64 longestVersionSection = 65536;

template <class T>
bool readAt(QFile& file, quint64 position, T* record) {
    return file.seek(qint64(position)) && file.read(reinterpret_cast<char*>(record), sizeof(T)) == sizeof(T);
}

// The size stands in the file itself and can be any number, so `limit` bounds what is read into
// memory.
QByteArray bytesOf(QFile& file, const Elf64_Shdr& section, qint64 limit) {
    return file.seek(qint64(section.sh_offset)) ? file.read(std::min<qint64>(qint64(section.sh_size), limit))
                                                : QByteArray();
}

// The content of a named section of an ELF file; empty when the file is none or has no such section.
QByteArray sectionOf(QFile& file, const char* name) {
    Elf64_Ehdr header;
    if (!readAt(file, 0, &header) || std::memcmp(header.e_ident, ELFMAG, SELFMAG) != 0 ||
        header.e_ident[EI_CLASS] != ELFCLASS64)
        return {};
    const auto section = [&](int index, Elf64_Shdr* out) {
        return readAt(file, header.e_shoff + quint64(index) * header.e_shentsize, out);
    };
    // The names of sections lie in a section of their own, and e_shstrndx is its index. The
    // sh_name of a section is an offset into that table, so the table is read before the search.
    Elf64_Shdr names;
    if (!section(header.e_shstrndx, &names)) return {};
    const QByteArray nameTable = bytesOf(file, names, longestVersionSection);
    for (int index = 0; index < header.e_shnum; ++index) {
        Elf64_Shdr current;
        if (!section(index, &current)) return {};
        if (current.sh_name < quint64(nameTable.size()) && nameTable.mid(current.sh_name).startsWith(name))
            return bytesOf(file, current, longestVersionSection);
    }
    return {};
}

}  // namespace

Module::Module(const QString& name) : m_file(find(name)) {
    if (m_file.isEmpty()) m_error = name + " is missing";
}

// "Win32\X.dll" becomes "X.dll", then "X", and libX.so is looked for beside the program before the
// library folder. An absolute path without a file behind it takes the same way by its last part.
QString Module::find(const QString& name) {
    if (QFileInfo(name).isAbsolute() && QFileInfo(name).isFile()) return name;
    const QString plain = QString(name).replace('\\', '/').section('/', -1);
    const QString stem = plain.endsWith(".dll", Qt::CaseInsensitive) ? plain.chopped(4) : plain;
    if (stem.isEmpty()) return {};
    for (const QString& folder : {Folders::program(), Folders::library()}) {
        const QString file = folder + "lib" + stem + ".so";
        if (QFileInfo(file).isFile()) return file;
    }
    return {};
}

bool Module::load() {
    if (isLoaded()) return true;
    if (m_file.isEmpty()) return false;
    // RTLD_NOW lets a missing symbol fail here instead of at the first call. RTLD_LOCAL keeps the
    // exports out of the symbol search of modules loaded later.
    m_handle = dlopen(QFile::encodeName(m_file), RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
    if (!m_handle) m_error = QString::fromLocal8Bit(dlerror());
    return isLoaded();
}

void* Module::address(const char* name) const {
    return m_handle ? dlsym(m_handle, name) : nullptr;
}

QMap<QString, QString> Module::versionValues(const QString& file) {
    QFile program(file);
    if (!program.open(QFile::ReadOnly)) return {};
    QMap<QString, QString> values;
    const QString text = QString::fromUtf8(sectionOf(program, versionSection)).remove(QChar(0));
    for (const QString& line : text.split('\n')) {
        const qsizetype sign = line.indexOf('=');
        // Only the first "=" divides, so "A=b=c" gives "A" the value "b=c". Lines without a key
        // are left out, and a repeated key keeps its last value.
        if (sign > 0) values.insert(line.left(sign), line.mid(sign + 1));
    }
    return values;
}
