#pragma once

#include "platform/disc/Recorder.h"

namespace disc {

/// A folder that stands for a recorder, for tests and for people without a burner. The environment variable
/// TESSARO_RECORDERS names such folders, joined by ":". The folder's medium.ini describes the disc in it:
///
///     [Medium]
///     Profile=1B         its kind, as drives number them (hexadecimal): here a DVD+R
///     Sectors=2295104    blocks of 2048 bytes that fit on it
///     Tray=closed        or open
///
/// What is burnt is in disc.img beside it. A disc without this file was never written.
class FileRecorder : public Recorder {
public:
    struct Disc {
        int profile = 0;
        std::uint32_t sectors = 0;
    };

    static std::vector<std::shared_ptr<Recorder>> all();

    using Recorder::Recorder;

    /// What medium.ini says; profile 0 without a disc.
    Disc disc() const;
    std::string imageFile() const { return path() + "/disc.img"; }

    bool isAccessible() const override;
    Code canWrite(bool& answer) const override;
    bool hasDisc() const override;
    std::optional<std::uint64_t> lastChange() const override { return std::nullopt; }
    Code ejectMedia() override { return moveTray("open"); }
    Code closeTray() override { return moveTray("closed"); }

private:
    std::string mediumFile() const { return path() + "/medium.ini"; }
    Code moveTray(const std::string& to);
};

}  // namespace disc
