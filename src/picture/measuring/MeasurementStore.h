#pragma once

#include <QHash>
#include <QObject>
#include <QStringList>
#include <QUndoStack>
#include <map>

#include "picture/measuring/MeasurementEntry.h"

/// All measurements of the open studies, shared by views, viewer commands, presentation states, printing and
/// import. Lives in the UI thread.
class MeasurementStore : public QObject {
    Q_OBJECT
public:
    /// Names an entry for good: an Id is never given to another one. Ids grow in the order of drawing.
    using Id = quint64;

    explicit MeasurementStore(QObject* parent = nullptr);
    ~MeasurementStore() override;

    /// The entries to draw on a frame, in order; those of the whole image are among them.
    QList<Id> Of(const QString& sopUid, int frame) const;
    /// Null when the entry has gone. Valid until the next change.
    const MeasurementEntry* At(Id id) const;
    QList<Id> All() const;
    bool IsEmpty() const { return m_entries.empty(); }
    /// The first entry with exactly this text, 0 when there is none.
    Id Find(const QString& text) const;
    /// What belongs together and goes together: the four parts of a Norberg angle, a calibration and its
    /// line.
    QList<Id> GroupOf(Id id) const;

    /// Each change is one step of Undo(). Several that make one gesture stand between Undo().beginMacro() and
    /// endMacro().
    Id Add(const MeasurementEntry& entry);
    /// The entry keeps its place. Without effect when it has gone.
    void Replace(Id id, const MeasurementEntry& entry);
    void Remove(const QList<Id>& ids);
    /// Adds values that follow from the entry's points, such as the statistics of a region that came without.
    /// No step, no signal.
    void FillIn(Id id, const MeasurementEntry& entry);

    /// Stored texts of all entries, in order.
    QStringList Texts() const;
    /// Adds those whose stored texts are not there yet. Not undone.
    void AddMissing(const QList<MeasurementEntry>& entries);
    /// Forgets all entries and steps.
    void Clear();

    QUndoStack& Undo() { return m_undo; }
    /// The images whose entries the next undo, or redo, would change, one for each change. Frame 0: the whole
    /// image.
    using Image = std::pair<QString, int>;  ///< SOP Instance UID, frame
    QList<Image> ImagesOfUndo() const { return ImagesOf(m_undo.command(m_undo.index() - 1)); }
    QList<Image> ImagesOfRedo() const { return ImagesOf(m_undo.command(m_undo.index())); }

signals:
    /// A frame's entries differ; frame 0: the whole image; both empty: everything.
    void Changed(const QString& sopUid, int frame);

private:
    friend class MeasurementChange;

    struct Stored {
        MeasurementEntry entry;
        QString text;
    };
    static QList<Image> ImagesOf(const QUndoCommand* step);
    void Put(Id id, const MeasurementEntry& entry);
    void Take(Id id);

    std::map<Id, Stored> m_entries;
    QHash<QString, QHash<int, QList<Id>>> m_byImage;  ///< SOP Instance UID, frame
    QHash<QString, QList<Id>> m_byText;
    Id m_last = 0;
    QUndoStack m_undo;
};

/// A copy for another image. It has no value before it is shown there.
MeasurementEntry CopiedTo(const QString& sopUid, int frame, MeasurementEntry entry);
/// The entry moved by 10 pixels as often as needed to cover no equal one in the store; shutters stay.
MeasurementEntry ShiftDuplicateMeasurement(MeasurementEntry entry, const MeasurementStore& store);
