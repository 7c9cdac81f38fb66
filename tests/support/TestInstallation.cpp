/*
 * Points TESSARO_ROOT at a new temporary folder and, on destruction, puts back the value read
 * before.
 */
#include "support/TestInstallation.h"

#include <sys/stat.h>

#include <stdexcept>

TestInstallation::TestInstallation() : m_before(qgetenv("TESSARO_ROOT")) {
    if (!m_folder.isValid()) throw std::runtime_error(m_folder.errorString().toStdString());
    qputenv("TESSARO_ROOT", m_folder.path().toUtf8());
    umask(022);  // the usual umask, whatever the caller has
}

TestInstallation::~TestInstallation() {
    // qgetenv gives an empty array for an unset variable and for an empty one, so both end up
    // unset.
    if (m_before.isEmpty())
        qunsetenv("TESSARO_ROOT");
    else
        qputenv("TESSARO_ROOT", m_before);
}

QString TestInstallation::path(const QString& name) const {
    return name.isEmpty() ? m_folder.path() : m_folder.filePath(name);
}
