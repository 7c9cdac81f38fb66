#pragma once

#include <QHash>
#include <QObject>
#include <QSet>
#include <QTimer>
#include <functional>

#include "picture/measuring/Findings.h"

class QWidget;
class StudyModel;
struct ReadingData;

/// Work on the open studies that would be lost when they are closed: the report that is being written.
class UnfinishedWork {
public:
    virtual ~UnfinishedWork() = default;
    virtual bool IsThere() const = 0;
    /// Asks the reader whether the work may end. False when the studies have to stay. `reason`: why he is
    /// asked, when he has not caused the question himself.
    virtual bool MayEnd(const QString& reason) = 0;
    /// The field that gets typed text, also while a view has the focus. Null when no text can be typed, or
    /// when another patient is on the screen.
    virtual QWidget* TextField() const = 0;
};

/// The reader's work that is not stored yet. It is kept by series, since a correction can move a series into
/// another study. When the study is opened again, the work is added to what the files say.
///
/// Findings are in the MeasurementStore while their study is open. Those that are not stored are also in a
/// draft file for each series, so that a crash loses only the last seconds. The draft is deleted when they
/// are stored or discarded. Windows, zoom, turns and filters are kept in memory alone.
class ReadersWork : public QObject {
public:
    ReadersWork(const StudyModel& studies, ReadingData& data);
    ~ReadersWork() override { Write(); }

    /// By series: the present findings of the open studies, and those of closed studies that are not stored.
    const QHash<QString, Findings>& Now();
    /// Takes over findings that were added or deleted in the files of the series since they were read last.
    /// The reader's own changes stay. `stored`: the findings in the files now. Call Write() afterwards.
    void Follow(const QString& seriesUid, const QList<MeasurementEntry>& stored);
    /// Like Follow, but after the reader's findings were stored. `given`: the findings when he asked for
    /// storing, which are no longer new. `stored`: those in the files now.
    void FollowStoring(const QString& seriesUid, const QList<MeasurementEntry>& given,
                       const QList<MeasurementEntry>& stored);
    /// Discards the reader's changes, so that these series have the findings of the files again.
    void Discard(const QStringList& seriesUids);
    /// Brings the drafts up to date. Runs by itself soon after each change.
    void Write();
    /// Call before the open studies are closed, when no view shows them any more. Keeps the reader's work and
    /// empties the lists that all views share.
    void PutAside();

    UnfinishedWork* Unfinished = nullptr;
    /// @name Findings that are not stored
    /// @{
    /// Asks whether to store or discard the findings. False when the program has to go on.
    std::function<bool()> MayEndProgram;
    /// Asks whether to store or discard the findings of these studies. False when the studies have to stay as
    /// they are.
    std::function<bool(const QStringList& studyUids)> MayChange;
    std::function<QStringList()> StudiesWithNewFindings;
    /// Whether the reader's work on the series is still being written. While it is, the files of the series
    /// are out of date.
    std::function<bool(const QString& seriesUid)> AreBeingStored;
    /// @}

private:
    void bringBack();

    const StudyModel& m_studies;
    ReadingData& m_data;
    QHash<QString, Findings> m_findings;
    QSet<QString> m_open;     ///< series whose findings are in the MeasurementStore
    QSet<QString> m_changed;  ///< series whose draft is out of date
    QTimer m_soon;
};
