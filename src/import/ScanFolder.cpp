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
    m_held.clear();
    m_isHolding = false;
    m_folder.clear();
    if (folder.isEmpty()) return;
    if (!SafeDirectoryExists(folder))
        return TLogger::getInstance()->Log(LOG_WARNING, "Import",
                                           "The defined image scan folder [" + folder + "] does not exist.");
    m_folder = QDir(folder).absolutePath() + '/';
    Continue();
}

void ScanFolder::Continue() {
    if (!m_folder.isEmpty()) m_timer.start();
}

void ScanFolder::ListFiles() {
    QMap<QString, TFileAge> present;
    for (const QFileInfo& info : QDir(m_folder).entryInfoList(QDir::Files)) {
        if (!PictureEndings().contains(info.suffix().toLower())) continue;
        const QString file = info.absoluteFilePath();
        if (m_isHolding && !m_seen.contains(file)) m_held << file;
        present[file] = m_seen.value(file);
    }
    m_seen = present;
}

void ScanFolder::HoldNewFiles(bool isOn) {
    if (!m_folder.isEmpty()) ListFiles();
    m_isHolding = isOn;
}

bool ScanFolder::IsExpecting() const {
    return std::any_of(m_seen.keyBegin(), m_seen.keyEnd(), [this](const QString& file) {
        return !m_held.contains(file) && !m_told.contains(file) && GetFileSizeByName(file) > 0;
    });
}

void ScanFolder::Look() {
    ListFiles();
    QStringList complete;
    for (auto file = m_seen.begin(); file != m_seen.end(); ++file) {
        const TFileAge age = ComputeFileAge(file.key()), before = std::exchange(*file, age);
        if (age.Size > 0 && before == age && m_told.value(file.key()) != age && !m_held.contains(file.key()))
            complete << file.key();
    }
    // Sorts by age, which is the order of scanning. Files of the same age stay sorted by name.
    std::stable_sort(complete.begin(), complete.end(), [this](const QString& a, const QString& b) {
        return m_seen[a].Modified < m_seen[b].Modified;
    });
    m_told.removeIf([this](auto told) { return !m_seen.contains(told.key()); });
    for (const QString& file : std::as_const(complete)) {
        m_told[file] = m_seen[file];
        emit Arrived(file);
    }
    emit Looked();
}
