/*
 * Exchanges files of the image box for corrected copies by renaming. Each correction has a
 * numbered folder with the copies, the originals put aside and a list of both. TakePlaces writes
 * the list once the copies are flushed, then Move works through it. From then on the files
 * themselves show how far it got, so Undo can go back and Resume can call Move again after an
 * interruption. Resume erases a folder without a list.
 */
#include "database/Correction.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QtConcurrent>
#include <atomic>

#include "core/Error.h"
#include "core/Files.h"
#include "core/FolderContents.h"
#include "core/Logger.h"
#include "core/Workers.h"
#include "database/ImageBox.h"
#include "platform/DurableFiles.h"
#include "platform/Rights.h"

namespace {

const QString runs = QStringLiteral(".modified/");
const QString listName = QStringLiteral("objects.json");

void makeFolder(const QString& folder) {
    if (!Rights::makeFolder(folder)) throw Error(folder + " cannot be made");
}

void rename(const QString& from, const QString& to) {
    if (!DurableFiles::rename(from, to)) throw Error(from + " cannot be moved to " + to);
}

QString folderOf(const QString& file) {
    return QFileInfo(file).path() + '/';
}

// CorrectionNotes returns its notes as objects, too. Their names do not end in .dcm, which keeps
// them out of the lists of places, originals and UIDs.
bool isImage(const QString& file) {
    return file.endsWith(".dcm", Qt::CaseInsensitive);
}

// Removes the folders of the file's series and study when they are empty.
void removeEmptyFolders(const QString& file) {
    QDir series(folderOf(file));
    if (series.isEmpty()) series.remove(".corrected");  // a hidden mark of earlier versions
    const QString study = QFileInfo(series.path()).path();
    // rmdir fails on a folder that still has entries. For a study's note, the first folder is that
    // of the study itself, so the one above it must not be touched.
    if (QDir().rmdir(series.path()) && isImage(file)) QDir().rmdir(study);
}

}  // namespace

Correction::Correction(const QString& box, const QString& folder) : m_box(box), m_folder(folder) {}

// Takes the first free number: with 1 and 3 in use, the folder becomes 2.
Correction::Correction(const ImageBox& box) : m_box(box.folder()) {
    int number = 1;
    while (QFileInfo::exists(m_box + runs + QString::number(number))) ++number;
    m_folder = m_box + runs + QString::number(number) + '/';
    makeFolder(m_folder + "old");
}

void Correction::SaveList() const {
    QJsonArray objects;
    for (const Object& object : m_objects)
        objects << QJsonArray{object.original.mid(m_box.size()), object.copy.mid(m_folder.size()),
                              object.place.mid(m_box.size()), object.changed};
    WriteFile(m_folder + listName,
              QJsonDocument(QJsonObject{{"objects", objects}}).toJson(QJsonDocument::Compact));
    if (!DurableFiles::flush(m_folder + listName) || !DurableFiles::flush(m_folder))
        throw Error(m_folder + " cannot be written");
}

bool Correction::HasList() const {
    return QFileInfo::exists(m_folder + listName);
}

void Correction::ReadList() {
    QFile file(m_folder + listName);
    if (!file.open(QFile::ReadOnly)) throw Error(file.fileName() + ": " + file.errorString());
    // Text that is no JSON gives an empty object and thus no entries, which ends in the error
    // below.
    const QJsonObject list = QJsonDocument::fromJson(file.readAll()).object();
    // An empty name must stay empty. With the folder put before it, it would name the folder
    // itself, and the tests for existing files would succeed.
    const auto in = [](const QString& folder, const QJsonValue& name) {
        return name.toString().isEmpty() ? QString() : folder + name.toString();
    };
    for (const QJsonValue& entry : list["objects"].toArray())
        m_objects << Object{in(m_box, entry[0]), in(m_folder, entry[1]), in(m_box, entry[2]),
                            entry[3].toInteger()};
    if (m_objects.isEmpty()) throw Error(file.fileName() + " cannot be read");
}

void Correction::TakePlaces(const QList<Object>& objects) {
    m_objects = objects;
    std::atomic<bool> isWritten = true;
    QtConcurrent::blockingMap(&PartWorkers(), objects, [&](const Object& object) {
        if (object.copy.isEmpty()) return;
        Rights::closeFile(object.copy);
        if (!DurableFiles::flush(object.copy)) isWritten = false;
    });
    if (!isWritten) throw Error(m_folder + " cannot be written");
    // No file has changed its place before this, so a failure up to here needs no Undo.
    SaveList();
    try {
        Move();
    } catch (const Error&) {
        Undo();
        throw;
    }
}

// Puts the originals aside and the copies into their places. Can be repeated after any interruption.
void Correction::Move() const {
    makeFolder(m_folder + "old");
    // The index is the file's name in "old", so the objects must keep their order from the list to
    // the last step.
    for (qsizetype i = 0; i < m_objects.size(); ++i) {
        const Object& object = m_objects[i];
        // The copy is in its place already.
        if (!object.copy.isEmpty() && !QFileInfo::exists(object.copy)) continue;
        if (QFileInfo::exists(object.original) && !QFileInfo::exists(AsideOf(i)))
            rename(object.original, AsideOf(i));
        if (object.copy.isEmpty()) continue;
        makeFolder(folderOf(object.place));
        // Comes after the original has gone, since both often have the same path. The missing copy
        // then shows a repeated run that this object is done.
        rename(object.copy, object.place);
    }
}

void Correction::Undo() const {
    bool isComplete = true;
    for (qsizetype i = 0; i < m_objects.size(); ++i) {
        const Object& object = m_objects[i];
        const bool isAside = QFileInfo::exists(AsideOf(i));
        // A new object has no original and so nothing aside, yet it has to pass here for its copy
        // to be taken back.
        if (!isAside && !object.original.isEmpty()) continue;
        // The copy can have gone from its place, since a refused import of the same object may have deleted
        // it.
        if (!object.copy.isEmpty() && !QFileInfo::exists(object.copy) && QFileInfo::exists(object.place))
            isComplete &= DurableFiles::rename(object.place, object.copy);
        // The copy has left by now, which frees the path when place and original are the same. The
        // right side of &= is evaluated even after a failure, so the other originals still return.
        isComplete &= !isAside || (Rights::makeFolder(folderOf(object.original)) &&
                                   DurableFiles::rename(AsideOf(i), object.original));
    }
    for (const Object& object : m_objects)
        if (!object.place.isEmpty()) removeEmptyFolders(object.place);
    if (isComplete) return Drop();
    TLogger::getInstance()->LogError(
        "Originals are still in " + m_folder + "; the next start puts them right", "Modify");
}

void Correction::Finish() const {
    for (const Object& object : m_objects) {
        if (!isImage(object.original)) continue;
        QFile::remove(ImageBox::htmlPage(object.original));
        QFile::remove(object.original.chopped(4) + ".bmp");
        if (object.original != object.place) removeEmptyFolders(object.original);
    }
    // The list is deleted first: if the program is killed now, the next start erases the folder without it.
    QFile::remove(m_folder + listName);
    DurableFiles::flush(m_folder);
    Erase();
}

void Correction::Drop() const {
    if (QDir(m_folder + "old").isEmpty()) Erase();
}

void Correction::Erase() const {
    QFile::remove(m_folder + listName);
    DeleteFolder(m_folder, m_box);
    // Succeeds only when no other correction has its folder there.
    QDir(m_box).rmdir(runs.chopped(1));
}

QStringList Correction::Places() const {
    QStringList places;
    for (const Object& object : m_objects)
        if (isImage(object.place)) places << object.place;
    return places;
}

QStringList Correction::Originals() const {
    QStringList originals;
    for (const Object& object : m_objects)
        if (isImage(object.original)) originals << object.original;
    return originals;
}

QStringList Correction::Replaced() const {
    QStringList replaced;
    // Renaming keeps a file's time, so a different one shows that another file had come before the
    // original was put aside. With 5000 noted, a file of 5000 is the one copied, and one of 7000
    // is listed. A time of 0 means that none was noted.
    for (qsizetype i = 0; i < m_objects.size(); ++i)
        if (const QFileInfo aside(AsideOf(i));
            m_objects[i].changed && aside.exists() &&
            aside.lastModified().toMSecsSinceEpoch() != m_objects[i].changed)
            replaced << aside.filePath();
    return replaced;
}

QStringList Correction::OriginalUids() const {
    QStringList uids;
    // UIDs contain dots, so only the last suffix may go: "1.2.3.dcm" gives "1.2.3", where baseName
    // would give "1".
    for (const QString& original : Originals()) uids << QFileInfo(original).completeBaseName();
    return uids;
}

QList<Correction> Correction::Resume(const ImageBox& box) {
    QList<Correction> resumed;
    const QDir folder(box.folder() + runs);
    for (const QString& name : folder.entryList(QDir::Dirs | QDir::NoDotAndDotDot)) {
        Correction correction(box.folder(), folder.filePath(name) + '/');
        // The program was killed before the copies were ready, or after the correction was done.
        if (!correction.HasList()) {
            correction.Erase();
            continue;
        }
        try {
            correction.ReadList();
        } catch (const Error& e) {
            TLogger::getInstance()->LogError(
                e.Message() + ". The originals of a correction stay in " + correction.m_folder, "Modify");
            continue;
        }
        try {
            // Only corrections that get through Move are returned; after a failure the originals
            // go back, and the caller does not learn of that correction.
            correction.Move();
            resumed << correction;
        } catch (const Error& e) {
            TLogger::getInstance()->LogError(e.Message(), "Modify");
            correction.Undo();
        }
    }
    return resumed;
}
