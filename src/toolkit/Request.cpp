#include "toolkit/Request.h"

#include <map>
#include <mutex>

#include "codec/CharacterSets.h"

namespace {

std::mutex lock;
std::map<void*, Request*> running;

thread_local std::u16string lastReason;
thread_local std::uint16_t lastStatus = 0;

}  // namespace

Request::Request(void* interface) : m_interface(interface) {
    succeed();
    const std::lock_guard guard(lock);
    running[interface] = this;
}

Request::~Request() {
    const std::lock_guard guard(lock);
    running.erase(m_interface);
}

void Request::cancel(void* interface) {
    const std::lock_guard guard(lock);
    const auto found = running.find(interface);
    if (found != running.end()) found->second->cancel();
}

bool Request::fail(const std::string& reason, std::uint16_t status) {
    lastReason = CharacterSets::utf16(reason);
    lastStatus = status;
    return false;
}

bool Request::succeed() {
    lastReason.clear();
    lastStatus = 0;
    return true;
}

const char16_t* Request::lastError(std::uint32_t* status) {
    if (status) *status = lastStatus;
    return lastReason.c_str();
}
