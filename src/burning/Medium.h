#pragma once

#include "burning/Recorder.h"
#include "platform/disc/Medium.h"

namespace Burning {

using disc::MediaType;

const char* mediaTypeName(MediaType type);

/// The disc in a recorder. Each call looks at it again.
class Medium {
public:
    explicit Medium(const Recorder& recorder) : m_device(recorder.device()) {}

    MediaType mediaType() const;
    bool isRewritable() const;
    bool isBlank() const;
    /// Bytes that fit on the disc. Like the sectors below, 0 unless it is blank.
    std::int64_t mediaSize() const;
    std::int32_t freeSectors() const;
    std::int32_t totalSectors() const;

private:
    disc::Medium look(const std::string& failure = {}) const;

    std::shared_ptr<disc::Recorder> m_device;
};

}  // namespace Burning
