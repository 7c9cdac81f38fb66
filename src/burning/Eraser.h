#pragma once

#include <functional>

#include "burning/Recorder.h"

namespace Burning {

struct EraseStatus {
    std::uint64_t context = 0;  ///< the caller's own number; comes back with each report
    int elapsedSeconds = 0;
    int expectedSeconds = 0;  ///< how long the complete disc takes
};

/// Makes a rewritable disc blank.
class Eraser {
public:
    using Progress = std::function<void(const EraseStatus&)>;

    explicit Eraser(const Recorder& recorder) : m_device(recorder.device()) {}

    /// Returns when the disc is blank; throws when it cannot be erased. There is no way to cancel it.
    void erase(std::uint64_t context, const Progress& progress);

private:
    std::shared_ptr<disc::Recorder> m_device;
};

}  // namespace Burning
