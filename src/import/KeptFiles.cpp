/*
 * Keeps a window's pictures in a locked folder of its own, and finds folders that other windows
 * have left. Folder() makes and locks the folder when it is first needed, and Take moves files
 * into it. Left and TakeLeft go through the neighbouring folders with withFoldersLeft and judge
 * them by their owner file and their oldest picture. PutAside does without the window's folder and
 * moves files into a common one.
 */
#include "import/KeptFiles.h"

#include <QDir>
#include <QUuid>
#include <functional>

#include "core/Logger.h"
#include "platform/SharedUse.h"

namespace {

const QString failedFolder = QStringLiteral("Failed Import/"), openFolder = QStringLiteral("Open Import ");
const QString lockName = QStringLiteral(".lock"), ownerName = QStringLiteral(".patient");

// A taken `a.png` becomes `2-a.png`, then `3-a.png`, so no existing file is overwritten. `folder`
// has to end with "/".
QString freeName(const QString& folder, const QString& name) {
    QString target = folder + name;
    for (int i = 2; QFile::exists(target); ++i) target = folder + QString::number(i) + '-' + name;
    return target;
}

// Calls `use` with each folder whose window no longer exists. The folder is locked meanwhile.
void withFoldersLeft(const QString& place, const std::function<void(QDir folder)>& use) {
    for (const QString& name : QDir(place).entryList({openFolder + '*'}, QDir::Dirs | QDir::NoSymLinks)) {
        const QDir folder(place + name);
        if (SharedUse(folder.filePath(lockName)).BeAlone()) use(folder);
    }
}

QFileInfoList picturesIn(const QDir& folder) {
    // QDir::Time alone puts the newest first. leftIn takes the day from the first entry, which
    // Reversed makes the oldest.
    return folder.entryInfoList(QDir::Files, QDir::Time | QDir::Reversed);
}

void removeEmpty(const QDir& folder) {
    if (!picturesIn(folder).isEmpty()) return;
    // rmdir removes only an empty directory, so the two helper files go first.
    for (const QString& name : {lockName, ownerName}) QFile::remove(folder.filePath(name));
    QDir().rmdir(folder.path());
}

LeftFiles leftIn(const QDir& folder) {
    const QFileInfoList pictures = picturesIn(folder);
    QFile owner(folder.filePath(ownerName));
    const QByteArray whose = owner.open(QIODevice::ReadOnly) ? owner.readAll() : QByteArray();
    return {QString::fromUtf8(whose), pictures.value(0).lastModified().date(), int(pictures.size())};
}

}  // namespace

KeptFiles::KeptFiles(const QString& place) : m_place(QDir(place).absolutePath() + '/') {}

KeptFiles::~KeptFiles() {
    if (!m_folder.isEmpty()) removeEmpty(QDir(m_folder));
}

QString KeptFiles::Folder() {
    if (!m_folder.isEmpty()) return m_folder;
    // The folder is locked before it gets the name by which other windows look for it.
    const QString number = QUuid::createUuid().toString(QUuid::Id128).left(8);
    const QString hidden = m_place + '.' + number, folder = m_place + openFolder + number;
    if (QDir().mkpath(hidden)) {
        m_lock = std::make_unique<SharedUse>(hidden + '/' + lockName);
        if (m_lock->BeAlone() && QDir().rename(hidden, folder)) {
            m_folder = folder + '/';
            // SetOwner returns early when the text equals m_owner. A patient noted before the
            // folder was made is therefore taken out first, and gets written now.
            SetOwner(std::exchange(m_owner, {}));
            return m_folder;
        }
        // The lock object is given up before its file is deleted. m_folder stays empty, so the
        // next call tries again.
        m_lock.reset();
        QFile::remove(hidden + '/' + lockName);
        QDir().rmdir(hidden);
    }
    TLogger::getInstance()->LogError(folder + " cannot be made: pictures stay where they are", "Import");
    return {};
}

QString KeptFiles::Take(const QString& file) {
    const QString folder = Folder();
    if (folder.isEmpty()) return file;
    const QString target = freeName(folder, QFileInfo(file).fileName());
    return QFile::rename(file, target) ? target : file;
}

void KeptFiles::SetOwner(const QString& patient) {
    if (patient == m_owner) return;
    m_owner = patient;
    QFile file(m_folder + ownerName);
    if (!m_folder.isEmpty() && file.open(QIODevice::WriteOnly)) file.write(patient.toUtf8());
}

QList<LeftFiles> KeptFiles::Left() const {
    QList<LeftFiles> left;
    withFoldersLeft(m_place, [&left](const QDir& folder) {
        if (const LeftFiles files = leftIn(folder); files.count > 0) left << files;
    });
    return left;
}

QStringList KeptFiles::TakeLeft(const LeftFiles& of) {
    QStringList files;
    withFoldersLeft(m_place, [&](const QDir& folder) {
        if (!leftIn(folder).IsOfSameImport(of)) return;
        // Take returns the old path when a move fails. Such a picture is not reported, and it
        // keeps its folder from being removed.
        for (const QFileInfo& picture : picturesIn(folder))
            if (const QString file = Take(picture.filePath()); file != picture.filePath()) files << file;
        removeEmpty(folder);
    });
    return files;
}

QString KeptFiles::PutAside(const QString& file) const {
    const QString folder = m_place + failedFolder;
    const QString target = freeName(folder, QFileInfo(file).fileName());
    const bool isMoved = QDir().mkpath(folder) && QFile::rename(file, target);
    TLogger::getInstance()->LogError(
        "Import of " + file + " failed." + (isMoved ? " Moved file into " + folder : QString()), "Import");
    return isMoved ? target : file;
}
