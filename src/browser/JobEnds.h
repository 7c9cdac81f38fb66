#pragma once

#include <QDialog>
#include <QPointer>
#include <functional>

#include "browser/BrowserParts.h"
#include "network/DcmNetThreadHandler.h"

/// Carries out what follows the end of a network job: updates the database's cache and the viewer, goes on
/// with what has waited for the studies, and reports failures. Messages do not wait for an answer.
class JobEnds : public QObject {
    Q_OBJECT
public:
    JobEnds(const BrowserParts& parts, QObject* parent = nullptr);

    /// Call when the storage server has received images of this study. When it was sent on before, the user
    /// is told once that they did not go along. What comes back from where it was sent does not count.
    void ImagesReceived(const QString& studyUid);

signals:
    void StudiesArrived(const QStringList& studyUids);
    void Told(const QString& text);  ///< how a job has ended, in one line

private:
    void DcmRetrieveThreadEnded(const TDCMNetThrdClass& job);
    void DcmStoreSCUThreadEnded(const TDCMNetThrdClass& job);
    void KeepArchives(const TDCMNetThrdClass& job);
    void TellViewer(const QStringList& studyUids);
    void Tell(const TDCMNetThrdClass& job);
    void ReportMissing(const TDCMNetThrdClass& job);
    void ReportPriors();
    /// A study that was sent, with the files that the database had then.
    struct Sent {
        TStudyInfo study;
        QStringList files;
        QString target;  ///< AE title
    };
    bool TellArrived(Sent& sent);
    QDialog* Warn(const QString& text, const QString& details);

    const BrowserParts& m_parts;
    QStringList m_missingPriors;
    QList<Sent> m_sent;
    QPointer<QDialog> m_arrivedMessage;
    QStringList m_arrived;  ///< the studies that m_arrivedMessage names
};
