#include "database/Regeneration.h"

#include <QDir>
#include <QDirIterator>
#include <QTimer>

#include "core/Background.h"
#include "core/Logger.h"
#include "database/HeaderClass.h"
#include "database/ImageBox.h"
#include "database/SQLiteConnection.h"
#include "dicom/Uids.h"

namespace {

const char* const source = "DBREGENERATOR";

void log(const QString& text) {
    TLogger::getInstance()->Log(LOG_DEBUG, source, text);
}

/// A file that does not lie where its UIDs say goes there, never over another one.
QString putRight(const QString& file, const TStudyInfo& study, const QString& box) {
    const TSeriesInfo& series = study.Series.first();
    const QString place =
        ImageBox(box).imageFile(study.StudyInstanceUID, series.SerInstUID, series.Images.first().SopInstUID);
    if (place.isEmpty() || place == file) return place;
    if (QFileInfo::exists(place)) {
        log(file + " is another copy of " + place);
        return place;
    }
    return QDir().mkpath(QFileInfo(place).path()) && QFile::rename(file, place) ? place : QString();
}

}  // namespace

Regeneration::Regeneration(QObject* parent)
    : QObject(parent), m_cancelled(std::make_shared<std::atomic<bool>>(false)) {}

Regeneration::~Regeneration() {
    *m_cancelled = true;
}

void Regeneration::Start() {
    m_box = TSQLiteConnection::GetInstance()->ImageBoxDir();
    RunInBackground(
        this, [box = m_box] { return ListFolders(box); },
        [this](const QList<Folder>& folders) { Listed(folders); });
}

void Regeneration::Cancel() {
    *m_cancelled = true;
}

QList<Regeneration::Folder> Regeneration::ListFolders(const QString& box) {
    const auto count = [](const QString& path, QDirIterator::IteratorFlags flags) {
        int files = 0;
        for (QDirIterator entries(path, {"*.dcm"}, QDir::Files, flags); entries.hasNext(); ++files)
            entries.next();
        return files;
    };
    QList<Folder> folders;
    if (const int loose = count(box, QDirIterator::NoIteratorFlags)) folders.append({box, loose});
    // Names that begin with "." are no studies, and hidden.
    for (const QString& name : QDir(box).entryList(QDir::Dirs | QDir::NoDotAndDotDot))
        if (const int files = count(box + name, QDirIterator::Subdirectories))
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

Regeneration::Content Regeneration::Read(const QStringList& files, const QString& box,
                                         const std::atomic<bool>& cancelled) {
    Content content;
    const THeaderClass headers;
    for (const QString& file : files) {
        if (cancelled) return {};
        PlacedFile object;
        const bool isRead = headers.ReadObjectHeader(file, object.study);
        if (isRead) object.path = putRight(file, object.study, box);
        if (object.path.isEmpty()) {
            content.failed << file;
            continue;
        }
        object.source = object.path;
        content.objects << object;
    }
    return content;
}

void Regeneration::ReadNext() {
    if (*m_cancelled) return End(Cancelled);
    emit Progress(m_done, m_all);
    if (m_next == m_folders.size()) return ReadFailedAgain();
    const Folder folder = m_folders[m_next++];
    const auto read = [folder, box = m_box, cancelled = m_cancelled] {
        QStringList files;
        QDirIterator entries(
            folder.path, {"*.dcm"}, QDir::Files,
            folder.path == box ? QDirIterator::NoIteratorFlags : QDirIterator::Subdirectories);
        while (entries.hasNext()) files << entries.next();
        return Read(files, box, *cancelled);
    };
    RunInBackground(this, read, [this](const Content& content) { FolderRead(content); });
}

void Regeneration::FolderRead(const Content& content) {
    if (*m_cancelled) return End(Cancelled);
    const Folder& folder = m_folders[m_next - 1];
    m_done += folder.files;
    m_failed << content.failed;
    Enter(content.objects, QDir(folder.path).dirName());
    ReadNext();
}

/// `study`: the folder's own one, which may hold rows of files that have gone.
void Regeneration::Enter(const QList<PlacedFile>& objects, const QString& study) {
    QMap<QString, QList<PlacedFile>> studies;
    if (IsValidUID(study)) studies[study];
    for (const PlacedFile& object : objects) studies[object.study.StudyInstanceUID] << object;
    for (auto it = studies.cbegin(); it != studies.cend(); ++it) {
        m_seen.insert(it.key());
        try {
            TSQLiteConnection::GetInstance()->RenewStudy(it.key(), it.value());
        } catch (const std::exception& e) {
            TLogger::getInstance()->LogException(source, e, it.key());
            for (const PlacedFile& object : it.value()) m_failed << object.path;
        }
    }
}

void Regeneration::ReadFailedAgain() {
    if (m_failed.isEmpty()) return FailedRead({});
    const QStringList files = std::exchange(m_failed, {});
    for (const QString& file : files)
        TLogger::getInstance()->LogError("File " + file + " was not reimported.", source);
    log("Second re-import atempt.");
    RunInBackground(
        this, [files, box = m_box, cancelled = m_cancelled] { return Read(files, box, *cancelled); },
        [this](const Content& content) { FailedRead(content); });
}

void Regeneration::FailedRead(const Content& content) {
    m_failed << content.failed;
    Enter(content.objects, {});
    for (const QString& file : std::as_const(m_failed)) log("Re-import failed again. " + file);
    for (const QString& study : TSQLiteConnection::GetInstance()->ORMCache().KVListStudy.keys())
        if (!m_seen.contains(study)) m_lost << study;
    RemoveLostStudies();
}

void Regeneration::RemoveLostStudies() {
    if (*m_cancelled) return End(Cancelled);
    if (m_lost.isEmpty()) {
        log("Database regeneration finished.");
        log(QString::number(m_done) + " items reimported.");
        return End(Done);
    }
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
