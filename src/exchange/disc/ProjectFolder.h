#pragma once

#include <QString>

#include "platform/OwnedFolder.h"

/// Writes a disc project into a folder beside its final place, and moves it there when it is complete. So the
/// final place never holds half a project, nor files of an earlier attempt.
class ProjectFolder {
public:
    /// What lies at the place of a project.
    enum class Place {
        Free,     ///< nothing, or hidden files alone
        Project,  ///< a complete project, which can be extended
        Other     ///< something else: nothing may be put there
    };
    static Place Look(const QString& root);

    /// root: the project's place, with "/" at its end.
    explicit ProjectFolder(const QString& root) : m_root(root) {}

    /// Deletes unfinished projects of programs that were killed. When such a program had begun to move new
    /// files into an extended project, moves the rest. Throws Error when nothing can be written.
    void Begin();
    /// Where to write; ends with "/".
    const QString& Work() const { return m_work.path(); }
    /// Moves all files to the final place, where they replace older ones; the DICOMDIR last. Throws Error.
    void Finish();

private:
    QString m_root;
    OwnedFolder m_work;
};
