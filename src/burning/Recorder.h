#pragma once

#include "platform/disc/Recorder.h"

namespace Burning {

/// A recorder, as callers of the library hold it. It stays valid when the device is disconnected; its
/// operations then fail.
class Recorder {
public:
    explicit Recorder(std::shared_ptr<disc::Recorder> device) : m_device(std::move(device)) {}

    const std::shared_ptr<disc::Recorder>& device() const { return m_device; }

    /// The names under which the recorder is found, first its device or folder.
    std::vector<std::string> driveLetters() const { return m_device->volumePaths(); }
    bool canWrite() const;
    bool hasMedium() const { return m_device->hasDisc(); }
    void ejectMedium();
    void closeTray();

private:
    std::shared_ptr<disc::Recorder> m_device;
};

}  // namespace Burning
