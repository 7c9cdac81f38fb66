/*
 * Finds the optical drives that Linux lists as sr devices and puts questions and orders to them by
 * ioctl. Each operation opens the device, asks and closes it again, so between calls a recorder
 * holds nothing but its path and letter. Recorder::all() builds the list from the drive numbers in
 * /sys/class/block and puts the folders of FileRecorder behind them.
 */
#include "platform/disc/Recorder.h"

#include <fcntl.h>
#include <linux/cdrom.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <filesystem>

#include "platform/disc/FileRecorder.h"

namespace disc {

namespace {

// D to Q are 14 letters, so sr0 gets D, sr13 gets Q, and sr14 gets none.
constexpr char firstDriveLetter = 'D', lastDriveLetter = 'Q';

/// A drive opened for questions: this neither needs a disc nor keeps others from the drive.
class Descriptor {
public:
    explicit Descriptor(const std::string& path)
        : m_number(::open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC)), m_errno(errno) {}
    ~Descriptor() {
        if (m_number >= 0) ::close(m_number);
    }
    Descriptor(const Descriptor&) = delete;
    Descriptor& operator=(const Descriptor&) = delete;

    /// The request's answer, or -1 with the reason in code().
    template <class Argument>
    int ask(unsigned long request, Argument argument) {
        // After a failed open the errno of open() is kept, so code() tells why the drive could not
        // be opened.
        if (m_number < 0) return -1;
        const int answer = ::ioctl(m_number, request, argument);
        if (answer < 0) m_errno = errno;
        return answer;
    }
    Code code() const { return codeOfErrno(m_errno); }

private:
    // The order of these two members matters: errno has to be read after open() has run.
    int m_number;
    int m_errno;
};

class DriveRecorder : public Recorder {
public:
    using Recorder::Recorder;

    bool isAccessible() const override { return ::access(path().c_str(), R_OK | W_OK) == 0; }

    Code canWrite(bool& answer) const override {
        Descriptor drive(path());
        const int abilities = drive.ask(CDROM_GET_CAPABILITY, 0);
        if (abilities < 0) return drive.code();
        // One writing ability is enough. On failure `answer` keeps what the caller put there.
        answer = abilities & (CDC_CD_R | CDC_CD_RW | CDC_DVD_R | CDC_DVD_RAM);
        return succeeded;
    }

    bool hasDisc() const override {
        // A failed open or request gives -1 and so counts as no disc, as do an open tray and a
        // drive that is not ready.
        return Descriptor(path()).ask(CDROM_DRIVE_STATUS, CDSL_CURRENT) == CDS_DISC_OK;
    }

    std::optional<std::uint64_t> lastChange() const override {
        cdrom_timed_media_change_info info{};
        if (Descriptor(path()).ask(CDROM_TIMED_MEDIA_CHANGE, &info) < 0) return std::nullopt;
        return std::uint64_t(info.last_media_change);
    }

    Code ejectMedia() override {
        Descriptor drive(path());
        // A locked door would hold the tray back. The result is ignored because the answer to the
        // eject decides.
        drive.ask(CDROM_LOCKDOOR, 0);
        return drive.ask(CDROMEJECT, 0) < 0 ? drive.code() : succeeded;
    }

    Code closeTray() override {
        Descriptor drive(path());
        return drive.ask(CDROMCLOSETRAY, 0) < 0 ? drive.code() : succeeded;
    }
};

/// The numbers of the drives sr0, sr1 and so on.
std::vector<int> driveNumbers() {
    std::vector<int> numbers;
    std::error_code error;
    for (std::filesystem::directory_iterator entry("/sys/class/block", error), end; !error && entry != end;
         entry.increment(error)) {
        const std::string name = entry->path().filename();
        int number = 0;
        // The whole rest of the name has to be read: sr12 gives 12, while sr1x stops at the x and
        // is skipped.
        if (name.starts_with("sr") &&
            std::from_chars(name.data() + 2, name.data() + name.size(), number).ptr ==
                name.data() + name.size())
            numbers.push_back(number);
    }
    // The directory has no fixed order. Sorting numbers instead of names puts sr2 before sr10.
    std::sort(numbers.begin(), numbers.end());
    return numbers;
}

}  // namespace

std::vector<std::shared_ptr<Recorder>> Recorder::all() {
    std::vector<std::shared_ptr<Recorder>> recorders;
    for (int number : driveNumbers()) {
        const bool hasLetter = number <= lastDriveLetter - firstDriveLetter;
        recorders.push_back(std::make_shared<DriveRecorder>(
            "/dev/sr" + std::to_string(number), hasLetter ? char(firstDriveLetter + number) : '\0'));
    }
    for (std::shared_ptr<Recorder>& folder : FileRecorder::all()) recorders.push_back(std::move(folder));
    return recorders;
}

std::vector<std::string> Recorder::volumePaths() const {
    std::vector<std::string> paths{m_path};
    if (m_letter) paths.push_back({m_letter, ':', '\\'});
    return paths;
}

}  // namespace disc
