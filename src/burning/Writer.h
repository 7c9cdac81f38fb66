#pragma once

#include <functional>
#include <string>

#include "burning/Recorder.h"
#include "platform/disc/DataFormat.h"

namespace Burning {

/// The product's name, which is written on each disc.
extern const char* const clientName;

struct BurnData {
    std::uint64_t context = 0;  ///< the caller's own number; comes back with each report
    std::string sourceFolder;   ///< its content becomes the disc's root
    std::u16string volumeName;
};

class BurnOptions {
public:
    explicit BurnOptions(bool finalize) : finalize(finalize) {}

    /// Adds one of FileSystemImage::FileSystem. False for anything else.
    bool addFileSystem(std::uint32_t fileSystem);
    /// 0 none, 1 quick, 2 full; anything else is logged and changes nothing.
    void setBurnVerification(std::uint32_t level);

    const bool finalize;
    std::uint32_t fileSystems() const { return m_fileSystems; }
    disc::Verification verification() const { return m_verification; }

private:
    std::uint32_t m_fileSystems = 4;
    disc::Verification m_verification = disc::Verification::Quick;
};

/// A report about a burn that is under way.
struct WriteStatus {
    enum Stage {
        Undetermined,
        Validating,
        Formatting,
        Initialising,
        Calibrating,
        Writing,
        Finalising,
        Finished,
        Verifying
    };

    WriteStatus(std::uint64_t context, const disc::WriteStep& step)
        : stage(Stage(step.action + 1)), context(context), step(step) {}

    Stage stage;
    std::uint64_t context;
    disc::WriteStep step;
};

/// How much of the data is written, from 0 to 100.
int percentOf(const WriteStatus& status);

/// Burns the content of a folder onto a blank disc.
class Writer {
public:
    /// Receives the reports. Returning false stops the burn.
    using Progress = std::function<bool(const WriteStatus&)>;

    explicit Writer(const Recorder& recorder) : m_device(recorder.device()) {}

    /// Returns when the disc is finished or `progress` has stopped the burn. Throws when it fails. May be
    /// called again for the next disc.
    void burn(const BurnData& data, const BurnOptions& options, const Progress& progress);

private:
    std::shared_ptr<disc::Recorder> m_device;
};

}  // namespace Burning
