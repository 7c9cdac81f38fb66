#pragma once

#include <QObject>
#include <QSet>
#include <QTimer>
#include <map>

/// Notices changes to the study database, by whatever program, and reports those of a moment together.
class DatabaseWatch : public QObject {
    Q_OBJECT
public:
    explicit DatabaseWatch(QObject* parent = nullptr);

    /// Call each time after the database was opened.
    void Start();
    /// Takes a notice of the server: the UIDs of a stored image as JSON, or a list of them. An empty one says
    /// only that something has changed.
    void StudyRegistered(const QString& notice);
    /// Looks for changes. Call it now and then, since notices can be lost.
    void Beat();

signals:
    /// These studies were added, deleted or changed; the cache knows them as they are now.
    void StudiesChanged(const QStringList& studyUids);
    void CountsChanged();  ///< the number of images may have changed in any study
    void RefreshWanted();  ///< all rows are to be read again, as after all were deleted
    /// The storage server has received so many images.
    void ImagesReceived(const QString& studyUid, int count);

private:
    bool ImageRegistered(const QString& study, const QString& series, const QString& image);
    void Gather();
    void LookForChanges();
    void DBNotifyTimerTimer();
    void TakeIn();

    QTimer DBNotifyTimer;
    QSet<QString> m_changed;  ///< UIDs of the changed studies
    /// UIDs of images that the server registered, by study and series.
    std::map<QString, std::map<QString, QStringList>> m_registered;
    bool m_refresh = false;
    bool m_isLooking = false, m_looksAgain = false;
    qint64 m_version = 0;
};
