#pragma once

#include <QSet>
#include <QStringList>
#include <chrono>
#include <mutex>

#include "database/ImageBox.h"

/// Studies that the storage server has written to. It flushes their files to the disc, but not their rows:
/// after a crash or a power cut the next start compares both for the studies noted here. The notes are empty
/// files in the folder ".received" of the image box. Any thread may call.
class ReceivedStudies {
public:
    explicit ReceivedStudies(const ImageBox& box);

    /// Whether the server has got an image of the study within this time. Some devices pause for nearly a
    /// minute.
    static bool IsArriving(const ImageBox& box, const QString& study,
                           std::chrono::seconds pause = std::chrono::minutes(1));

    /// Makes IsArriving false for a study that was fetched, since no more images follow.
    static void EndArrival(const ImageBox& box, const QString& study);

    /// Notes the file's study. Call it before the file gets its place; on true the note is on the disc. A
    /// study that is noted already costs hardly anything. A replaced file is noted by itself, too, as its
    /// rows must follow the new content.
    bool Note(const QString& file, bool isReplacement);
    /// Notes all studies of the image box.
    bool NoteAll();

    /// The noted studies.
    QStringList Studies() const;
    /// Files whose rows may still be those of an older content.
    QStringList Replacements(const QString& study) const;
    /// Call when the study's rows are right. A study that this object has noted itself stays noted.
    void Forget(const QString& study);
    /// Removes all notes. Call when all rows are on the disc and no file has come for a minute: see
    /// IsArriving.
    void Clear();

private:
    bool note(const QString& name);
    QStringList replacementNotes(const QString& study) const;

    const ImageBox m_box;
    const QString m_folder;
    mutable std::mutex m_mutex;
    QSet<QString> m_noted;     ///< names of the notes that this object has written
    QSet<QString> m_replaced;  ///< studies with notes of replaced files; no other is searched for them
};
