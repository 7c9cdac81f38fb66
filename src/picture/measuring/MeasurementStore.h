#pragma once

#include <QHash>
#include <QList>
#include <QObject>
#include <QPoint>
#include <QPointF>
#include <QString>
#include <QStringList>
#include <QUndoStack>
#include <map>
#include <optional>

/// What an entry measures: the number of the mouse tool that leaves it.
namespace Measurement {
enum Kind {
    Distance = 5,
    Angle = 8,
    Rectangle = 9,
    Shutter = 12,
    Annotation = 13,
    CobbAngle = 14,
    Ellipse = 17,
    Calibration = 18,
    Polygon = 20,
    Ratio = 21,
    Perpendicular = 23,
    InteriorAngle = 24,
    BareCalibration = 26,
};
}  // namespace Measurement

/// One measurement, annotation, drawn shutter or calibration of an image. Points are whole pixels of the
/// stored frame, in the order of the stored text; which point is what stands beside the codec in
/// MeasurementText.cpp.
struct MeasurementEntry {
    QString sopUid;
    int frame = 0;  ///< 0: the whole image, as with calibrations
    int kind = 0;
    QString text;  ///< the value as shown; the mean of a region, empty while it has not been measured
    QString note;  ///< the result again of a ratio, the angle of a perpendicular
    QList<QPoint> points;
    double minimum = 0, maximum = 0, deviation = 0;  ///< of a region
    double area = 0;                                 ///< of a polygon, mm² by the file's own spacing
    double length = 0;    ///< of a distance; the known length of a calibration, both in mm
    QPointF spacing;      ///< of a calibration: mm per column, mm per row
    int norbergPart = 0;  ///< 1, 2: the femoral heads; 3, 4: the angle at each; 0: no part of a Norberg group
    bool pointToLine = false;  ///< a perpendicular from a point, not between two lines
    bool old = false;          ///< from a state of an older program: lengths are calculated anew

    bool IsRegion() const;
    bool IsCalibration() const;
    bool operator==(const MeasurementEntry&) const = default;
};

/// Reads the stored text of an entry, of this program or an older one. Nothing for a text that is none.
std::optional<MeasurementEntry> ReadEntry(const QString& text);
/// The stored text; ReadEntry gives the same entry back.
QString WriteEntry(const MeasurementEntry& entry);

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
    /// Adds what is not there yet; lines that are no entries are logged and left out. Not undone.
    void AddMissing(const QStringList& texts);
    /// Forgets all entries and steps.
    void Clear();

    QUndoStack& Undo() { return m_undo; }

signals:
    /// A frame's entries differ; frame 0: the whole image; both empty: everything.
    void Changed(const QString& sopUid, int frame);

private:
    friend class MeasurementChange;

    struct Stored {
        MeasurementEntry entry;
        QString text;
    };
    void Put(Id id, const MeasurementEntry& entry);
    void Take(Id id);

    std::map<Id, Stored> m_entries;
    QHash<QString, QHash<int, QList<Id>>> m_byImage;  ///< SOP Instance UID, frame
    QHash<QString, QList<Id>> m_byText;
    Id m_last = 0;
    QUndoStack m_undo;
};

/// A copy for another image. Regions are measured there when they are first shown.
MeasurementEntry CopiedTo(const QString& sopUid, int frame, MeasurementEntry entry);
/// The entry moved by 10 pixels as often as needed to cover no equal one in the store; shutters stay.
MeasurementEntry ShiftDuplicateMeasurement(MeasurementEntry entry, const MeasurementStore& store);
