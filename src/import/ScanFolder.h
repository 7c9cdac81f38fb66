#pragma once

#include <QMap>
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
    void Continue();                                    ///< after Stop(), with the same folder
    const QString& Folder() const { return m_folder; }  ///< with "/" at the end; empty: none is watched
    /// Looks for new files. A timer calls it every two seconds.
    void Look();
    void ListFiles();  ///< notes which files there are, and reports none

    /// Files that come while this is on are not reported before Release(). Files that are there already are.
    void HoldNewFiles(bool isOn);
    void Release();
    /// The files that will be reported without Release(), since they still come.
    QStringList Expected() const;
    bool IsExpecting() const { return !Expected().isEmpty(); }

signals:
    void Arrived(const QString& file);
    void Looked();

private:
    struct File {
        TFileAge seen{};  ///< at the last look; empty before the first one
        TFileAge told{};  ///< when it was reported last
        bool isHeld = false;
    };

    QString m_folder;
    QTimer m_timer;
    QMap<QString, File> m_files;
    bool m_isHolding = false;
};
