/*
 * Saves the measurement entries of changed studies, one JSON file for each study, and reads back
 * what an earlier run has left. A change marks its study and starts a timer, which calls Write.
 * The destructor deletes the files that this run has written or taken over. Call Take before the
 * first Write of a study, since afterwards it returns nothing.
 */
#include "viewer/FindingDrafts.h"

#include <QFile>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <utility>

#include "core/Drafts.h"
#include "imageview/ReadingData.h"
#include "viewer/StudyModel.h"

namespace {

constexpr int soonMs = 3000;

QString fileOf(const QString& studyUid) {
    return Drafts::fileOf(studyUid, "findings");
}

// The text has whole pixels only.
QJsonObject toJson(const MeasurementEntry& entry) {
    QJsonArray points;
    for (const QPointF& point : entry.points) points << point.x() << point.y();
    return {{"entry", WriteEntry(entry)}, {"points", points}};
}

std::optional<MeasurementEntry> fromJson(const QJsonObject& object) {
    std::optional<MeasurementEntry> entry = ReadEntry(object["entry"].toString());
    const QJsonArray points = object["points"].toArray();
    // When the count does not fit, the points read from the text stay. An entry with 3 points
    // needs 6 numbers.
    if (!entry || points.size() != 2 * entry->points.size()) return entry;
    for (qsizetype i = 0; i < entry->points.size(); ++i)
        entry->points[i] = {points[2 * i].toDouble(), points[2 * i + 1].toDouble()};
    return entry;
}

}  // namespace

FindingDrafts::FindingDrafts(const StudyModel& studies, const ReadingData& data)
    : m_studies(studies), m_data(data) {
    m_soon.setSingleShot(true);
    m_soon.setInterval(soonMs);
    connect(&m_soon, &QTimer::timeout, this, &FindingDrafts::Write);
    // Without an image it is no change of the reader's.
    connect(&data.measurements, &MeasurementStore::Changed, this, [this](const QString& sopUid) {
        const QString studyUid = sopUid.isEmpty() ? QString() : m_studies.StudyOf(sopUid);
        if (studyUid.isEmpty()) return;
        m_changed.insert(studyUid);
        // A running timer is not restarted, so steady drawing cannot put off the file: changes
        // after 0, 1 and 2 seconds are written together at 3.
        if (!m_soon.isActive()) m_soon.start();
    });
}

FindingDrafts::~FindingDrafts() {
    for (const QString& studyUid : std::as_const(m_kept)) QFile::remove(fileOf(studyUid));
}

void FindingDrafts::Write() {
    m_soon.stop();
    for (const QString& studyUid : std::exchange(m_changed, {})) {
        // The file of a study that is no longer open stays as last written.
        if (m_studies.IndexOf(studyUid) < 0) continue;
        // Stays empty when the last entry was deleted; writing it then keeps deleted entries from
        // coming back.
        QJsonArray entries;
        for (const MeasurementStore::Id id : m_data.measurements.All())
            if (const MeasurementEntry& entry = *m_data.measurements.At(id);
                m_studies.StudyOf(entry.sopUid) == studyUid)
                entries << toJson(entry);
        m_kept.insert(studyUid);
        Drafts::write(fileOf(studyUid), QJsonDocument(entries).toJson(QJsonDocument::Compact));
    }
}

QList<MeasurementEntry> FindingDrafts::Take(const QString& studyUid) {
    QFile file(fileOf(studyUid));
    if (m_kept.contains(studyUid) || !file.open(QFile::ReadOnly)) return {};
    // From here on the file counts as this run's: a second Take gives nothing, and the destructor
    // removes it.
    m_kept.insert(studyUid);
    QList<MeasurementEntry> entries;
    for (const QJsonValue& value : QJsonDocument::fromJson(file.readAll()).array())
        if (const std::optional<MeasurementEntry> entry = fromJson(value.toObject())) entries << *entry;
    return entries;
}
