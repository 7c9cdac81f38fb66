#pragma once

#include <functional>
#include <memory>
#include <string>

#include "burning/Recorder.h"
#include "platform/disc/DeviceChanges.h"

namespace Burning {

/// The recorders of this computer, and the notices about them.
class Master {
public:
    using TextListener = std::function<void(const std::string&)>;

    Master() = default;
    /// Ends the notices about recorders.
    ~Master();
    Master(const Master&) = delete;
    Master& operator=(const Master&) = delete;

    /// Whether this user can write discs here at all.
    bool isSupportedEnvironment() const;
    int recorderCount() const;
    std::unique_ptr<Recorder> recorderAt(std::uint32_t index) const;
    /// Finds a recorder by one of its complete names, or by the beginning of its letter ("E", "E:"). Throws
    /// when there is none.
    std::unique_ptr<Recorder> recorderForDriveLetter(const std::string& text) const;
    /// Null when no recorder has this id.
    std::unique_ptr<Recorder> recorderForUniqueId(const std::string& id) const;

    /// The listener gets the recorder's id, in a thread of the library.
    void setDeviceAdded(TextListener listener) { listen(m_deviceAdded, std::move(listener)); }
    void setDeviceRemoved(TextListener listener) { listen(m_deviceRemoved, std::move(listener)); }
    /// The listener gets the drive's letter, in a new thread for each notice of checkForMediaChange.
    void setMediumAdded(TextListener listener) { m_mediumAdded = std::move(listener); }
    void setMediumRemoved(TextListener listener) { m_mediumRemoved = std::move(listener); }
    /// Calls the medium listener when a notice of disc::DeviceChanges says that a disc came or went.
    void checkForMediaChange(std::uint32_t message, std::uint64_t event, const void* record) const;

private:
    void listen(int& subscription, TextListener listener);

    int m_deviceAdded = 0, m_deviceRemoved = 0;
    TextListener m_mediumAdded, m_mediumRemoved;
};

}  // namespace Burning
