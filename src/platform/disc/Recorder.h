#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/disc/Codes.h"

namespace disc {

/// A disc recorder of this computer. The operations ask the system, at worst for as long as the drive takes
/// to get ready; none of them takes the drive away from other programs. Texts are UTF-8. For any thread.
class Recorder {
public:
    /// The drives of the computer by their number, behind them the folders that stand for one (FileRecorder).
    static std::vector<std::shared_ptr<Recorder>> all();

    Recorder(std::string path, char letter) : m_path(std::move(path)), m_letter(letter) {}
    virtual ~Recorder() = default;

    /// The path of the device, or of the folder that stands for one.
    const std::string& path() const { return m_path; }
    /// Names the recorder as long as it stays connected. No id is the beginning of another.
    std::string id() const { return m_path + ";"; }
    /// 'D' for the first drive and so on; 0 when no letter is left.
    char letter() const { return m_letter; }
    /// The path, then the letter as "D:\".
    std::vector<std::string> volumePaths() const;

    /// Whether this user has the right to write discs with it.
    virtual bool isAccessible() const = 0;
    /// Whether it can write discs at all.
    virtual Code canWrite(bool& answer) const = 0;
    virtual bool hasDisc() const = 0;
    /// When the disc was changed for the last time, in a measure of the recorder's own. Nothing when it does
    /// not tell: then each look at the disc has to be a new one.
    virtual std::optional<std::uint64_t> lastChange() const = 0;
    virtual Code ejectMedia() = 0;
    virtual Code closeTray() = 0;

private:
    std::string m_path;
    char m_letter;
};

}  // namespace disc
