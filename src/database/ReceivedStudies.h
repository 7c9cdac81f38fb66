#pragma once

#include <QSet>
#include <QStringList>
#include <chrono>
#include <mutex>

#include "database/ImageBox.h"

/// Studies that the storage server has written to. It flushes their files to the disc, but not their rows:
/// after a crash or a power cut the next start compares both for the studies noted here. The notes are empty
/// files in the folder
/// ".received" of the image box. Any thread may call.
class ReceivedStudies {
public:
    explicit ReceivedStudies(const ImageBox& box);

    /// Whether the server has got an image of the study within this time. Some devices pause for nearly a
    /// minute.
    static bool IsArriving(const ImageBox& box, const QString& study,
                           std::chrono::seconds pause = std::chrono::minutes(1));

    /// Whoever has fetched the study knows that nothing follows.
    static void EndArrival(const ImageBox& box, const QString& study);

    /// Before a file gets its place. On the disc when it returns true; a study that is noted costs hardly
    /// anything.
    /// With a replacement, the rows will have to follow another content.
    bool Note(const QString& file, bool isReplacement);
    /// All studies of the image box.
    bool NoteAll();

    /// The notes of earlier runs.
    QStringList Studies() const;
    /// Files whose rows may still be those of an older content.
    QStringList Replacements(const QString& study) const;
    /// Its rows are right. What was noted since the start stays.
    void Forget(const QString& study);
    /// All rows are on the disc, and no file is on its way. Not before a minute without any file: see
    /// IsArriving.
    void Clear();

private:
    bool note(const QString& name);

    const ImageBox m_box;
    const QString m_folder;
    std::mutex m_mutex;
    QSet<QString> m_noted;  ///< since the start
};
