#pragma once

#include <functional>
#include <string>

#include "platform/disc/Recorder.h"

namespace burn {
extern "C" {
struct burn_drive;
struct burn_progress;
}
}  // namespace burn

namespace disc {

/// Sets what receives libburn's messages about its work, which are for the log only. Any thread may call
/// `sink`.
void setMessageSink(std::function<void(const std::string&)> sink);

/// Opens libburn for this process; every operation does it. False when it is not usable.
bool openBurning();

/// A recorder taken through libburn for one operation: no other program can use it meanwhile.
class HeldDrive {
public:
    enum class Use {
        Question,  ///< over in seconds, so the next use waits for it
        Job        ///< a whole burn or erase; any other use is refused meanwhile
    };

    HeldDrive(const Recorder& recorder, Use use);
    ~HeldDrive();
    HeldDrive(const HeldDrive&) = delete;
    HeldDrive& operator=(const HeldDrive&) = delete;

    /// Why the recorder could not be taken; drive() is null then.
    Code code() const { return m_code; }
    burn::burn_drive* drive() const;
    /// Calls `operation`, which starts a long job of libburn. One at a time, as libburn has one list of jobs
    /// for all drives.
    void start(const std::function<void()>& operation) const;
    /// After the start of a formatting or erasing: calls `look` twice a second until it is over.
    void waitUntilIdle(const std::function<void(const burn::burn_progress&)>& look) const;

private:
    struct Grabbed;

    std::string m_path;
    std::unique_ptr<Grabbed> m_grabbed;
    Code m_code = succeeded;
};

}  // namespace disc
