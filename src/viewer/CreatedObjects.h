#pragma once

#include <QMap>
#include <QObject>
#include <QStringList>

class StudyModel;
class TNyForm;
struct TStudyInfo;

/// The objects that the reader has made while the studies were open (captures, stored states, reports). They
/// are listed until they are sent, or until the reader says that they stay here.
class CreatedObjects : public QObject {
    Q_OBJECT
public:
    CreatedObjects(TNyForm& window, StudyModel& studies);

    void Add(const QString& file, const QString& studyUid);
    /// Adds an object of a study that may have been closed meanwhile.
    void Add(const QString& file, const TStudyInfo& study);
    QStringList Files() const { return m_files.keys(); }
    void Remove(const QStringList& files) {  ///< after another window has sent them
        for (const QString& file : files) m_files.remove(file);
    }

    /// Call before other studies replace the open ones. Asks whether to send the objects, each to the node
    /// that its study came from. Objects of studies without a node are forgotten.
    void CheckAddedFiles();
    /// Sends the objects to the nodes of their studies. Objects that a job has taken leave the list.
    void Send();

private:
    struct Origin {
        QString studyUid, node;
    };
    void keepForOthers();
    void tellUnsent();

    TNyForm& m_window;
    StudyModel& m_studies;
    QMap<QString, Origin> m_files;  ///< by the path of the file
};
