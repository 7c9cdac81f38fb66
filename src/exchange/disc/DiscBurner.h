#pragma once

#include <QObject>
#include <QStringList>
#include <QThreadPool>
#include <atomic>
#include <functional>
#include <memory>

/// The disc in the chosen drive.
struct DiscMedium {
    bool isPresent = false;
    bool isWritable = false;                    ///< blank
    QString type;                               ///< "DVD+R"
    quint32 totalSectors = 0, freeSectors = 0;  ///< of 2048 bytes; 0 unless writable
};

/// Drives and discs for a window. A drive can take ten seconds to answer, so one thread asks all questions,
/// one after the other, and burns; what it finds comes back in the thread of this object. The reasons of
/// failures are in the log, under "Burn Library".
class DiscBurner : public QObject {
    Q_OBJECT
public:
    explicit DiscBurner(QObject* parent = nullptr);
    /// A burn that is still running is stopped, and waited for.
    ~DiscBurner() override;

    void FindDrives();
    /// For all that follows; its disc is read.
    void ChooseDrive(const QString& drive);
    void ReadMedium();

    /// Writes the folder's content onto the disc in the chosen drive.
    void Burn(const QString& folder, bool isChecked);
    /// The disc is spoilt.
    void Abort() { *m_isAborted = true; }

signals:
    /// `problem`: no drive can be used, for a reason that the user should know of.
    void DrivesFound(const QStringList& drives, bool problem);
    void MediumRead(const DiscMedium& medium);
    /// As the library counts: stage 6 finishes the disc, 8 checks it.
    void Progress(int percent, int stage);
    /// reason: empty for a disc that is complete, or was aborted.
    void Burnt(bool isAborted, const QString& reason);

private:
    class Drives;

    std::shared_ptr<Drives> m_drives;  ///< used by the one thread only
    std::shared_ptr<std::atomic<bool>> m_isAborted = std::make_shared<std::atomic<bool>>(false);
    QThreadPool m_thread;
};
