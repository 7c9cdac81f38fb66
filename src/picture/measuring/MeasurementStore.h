#pragma once

#include <QHash>
#include <QObject>
#include <QStringList>
#include <QUndoGroup>
#include <QUndoStack>
#include <map>
#include <memory>

#include "picture/DicomData.h"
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
    /// Null when the entry is deleted. Valid until the next change.
    const MeasurementEntry* At(Id id) const;
    QList<Id> All() const;
    QList<MeasurementEntry> Entries() const;
    bool IsEmpty() const { return m_entries.empty(); }
    Id Newest() const { return m_last; }  ///< the Id given last, also when its entry is deleted
    /// The first entry with exactly this text, 0 when there is none.
    Id Find(const QString& text) const;
    /// The entries that are changed and deleted together with this one: the four parts of a Norberg angle, a
    /// calibration and its line.
    QList<Id> GroupOf(Id id) const;

    /// Each call is one step of Undo(). Put the calls of one gesture between Undo().beginMacro() and
    /// endMacro(). An image has one shutter: new ones replace the earlier.
    Id Add(const MeasurementEntry& entry);
    void Add(const QList<MeasurementEntry>& entries);
    /// Replaces an entry, which keeps its place. Without effect when it is deleted.
    void Replace(Id id, const MeasurementEntry& entry);
    void Replace(const QList<Id>& ids, const QList<MeasurementEntry>& entries);
    void Remove(const QList<Id>& ids);
    /// Names the newest step for Join; 0 when there is none, or several calls made it.
    quint64 LastStep() const;
    /// Adds a worker's results to the step that asked for them, so that they are undone with it. They become
    /// a step of their own when another step has followed. Entries with Id 0, or without any, are new.
    /// Returns the Ids of the entries that took their results.
    QList<Id> Join(quint64 step, const QList<Id>& ids, const QList<MeasurementEntry>& entries);
    /// Adds values that follow from the entry's points, such as the statistics of a region that was added
    /// without them. No step, no signal.
    void FillIn(Id id, const MeasurementEntry& entry);

    /// Stored texts of all entries, in order.
    QStringList Texts() const;
    /// Adds the findings that the store lacks. Undo does not take this back.
    void AddMissing(const QList<MeasurementEntry>& entries) { Follow({}, entries); }
    /// Removes the findings in `gone`, then adds those in `joining` that are missing, as when a colleague has
    /// stored new work. Undo does not take this back.
    void Follow(const QList<MeasurementEntry>& gone, const QList<MeasurementEntry>& joining);
    /// Forgets all entries and steps.
    void Clear();

    /// Each study has steps of its own. Changes become steps of the study named last.
    void SetStudy(const QString& studyUid);
    QUndoStack& Undo() const { return *m_steps.activeStack(); }
    /// The images whose entries the next undo, or redo, would change, one for each change. Frame 0: the whole
    /// image.
    using Image = std::pair<QString, int>;  ///< SOP Instance UID, frame
    QList<Image> ImagesOfUndo() const { return ImagesOf(Undo().command(Undo().index() - 1)); }
    QList<Image> ImagesOfRedo() const { return ImagesOf(Undo().command(Undo().index())); }

signals:
    /// The entries of a frame have changed; frame 0: the whole image; both empty: everything.
    void Changed(const QString& sopUid, int frame);

private:
    friend class MeasurementStep;

    struct Change {
        Id id = 0;
        std::optional<MeasurementEntry> before, after;
    };
    void Push(const QList<Change>& changes, quint64 joins = 0);

    struct Stored {
        MeasurementEntry entry;
        QString text;
    };
    static QList<Image> ImagesOf(const QUndoCommand* step);
    void Put(Id id, const MeasurementEntry& entry);
    void Take(Id id);

    std::map<Id, Stored> m_entries;
    QHash<QString, QHash<int, QList<Id>>> m_byImage;  ///< by SOP Instance UID, then by frame
    QHash<QString, QList<Id>> m_byText;
    Id m_last = 0;
    quint64 m_lastStep = 0;
    std::map<QString, std::unique_ptr<QUndoStack>> m_stepsOf;  ///< steps by study
    QUndoGroup m_steps;
    QHash<quint64, QUndoStack*> m_stepsWith;  ///< the stack that each step is in
};

/// A copy for another image. It has no value until it is shown there.
MeasurementEntry CopiedTo(const QString& sopUid, int frame, MeasurementEntry entry);
/// The entry moved by 10 pixels as often as needed to cover no equal one in the store, inside an image of
/// this size; shutters stay.
MeasurementEntry ShiftDuplicateMeasurement(MeasurementEntry entry, const MeasurementStore& store,
                                           QSize image);
/// The entries that an image can take, moved into it. Larger entries are left out, and regions where there is
/// nothing to measure.
QList<MeasurementEntry> FittedTo(const DICOMdata& image, const QList<MeasurementEntry>& entries);
