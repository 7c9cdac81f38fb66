#include "import/ScanFolder.h"

#include <QDir>
#include <algorithm>

#include "core/FolderContents.h"
#include "core/Logger.h"
#include "import/StagedFiles.h"

namespace {
constexpr int interval = 2000;
}  // namespace

ScanFolder::ScanFolder(QObject* parent) : QObject(parent) {
    m_timer.setInterval(interval);
    connect(&m_timer, &QTimer::timeout, this, &ScanFolder::Look);
}

void ScanFolder::Start(const QString& folder) {
    m_seen.clear();
    m_told.clear();
    m_folder.clear();
    if (folder.isEmpty()) return;
    if (!SafeDirectoryExists(folder))
        return TLogger::getInstance()->Log(LOG_WARNING, "Import",
                                           "The defined image scan folder [" + folder + "] does not exist.");
    m_folder = QDir(folder).absolutePath() + '/';
    m_timer.start();
}

void ScanFolder::Look() {
    QHash<QString, TFileAge> present;
    QStringList complete;
    for (const QFileInfo& info : QDir(m_folder).entryInfoList(QDir::Files)) {
        if (!PictureEndings().contains(info.suffix().toLower())) continue;
        const QString file = info.absoluteFilePath();
        const TFileAge age = ComputeFileAge(file);
        present[file] = age;
        if (age.Size > 0 && m_seen.value(file) == age && m_told.value(file) != age) complete << file;
    }
    // Sorts by age, which is the order of scanning. Files of the same age stay sorted by name.
    std::stable_sort(complete.begin(), complete.end(), [&present](const QString& a, const QString& b) {
        return present[a].Modified < present[b].Modified;
    });
    m_seen = present;
    m_told.removeIf([&present](auto told) { return !present.contains(told.key()); });
    for (const QString& file : std::as_const(complete)) {
        m_told[file] = present[file];
        emit Arrived(file);
    }
}
