#pragma once

#include "platform/disc/Recorder.h"

namespace Burning {

/// A recorder as the library's callers have it. Stays valid when the recorder is disconnected: then its
/// operations fail.
class Recorder {
public:
    explicit Recorder(std::shared_ptr<disc::Recorder> device) : m_device(std::move(device)) {}

    const std::shared_ptr<disc::Recorder>& device() const { return m_device; }

    /// The names under which it is found; the device or folder comes first.
    std::vector<std::string> driveLetters() const { return m_device->volumePaths(); }
    bool canWrite() const;
    bool hasMedium() const { return m_device->hasDisc(); }
    void ejectMedium();
    void closeTray();

private:
    std::shared_ptr<disc::Recorder> m_device;
};

}  // namespace Burning
