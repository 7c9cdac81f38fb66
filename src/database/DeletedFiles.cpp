/*
 * Moves files out of the image box into a folder that belongs to one DeletedFiles object, so that
 * a deletion can be undone while its transaction is open. Calls of take record the moves;
 * eraseAfterCommit hands the folder to a worker and forgets them, and the destructor puts back
 * what is still recorded. Folders that outlive their process are noticed by anyIn and sorted out
 * by settle, file by file.
 */
#include "database/DeletedFiles.h"

#include <QDir>
#include <QFileInfo>
#include <QUuid>

#include "core/Background.h"
#include "core/FolderContents.h"
#include "core/Logger.h"
#include "database/ImageBox.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/Tags.h"
#include "platform/Rights.h"

namespace {

QString asideFolder(const QString& boxFolder) {
    return boxFolder + ".deleted/";
}

// The worker gets copies of both paths and of the callback, so the DeletedFiles object may be gone
// before it runs.
void eraseInBackground(const QString& folder, const QString& boxFolder, std::function<void()> then = {}) {
    RunInBackground("DeletedFiles", [=] {
        DeleteFolder(folder, asideFolder(boxFolder));
        if (then) then();
    });
}

bool moveTo(const QString& from, const QString& to) {
    return Rights::makeFolder(QFileInfo(to).path()) && QDir().rename(from, to);
}

// Moves a file or folder back. New files that have arrived in its place meanwhile stay.
bool putBack(const QString& from, const QString& to) {
    if (!QFileInfo::exists(to)) return moveTo(from, to);
    if (!QFileInfo(from).isDir()) return QFile::remove(from);
    bool complete = true;
    // A folder whose place is taken again is merged entry by entry, and one failure does not stop
    // the others.
    for (const QString& name : QDir(from).entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot))
        complete &= putBack(from + '/' + name, to + '/' + name);
    return complete;
}

}  // namespace

DeletedFiles::DeletedFiles(const ImageBox& box)
    : m_boxFolder(box.folder()),
      m_folder(asideFolder(m_boxFolder) + QUuid::createUuid().toString(QUuid::WithoutBraces) + '/') {}

DeletedFiles::~DeletedFiles() {
    bool complete = true;
    for (const Moved& moved : std::as_const(m_moved)) {
        if (putBack(moved.to, moved.from)) continue;
        // The run folder is then not erased, so settle can still find the file in it.
        complete = false;
        TLogger::getInstance()->LogError("Could not be put back before the next start: " + moved.to,
                                         "DeletedFiles");
    }
    if (!m_moved.isEmpty() && complete) eraseInBackground(m_folder, m_boxFolder);
}

bool DeletedFiles::take(const QString& path) {
    if (path.size() <= m_boxFolder.size() || !path.startsWith(m_boxFolder)) return false;
    // With a trailing slash left on, moveTo would create the target itself as the parent folder
    // and the rename would fail. In the box "/img/", "/img/s1/" becomes "s1" in the run folder.
    const QString from = QDir::cleanPath(path);
    if (!QFileInfo::exists(from)) return true;
    const QString to = m_folder + from.mid(m_boxFolder.size());
    if (!moveTo(from, to)) return false;
    m_moved.append({from, to});
    return true;
}

void DeletedFiles::eraseAfterCommit(std::function<void()> then) {
    if (!m_moved.isEmpty()) eraseInBackground(m_folder, m_boxFolder, std::move(then));
    m_moved.clear();
}

bool DeletedFiles::anyIn(const ImageBox& box) {
    // An empty box folder would otherwise mean ".deleted/" in the working directory.
    return !box.folder().isEmpty() && QFileInfo(asideFolder(box.folder())).isDir() &&
           !QDir(asideFolder(box.folder())).isEmpty(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot);
}

void DeletedFiles::settle(const ImageBox& box,
                          const std::function<bool(const QString& study, const QString& sop)>& isRegistered) {
    const QString aside = asideFolder(box.folder());
    for (const QString& run : QDir(aside).entryList(QDir::Dirs | QDir::Hidden | QDir::NoDotAndDotDot)) {
        const QString runFolder = aside + run + '/';
        bool complete = true;
        QStringList files;
        ScanSubFolder(runFolder, "*.*", files);
        for (const QString& file : std::as_const(files)) {
            const QString place = box.folder() + file.mid(runFolder.size());
            const ImageBox::Uids uids = box.uidsOf(place);
            const QString sop =
                uids.sop.isEmpty()  // a presentation state in the study's folder, whose name is no UID
                    ? TdcmHdrObj(file).ReadTagValue(Tag::SOPInstanceUID)
                    : uids.sop;
            if (isRegistered(uids.study, sop)) complete &= putBack(file, place);
        }
        // Unregistered files vanish with the run folder. It stays for another try if a registered
        // file could not go back.
        if (complete) eraseInBackground(runFolder, box.folder());
    }
}
