#pragma once

#include <atomic>
#include <functional>
#include <memory>

#include "platform/disc/BlockSource.h"
#include "platform/disc/Recorder.h"

namespace disc {

/// The progress while a disc is written.
struct WriteStep {
    enum Action {
        ValidatingMedia,
        FormattingMedia,
        InitializingHardware,
        CalibratingPower,
        WritingData,
        Finalization,
        Completed,
        Verifying
    };
    Action action = ValidatingMedia;
    int elapsed = 0, remaining = 0, total = 0;  ///< seconds
    int startLba = 0, sectorCount = 0, lastReadLba = 0, lastWrittenLba = 0;
    int bufferTotal = 0, bufferUsed = 0, bufferFree = 0;  ///< bytes
};

/// How much of a disc is read back and compared after writing.
enum class Verification { None, Quick, Full };

/// Writes a blank disc.
class DataFormat {
public:
    explicit DataFormat(std::shared_ptr<Recorder> recorder) : m_recorder(std::move(recorder)) {}

    /// Sets whether a written disc is closed, so that nothing can be added later. This is so until it is set
    /// to false, which fails when the disc in the recorder cannot stay open. Such a disc is always closed.
    Code setForceClosed(bool isClosed);
    void setVerification(Verification level) { m_verification = level; }
    /// `listener` gets the progress at each change of the action and twice a second, in the thread that
    /// writes.
    void advise(std::function<void(const WriteStep&)> listener) { m_listener = std::move(listener); }

    /// Returns when the disc is written and checked. Before the disc is touched it refuses one that is not
    /// blank, not writable or too small.
    Code write(BlockSource& source);
    /// Stops write(), which reports no further step and answers `cancelled`. Any thread.
    void cancelWrite() { m_isCancelled = true; }

private:
    class Run;

    std::shared_ptr<Recorder> m_recorder;
    std::function<void(const WriteStep&)> m_listener;
    Verification m_verification = Verification::Quick;
    bool m_isForceClosed = true;
    std::atomic<bool> m_isCancelled = false;
};

}  // namespace disc
