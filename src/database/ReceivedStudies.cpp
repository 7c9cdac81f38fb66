/*
 * Keeps notes as empty files, so that their names and times are all the information there is. Note
 * writes them, Studies and Replacements read them back from the folder, and Forget and Clear
 * remove them. Two sets in memory save work on the disc: one holds the notes written by this
 * object, the other the studies worth searching for replaced files.
 */
#include "database/ReceivedStudies.h"

#include <QDateTime>
#include <QDir>
#include <QFile>
#include <filesystem>

#include "platform/DurableFiles.h"

// A study is noted by its UID, a replaced file by STUDY_SERIES_SOP. The time of a study's note is that of its
// last file.

namespace {

void setTime(const QString& note, std::filesystem::file_time_type time) {
    std::error_code isNoMatter;
    // An error is ignored, so a missing note is neither created nor reported.
    std::filesystem::last_write_time(note.toStdString(), time, isNoMatter);
}

QString folderIn(const ImageBox& box) {
    return box.folder() + ".received/";
}

}  // namespace

bool ReceivedStudies::IsArriving(const ImageBox& box, const QString& study, std::chrono::seconds pause) {
    const QFileInfo note(folderIn(box) + study);
    // The distance counts in both directions, so a note far in the future after a clock change
    // does not make a study arrive endlessly. With a pause of 60 seconds, 59 is arriving and 60 is
    // not.
    return note.isFile() && qAbs(note.lastModified().secsTo(QDateTime::currentDateTime())) < pause.count();
}

void ReceivedStudies::EndArrival(const ImageBox& box, const QString& study) {
    setTime(folderIn(box) + study, std::filesystem::file_time_type::clock::now() - std::chrono::minutes(1));
}

ReceivedStudies::ReceivedStudies(const ImageBox& box) : m_box(box), m_folder(folderIn(box)) {
    DurableFiles::makeFolder(m_folder);
    // Notes left from an earlier run are found here, but do not get into m_noted, so Forget can
    // remove them.
    for (const QString& name : QDir(m_folder).entryList({"*_*"}, QDir::Files))
        m_replaced.insert(name.section('_', 0, 0));
}

// The caller must hold m_mutex.
bool ReceivedStudies::note(const QString& name) {
    if (m_noted.contains(name)) {
        setTime(m_folder + name, std::filesystem::file_time_type::clock::now());
        return true;
    }
    // Opening creates the empty file, and flushing the folder makes its entry durable. The name is
    // remembered only after both, so a failed note is tried again.
    if (!QFile(m_folder + name).open(QIODevice::WriteOnly) || !DurableFiles::flush(m_folder)) return false;
    m_noted.insert(name);
    return true;
}

bool ReceivedStudies::Note(const QString& file, bool isReplacement) {
    const ImageBox::Uids uids = m_box.uidsOf(file);
    const std::lock_guard lock(m_mutex);
    if (isReplacement) m_replaced.insert(uids.study);
    return note(uids.study) && (!isReplacement || note(uids.study + '_' + uids.series + '_' + uids.sop));
}

bool ReceivedStudies::NoteAll() {
    const std::lock_guard lock(m_mutex);
    // These names do not go into m_noted, so each can be forgotten once its study has been
    // compared. One flush at the end serves them all.
    for (const QString& study : QDir(m_box.folder()).entryList(QDir::Dirs | QDir::NoDotAndDotDot))
        if (!QFile(m_folder + study).open(QIODevice::WriteOnly)) return false;
    return DurableFiles::flush(m_folder);
}

QStringList ReceivedStudies::Studies() const {
    QStringList studies;
    for (const QString& name : QDir(m_folder).entryList(QDir::Files))
        if (!name.contains('_')) studies << name;
    return studies;
}

QStringList ReceivedStudies::replacementNotes(const QString& study) const {
    return m_replaced.contains(study) ? QDir(m_folder).entryList({study + "_*"}, QDir::Files) : QStringList();
}

QStringList ReceivedStudies::Replacements(const QString& study) const {
    const std::lock_guard lock(m_mutex);
    QStringList files;
    // Takes "STUDY_SERIES_SOP" apart again: section 1 is the series, section 2 the image.
    for (const QString& name : replacementNotes(study))
        files << m_box.imageFile(study, name.section('_', 1, 1), name.section('_', 2, 2));
    return files;
}

void ReceivedStudies::Forget(const QString& study) {
    const std::lock_guard lock(m_mutex);
    if (m_noted.contains(study)) return;
    // The study's own note goes last. If this is interrupted, Studies still lists the study.
    for (const QString& name : replacementNotes(study)) QFile::remove(m_folder + name);
    QFile::remove(m_folder + study);
}

void ReceivedStudies::Clear() {
    const std::lock_guard lock(m_mutex);
    for (const QString& name : QDir(m_folder).entryList(QDir::Files)) QFile::remove(m_folder + name);
    // Otherwise Note would only set the time of a file that is gone and report success without
    // writing it.
    m_noted.clear();
}
