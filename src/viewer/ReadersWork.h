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

/// Work on the open studies that would be lost with them: the report that is being written.
class UnfinishedWork {
public:
    virtual ~UnfinishedWork() = default;
    virtual bool IsThere() const = 0;
    /// Asks whether it may end. False: the studies stay. `reason`: why, when it was not the reader's doing.
    virtual bool MayEnd(const QString& reason) = 0;
    /// Where typed text belongs, also while the pictures have the keys; null when none can be typed.
    virtual QWidget* TextField() const = 0;
};

/// What the reader has done and no file has yet. It lies with its series, whichever study that belongs to by
/// now, and comes on top of what the files say when the study opens again.
///
/// Findings are in the store while their study is open. Those that are not stored are in a file for each
/// series, too, which goes when they are stored or discarded: what ends the program otherwise loses nothing.
/// Windows, zoom, turns and filters are kept in memory alone.
class ReadersWork : public QObject {
public:
    ReadersWork(const StudyModel& studies, ReadingData& data);
    ~ReadersWork() override { Write(); }

    /// By series, as they are at this moment: those of the open studies, and all that are not stored.
    const QHash<QString, Findings>& Now();
    /// The files of the series have these findings by now. Write() is to follow.
    void Follow(const QString& seriesUid, const QList<MeasurementEntry>& stored);
    /// The same when the reader's findings have been stored: those that he had when he asked for it.
    void FollowStoring(const QString& seriesUid, const QList<MeasurementEntry>& given,
                       const QList<MeasurementEntry>& stored);
    /// The findings of these series become those of the files again.
    void Discard(const QStringList& seriesUids);
    /// Brings the files up to date: soon after each change, and before anything ends.
    void Write();
    /// The open studies are about to go: empties the shared lists. No view shows anything by now.
    void PutAside();

    UnfinishedWork* Unfinished = nullptr;
    /// @name Findings that are not stored
    /// @{
    std::function<bool()> MayEndProgram;                          ///< asks about them
    std::function<bool(const QStringList& studyUids)> MayChange;  ///< asks about those of these studies
    std::function<QStringList()> StudiesWithNewFindings;
    /// The reader's work on the series is on its way into its files: until then these tell nothing new.
    std::function<bool(const QString& seriesUid)> AreBeingStored;
    /// @}

private:
    void bringBack();

    const StudyModel& m_studies;
    ReadingData& m_data;
    QHash<QString, Findings> m_findings;
    QSet<QString> m_open;     ///< series whose findings are in the store
    QSet<QString> m_changed;  ///< series whose file is behind
    QTimer m_soon;
};
