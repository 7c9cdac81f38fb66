#pragma once

#include <QString>
#include <QTemporaryDir>

/// Disc recorders that write into folders, for one test. The suite sees them beside this computer's own
/// drives.
class FileRecorders {
public:
    /// Kinds of discs, by the profile numbers that drives report for them.
    enum Profile { CdRom = 0x08, CdRw = 0x0A, DvdRam = 0x12, DvdPlusRw = 0x1A, DvdPlusR = 0x1B, BdR = 0x41 };

    explicit FileRecorders(int count = 1);
    ~FileRecorders();

    /// The recorder's device, which is its folder. It exists from the first insert() on.
    QString device(int recorder = 0) const;
    QString image(int recorder = 0) const { return device(recorder) + "/disc.img"; }

    /// Puts a new blank disc of `size` MiB into the recorder.
    void insert(int profile, int recorder = 0, int size = 100);

private:
    QTemporaryDir m_folder;
};
