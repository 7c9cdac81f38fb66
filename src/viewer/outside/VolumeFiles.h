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
    enum Mode { Memory = 0, Files = 1, NoPixels = 2 };  ///< values of the setting 3DCommunicationMode

    VolumeOrder volume;
    int mode = Memory;
    QString folder;      ///< for the files, with "/" at its end; it is emptied first
    QString memoryName;  ///< of the shared memory
    TLocalSettings settings;
    QString language;
    /// For results, which the 3D program sends to the storage server as a new series of the study.
    QString newSeriesUid, serverPort, serverTitle;
    int newSeriesNumber = 1;
};

/// Shared by the worker and the UI thread.
struct VolumeProgress {
    int all = 0;  ///< number of slices
    std::atomic<int> done = 0;
    std::atomic<bool> isStopped = false;
};

/// Writes the volume with several threads, and then info.ini, unless the reader has stopped the work. The
/// voxels are the stored values. When slices have different scales, all get a common one. Without shared
/// memory the voxels are written into files. Returns the memory, or null. The 3D program can read it as long
/// as the object lives. Throws Error when a slice cannot be read or does not fit, so that none is left out
/// silently.
std::shared_ptr<SharedMemory> WriteVolume(const VolumeOrders& orders, VolumeProgress& progress);
