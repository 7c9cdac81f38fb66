#pragma once

#include <QHash>
#include <QObject>

#include "picture/DicomData.h"

class ReadersWork;
class StudyModel;
class ViewPool;
struct ReadingData;

/// Whether a retrieve is still fetching images and states of the study.
bool IsArriving(const QString& studyUid);

/// Reads what a study needs before its first picture is shown: its stored presentation states with their
/// measurements, its patient, and the facts of SeriesSource::Prepare. Workers read the files.
///
/// Images that are replaced while their study is open, since its patient was corrected for instance, are read
/// again.
///
/// A study counts as loaded when its first images are there. States that arrive later are read, too, also
/// those of a colleague. Their findings appear at once. Their windows, turns and the like appear at the next
/// opening when the series has stored values already.
class StudyLoader : public QObject {
    Q_OBJECT
public:
    StudyLoader(StudyModel& studies, ReadingData& data, ReadersWork& work, ViewPool& views);

    /// Reads the study's files as they are now; does nothing while it has no images. Loaded is sent only the
    /// first time.
    void Load(const QString& studyUid);
    bool IsLoaded(const QString& studyUid) const { return m_scopes.contains(studyUid); }
    /// The scope in all stored states of the study: 0 series, 1 image; -1 when they have none or differ.
    int ScopeOf(const QString& studyUid) const { return m_scopes.value(studyUid, -1); }
    /// Compares all images with the patient of this study. Call when it becomes the main one.
    void CompareWith(const QString& studyUid);
    /// Call before the studies are closed, when no view shows them any more: puts the reader's work aside and
    /// drops what is still being read.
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
    bool comparePatients();

    StudyModel& m_studies;
    ReadingData& m_data;
    ReadersWork& m_work;
    ViewPool& m_views;
    QHash<QString, bool> m_reading;  ///< studies being read; true: the study has changed since reading began
    QHash<QString, int> m_scopes;    ///< what ScopeOf returns, for the loaded studies
    QHash<QString, TPatientMixInfo> m_patients;  ///< of each loaded study
    QString m_compared;                          ///< the study with whose patient images are compared
    int m_generation = 0;
};
