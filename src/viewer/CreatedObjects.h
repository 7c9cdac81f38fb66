#pragma once

#include "database/StudyInfo.h"

#include <QMap>
#include <QObject>
#include <QStringList>

class StudyModel;
class TNyForm;

/// The objects that the reader has made while the studies were open (captures, stored states, reports): kept
/// in mind until they are sent, or until the reader says that they stay here.
class CreatedObjects : public QObject {
    Q_OBJECT
public:
    CreatedObjects(TNyForm& window, StudyModel& studies);

    void Add(const QString& file, const QString& studyUid);
    bool IsEmpty() const { return files.isEmpty(); }
    QStringList Files() const { return files.keys(); }
    void Clear() { files.clear(); }

    /// Before other studies take the place of the open ones: asks whether to send the objects, each to the
    /// node that its study came from. Those of studies without a node are forgotten.
    void CheckAddedFiles();
    /// Sends each study's objects to the study's own node; what a job has taken leaves the list.
    void Send();

private:
    QStringList nodes() const;

    TNyForm& window;
    StudyModel& studies;
    QMap<QString, QString> files;  ///< FAddedFiles with the study of each
    QMap<QString, QString> nodeOfStudy;
};
