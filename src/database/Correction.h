#pragma once

#include <QList>
#include <QString>

class ImageBox;

/// Corrected copies take the places of their originals in the image box: all of them or none, also when the
/// program is killed in between. Copies wait in a folder of their own within the image box, so that they only
/// need new names.
///
///     Correction correction(box);                       // worker: write copies into correction.Folder()
///     correction.TakePlaces(objects);                   // worker; throws Error, and all is as it was
///     Archive::Instance().Replace(...)                  // UI thread
///         ? correction.Finish() : correction.Undo();    // worker
class Correction {
public:
    struct Object {
        QString original;    ///< its path in the image box; empty for a new object
        QString copy;        ///< the corrected copy in Folder(); empty when the object is deleted
        QString place;       ///< the path that the copy gets; often that of the original
        qint64 changed = 0;  ///< the original's time when it was copied, in ms
    };

    /// Makes the folder for the copies. Throws Error.
    explicit Correction(const ImageBox& box);

    const QString& Folder() const { return m_folder; }
    /// Moves the copies into their places. If the program is killed after the copies have reached the disc,
    /// the next start completes the correction.
    void TakePlaces(const QList<Object>& objects);
    /// Ends the correction: erases the originals, and the pages and pictures that were made from them. If the
    /// program is killed meanwhile, the next start erases the rest.
    void Finish() const;
    void Undo() const;
    /// Deletes the copies and their folder, unless originals are still in it.
    void Drop() const;

    /// Name of the InstanceLock that a program holds during a correction, so that others leave its folder
    /// alone.
    static constexpr const char* lockName = "Modification";
    /// Goes on with the corrections of killed programs. Copies that were ready get their places; all others
    /// are erased, and so are originals whose correction was done. The caller enters the rows, then calls
    /// Finish. What cannot be read stays as it is, and the log names it.
    static QList<Correction> Resume(const ImageBox& box);
    QStringList Places() const;
    QStringList Originals() const;
    /// Files that had replaced an original after it was copied: the copies lack their content. Returns their
    /// paths in the folder where originals are put aside.
    QStringList Replaced() const;
    /// UIDs of the originals, whose rows are to be deleted.
    QStringList OriginalUids() const;

private:
    Correction(const QString& box, const QString& folder);
    void SaveList() const;
    void ReadList();
    bool HasList() const;
    void Move() const;
    void Erase() const;
    QString AsideOf(qsizetype object) const { return m_folder + "old/" + QString::number(object); }

    QString m_box, m_folder;
    QList<Object> m_objects;
};
