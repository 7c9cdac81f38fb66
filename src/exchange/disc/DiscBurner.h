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
    /// Aborts a burn that is still running, and waits for its end.
    ~DiscBurner() override;

    void FindDrives();
    /// Chooses the drive for all later calls, and reads its disc.
    void ChooseDrive(const QString& drive);
    void ReadMedium();

    /// Writes the folder's content onto the disc in the chosen drive.
    void Burn(const QString& folder, bool isChecked);
    /// Stops the burn. The disc cannot be used afterwards.
    void Abort() { *m_isAborted = true; }

signals:
    /// `problem`: the search itself has failed, which the user should know.
    void DrivesFound(const QStringList& drives, bool problem);
    void MediumRead(const DiscMedium& medium);
    /// `stage` is the library's number: in 6 it finishes the disc, in 8 it checks it.
    void Progress(int percent, int stage);
    /// `reason` is empty when the disc is complete or the burn was aborted.
    void Burnt(bool isAborted, const QString& reason);

private:
    class Drives;

    std::shared_ptr<Drives> m_drives;  ///< used only in m_thread
    std::shared_ptr<std::atomic<bool>> m_isAborted = std::make_shared<std::atomic<bool>>(false);
    QThreadPool m_thread;
};
