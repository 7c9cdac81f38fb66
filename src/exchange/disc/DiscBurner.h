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
    bool isWritable = false;                    ///< the disc is blank
    QString type;                               ///< for example "DVD+R"
    quint32 totalSectors = 0, freeSectors = 0;  ///< sectors of 2048 bytes; 0 unless writable
};

/// Finds drives, reads discs and burns them for a window. A drive can take ten seconds to answer, so one
/// other thread does all this, one thing after the other. Signals come in the thread of this object. The
/// reasons of failures are in the log, under "Burn Library".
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
    /// `stage` is the library's number for the present step: 6 finishes the disc, 8 checks it.
    void Progress(int percent, int stage);
    /// `reason` is empty when the disc is complete or the burn was aborted.
    void Burnt(bool isAborted, const QString& reason);

private:
    class Drives;

    std::shared_ptr<Drives> m_drives;  ///< used only in m_thread
    std::shared_ptr<std::atomic<bool>> m_isAborted = std::make_shared<std::atomic<bool>>(false);
    QThreadPool m_thread;
};
