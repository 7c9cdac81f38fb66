/*
 * Lists the picture files of one folder on a timer and emits Arrived for those whose age and size
 * have settled. The map m_files carries what is known of each file from one look to the next: how
 * it was last seen, how it was last reported and whether it is held. Start empties this state,
 * while Stop and Continue keep it.
 */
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
    Stop();
    m_files.clear();
    m_isHolding = false;
    // Cleared before the checks, so that Continue() and ListFiles() do nothing when no usable
    // folder is given.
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
    if (m_folder.isEmpty()) return;
    QMap<QString, File> present;
    for (const QFileInfo& info : QDir(m_folder).entryInfoList(QDir::Files)) {
        if (!PictureEndings().contains(info.suffix().toLower())) continue;
        const QString file = info.absoluteFilePath();
        // Known files keep their state, and new ones take over the current holding. Building a new
        // map also forgets files that are gone.
        present[file] = m_files.value(file, {.isHeld = m_isHolding});
    }
    m_files = present;
}

void ScanFolder::HoldNewFiles(bool isOn) {
    // Listed before the switch, so that files already there still get the former setting.
    ListFiles();
    m_isHolding = isOn;
}

void ScanFolder::Release() {
    for (File& file : m_files) file.isHeld = false;
}

QStringList ScanFolder::Expected() const {
    QStringList files = m_files.keys();
    files.removeIf([this](const QString& file) {
        // Leaves out files that are held, that were reported before, or that are empty or gone by
        // now.
        return m_files[file].isHeld || m_files[file].told != TFileAge() || GetFileSizeByName(file) <= 0;
    });
    return files;
}

void ScanFolder::Look() {
    ListFiles();
    QStringList complete;
    for (auto file = m_files.begin(); file != m_files.end(); ++file) {
        // A new file has an empty `before`, so its first look never reports it; with a look every
        // two seconds, that takes until the second. A file that was reported and then overwritten
        // differs from `told` and is reported once more when it has settled.
        const TFileAge age = ComputeFileAge(file.key()), before = std::exchange(file->seen, age);
        if (age.Size > 0 && before == age && file->told != age && !file->isHeld) complete << file.key();
    }
    // Sorts by age, which is the order of scanning. Files of the same age stay sorted by name.
    std::stable_sort(complete.begin(), complete.end(), [this](const QString& a, const QString& b) {
        return m_files[a].seen.Modified < m_files[b].seen.Modified;
    });
    for (const QString& file : std::as_const(complete)) {
        // Noted before the signal, so that a receiver asking Expected() no longer finds this file,
        // but still finds the ones that follow in the list.
        m_files[file].told = m_files[file].seen;
        emit Arrived(file);
        if (!QFile::exists(file)) m_files.remove(file);  // the next picture can have its name
    }
    emit Looked();
}
