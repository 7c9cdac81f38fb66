#pragma once

#include <QString>

#include "platform/OwnedFolder.h"

/// Where a disc project is written: beside its place, to which it moves when it is complete. So the place
/// never holds half a project, nor what another run has left.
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

    /// Deletes what killed runs have left, and completes an extension that one of them had begun to move into
    /// the project. Throws Error when nothing can be written.
    void Begin();
    /// Where to write; ends with "/".
    const QString& Work() const { return m_work.path(); }
    /// Moves all to its place, over what is there; the DICOMDIR last. Throws Error.
    void Finish();

private:
    QString m_root;
    OwnedFolder m_work;
};
