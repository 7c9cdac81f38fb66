#pragma once

#include <QString>
#include <atomic>
#include <memory>

#include "core/LocalSettings.h"
#include "platform/SharedMemory.h"
#include "viewer/outside/VolumeOrder.h"

/// The order for the 3D program's input: the voxels of a volume, in memory or in files, and info.ini beside
/// them.
struct VolumeOrders {
    enum Mode { Memory = 0, Files = 1, NoPixels = 2 };  ///< as the setting 3DCommunicationMode counts

    VolumeOrder volume;
    int mode = Memory;
    QString folder;      ///< for the files, with "/"; it is emptied first
    QString memoryName;  ///< of the shared memory
    TLocalSettings settings;
    QString language;
    /// For results, which the 3D program sends to the storage server as a new series of the study.
    QString newSeriesUid, serverPort, serverTitle;
    int newSeriesNumber = 1;
};

/// Shared by the worker and the UI thread.
struct VolumeProgress {
    int all = 0;  ///< slices
    std::atomic<int> done = 0;
    std::atomic<bool> isStopped = false;
};

/// Writes the volume with several threads; info.ini comes last, and not after a stop. The voxels are the
/// stored values; where slices have a scale each, they are brought to a common one. A volume that finds no
/// shared memory is written into files. Returns the memory, which the 3D program reads as long as the object
/// lives; null without one. Throws Error when a slice cannot be read or does not fit, so that none is left
/// out silently.
std::shared_ptr<SharedMemory> WriteVolume(const VolumeOrders& orders, VolumeProgress& progress);
