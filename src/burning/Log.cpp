#include "burning/Log.h"

#include <mutex>

#include "platform/disc/HeldDrive.h"

namespace Burning {

namespace {

struct Current {
    std::mutex lock;
    std::shared_ptr<stdext::Log> logger = std::make_shared<stdext::NoopLog>();
};

/// Never destroyed: a job may still write lines while the process ends.
Current& current() {
    static Current& only = *new Current;
    return only;
}

}  // namespace

std::shared_ptr<stdext::Log> logger() {
    const std::lock_guard lock(current().lock);
    return current().logger;
}

void setLogger(std::shared_ptr<stdext::Log> logger) {
    disc::setMessageSink([](const std::string& line) { Burning::logger()->debug(line); });
    const std::lock_guard lock(current().lock);
    current().logger = std::move(logger);
}

}  // namespace Burning
