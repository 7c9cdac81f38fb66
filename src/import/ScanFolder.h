#pragma once

#include <QHash>
#include <QObject>
#include <QTimer>

#include "core/Files.h"

/// Watches the folder into which a scanner writes pictures. A file is reported when two looks in a row find
/// it unchanged: before that, it may still be written.
class ScanFolder : public QObject {
    Q_OBJECT
public:
    explicit ScanFolder(QObject* parent = nullptr);

    /// Watches no folder when `folder` is empty.
    void Start(const QString& folder);
    void Stop() { m_timer.stop(); }
    const QString& Folder() const { return m_folder; }  ///< with "/" at the end; empty: none is watched
    /// Looks for new files. A timer calls it every two seconds.
    void Look();

signals:
    void Arrived(const QString& file);

private:
    QString m_folder;
    QTimer m_timer;
    QHash<QString, TFileAge> m_seen;
    QHash<QString, TFileAge> m_told;  ///< reported files, until they are gone or written anew
};
