#pragma once

#include <QHash>
#include <QObject>

#include "picture/DicomData.h"

class ReadersWork;
class StudyModel;
class ViewPool;
struct ReadingData;

/// More images of the study, and more of its states, are on their way.
bool IsArriving(const QString& studyUid);

/// Reads what a study needs before its first picture is shown: its stored presentation states with their
/// measurements, the patient whom all other images are compared with, and what SeriesSource::Prepare fetches.
/// Workers read the files.
///
/// Images that are replaced while their study is open, since its patient was corrected for instance, are read
/// again.
///
/// A study counts as loaded when its first images are there. States that come after them join, too, also
/// those that a colleague stores: his findings appear at once, and what he has set of a series that shows
/// stored values already with the next opening.
class StudyLoader : public QObject {
    Q_OBJECT
public:
    StudyLoader(StudyModel& studies, ReadingData& data, ReadersWork& work, ViewPool& views);

    /// Reads what the study's files say now, unless no image is there; Loaded follows the first time.
    void Load(const QString& studyUid);
    bool IsLoaded(const QString& studyUid) const { return m_scopes.contains(studyUid); }
    /// 0 series, 1 image, as all stored states of the study say; -1 when they say nothing or differ.
    int ScopeOf(const QString& studyUid) const { return m_scopes.value(studyUid, -1); }
    /// The studies are about to go, and no view shows anything of them: the reader's work is put aside, and
    /// what is still being read for them is dropped.
    void Forget();

signals:
    void Loaded(const QString& studyUid);

private:
    struct Answer;
    void read(const QString& studyUid, const QString& reference);
    void take(const QString& studyUid, Answer& answer);
    void updateViewsOf(const QString& studyUid);
    void showReplacedImages(const QString& studyUid);
    bool addStates(const QString& studyUid, const Answer& answer);
    bool setPatient(TPatientMixInfo patient);

    StudyModel& m_studies;
    ReadingData& m_data;
    ReadersWork& m_work;
    ViewPool& m_views;
    QHash<QString, bool> m_reading;  ///< studies, and whether they have changed meanwhile
    QHash<QString, int> m_scopes;    ///< of the loaded studies
    int m_generation = 0;
};
