/*
 * Rebuilds the study rows of the database from the DICOM files in the image box. Start lists the
 * folders, then ReadNext, ReadFolder and FolderRead take one folder per round: a background task
 * reads the headers, and Enter renews the rows of the studies found. Failed files get a second
 * attempt, after which RemoveLostStudies renews, with no files, the studies that neither a folder
 * nor a header named. m_seen collects the study UIDs met on the way, so this last step must come
 * after all folders. Cancel takes effect between steps, and End emits Finished.
 */
#include "database/Regeneration.h"

#include <QDir>
#include <QDirIterator>
#include <QTimer>

#include "codec/FileStructure.h"
#include "core/Background.h"
#include "core/Logger.h"
#include "database/Archive.h"
#include "database/HeaderClass.h"
#include "database/ImageBox.h"
#include "database/PartialStudies.h"
#include "database/SQLiteConnection.h"
#include "dicom/Uids.h"
#include "platform/Rights.h"

namespace {

const char* const source = "DBREGENERATOR";

void log(const QString& text) {
    TLogger::getInstance()->Log(LOG_DEBUG, source, text);
}

QStringList filesIn(const QString& folder, bool recursive) {
    QStringList files;
    QDirIterator entries(folder, {"*.dcm"}, QDir::Files,
                         recursive ? QDirIterator::Subdirectories : QDirIterator::NoIteratorFlags);
    while (entries.hasNext()) files << entries.next();
    return files;
}

// Moves a file to the place that its UIDs name, never over another one, and returns that place.
QString putRight(const QString& file, const TStudyInfo& study, const QString& box) {
    // The header must have been read successfully before, as first() needs at least one series
    // with one image.
    const TSeriesInfo& series = study.Series.first();
    const QString place =
        ImageBox(box).imageFile(study.StudyInstanceUID, series.SerInstUID, series.Images.first().SopInstUID);
    // An empty result makes Read count the file as failed. When another copy holds the place, this
    // file stays where it is, and its object goes on under the path of that copy.
    if (place.isEmpty() || place == file) return place;
    if (QFileInfo::exists(place)) {
        log(file + " is another copy of " + place);
        return place;
    }
    return Rights::makeFolder(QFileInfo(place).path()) && QFile::rename(file, place) ? place : QString();
}

}  // namespace

Regeneration::Regeneration(QObject* parent) : QObject(parent) {}

void Regeneration::Start() {
    m_box = TSQLiteConnection::GetInstance()->ImageBoxDir();
    // The background tasks get copies of m_box, so that they touch no member from their thread.
    RunInBackground(
        this, [box = m_box] { return ListFolders(box); },
        [this](const auto& folders) { Listed(folders.ValueOr()); });
}

void Regeneration::Cancel() {
    // Only sets a flag. A folder that is being read is still entered before ReadNext looks at the
    // flag, and RemoveLostStudies looks at it before each study.
    m_cancelled = true;
}

QList<Regeneration::Folder> Regeneration::ListFolders(const QString& box) {
    QList<Folder> folders;
    // Loose files form an entry of their own under the path of the box. With 2 of them in /box/
    // and 5 files below /box/1.2.3, the list is {/box/, 2} and {/box/1.2.3/, 5}. The path of the
    // box must end with a slash for this.
    if (const int loose = int(filesIn(box, false).size())) folders.append({box, loose});
    // Folders whose names begin with "." are no studies. They are hidden, so entryList leaves them out.
    for (const QString& name : QDir(box).entryList(QDir::Dirs | QDir::NoDotAndDotDot))
        if (const int files = int(filesIn(box + name, true).size()))
            folders.append({box + name + '/', files});
    return folders;
}

void Regeneration::Listed(const QList<Folder>& folders) {
    if (folders.isEmpty()) {
        TLogger::getInstance()->LogError(
            "No data found in (" + m_box +
                "). Either the Imagebox is empty or the path is not set correctly in the Steward.",
            source);
        return End(NoFiles);
    }
    m_folders = folders;
    for (const Folder& folder : folders) m_all += folder.files;
    ReadNext();
}

Regeneration::Content Regeneration::Read(const QStringList& files, const QString& box) {
    Content content;
    const THeaderClass headers;
    for (const QString& file : files) {
        PlacedFile object;
        const bool isRead = headers.ReadObjectHeader(file, object.study);
        if (isRead) object.path = putRight(file, object.study, box);
        if (object.path.isEmpty()) {
            content.failed << file;
            continue;
        }
        // Source and path are equal, as there is nothing left to copy.
        object.source = object.path;
        const std::string missing = FileStructure::missingPart(object.path.toStdString());
        if (!missing.empty()) {
            TLogger::getInstance()->LogError(object.path + ": " + QString::fromStdString(missing), source);
            content.cutOff << object.path;
        }
        content.objects << object;
    }
    return content;
}

void Regeneration::ReadNext() {
    if (m_cancelled) return End(Cancelled);
    emit Progress(m_done, m_all);
    if (m_next == m_folders.size()) return ReadFailedAgain();
    // m_next moves on before the folder is read, so FolderRead finds its folder at m_next - 1.
    const QString folder = m_folders[m_next++].path;
    // Loose files belong to no single study, so BeforeStudy is not called for the box itself.
    if (!BeforeStudy || folder == m_box) return ReadFolder(folder);
    BeforeStudy(QDir(folder).dirName(), [this, folder] { ReadFolder(folder); });
}

void Regeneration::ReadFolder(const QString& path) {
    // The box itself is searched without its subfolders, or the files of all studies would be read
    // along with the loose ones.
    const auto read = [path, box = m_box] { return Read(filesIn(path, path != box), box); };
    RunInBackground(this, read, [this, path](const auto& content) {
        if (content) return FolderRead(*content);
        m_seen.insert(QDir(path).dirName());  // so that its rows stay as they are
        ReadNext();
    });
}

// Read goes by the headers, so a file that names another study may be moved there and is still in
// the result.
QList<PlacedFile> Regeneration::ReadStudy(const ImageBox& box, const QString& studyUid) {
    return Read(filesIn(box.studyFolder(studyUid), true), box.folder()).objects;
}

void Regeneration::FolderRead(const Content& content) {
    const Folder& folder = m_folders[m_next - 1];
    // Adds the count from the listing, not that of the files just read, so that it fits m_all even
    // when the folder has changed since.
    m_done += folder.files;
    m_failed << content.failed;
    NoteCutOff(content.cutOff);
    Enter(content.objects, QDir(folder.path).dirName());
    ReadNext();
}

// The studies of files that are cut off count as incomplete until whole copies come.
void Regeneration::NoteCutOff(const QStringList& files) {
    m_cutOff << files;
    if (!Archive::Instance().IsOpen()) return;
    for (const QString& file : files)
        Archive::Instance().Parts()->AddCutOff(ImageBox(m_box).uidsOf(file).study, file);
}

// Makes the rows of the objects' studies anew, and those of `study`, whose files may all have gone.
void Regeneration::Enter(const QList<PlacedFile>& objects, const QString& study) {
    // Grouped by the UID in each header, as a folder can hold files of several studies.
    QMap<QString, QList<PlacedFile>> studies;
    // Indexing alone makes an entry with an empty list, so RenewStudy is called for a study
    // without files, too.
    if (IsValidUID(study)) studies[study];
    for (const PlacedFile& object : objects) studies[object.study.StudyInstanceUID] << object;
    for (auto it = studies.cbegin(); it != studies.cend(); ++it) {
        m_seen.insert(it.key());
        try {
            TSQLiteConnection::GetInstance()->RenewStudy(it.key(), it.value());
        } catch (const std::exception& e) {
            // The failure of one study does not stop the others. Its files join m_failed, which
            // gives them a second attempt if this happens in the first pass.
            TLogger::getInstance()->LogException(source, e, it.key());
            for (const PlacedFile& object : it.value()) m_failed << object.path;
        }
    }
}

void Regeneration::ReadFailedAgain() {
    if (m_failed.isEmpty()) return FailedRead({});
    // Empties m_failed, so that afterwards it holds only what fails in the second attempt.
    const QStringList files = std::exchange(m_failed, {});
    for (const QString& file : files)
        TLogger::getInstance()->LogError("File " + file + " was not reimported.", source);
    log("Second re-import atempt.");
    RunInBackground(
        this, [files, box = m_box] { return Read(files, box); },
        [this](const auto& content) { FailedRead(content.ValueOr()); });
}

void Regeneration::FailedRead(const Content& content) {
    m_failed << content.failed;
    NoteCutOff(content.cutOff);
    Enter(content.objects, {});
    for (const QString& file : std::as_const(m_failed)) log("Re-import failed again. " + file);
    // m_seen also has the studies whose rows could not be renewed, so these do not count as lost.
    for (const QString& study : TSQLiteConnection::GetInstance()->ORMCache().KVListStudy.keys())
        if (!m_seen.contains(study)) m_lost << study;
    RemoveLostStudies();
}

void Regeneration::RemoveLostStudies() {
    if (m_cancelled) return End(Cancelled);
    if (m_lost.isEmpty()) {
        log("Database regeneration finished.");
        log(QString::number(m_done) + " items reimported.");
        return End(Done);
    }
    // One study is done per turn of the event loop, so that a Cancel can come in between.
    Enter({}, m_lost.takeFirst());
    QTimer::singleShot(0, this, &Regeneration::RemoveLostStudies);
}

void Regeneration::End(Outcome outcome) {
    if (outcome == Cancelled) {
        log("Database regeneration aborted by user.");
        log(QString("%1 of %2 images processed.").arg(m_done).arg(m_all));
    }
    emit Finished(outcome);
}
