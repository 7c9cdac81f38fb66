#pragma once

#include <QObject>
#include <QStringList>
#include <atomic>
#include <functional>
#include <memory>

#include "browser/files/UnpackedFolders.h"
#include "database/StudyInfo.h"

class ProgressPanel;
class TNyCustomForm;

/// Looks for studies in folders, files, ZIP archives and on discs, and gives them to the study list when all
/// is read. Files are read beside the UI thread; there is one scan at a time, and the user can cancel it.
class FileScan : public QObject {
    Q_OBJECT
public:
    /// `window` is the owner of messages and questions.
    FileScan(TNyCustomForm* window, ProgressPanel* progress, QObject* parent = nullptr);
    ~FileScan() override;

    /// Called with what was found, sorted for display; an empty list after a cancelled scan.
    using Then = std::function<void(const TArrStudyInfo& studies, bool cancelled)>;

    /// Reads these files and folders, and unpacks and reads ZIP archives. Subfolders are read when
    /// `withSubfolders` or the settings say so. Does nothing while a scan runs.
    void Scan(const QStringList& paths, Then then = {}, bool withSubfolders = false);
    /// Reads files that have come into this folder by mail.
    void ScanReceivedFiles(const QString& folder, Then then = {});
    /// The paths of the last scan in which nothing was found.
    QStringList LeftOut() const { return m_leftOut; }
    bool IsRunning() const { return m_running; }
    void Cancel();

signals:
    void Started();
    void Finished(const TArrStudyInfo& studies, bool cancelled);

private:
    using Flag = std::shared_ptr<std::atomic<bool>>;

    void Begin(Then then);
    void Unpack(const QStringList& archives, const QStringList& others, bool subfolders);
    void Collect(const QStringList& unpacked, const QStringList& paths, bool subfolders);
    void Collected(QStringList files);
    void Unlock(const QStringList& files, const QStringList& keys);
    void ChooseWay(const QStringList& files);
    void Read(const QStringList& directories, const QStringList& files);
    void End(const TArrStudyInfo& studies);
    void FindLeftOut(const TArrStudyInfo& studies);
    bool AskPassword(const QString& folder, const std::function<bool(const QString&)>& isRight);
    QString AskZipPassword(const QString& archive, bool again);
    std::function<bool(int done)> Progress(int count);
    void Warn(const QString& text, const QString& details = {});

    TNyCustomForm* m_window;
    ProgressPanel* m_progress;
    Flag FCancelOperation = std::make_shared<std::atomic<bool>>(false);
    bool m_running = false;
    Then m_then;
    UnpackedFolders m_unpacked;
    QStringList m_paths, m_leftOut;  ///< the paths of the scan as given, and those in which nothing was found
    QStringList m_damaged;           ///< remains of damaged files in ZIP archives
};
