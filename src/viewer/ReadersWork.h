#pragma once

#include <QHash>
#include <QObject>
#include <QSet>
#include <QTimer>

#include "picture/measuring/Findings.h"

class StudyModel;
struct ReadingData;

/// What the reader has done and no file has yet. It lies with its series, whichever study that belongs to by
/// now, and comes on top of what the files say when the study opens again.
///
/// Findings are in the store while their study is open. Those that are not stored are in a file for each
/// series, too, which goes when they are stored or discarded: what ends the program otherwise loses nothing.
/// Windows, zoom, turns and filters are kept in memory alone.
class ReadersWork : public QObject {
public:
    ReadersWork(const StudyModel& studies, ReadingData& data);

    /// By series, as they are at this moment: those of the open studies, and all that are not stored.
    const QHash<QString, Findings>& Now();
    /// The files of the series have these findings by now. Write() is to follow.
    void Follow(const QString& seriesUid, const QList<MeasurementEntry>& stored);
    /// The findings of these series become those of the files again.
    void Discard(const QStringList& seriesUids);
    /// Brings the files up to date: soon after each change, and before anything ends.
    void Write();
    /// The open studies are about to go: empties the shared lists. No view shows anything by now.
    void PutAside();

private:
    void bringBack();

    const StudyModel& m_studies;
    ReadingData& m_data;
    QHash<QString, Findings> m_findings;
    QSet<QString> m_open;     ///< series whose findings are in the store
    QSet<QString> m_changed;  ///< series whose file is behind
    QTimer m_soon;
};
