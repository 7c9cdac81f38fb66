/*
 * Keeps a list of temporary folders, each with the archive or folder its files came from and the
 * studies found in it. Add makes a folder, Remember ties studies to it, and RemoveUnused drops
 * those that no study in use needs. Remember has to run before RemoveUnused, since a folder
 * without noted studies counts as unused.
 */
#include "browser/files/UnpackedFolders.h"

#include <QDir>
#include <QTemporaryDir>
#include <algorithm>

#include "core/Background.h"
#include "core/Config.h"
#include "core/FolderContents.h"
#include "database/Archive.h"

UnpackedFolders::~UnpackedFolders() {
    for (const Folder& folder : m_folders) DeleteFolder(folder.path, folder.within);
}

QString UnpackedFolders::Add(const QString& origin) {
    const QString within = m_within.isEmpty() ? TConfig::GetInstance()->GetInfo()->TempDir() : m_within;
    QDir().mkpath(within);
    QTemporaryDir made(within + "Unpacked-XXXXXX");  // nobody else can read it
    if (!made.isValid()) return {};
    // Otherwise the folder would be deleted when `made` goes out of scope at the end of this
    // method.
    made.setAutoRemove(false);
    m_folders.append({made.path() + '/', origin, within, {}});
    return m_folders.last().path;
}

// Calls itself for the origin, since an archive can lie in another one: a file "1" from
// "inner.zip", itself out of "disc.zip", becomes "disc.zip/inner.zip/1".
QString UnpackedFolders::PathForPeople(const QString& path) const {
    for (const Folder& folder : m_folders)
        if ((path + '/').startsWith(folder.path))
            return QDir::cleanPath(PathForPeople(folder.origin) + '/' + path.mid(folder.path.size()));
    return path;
}

void UnpackedFolders::Remember(const TArrStudyInfo& studies) {
    for (const TStudyInfo& study : studies)
        for (const TSeriesInfo& series : study.Series)
            for (const TImageInfo& image : series.Images)
                for (Folder& folder : m_folders)
                    if (image.ImgFilename.startsWith(folder.path) &&
                        !folder.studies.contains(study.StudyInstanceUID))
                        folder.studies << study.StudyInstanceUID;
}

void UnpackedFolders::RemoveUnused(const QString& listed) {
    const auto isUsed = [](const QString& study) { return !Archive::Instance().UsesOf(study).isEmpty(); };
    for (auto folder = m_folders.begin(); folder != m_folders.end();) {
        // `listed` is compared as a whole, so it needs the "/" at the end that Add returns.
        if (folder->path == listed || std::any_of(folder->studies.begin(), folder->studies.end(), isUsed)) {
            ++folder;
            continue;
        }
        RunInBackground("UnpackedFolders",
                        [path = folder->path, within = folder->within] { DeleteFolder(path, within); });
        folder = m_folders.erase(folder);
    }
}
