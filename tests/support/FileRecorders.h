#pragma once

#include <QString>
#include <QTemporaryDir>

/// Recorders made of folders, for one test: the only ones that the suite sees beside this computer's drives.
class FileRecorders {
public:
    /// The kinds of discs that tests need, by the numbers that drives have for them.
    enum Profile { CdRom = 0x08, CdRw = 0x0A, DvdRam = 0x12, DvdPlusRw = 0x1A, DvdPlusR = 0x1B, BdR = 0x41 };

    explicit FileRecorders(int count = 1);
    ~FileRecorders();

    /// The recorder's device, which is its folder. It exists from the first insert() on.
    QString device(int recorder = 0) const;
    QString image(int recorder = 0) const { return device(recorder) + "/disc.img"; }

    /// A new blank disc of this many MiB.
    void insert(int profile, int recorder = 0, int size = 100);

private:
    QTemporaryDir m_folder;
};
