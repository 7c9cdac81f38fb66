#include "viewer/ReadersWork.h"

#include "core/Background.h"
#include "imageview/ReadingData.h"
#include "platform/Machine.h"
#include "viewer/StudyModel.h"

void ReadersWork::PutAside(const StudyModel& studies) {
    MeasurementStore& store = m_data.measurements;
    m_data.presentations.TakeMeasurements(store, studies.StudyUids());
    const QDateTime now = QDateTime::currentDateTime();
    for (const QString& studyUid : m_data.presentations.ChangedStudies())
        if (studies.IndexOf(studyUid) >= 0 && !m_kept.contains(studyUid)) m_kept.insert(studyUid, {now, {}});
    for (const MeasurementStore::Id id : store.All()) {
        const MeasurementEntry& entry = *store.At(id);
        if (const QString studyUid = studies.StudyOf(entry.sopUid); !studyUid.isEmpty()) {
            m_kept[studyUid].closed = now;
            m_kept[studyUid].measurements << entry;
        }
    }
    m_data.presentations.Keep({m_kept.keyBegin(), m_kept.keyEnd()});
    store.Clear();
    m_data.selected.Clear();
    m_data.cache.Clear();
    // A long study takes hundreds of megabytes in small pieces, which the program would keep until its end.
    RunInBackground("ReadersWork", [] { Machine::returnFreeMemory(); });
}

QDateTime ReadersWork::BringBack(const QString& studyUid) {
    const Kept kept = m_kept.take(studyUid);
    m_data.measurements.AddMissing(kept.measurements);
    return kept.closed;
}
