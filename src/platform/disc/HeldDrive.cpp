#include "platform/disc/HeldDrive.h"

#include <fcntl.h>
#include <libburn.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>
#include <thread>

#include "platform/disc/FileRecorder.h"

namespace disc {

namespace {

/// What libburn keeps once for the whole process. Never destroyed, as jobs may outlive the program's end.
struct Burning {
    std::mutex sinkLock;
    std::function<void(const std::string&)> sink;

    std::mutex starting;  ///< libburn takes, starts and gives back one drive at a time

    std::mutex lock;  ///< guards `taken`
    std::condition_variable freed;
    std::map<std::string, HeldDrive::Use> taken;  ///< by path; libburn would give out a folder twice
};

Burning& burning() {
    static Burning& only = *new Burning;
    return only;
}

/// Hands libburn's messages to the sink. libburn collects them until they are asked for.
void passMessages() {
    const std::lock_guard lock(burning().sinkLock);
    char all[] = "ALL", text[BURN_MSGS_MESSAGE_LEN], severity[80];
    int number = 0, systemNumber = 0;
    while (burn::burn_msgs_obtain(all, &number, text, &systemNumber, severity) > 0)
        if (burning().sink) burning().sink(std::string("libburn: ") + severity + ": " + text);
}

std::string burnAddress(const Recorder& recorder) {
    const auto* folder = dynamic_cast<const FileRecorder*>(&recorder);
    return folder ? "stdio:" + folder->imageFile() : recorder.path();
}

/// Asks the system why a drive cannot be taken, since libburn only says that it failed.
Code reasonOfRefusal(const std::string& path) {
    const int drive = ::open(path.c_str(), O_RDWR | O_NONBLOCK | O_EXCL | O_CLOEXEC);
    if (drive < 0) return codeOfErrno(errno);
    ::close(drive);
    return recorderRefused;
}

}  // namespace

void setMessageSink(std::function<void(const std::string&)> sink) {
    const std::lock_guard lock(burning().sinkLock);
    burning().sink = std::move(sink);
}

bool openBurning() {
    static const bool isOpen = [] {
        if (!burn::burn_initialize()) return false;
        char all[] = "ALL", never[] = "NEVER", prefix[] = "";
        burn::burn_msgs_set_severities(all, never, prefix);
        return true;
    }();
    return isOpen;
}

struct HeldDrive::Grabbed {
    burn::burn_drive_info* infos = nullptr;
};

HeldDrive::HeldDrive(const Recorder& recorder, Use use) : m_path(recorder.path()) {
    if (!openBurning()) {
        m_code = recorderRefused;
        return;
    }
    {
        std::unique_lock lock(burning().lock);
        const auto& taken = burning().taken;
        const auto isTakenFor = [&](Use other) {
            const auto entry = taken.find(m_path);
            return entry != taken.end() && entry->second == other;
        };
        burning().freed.wait(lock, [&] { return !isTakenFor(Use::Question); });
        if (isTakenFor(Use::Job)) {
            m_code = recorderInUse;
            return;
        }
        burning().taken.emplace(m_path, use);
    }
    m_grabbed = std::make_unique<Grabbed>();
    std::string address = burnAddress(recorder);
    {
        const std::lock_guard lock(burning().starting);
        if (burn::burn_drive_scan_and_grab(&m_grabbed->infos, address.data(), 0) <= 0)
            m_grabbed->infos = nullptr;
    }
    passMessages();
    if (!m_grabbed->infos) m_code = reasonOfRefusal(m_path);
}

HeldDrive::~HeldDrive() {
    if (!m_grabbed) return;
    if (m_grabbed->infos) {
        const std::lock_guard lock(burning().starting);
        burn::burn_drive_release(drive(), 0);
        burn::burn_drive_info_free(m_grabbed->infos);
    }
    passMessages();
    const std::lock_guard lock(burning().lock);
    burning().taken.erase(m_path);
    burning().freed.notify_all();
}

void HeldDrive::start(const std::function<void()>& operation) const {
    const std::lock_guard lock(burning().starting);
    operation();
}

void HeldDrive::waitUntilIdle(const std::function<void(const burn::burn_progress&)>& look) const {
    constexpr std::chrono::milliseconds timeBetweenLooks(500);
    burn::burn_progress progress{};
    while (burn::burn_drive_get_status(drive(), &progress) != burn::BURN_DRIVE_IDLE) {
        look(progress);
        std::this_thread::sleep_for(timeBetweenLooks);
    }
    std::this_thread::sleep_for(timeBetweenLooks);  // libburn still uses the drive for a moment
}

burn::burn_drive* HeldDrive::drive() const {
    return m_grabbed && m_grabbed->infos ? m_grabbed->infos[0].drive : nullptr;
}

}  // namespace disc
