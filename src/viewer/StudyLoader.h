#pragma once

#include "imageview/DicomData.h"

#include <QObject>

class StudyModel;
class ViewPool;
struct ReadingData;

/// Reads what a study needs before its first picture is shown: its stored presentation states with their
/// measurements, and the patient whom all other images are compared with. A worker reads the files.
class StudyLoader : public QObject {
    Q_OBJECT
public:
    StudyLoader(StudyModel& studies, ReadingData& data, ViewPool& views);

    /// Loads the study unless that has been done; Loaded follows, at once when there is nothing to read.
    void Load(const QString& studyUid);
    bool IsLoaded(const QString& studyUid) const;
    /// The studies have left the screen: what is still being read for them is dropped.
    void Forget();

signals:
    /// scope: 0 series, 1 image, as all stored states say; -1 when they say nothing or differ.
    void Loaded(const QString& studyUid, int scope);

private:
    struct Answer;
    void take(const QString& studyUid, Answer& answer);
    void setPatient(const TPatientMixInfo& patient);

    StudyModel& studies;
    ReadingData& data;
    ViewPool& views;
    QStringList reading;
    int generation = 0;
};
