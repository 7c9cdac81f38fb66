/*
 * Keeps findings that are not stored, by series, and moves them between the shared
 * MeasurementStore, m_findings and the draft files. Drafts are read at the start, and bringBack()
 * puts them into the store when their series opens. While a series is open the store holds the
 * truth, and Now() copies it back into m_findings before anything is compared or written. Changes
 * only mark a series in m_changed; Write() then writes or removes its draft.
 */
#include "viewer/ReadersWork.h"

#include <QFile>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <utility>

#include "core/Background.h"
#include "core/Drafts.h"
#include "imageview/ReadingData.h"
#include "platform/Machine.h"
#include "viewer/StudyModel.h"

namespace {

constexpr int soonMs = 3000;
const QString kind = QStringLiteral("findings");

// The text form of a measurement has whole pixels only, so its exact points are written as well.
QJsonArray toJson(const QList<MeasurementEntry>& entries) {
    // The points are one flat list of x and y in turn: (1.5, 2) and (3, 4) become 1.5, 2, 3, 4.
    QJsonArray list;
    for (const MeasurementEntry& entry : entries) {
        QJsonArray points;
        for (const QPointF& point : entry.points) points << point.x() << point.y();
        list << QJsonObject{{"entry", WriteEntry(entry)}, {"points", points}};
    }
    return list;
}

QList<MeasurementEntry> fromJson(const QJsonValue& list) {
    QList<MeasurementEntry> entries;
    for (const QJsonValue& value : list.toArray()) {
        std::optional<MeasurementEntry> entry = ReadEntry(value["entry"].toString());
        if (!entry) continue;
        const QJsonArray points = value["points"].toArray();
        // The exact points are used only if there are two numbers for each point of the entry.
        // Otherwise the whole pixels from the text stay.
        for (qsizetype i = 0; points.size() == 2 * entry->points.size() && i < entry->points.size(); ++i)
            entry->points[i] = {points[2 * i].toDouble(), points[2 * i + 1].toDouble()};
        entries << *entry;
    }
    return entries;
}

}  // namespace

ReadersWork::ReadersWork(const StudyModel& studies, ReadingData& data) : m_studies(studies), m_data(data) {
    // Read before the signals are connected, so that the first bringBack() finds the drafts of an
    // earlier run.
    for (const QString& path : Drafts::filesOf(kind)) {
        QFile file(path);
        if (!file.open(QFile::ReadOnly)) continue;
        const QJsonObject draft = QJsonDocument::fromJson(file.readAll()).object();
        if (const QString series = draft["series"].toString(); !series.isEmpty())
            m_findings.insert(series, {fromJson(draft["stored"]), fromJson(draft["own"])});
    }
    m_soon.setSingleShot(true);
    m_soon.setInterval(soonMs);
    connect(&m_soon, &QTimer::timeout, this, &ReadersWork::Write);
    connect(&studies, &StudyModel::Opened, this, &ReadersWork::bringBack);
    connect(&studies, &StudyModel::StudyAdded, this, &ReadersWork::bringBack);
    connect(&studies, &StudyModel::StudyChanged, this, &ReadersWork::bringBack);
    // A change that names no image was not made by the reader, so it needs no draft.
    connect(&data.measurements, &MeasurementStore::Changed, this, [this](const QString& sopUid) {
        const QString series = sopUid.isEmpty() ? QString() : m_studies.SeriesOf(sopUid);
        if (series.isEmpty()) return;
        m_changed.insert(series);
        // A running timer is not started again, so steady work cannot put the draft off: changes
        // after 0, 1 and 2 seconds are all written at 3.
        if (!m_soon.isActive()) m_soon.start();
    });
}

void ReadersWork::bringBack() {
    for (int study = 0; study < m_studies.Count(); ++study)
        for (const SeriesDescription& series : m_studies.Series(study)) {
            // Each series is brought back once per opening. StudyChanged can come again later, and
            // AddMissing() would then restore findings that the reader has deleted since.
            if (m_open.contains(series.uid)) continue;
            m_open.insert(series.uid);
            m_data.measurements.AddMissing(m_findings.value(series.uid).own);
        }
}

const QHash<QString, Findings>& ReadersWork::Now() {
    // The series of each image with findings, also when the image was deleted or has not arrived yet.
    QHash<QString, QString> seriesOf;
    for (const QString& series : std::as_const(m_open)) {
        Findings& findings = m_findings[series];
        // The map has to take in the old entries before they are cleared, as they tell the series
        // of images that the model does not know.
        for (const MeasurementEntry& entry : findings.stored + findings.own)
            seriesOf.insert(entry.sopUid, series);
        findings.own.clear();
    }
    for (const MeasurementEntry& entry : m_data.measurements.Entries()) {
        const QString known = seriesOf.value(entry.sopUid);
        const QString series = known.isEmpty() ? m_studies.SeriesOf(entry.sopUid) : known;
        if (!series.isEmpty()) m_findings[series].own << entry;
    }
    return m_findings;
}

void ReadersWork::Follow(const QString& seriesUid, const QList<MeasurementEntry>& stored) {
    Findings& findings = m_findings[seriesUid];
    // Only an open series has findings in the store. If the files had A and B and now have B and
    // C, the store is told that A went and C came. This has to be worked out before
    // findings.Follow() takes over the new list.
    if (m_open.contains(seriesUid))
        m_data.measurements.Follow(Without(findings.stored, stored), Without(stored, findings.stored));
    findings.Follow(stored);
    m_changed.insert(seriesUid);
}

void ReadersWork::FollowStoring(const QString& seriesUid, const QList<MeasurementEntry>& given,
                                const QList<MeasurementEntry>& stored) {
    // Makes what he asked to store the base of the comparison. If the files now hold just that,
    // the store is not touched, and a finding added meanwhile still counts as new.
    m_findings[seriesUid].stored = given;
    Follow(seriesUid, stored);
}

void ReadersWork::Discard(const QStringList& seriesUids) {
    // Fetches the reader's latest changes from the store, since the differences below are taken
    // from `own`.
    Now();
    for (const QString& series : seriesUids) {
        Findings& findings = m_findings[series];
        // The store itself has to be set back, because Write() calls Now(), which fills `own` from
        // it again.
        if (m_open.contains(series))
            m_data.measurements.Follow(Without(findings.own, findings.stored),
                                       Without(findings.stored, findings.own));
        else
            findings.stored.clear();  // the series may have been deleted
        findings.own = findings.stored;
        m_changed.insert(series);
    }
    Write();
}

void ReadersWork::Write() {
    m_soon.stop();
    if (m_changed.isEmpty()) return;
    Now();
    for (const QString& series : std::exchange(m_changed, {})) {
        const Findings findings = m_findings.value(series);
        const QString file = Drafts::fileOf(series, kind);
        if (findings.IsChanged())
            Drafts::write(file, QJsonDocument({{"series", series},
                                               {"stored", toJson(findings.stored)},
                                               {"own", toJson(findings.own)}})
                                    .toJson(QJsonDocument::Compact));
        else
            QFile::remove(file);
    }
}

void ReadersWork::PutAside() {
    Write();
    // Write() returns early when no draft is out of date, so the findings are fetched here in any
    // case.
    Now();
    // Has to be empty before the store is cleared. Otherwise the next Now() would take the empty
    // store for the reader's work and drop the findings of these series.
    m_open.clear();
    m_data.presentations.KeepChanged();
    m_data.measurements.Clear();
    m_data.selected.Clear();
    m_data.cache.Clear();
    // A long study takes hundreds of megabytes in small pieces, which the program would otherwise keep until
    // its end.
    RunInBackground("ReadersWork", [] { Machine::returnFreeMemory(); });
}
