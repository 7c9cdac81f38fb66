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
        QString original;    ///< where it lies in the image box; empty: it is new
        QString copy;        ///< its successor in Folder(); empty: there is none, the object goes
        QString place;       ///< where that goes: the same path, or another
        qint64 changed = 0;  ///< the original's time when it was copied, in ms
    };

    /// Makes the folder. Throws Error.
    explicit Correction(const ImageBox& box);

    const QString& Folder() const { return m_folder; }
    /// From here on a killed program's next start goes on with it.
    void TakePlaces(const QList<Object>& objects);
    /// Decides that the correction is done. The originals go for good, with what was drawn from them; what a
    /// killed program leaves of them, the next start erases.
    void Finish() const;
    void Undo() const;
    /// The copies go, unless originals still lie beside them.
    void Drop() const;

    /// Held while one works; another program of the installation then leaves its folder alone.
    static constexpr const char* lockName = "Modification";
    /// What killed programs have left: copies that were ready are in their places afterwards, all others are
    /// gone, and so are originals whose correction was done. Rows follow, then Finish. What cannot be read
    /// stays as it is, and the log names it.
    static QList<Correction> Resume(const ImageBox& box);
    QStringList Places() const;
    QStringList Originals() const;
    /// Originals that were replaced after they had been copied, as they lie aside now.
    QStringList Replaced() const;
    /// UIDs of the originals, whose rows go.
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
