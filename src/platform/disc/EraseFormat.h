#pragma once

#include <functional>
#include <memory>

#include "platform/disc/Recorder.h"

namespace disc {

/// Makes a rewritable disc blank again, in the quickest way.
class EraseFormat {
public:
    explicit EraseFormat(std::shared_ptr<Recorder> recorder) : m_recorder(std::move(recorder)) {}

    /// `listener` gets the seconds that have passed and those that erasing takes in all, in the thread that
    /// erases.
    void advise(std::function<void(int elapsed, int expected)> listener) { m_listener = std::move(listener); }

    /// Returns when the disc is blank. It cannot be cancelled.
    Code eraseMedia();

private:
    std::shared_ptr<Recorder> m_recorder;
    std::function<void(int, int)> m_listener;
};

}  // namespace disc
