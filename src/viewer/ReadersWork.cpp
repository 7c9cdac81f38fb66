#include "viewer/ReadersWork.h"

#include "core/Background.h"
#include "imageview/ReadingData.h"
#include "platform/Machine.h"
#include "viewer/StudyModel.h"

void ReferToAll(TdcmPRObj& state, const QString& seriesUid, const SeriesFiles& files) {
    state.DeleteRefSerSeqItem(seriesUid);
    for (const SeriesEntry& entry : files.entries)
        state.AddImageReference({entry.sopClassUid, entry.sopInstanceUid, entry.frame, entry.key}, seriesUid);
}

void TakeMeasurements(ReadingData& data, const StudyModel& studies) {
    for (int index = 0; index < studies.Count(); ++index)
        for (const SeriesDescription& series : studies.Series(index))
            // Findings lie on images that no view has shown since the study was opened, too.
            if (TdcmPRObj* state = data.presentations.GetPRObj(series.uid))
                ReferToAll(*state, series.uid,
                           *studies.Source(index)->Files(series.uid, -1, studies.SortType(series.uid)));
    data.presentations.TakeMeasurements(data.measurements, studies.StudyUids());
}

void ReadersWork::PutAside(const StudyModel& studies) {
    MeasurementStore& store = m_data.measurements;
    TakeMeasurements(m_data, studies);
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
